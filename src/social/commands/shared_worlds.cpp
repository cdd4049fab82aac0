// Worlds that one user hosts for others through the backend's relay; the backend calls them sessions.
#include "social/commands/topics.h"

namespace {

// The role is kept as the text that the backend sends; no code here checks it against a list.
struct SessionMember {
    SocialUser user;
    std::string role;
    std::string joinedAt;
};

// Only the id is certain. Version and hash can each be empty on their own, so test both before
// use.
struct HostedSessionModpack {
    std::string id;
    std::optional<std::string> version;
    std::optional<std::string> hash;
};

// The full record of a session. Asking for one's own, joining by id or code, updating and
// accepting an invitation all answer with it, so its description must fit each of these answers.
struct HostedSession {
    std::string id;
    std::string hostId;
    SocialUser host;
    // May be empty, as may relayOtp below. The relay file commands take both as plain strings, so
    // they have to be there before the page can pass them on.
    std::optional<std::string> joinCode;
    std::optional<std::string> title;
    std::string visibility;
    std::uint32_t maxPlayers = 0;
    // Empty when the session names no modpack. The friends' list and the invitations carry just a
    // modpackId instead of this record.
    std::optional<HostedSessionModpack> modpack;
    std::optional<std::string> loader;
    std::optional<std::string> mcVersion;
    std::string relayRegion;
    std::string status;
    std::string createdAt;
    std::vector<SessionMember> members;
    // Comes as a number of its own and is not counted from the members here, so do not take the
    // two for equal.
    std::uint32_t playerCount = 0;
    std::optional<std::string> relayOtp; // the user's credential at the relay
};

// The answer to a reconnect. Unlike in HostedSession neither string is optional: with the session
// id, which the caller already has, they are the three values that the relay file commands take.
struct RelayToken {
    std::string relayOtp;
    std::string joinCode;
};

/// A friend's session.
struct HostedSessionSummary {
    // This is the id to join by. The record has neither join code nor relay credential; those can
    // come only with the HostedSession that a join returns.
    std::string id;
    SocialUser host;
    std::optional<std::string> title;
    std::string visibility;
    std::uint32_t maxPlayers = 0;
    std::uint32_t playerCount = 0;
    std::optional<std::string> mcVersion;
    std::optional<std::string> loader;
    std::optional<std::string> modpackId;
    std::string createdAt;
};

/// As the invited user sees it.
struct SessionInvite {
    std::string id;
    // The session, whereas id above names the invitation. Accepting and rejecting go by the
    // invitation's id.
    std::string sessionId;
    SocialUser fromUser;
    std::optional<std::string> title;
    std::optional<std::string> mcVersion;
    std::optional<std::string> loader;
    std::optional<std::string> modpackId;
    std::uint32_t playerCount = 0;
    std::uint32_t maxPlayers = 0;
    std::string expiresAt;
    std::string createdAt;
};

/// As the host sees it.
struct PendingSessionInvite {
    std::string id;
    SocialUser toUser;
    // The sender is a bare id here and the invited user a whole record, the reverse of
    // SessionInvite.
    std::string fromUserId;
    // Passed on as text. Nothing here filters by it, so the page gets the list just as the backend
    // sent it.
    std::string status;
    std::string expiresAt;
    std::string createdAt;
};

} // namespace

template <>
struct json::Describe<SessionMember> {
    using R = SessionMember;
    static constexpr Field fields[] = {
        field<&R::user>(),
        field<&R::role>(),
        field<&R::joinedAt>(),
    };
    static constexpr Info info{"SessionMember", fields};
};

template <>
struct json::Describe<HostedSessionModpack> {
    using R = HostedSessionModpack;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::version>(),
        field<&R::hash>(),
    };
    static constexpr Info info{"HostedSessionModpack", fields};
};

