// Messages between two users, and those in a party.
#include "social/commands/topics.h"

namespace {

struct ChatMessage {
    std::string id;
    std::string senderId;
    std::optional<SocialUser> sender;
    std::string content;
    std::string createdAt;
};

struct MessagePage {
    std::vector<ChatMessage> messages;
    bool hasMore = false; // there are older ones
};

struct LastMessage {
    std::string content;
    std::string senderId;
};

struct Conversation {
    SocialUser peer;
    std::optional<LastMessage> lastMessage;
    std::optional<std::string> lastAt;
    std::uint32_t unreadCount = 0;
};

struct UnreadMessages {
    std::uint32_t unreadCount = 0;
};

} // namespace

template <>
struct json::Describe<ChatMessage> {
    using R = ChatMessage;
    static constexpr Field fields[] = {
        field<&R::id>(),      field<&R::senderId>(),  field<&R::sender>(),
        field<&R::content>(), field<&R::createdAt>(),
    };
    static constexpr Info info{"ChatMessage", fields};
};

template <>
struct json::Describe<MessagePage> {
    using R = MessagePage;
    static constexpr Field fields[] = {
        field<&R::messages>(),
        field<&R::hasMore>(),
    };
    static constexpr Info info{"MessagePage", fields};
};

template <>
struct json::Describe<LastMessage> {
    using R = LastMessage;
    static constexpr Field fields[] = {
        field<&R::content>(),
        field<&R::senderId>(),
    };
    static constexpr Info info{"LastMessage", fields};
};

template <>
struct json::Describe<Conversation> {
    using R = Conversation;
    static constexpr Field fields[] = {
        field<&R::peer>(),
        field<&R::lastMessage>(),
        field<&R::lastAt>(),
        field<&R::unreadCount>(),
    };
    static constexpr Info info{"Conversation", fields};
};

template <>
struct json::Describe<UnreadMessages> {
    using R = UnreadMessages;
    static constexpr Field fields[] = {
        field<&R::unreadCount>(),
    };
    static constexpr Info info{"Resp", fields};
};

namespace {

/// The newest messages, or those before the backend's mark.
MessagePage get_history(SocialApi& api, const std::string& path, const std::optional<std::string>& before,
                        std::stop_token stop) {
    return api.get<MessagePage>(path + (before ? api_path("?before={}&limit=50", {*before}) : "?limit=50"),
                                stop);
}

} // namespace

void social::add_message_commands(Commands& commands, SocialApi& api) {
    commands.add("social_get_unread_count", {}, [&](std::stop_token stop) {
        return api.get<UnreadMessages>("/messages/unread", stop).unreadCount;
    });
    commands.add("social_get_conversations", {}, [&](std::stop_token stop) {
        return api.get<std::vector<Conversation>>("/messages/conversations", stop);
    });
    commands.add("social_get_dm_history", {"userId", "before"},
                 [&](std::stop_token stop, std::string user_id, std::optional<std::string> before) {
                     return get_history(api, api_path("/messages/{}", {user_id}), before, stop);
                 });
    commands.add("social_mark_dm_read", {"userId"}, [&](std::stop_token stop, std::string user_id) {
        api.post(api_path("/messages/{}/read", {user_id}), stop);
    });
    commands.add("social_send_dm", {"toUserId", "content"},
                 [&](std::stop_token stop, std::string to_user_id, std::string content) {
                     return api.post<ChatMessage>(
                         "/messages", json::Object{{"content", content}, {"toUserId", to_user_id}}, stop);
                 });

    commands.add("social_get_party_messages", {"partyId", "before"},
                 [&](std::stop_token stop, std::string party_id, std::optional<std::string> before) {
                     return get_history(api, api_path("/parties/{}/messages", {party_id}), before, stop);
                 });
    commands.add("social_send_party_message", {"partyId", "content"},
                 [&](std::stop_token stop, std::string party_id, std::string content) {
                     return api.post<ChatMessage>(api_path("/parties/{}/messages", {party_id}),
                                                  json::Object{{"content", content}}, stop);
                 });
}
