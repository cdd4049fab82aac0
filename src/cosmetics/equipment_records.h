// What a player wears, as the content service, the launcher's caches, the page and the game have it.
#pragma once

#include "core/json/records.h"

namespace cosmetics {

struct EquippedSlot {
    std::string itemId;
    std::string imageUrl;
    bool operator==(const EquippedSlot&) const = default;
};

struct PlayerEquipped {
    std::optional<EquippedSlot> instrument, cape, hat, wings, back, shoulder, hand;
    bool operator==(const PlayerEquipped&) const = default;
};

/// The id of what is worn, by the name of its slot.
using ItemIds = std::map<std::string, std::optional<std::string>>;

struct EquipResult {
    bool success = false;
    std::optional<std::string> equippedCapeId;
};

struct EquipItemResult {
    bool success = false;
    ItemIds equipped;
};

} // namespace cosmetics

template <>
struct json::Describe<cosmetics::EquippedSlot> {
    using R = cosmetics::EquippedSlot;
    static constexpr Field fields[] = {field<&R::itemId>(), field<&R::imageUrl>().defaulted()};
    static constexpr Info info{"EquippedSlot", fields};
};

template <>
struct json::Describe<cosmetics::PlayerEquipped> {
    using R = cosmetics::PlayerEquipped;
    static constexpr Field fields[] = {
        field<&R::instrument>().defaulted(), field<&R::cape>().defaulted(), field<&R::hat>().defaulted(),
        field<&R::wings>().defaulted(),      field<&R::back>().defaulted(), field<&R::shoulder>().defaulted(),
        field<&R::hand>().defaulted(),
    };
    static constexpr Info info{"PlayerEquipped", fields};
};

template <>
struct json::Describe<cosmetics::EquipResult> {
    using R = cosmetics::EquipResult;
    static constexpr Field fields[] = {field<&R::success>(), field<&R::equippedCapeId>()};
    static constexpr Info info{"EquipResult", fields};
};

template <>
struct json::Describe<cosmetics::EquipItemResult> {
    using R = cosmetics::EquipItemResult;
    static constexpr Field fields[] = {field<&R::success>(), field<&R::equipped>()};
    static constexpr Info info{"EquipItemResult", fields};
};
