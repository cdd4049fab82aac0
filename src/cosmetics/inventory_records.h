// What a user owns at the content service.
#pragma once

#include "cosmetics/equipment_records.h"

namespace cosmetics {

struct CosmeticItem {
    json::Object extra; // what the service knows beyond the members below; it goes on to the page
    std::string id;
    std::string slot;
    std::string name;
    std::optional<std::string> description;
    std::string imageUrl;
    std::string creatorUuid;
    bool isPublic = false;
    std::optional<std::string> categoryId;
    std::string moderationStatus;
    std::string createdAt;
};

struct InventoryItem {
    CosmeticItem item;
    std::string acquiredVia;
    std::string acquiredAt;
};

struct UserCosmeticsV2 {
    json::Object avatarPolicies;
    std::map<std::string, std::string> variants; // the chosen one, by the item's id
    std::vector<std::string> ownedVariantIds;
    bool variantsSupported = false;
    std::string userUuid;
    ItemIds equipped;
    std::vector<InventoryItem> inventory;
};

/// The service nests each item in its entry; the page gets the members of both in one object.
void write_flat_inventory(json::Writer& writer, const void* user_cosmetics);

} // namespace cosmetics

template <>
struct json::Describe<cosmetics::CosmeticItem> {
    using R = cosmetics::CosmeticItem;
    static constexpr Field fields[] = {
        remainder<&R::extra>(),   field<&R::id>(),
        field<&R::slot>(),        field<&R::name>(),
        field<&R::description>(), field<&R::imageUrl>(),
        field<&R::creatorUuid>(), field<&R::isPublic>(),
        field<&R::categoryId>(),  field<&R::moderationStatus>(),
        field<&R::createdAt>(),
    };
    static constexpr Info info = Info{"CosmeticItem", fields}.only_as_object();
};

template <>
struct json::Describe<cosmetics::InventoryItem> {
    using R = cosmetics::InventoryItem;
    static constexpr Field fields[] = {field<&R::item>(), field<&R::acquiredVia>(), field<&R::acquiredAt>()};
    static constexpr Info info{"InventoryItemWire", fields};
};

template <>
struct json::Describe<cosmetics::UserCosmeticsV2> {
    using R = cosmetics::UserCosmeticsV2;
    static constexpr Field flat_inventory = [] {
        Field inventory = field<&R::inventory>();
        inventory.write = cosmetics::write_flat_inventory;
        inventory.type = type_of<std::vector<cosmetics::CosmeticItem>>;
        return inventory;
    }();
    static constexpr Field fields[] = {
        field<&R::avatarPolicies>().defaulted(),
        field<&R::variants>().defaulted(),
        field<&R::ownedVariantIds>().defaulted(),
        field<&R::variantsSupported>().defaulted(),
        field<&R::userUuid>(),
        field<&R::equipped>(),
        flat_inventory,
    };
    static constexpr Info info{"UserCosmeticsV2", fields};
};