template <>
struct json::Describe<HostedSession> {
    using R = HostedSession;
    // Keys come from the member names. A new member of the struct also needs an entry here, or it
    // keeps its initial value whatever the backend sends.
    static constexpr Field fields[] = {
        field<&R::id>(),        field<&R::hostId>(),     field<&R::host>(),        field<&R::joinCode>(),
        field<&R::title>(),     field<&R::visibility>(), field<&R::maxPlayers>(),  field<&R::modpack>(),
        field<&R::loader>(),    field<&R::mcVersion>(),  field<&R::relayRegion>(), field<&R::status>(),
        field<&R::createdAt>(), field<&R::members>(),    field<&R::playerCount>(), field<&R::relayOtp>(),
    };
    static constexpr Info info{"HostedSession", fields};
};

template <>
struct json::Describe<RelayToken> {
    using R = RelayToken;
    static constexpr Field fields[] = {
        field<&R::relayOtp>(),
        field<&R::joinCode>(),
    };
    static constexpr Info info{"RelayToken", fields};
};

template <>
struct json::Describe<HostedSessionSummary> {
    using R = HostedSessionSummary;
    static constexpr Field fields[] = {
        field<&R::id>(),         field<&R::host>(),        field<&R::title>(),     field<&R::visibility>(),
        field<&R::maxPlayers>(), field<&R::playerCount>(), field<&R::mcVersion>(), field<&R::loader>(),
        field<&R::modpackId>(),  field<&R::createdAt>(),
    };
    static constexpr Info info{"HostedSessionSummary", fields};
};

template <>
struct json::Describe<SessionInvite> {
    using R = SessionInvite;
    static constexpr Field fields[] = {
        field<&R::id>(),         field<&R::sessionId>(), field<&R::fromUser>(),  field<&R::title>(),
        field<&R::mcVersion>(),  field<&R::loader>(),    field<&R::modpackId>(), field<&R::playerCount>(),
        field<&R::maxPlayers>(), field<&R::expiresAt>(), field<&R::createdAt>(),
    };
    static constexpr Info info{"SessionInvite", fields};
};

template <>
struct json::Describe<PendingSessionInvite> {
    using R = PendingSessionInvite;
    static constexpr Field fields[] = {
        field<&R::id>(),     field<&R::toUser>(),    field<&R::fromUserId>(),
        field<&R::status>(), field<&R::expiresAt>(), field<&R::createdAt>(),
    };
    static constexpr Info info{"PendingSessionInvite", fields};
};

