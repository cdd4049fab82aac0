// What others see of a user and who may reach him: his profile, its appearance, his privacy.
#include "social/commands/topics.h"

#include "core/text/identifier.h"
#include "social/playing_activity.h"
#include "social/social_connection.h"

#include <set>

namespace {

/// Another user's profile.
struct PublicUserProfile {
    std::vector<ProfileBadge> badges;
    // Kept as raw JSON, so the styles known to check_appearance do not limit what can be shown of
    // others.
    json::Value appearance; // null when he chose none
    std::string id;
    std::string username;
    std::string displayName; // empty when he chose none
    std::optional<std::string> avatarUrl;
    std::optional<std::string> roleName;
    std::optional<std::string> bio;
    std::optional<std::string> accentColor;
    std::optional<std::string> createdAt;
};

} // namespace

template <>
struct json::Describe<PublicUserProfile> {
    using R = PublicUserProfile;
    // A display name that is missing or null becomes empty text, so readers test for empty and not
    // for null. Id and username have no such allowance.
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
        field<&R::createdAt>().defaulted(),
    };
    static constexpr Info info{"PublicUserProfile", fields};
};

namespace {

/// The backend keeps what a change leaves out.
template <class T>
void add_if_given(json::Object& body, const std::string& key, const std::optional<T>& value) {
    // The test is on the optional and not on its value. An empty string or a false was given and
    // is sent, so a bio of "" goes out as "", while a bio left out adds no key.
    if (value) body[key] = *value;
}

// Runs before the request and throws on the first broken rule, so a bad choice never reaches the
// backend.
void check_appearance(std::uint64_t revision, const std::string& style,
                      const std::vector<std::string>& badges) {
    // The page's numbers are doubles, exact for every integer only up to 2^53. 9007199254740993
    // would already arrive as 9007199254740992, so that value is refused too and 9007199254740991
    // is the largest to pass.
    constexpr std::uint64_t first_inexact = 1ull << 53; // as a number of the page
    const bool is_style = style == "royal" || style == "aurora" || style == "classic";
    // Five badges pass and six throw; none at all is allowed. The style must match exactly,
    // capitals included.
    if (revision >= first_inexact || !is_style || badges.size() > 5)
        throw Error("Ungültige Profilgestaltung.");
    // Holds views into the strings of the badges parameter, which outlives it, so no text is
    // copied.
    std::set<std::string_view> seen;
    for (const std::string& badge : badges) {
        // The insert tells of a duplicate: for "a", "b", "a" the third one finds its text already
        // there and throws.
        if (!is_plain_identifier(badge, "_.:-") || !seen.insert(badge).second)
            throw Error("Ungültige Abzeichenauswahl.");
    }
}

} // namespace

void social::add_user_profile_commands(Commands& commands, SocialApi& api, SocialConnection& connection,
                                       ActivityHeartbeat& activity) {
    commands.add("social_get_user_profile", {"userId"}, [&](std::stop_token stop, std::string user_id) {
        return api.get<PublicUserProfile>(api_path("/users/{}", {user_id}), stop);
    });
    commands.add("social_get_capabilities", {}, [&](std::stop_token stop) { return api.capabilities(stop); });

    using Text = std::optional<std::string>;
    const auto update_profile = [&](std::stop_token stop, Text display_name, Text bio, Text accent_color,
                                    Text language, Text region) {
        json::Object body;
        add_if_given(body, "displayName", display_name);
        add_if_given(body, "bio", bio);
        add_if_given(body, "accentColor", accent_color);
        add_if_given(body, "language", language);
        add_if_given(body, "region", region);
        // Sent even when nothing was given, with an empty object as body. The answer is the user's
        // profile after the request.
        return api.patch<SocialProfile>("/users/@me", body, stop);
    };
    commands
        .add("social_update_profile", {"displayName", "bio", "accentColor", "language", "region"},
             update_profile)
        .in_order("social profile");

    const auto update_privacy = [&](std::stop_token stop, std::string presence, std::string party_invites,
                                    std::string messages, Text profile_visibility, Text activity_visibility,
                                    std::optional<bool> show_cosmetics,
                                    std::optional<bool> allow_friend_requests) {
        // These three are required and go out each time. The four below are added only if the page
        // gave them.
        json::Object body = {{"presence", presence}, {"partyInvites", party_invites}, {"messages", messages}};
        add_if_given(body, "profileVisibility", profile_visibility);
        add_if_given(body, "activityVisibility", activity_visibility);
        add_if_given(body, "showCosmetics", show_cosmetics);
        add_if_given(body, "allowFriendRequests", allow_friend_requests);
        // Must come first: if the backend refuses, this throws and the shown activity stays
        // untouched.
        api.patch("/users/@me/privacy", body, stop);
        // Goes by what this call was given: an activity visibility that was left out is passed as
        // empty text.
        if (!is_activity_hidden(presence, activity_visibility.value_or(""))) return;
        // Takes back what others can see now, before the heartbeat is told. In the other order the
        // clearing would come after the heartbeat's news and could undo it.
        connection.clear_playing_activity(stop);
        activity.tell_latest_game(); // sees itself that nobody is to know, and keeps the game's session fresh
    };
    commands
        .add("social_update_privacy",
             {"presence", "partyInvites", "messages", "profileVisibility", "activityVisibility",
              "showCosmetics", "allowFriendRequests"},
             update_privacy)
        .in_order("privacy");

    commands.add("social_get_profile_appearance", {},
                 [&](std::stop_token stop) { return api.get<json::Value>("/users/@me/appearance", stop); });
    const auto update_appearance = [&](std::stop_token stop, std::uint64_t revision, std::string style,
                                       std::vector<std::string> badges) {
        // Stands before the body is built, so an invalid choice throws without a request.
        check_appearance(revision, style, badges);
        const json::Object body = {{"expectedRevision", revision},
                                   {"styleId", style},
                                   {"visibleBadgeIds", json::to_json_value(badges)}};
        // Unlike the privacy change this hands the backend's answer on to the page. The ordering
        // keeps two quick changes in the sequence in which they were made.
        return api.patch("/users/@me/appearance", body, stop);
    };
    commands
        .add("social_update_profile_appearance", {"expectedRevision", "styleId", "visibleBadgeIds"},
             update_appearance)
        .in_order("profile appearance");
}
