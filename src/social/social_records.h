// How the social backend speaks of people. Its successful answers are an object whose `data` is the record
// that was asked for.
#pragma once

#include "core/json/records.h"
#include "core/text/text.h"

#include <optional>
#include <string>
#include <vector>

template <class T>
struct Envelope {
    T data{};
};

template <class T>
struct json::Describe<Envelope<T>> {
    static constexpr Field fields[] = {field<&Envelope<T>::data>("data")};
    static constexpr Info info{"Envelope", fields};
};

struct SocialUser {
    std::string id;
    std::string username;
    std::string displayName; // the username when the user chose none
    std::optional<std::string> avatarUrl;

    bool operator==(const SocialUser&) const = default;
};

inline void social_user_from_wire(SocialUser& user) {
    if (trim(user.displayName).empty()) user.displayName = user.username;
}

template <>
struct json::Describe<SocialUser> {
    using R = SocialUser;
    static constexpr Field fields[] = {
        field<&R::id>("id"),
        field<&R::username>("username"),
        field<&R::displayName>("displayName").optional(),
        field<&R::avatarUrl>("avatarUrl"),
    };
    static constexpr Info info = Info{"SocialUserWire", fields}.converted_by<social_user_from_wire>();
};

/// Who sees and reaches the user: "everyone", "friends" or "nobody" for the first three, "public",
/// "community" or "private" for the visibilities.
struct PrivacySettings {
    std::string presence;
    std::string partyInvites;
    std::string messages;
    std::string profileVisibility = "community";
    std::string activityVisibility = "community";
    bool showCosmetics = true;
    bool allowFriendRequests = true;

    bool operator==(const PrivacySettings&) const = default;
};

template <>
struct json::Describe<PrivacySettings> {
    using R = PrivacySettings;
    static constexpr Field fields[] = {
        field<&R::presence>("presence"),
        field<&R::partyInvites>("partyInvites"),
        field<&R::messages>("messages"),
        field<&R::profileVisibility>("profileVisibility").defaulted(),
        field<&R::activityVisibility>("activityVisibility").defaulted(),
        field<&R::showCosmetics>("showCosmetics").defaulted(),
        field<&R::allowFriendRequests>("allowFriendRequests").defaulted(),
    };
    static constexpr Info info{"PrivacySettings", fields};
};

struct ProfileBadge {
    std::string id;
    std::string name;
    std::string color;
    std::string symbol;

    bool operator==(const ProfileBadge&) const = default;
};

template <>
struct json::Describe<ProfileBadge> {
    using R = ProfileBadge;
    static constexpr Field fields[] = {
        field<&R::id>("id"),
        field<&R::name>("name"),
        field<&R::color>("color"),
        field<&R::symbol>("symbol"),
    };
    static constexpr Info info{"ProfileBadge", fields};
};

/// The signed-in user's own profile.
struct SocialProfile {
    std::vector<ProfileBadge> badges;
    json::Value appearance; // null when he chose none
    std::string id;
    std::string username;
    std::string displayName;
    std::optional<std::string> avatarUrl;
    std::optional<std::string> roleName;
    std::optional<std::string> bio;
    std::optional<std::string> accentColor;
    std::optional<std::string> minecraftName;
    std::optional<std::string> language;
    std::optional<std::string> region;
    PrivacySettings privacy;

    bool operator==(const SocialProfile&) const = default;
};

template <>
struct json::Describe<SocialProfile> {
    using R = SocialProfile;
    static constexpr Field fields[] = {
        field<&R::badges>("badges").defaulted(),
        field<&R::appearance>("appearance").defaulted(),
        field<&R::id>("id"),
        field<&R::username>("username"),
        field<&R::displayName>("displayName").defaulted().null_as_default(),
        field<&R::avatarUrl>("avatarUrl"),
        field<&R::roleName>("roleName").defaulted(),
        field<&R::bio>("bio").defaulted(),
        field<&R::accentColor>("accentColor").defaulted(),
        field<&R::minecraftName>("minecraftName").defaulted(),
        field<&R::language>("language").defaulted(),
        field<&R::region>("region").defaulted(),
        field<&R::privacy>("privacy"),
    };
    static constexpr Info info{"SocialProfile", fields};
};
