// How the social backend speaks of people. Its successful answers are an object whose `data` is the record
// that was asked for.
#pragma once

#include "core/json/records.h"
#include "core/text/text.h"

#include <optional>
#include <string>
#include <vector>

// Readers name the record they expect as T and take `data` out of the result, so that one
// description serves every record. change_store, for instance, reads an Envelope<T> and hands on
// only the T.
template <class T>
struct Envelope {
    T data{};
};

template <class T>
struct json::Describe<Envelope<T>> {
    static constexpr Field fields[] = {field<&Envelope<T>::data>()};
    static constexpr Info info{"Envelope", fields};
};

struct SocialUser {
    std::string id;
    std::string username;
    std::string displayName; // the username when the user chose none
    std::optional<std::string> avatarUrl;

    bool operator==(const SocialUser&) const = default;
};

// Named in the description below as the conversion of a user that was read. A name of blanks
// counts as none: "  " with the username "player7" becomes "player7". The username itself isn't
// checked, so a blank one would be taken over as it is.
inline void social_user_from_wire(SocialUser& user) {
    if (trim(user.displayName).empty()) user.displayName = user.username;
}

template <>
struct json::Describe<SocialUser> {
    using R = SocialUser;
    // Only displayName is marked optional, because the conversion has a replacement for it.
    // avatarUrl can be empty by its type.
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::username>(),
        field<&R::displayName>().optional(),
        field<&R::avatarUrl>(),
    };
    static constexpr Info info = Info{"SocialUserWire", fields}.converted_by<social_user_from_wire>();
};

/// Who sees and reaches the user: "everyone", "friends" or "nobody" for the first three, "public",
/// "community" or "private" for the visibilities.
struct PrivacySettings {
    // These first three have no default and are empty until they are read. The four below start
    // with a value, and the description marks just those four as defaulted; keep the two in step
    // when a field is added.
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
        field<&R::presence>(),
        field<&R::partyInvites>(),
        field<&R::messages>(),
        field<&R::profileVisibility>().defaulted(),
        field<&R::activityVisibility>().defaulted(),
        field<&R::showCosmetics>().defaulted(),
        field<&R::allowFriendRequests>().defaulted(),
    };
    static constexpr Info info{"PrivacySettings", fields};
};

/// Whether friends are not to see what the user plays.
inline bool is_activity_hidden(std::string_view presence, std::string_view activity_visibility) {
    // Either setting is enough: "nobody" hides the activity even with "public", and "private"
    // hides it even with "everyone". Other values hide nothing, and neither does an empty one.
    return presence == "nobody" || activity_visibility == "private";
}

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
        field<&R::id>(),
        field<&R::name>(),
        field<&R::color>(),
        field<&R::symbol>(),
    };
    static constexpr Info info{"ProfileBadge", fields};
};

/// The signed-in user's own profile.
struct SocialProfile {
    // The order of the badges counts when two profiles are compared, as vectors compare element by
    // element.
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

    // Compares all fields, the appearance and the privacy settings among them. A new field takes
    // part by itself, so its type needs an equality too.
    bool operator==(const SocialProfile&) const = default;
};

template <>
struct json::Describe<SocialProfile> {
    using R = SocialProfile;
    // What a user may leave open is marked as defaulted. A displayName of null becomes the empty
    // default, and no conversion puts the username in its place as for SocialUser, so whoever
    // shows the name must expect an empty one.
    static constexpr Field fields[] = {
        field<&R::badges>().defaulted(),
        field<&R::appearance>().defaulted(),
        field<&R::id>(),
        field<&R::username>(),
        field<&R::displayName>().defaulted().null_as_default(),
        field<&R::avatarUrl>(),
        field<&R::roleName>().defaulted(),
        field<&R::bio>().defaulted(),
        field<&R::accentColor>().defaulted(),
        field<&R::minecraftName>().defaulted(),
        field<&R::language>().defaulted(),
        field<&R::region>().defaulted(),
        field<&R::privacy>(),
    };
    static constexpr Info info{"SocialProfile", fields};
};
