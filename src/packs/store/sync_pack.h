// A pack as sync-packs.json lists it: its name, the profiles that are linked to it, and what is compared
// between them. The strategy and the policies are only kept for the page.
#pragma once

#include "core/json/records.h"

#include <algorithm>

namespace packs {

enum class ConflictStrategy { newest_wins, manual };
enum class ModPolicyMode { latest, pinned, disabled };
enum class SyncCategory { worlds, configs, waypoints, screenshots, packs, options };

struct SyncCategories {
    bool worlds = false, configs = false, waypoints = false, screenshots = false, packs = false,
         options = false;

    /// In the order of SyncCategory.
    std::vector<SyncCategory> enabled() const {
        std::vector<SyncCategory> categories;
        int number = 0;
        for (const bool is_on : {worlds, configs, waypoints, screenshots, packs, options}) {
            if (is_on) categories.push_back(static_cast<SyncCategory>(number));
            ++number;
        }
        return categories;
    }
};

struct ModPolicy {
    std::string key; // by which a mod is known across profiles
    std::string displayName;
    ModPolicyMode mode = ModPolicyMode::latest;
    std::optional<std::string> pinnedFilename;
};

struct SyncPack {
    std::string id; // names its folders; compared byte for byte
    std::string name;
    std::vector<std::string> profileIds; // in the order in which they were linked
    SyncCategories categories{.configs = true, .waypoints = true, .options = true};
    ConflictStrategy conflictStrategy = ConflictStrategy::newest_wins;
    bool backupBeforeSync = true;
    bool manageMods = false;
    std::vector<ModPolicy> modPolicies;
    std::string createdAt; // Unix seconds
    std::optional<std::string> lastSyncAt;

    bool links(const std::string& profile_id) const { return std::ranges::count(profileIds, profile_id) > 0; }
};

} // namespace packs

template <>
struct json::Describe<packs::ConflictStrategy> {
    static constexpr std::string_view names[] = {"newestWins", "manual"};
};

template <>
struct json::Describe<packs::ModPolicyMode> {
    static constexpr std::string_view names[] = {"latest", "pinned", "disabled"};
};

template <>
struct json::Describe<packs::SyncCategory> {
    static constexpr std::string_view names[] = {"worlds",      "configs", "waypoints",
                                                 "screenshots", "packs",   "options"};
};

template <>
struct json::Describe<packs::SyncCategories> {
    using R = packs::SyncCategories;
    static constexpr Field fields[] = {
        field<&R::worlds>().defaulted(),    field<&R::configs>().defaulted(),
        field<&R::waypoints>().defaulted(), field<&R::screenshots>().defaulted(),
        field<&R::packs>().defaulted(),     field<&R::options>().defaulted(),
    };
    static constexpr Info info{"SyncCategories", fields};
};

template <>
struct json::Describe<packs::ModPolicy> {
    using R = packs::ModPolicy;
    static constexpr Field fields[] = {
        field<&R::key>(),
        field<&R::displayName>().defaulted(),
        field<&R::mode>(),
        field<&R::pinnedFilename>().defaulted(),
    };
    static constexpr Info info{"ModPolicy", fields};
};

template <>
struct json::Describe<packs::SyncPack> {
    using R = packs::SyncPack;
    /// The default set is for a pack that names no categories at all;
    /// of those it names, an absent one is off.
    static constexpr Field categories = [] {
        Field made = field<&R::categories>().defaulted();
        made.read = [](Reader& reader, void* pack) { read(reader, static_cast<R*>(pack)->categories = {}); };
        return made;
    }();
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::name>(),
        field<&R::profileIds>(),
        categories,
        field<&R::conflictStrategy>().defaulted(),
        field<&R::backupBeforeSync>().defaulted(),
        field<&R::manageMods>().defaulted(),
        field<&R::modPolicies>().defaulted(),
        field<&R::createdAt>(),
        field<&R::lastSyncAt>().defaulted(),
    };
    static constexpr Info info{"SyncPack", fields};
};
