// What the store has for sale, and what the user has to pay with.
#pragma once

#include "core/json/records.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace store {

// Related members stand side by side, such as instrumentType and instrumentTypes or
// requiredCapability and requiredCapabilities: nothing here merges them or derives one from the
// other, so a reader has to look at both. An optional member tells a missing value from an empty
// one, which the plain strings, lists and flags can't. A new member needs a line in
// Describe<StoreItem> too, or its key counts as unknown and lands in `extra`.
struct StoreItem {
    json::Object extra; // the keys that we don't know; page and game get them as they came
    std::optional<bool> purchasable;
    std::optional<std::string> membershipTier;
    std::optional<std::string> songId;
    std::optional<std::string> instrumentType;
    std::optional<std::vector<std::string>> instrumentTypes;
    std::optional<std::uint64_t> durationMs;
    std::string id;
    std::string name;
    std::string description;
    std::uint64_t price = 0; // in coins
    std::string category;
    std::string rarity;
    bool featured = false;
    bool premiumOnly = false;
    bool supporterOnly = false;
    std::optional<std::string> requiredCapability;
    std::optional<std::vector<std::string>> requiredCapabilities;
    bool owned = false;
    bool purchased = false;
    std::vector<std::string> entitlementKeys;
    bool configured = false;
    bool isBundle = false;
    std::vector<std::string> bundleItems;
    std::optional<std::string> previewColor;
    std::optional<std::string> emoji;
};

// The percentages are separate numbers: nothing here adds them up, compares totalBonusPercent with
// the others or applies them to the balance. As optionals they tell an unknown bonus from one of
// 0.
struct StoreWallet {
    std::uint64_t balance = 0; // in coins
    std::optional<std::string> currency;
    std::optional<std::uint32_t> bonusPercent;
    std::optional<std::uint32_t> premiumBonusPercent;
    std::optional<std::uint32_t> supporterBonusPercent;
    std::optional<std::uint32_t> totalBonusPercent;
};

/// Unlike the other optional fields, null reads as false. An item without the key is written without it.
constexpr json::Field purchasable_field() {
    json::Field field = json::field<&StoreItem::purchasable>().left_out_when_empty();
    // emplace(false) runs before the look for null, so a key that is there leaves a value in
    // either case: null gives false, true gives true. Without the key the optional stays empty,
    // and that is what leaves it out again on writing.
    field.read = [](json::Reader& reader, void* item) {
        bool& purchasable = static_cast<StoreItem*>(item)->purchasable.emplace(false);
        if (!reader.take_null()) json::read(reader, purchasable);
    };
    return field;
}

} // namespace store

template <>
struct json::Describe<store::StoreItem> {
    using R = store::StoreItem;
    // Members with an initialiser of their own are marked defaulted, except price; so are the two
    // plain lists. The plain strings and the price are not.
    static constexpr Field fields[] = {
        remainder<&R::extra>(),
        store::purchasable_field(),
        field<&R::membershipTier>(),
        field<&R::songId>(),
        field<&R::instrumentType>(),
        field<&R::instrumentTypes>(),
        field<&R::durationMs>(),
        field<&R::id>(),
        field<&R::name>(),
        field<&R::description>(),
        field<&R::price>(),
        field<&R::category>(),
        field<&R::rarity>(),
        field<&R::featured>().defaulted(),
        field<&R::premiumOnly>().defaulted(),
        field<&R::supporterOnly>().defaulted(),
        field<&R::requiredCapability>(),
        field<&R::requiredCapabilities>(),
        field<&R::owned>().defaulted(),
        field<&R::purchased>().defaulted(),
        field<&R::entitlementKeys>().defaulted(),
        field<&R::configured>().defaulted(),
        field<&R::isBundle>().defaulted(),
        field<&R::bundleItems>().defaulted(),
        field<&R::previewColor>(),
        field<&R::emoji>(),
    };
    static constexpr Info info = Info{"StoreItem", fields}.only_as_object();
};

template <>
struct json::Describe<store::StoreWallet> {
    using R = store::StoreWallet;
    // balance is the one field without the mark. There is no remainder here as there is for
    // StoreItem, so a wallet has no place for further keys.
    static constexpr Field fields[] = {
        field<&R::balance>(),
        field<&R::currency>().defaulted(),
        field<&R::bonusPercent>().defaulted(),
        field<&R::premiumBonusPercent>().defaulted(),
        field<&R::supporterBonusPercent>().defaulted(),
        field<&R::totalBonusPercent>().defaulted(),
    };
    static constexpr Info info{"StoreWallet", fields};
};