// As the handlers keep a reference to api, it must live as long as the commands do.
void social::add_shared_world_commands(Commands& commands, SocialApi& api) {
    // No session of one's own is no error: null data becomes an empty optional.
    commands.add("social_get_my_session", {},
                 [&](std::stop_token stop) { return get_if_any<HostedSession>(api, "/sessions/@me", stop); });
    commands.add("social_get_friend_sessions", {}, [&](std::stop_token stop) {
        return api.get<std::vector<HostedSessionSummary>>("/sessions/friends", stop);
    });
    commands.add("social_join_session_by_id", {"sessionId"},
                 [&](std::stop_token stop, std::string session_id) {
                     // The id is part of the path, while a join by code sends the code in the body
                     // to a fixed path. Both answer with the same record.
                     return api.post<HostedSession>(api_path("/sessions/{}/join", {session_id}), stop);
                 });
    commands.add("social_join_by_code", {"code"}, [&](std::stop_token stop, std::string code) {
        return api.post<HostedSession>("/sessions/join", json::Object{{"code", code}}, stop);
    });
    commands.add("social_reconnect_session", {"sessionId"},
                 [&](std::stop_token stop, std::string session_id) {
                     // Returns just the credentials and not the session, so the page has to keep
                     // what it knows of the session or ask again.
                     return api.post<RelayToken>(api_path("/sessions/{}/reconnect", {session_id}), stop);
                 });
    // Leaving is a post below the session; closing, further down, deletes the session itself.
    commands.add("social_leave_session", {"sessionId"}, [&](std::stop_token stop, std::string session_id) {
        api.post(api_path("/sessions/{}/leave", {session_id}), stop);
    });

    // What the host does.
    commands
        .add("social_update_session", {"sessionId", "title", "visibility", "maxPlayers"},
             [&](std::stop_token stop, std::string session_id, std::optional<std::string> title,
                 std::string visibility, std::uint32_t max_players) {
                 // All three keys are in the body each time, also the title when none is given.
                 // Unlike a profile change this is no partial update: to alter only maxPlayers
                 // from 4 to 8, the caller must repeat the present title and visibility.
                 const json::Object body = {{"maxPlayers", max_players},
                                            {"title", json::to_json_value(title)},
                                            {"visibility", visibility}};
                 // The changed session is returned. Updates are ordered by session, so of two
                 // quick changes to one world the later one is also sent later and its values
                 // stand.
                 return api.patch<HostedSession>(api_path("/sessions/{}", {session_id}), body, stop);
             })
        .in_order("shared world", {"sessionId"});
    commands.add("social_close_session", {"sessionId"}, [&](std::stop_token stop, std::string session_id) {
        api.remove(api_path("/sessions/{}", {session_id}), stop);
    });
    commands.add("social_kick_from_session", {"sessionId", "userId"},
                 [&](std::stop_token stop, std::string session_id, std::string user_id) {
                     // The ids fill the two "{}" from left to right: the session first, then the
                     // user. Both are strings, so a swap would compile and address the wrong
                     // thing.
                     api.post(api_path("/sessions/{}/kick/{}", {session_id, user_id}), json::Object(), stop);
                 });
    commands.add("social_ban_from_session", {"sessionId", "userId", "reason"},
                 [&](std::stop_token stop, std::string session_id, std::string user_id,
                     std::optional<std::string> reason) {
                     // The reason key is sent even when the host gives none, so the body keeps the
                     // same shape. A kick has no reason and sends an empty object.
                     api.post(api_path("/sessions/{}/ban/{}", {session_id, user_id}),
                              json::Object{{"reason", json::to_json_value(reason)}}, stop);
                 });

    // Invitations.
    commands.add("social_invite_friend_to_session", {"sessionId", "toUserId"},
                 [&](std::stop_token stop, std::string session_id, std::string to_user_id) {
                     api.post(api_path("/sessions/{}/invite", {session_id}),
                              json::Object{{"toUserId", to_user_id}}, stop);
                 });
    // The host's view of one session's invitations. The command for one's own invitations below
    // takes no id and returns the other record, SessionInvite.
    commands.add("social_get_pending_session_invites", {"sessionId"},
                 [&](std::stop_token stop, std::string session_id) {
                     return api.get<std::vector<PendingSessionInvite>>(
                         api_path("/sessions/{}/invites", {session_id}), stop);
                 });
    commands.add("social_revoke_session_invite", {"sessionId", "inviteId"},
                 [&](std::stop_token stop, std::string session_id, std::string invite_id) {
                     // An invitation is addressed below its session here, so both ids are needed,
                     // the session's first. The invited user's commands need the invitation's id
                     // alone.
                     api.remove(api_path("/sessions/{}/invites/{}", {session_id, invite_id}), stop);
                 });
    commands.add("social_get_my_session_invites", {}, [&](std::stop_token stop) {
        return api.get<std::vector<SessionInvite>>("/session-invites/@me", stop);
    });
    commands.add(
        "social_accept_session_invite", {"inviteId"}, [&](std::stop_token stop, std::string invite_id) {
            // Gives the same record as a join, so the page can go on from here as it does after
            // joining.
            return api.post<HostedSession>(api_path("/session-invites/{}/accept", {invite_id}), stop);
        });
    commands.add("social_reject_session_invite", {"inviteId"},
                 [&](std::stop_token stop, std::string invite_id) {
                     api.post(api_path("/session-invites/{}/reject", {invite_id}), stop);
                 });
}
