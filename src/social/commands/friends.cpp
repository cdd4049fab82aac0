// Friends, requests for friendship, blocks, and the search for users.
#include "social/commands/topics.h"

#include "core/tasks/tasks.h"
#include "social/social_connection.h"

namespace {

struct SocialPresence {
    std::string status;
    std::optional<std::string> server;
};

struct FriendEntry {
    SocialUser user;
    std::optional<SocialPresence> presence;
    std::string since;
};

struct IncomingRequest {
    std::string id;
    SocialUser fromUser;
    std::string createdAt;
};

struct OutgoingRequest {
    std::string id;
    SocialUser toUser;
    std::string createdAt;
};

struct SocialOverview {
    std::vector<FriendEntry> friends;
    std::vector<IncomingRequest> incoming;
    std::vector<OutgoingRequest> outgoing;
    SocialProfile me;
};

struct BlockedUser {
    SocialUser user;
    std::string blockedAt;
};

} // namespace

template <>
struct json::Describe<SocialPresence> {
    using R = SocialPresence;
    static constexpr Field fields[] = {
        field<&R::status>(),
        field<&R::server>(),
    };
    static constexpr Info info{"SocialPresence", fields};
};

template <>
struct json::Describe<FriendEntry> {
    using R = FriendEntry;
    static constexpr Field fields[] = {
        field<&R::user>(),
        field<&R::presence>(),
        field<&R::since>(),
    };
    static constexpr Info info{"FriendEntry", fields};
};

template <>
struct json::Describe<IncomingRequest> {
    using R = IncomingRequest;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::fromUser>(),
        field<&R::createdAt>(),
    };
    static constexpr Info info{"IncomingRequest", fields};
};

template <>
struct json::Describe<OutgoingRequest> {
    using R = OutgoingRequest;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::toUser>(),
        field<&R::createdAt>(),
    };
    static constexpr Info info{"OutgoingRequest", fields};
};

template <>
struct json::Describe<SocialOverview> {
    using R = SocialOverview;
    static constexpr Field fields[] = {
        field<&R::friends>(),
        field<&R::incoming>(),
        field<&R::outgoing>(),
        field<&R::me>(),
    };
    static constexpr Info info{"SocialOverview", fields};
};

template <>
struct json::Describe<BlockedUser> {
    using R = BlockedUser;
    static constexpr Field fields[] = {
        field<&R::user>(),
        field<&R::blockedAt>(),
    };
    static constexpr Info info{"BlockedUser", fields};
};

namespace {

SocialOverview fetch_social_overview(SocialApi& api, SocialConnection& connection, std::stop_token stop) {
    api.fresh_tokens(stop); // once for all four, so that a session that has run out is told as that
    constexpr http::Admission awaited = http::Admission::awaited;
    SocialOverview overview;
    const std::function<void()> reads[] = {
        [&] { overview.friends = api.get<std::vector<FriendEntry>>("/friends", stop, awaited); },
        [&] {
            overview.incoming =
                api.get<std::vector<IncomingRequest>>("/friends/requests/incoming", stop, awaited);
        },
        [&] {
            overview.outgoing =
                api.get<std::vector<OutgoingRequest>>("/friends/requests/outgoing", stop, awaited);
        },
        [&] { overview.me = connection.fetch_my_social_profile(stop); },
    };
    // All run to their end, and of those that fail the first in the list decides.
    std::exception_ptr failures[std::size(reads)];
    run_parallel(std::size(reads), std::size(reads), stop, [&](std::size_t index, std::stop_token) {
        try {
            reads[index]();
        } catch (const Error&) {
            failures[index] = std::current_exception();
        }
    });
    for (const std::exception_ptr& failure : failures) {
        if (failure) std::rethrow_exception(failure);
    }
    return overview;
}

} // namespace

void social::add_friend_commands(Commands& commands, SocialApi& api, SocialConnection& connection) {
    commands.add("social_get_friends_data", {},
                 [&](std::stop_token stop) { return fetch_social_overview(api, connection, stop); });
    commands.add("social_search_users", {"query"}, [&](std::stop_token stop, std::string query) {
        return search_users(api, "/users/search?q={}&limit=10", query, stop);
    });

    commands.add("social_send_friend_request", {"toUserId"},
                 [&](std::stop_token stop, std::string to_user_id) {
                     api.post("/friends/requests", json::Object{{"toUserId", to_user_id}}, stop);
                 });
    commands.add("social_accept_friend_request", {"requestId"},
                 [&](std::stop_token stop, std::string request_id) {
                     api.post(api_path("/friends/requests/{}/accept", {request_id}), stop);
                 });
    commands.add("social_reject_friend_request", {"requestId"},
                 [&](std::stop_token stop, std::string request_id) {
                     api.post(api_path("/friends/requests/{}/reject", {request_id}), stop);
                 });
    commands.add("social_cancel_friend_request", {"requestId"},
                 [&](std::stop_token stop, std::string request_id) {
                     api.remove(api_path("/friends/requests/{}", {request_id}), stop);
                 });
    commands.add("social_remove_friend", {"userId"}, [&](std::stop_token stop, std::string user_id) {
        api.remove(api_path("/friends/{}", {user_id}), stop);
    });

    commands.add("social_get_blocked_users", {},
                 [&](std::stop_token stop) { return api.get<std::vector<BlockedUser>>("/blocks", stop); });
    commands
        .add("social_block_user", {"userId"},
             [&](std::stop_token stop, std::string user_id) {
                 api.post("/blocks", json::Object{{"userId", user_id}}, stop);
             })
        .in_order("block", {"userId"});
    commands
        .add("social_unblock_user", {"userId"},
             [&](std::stop_token stop, std::string user_id) {
                 api.remove(api_path("/blocks/{}", {user_id}), stop);
             })
        .in_order("block", {"userId"});
}
