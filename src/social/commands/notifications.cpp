// What the backend has to tell the user.
#include "social/commands/topics.h"

namespace {

// One entry of the list that the page gets. The unnamed fields in its description go by their
// member's name, so renaming a member here also changes the JSON key.
struct SocialNotification {
    std::string id;
    std::string kind;
    json::Value payload;
    json::Object extra; // the keys that we don't know
    bool read = false;
    std::string createdAt;
};

/// The whole answer: it comes in no envelope.
struct NotificationPage {
    std::vector<SocialNotification> data;
    std::optional<std::string> cursor;
};

} // namespace

template <>
struct json::Describe<SocialNotification> {
    using R = SocialNotification;
    // The kind is read from "type" or from "kind" but always written as "kind". So {"type": "x",
    // "foo": 1} reaches the page as kind "x", with foo kept through the remainder.
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::kind>("type").also("kind").written_as("kind"),
        field<&R::payload>().defaulted(),
        remainder<&R::extra>(),
        field<&R::read>(),
        field<&R::createdAt>(),
    };
    static constexpr Info info = Info{"SocialNotification", fields}.only_as_object();
};

template <>
struct json::Describe<NotificationPage> {
    using R = NotificationPage;
    static constexpr Field fields[] = {
        field<&R::data>(),
        field<&R::cursor>(),
    };
    static constexpr Info info{"NotificationPage", fields};
};

namespace {

/// Unlike the other reads it is sent only once, and tells a refusal by its status alone.
std::vector<SocialNotification> get_notifications(SocialApi& api, bool unread_only, std::stop_token stop) {
    // What send() returns still has its status unjudged, so the check must come before the body is
    // read. Otherwise the body of a refusal would be parsed as a page of notifications.
    http::Response response = api.send(
        {.url = unread_only ? "/notifications?unreadOnly=true&limit=50" : "/notifications?limit=50"}, stop);
    // A status of 503 gives "Fehler 503"; the body is not looked at.
    if (!response.ok()) throw Error("Fehler " + std::to_string(response.status()));
    return SocialApi::read_body<NotificationPage>(response).data;
}

} // namespace

void social::add_notification_commands(Commands& commands, SocialApi& api) {
    commands.add("social_get_notifications", {"unreadOnly"},
                 [&](std::stop_token stop, std::optional<bool> unread_only) {
                     // A missing flag counts as false, which asks for read and unread ones alike,
                     // 50 at most.
                     return get_notifications(api, unread_only.value_or(false), stop);
                 });
    commands.add("social_mark_notification_read", {"notificationId"},
                 [&](std::stop_token stop, std::string notification_id) {
                     api.post(api_path("/notifications/{}/read", {notification_id}), stop);
                 });
    commands.add("social_mark_all_notifications_read", {},
                 [&](std::stop_token stop) { api.post("/notifications/read-all", stop); });
}
