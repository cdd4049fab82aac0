// Each command against answers that are written out here: what it sends, and what the page gets.
#include "app/launcher.h"
#include "app/rooms.h"
#include "social/backend_fixture.h"
#include "social/hosted_session.h"
#include "stand_ins/error_of.h"

#include <future>

using namespace std::chrono_literals;

namespace {

const std::string undecodable = "error decoding response body";
const std::string not_connected = "Nicht mit Social-Backend verbunden.";

/// A record as the backend sends it at the least, and as the page gets it.
struct Record {
    std::string sent, written;
    Record list() const { return {"[" + sent + "]", "[" + written + "]"}; }
};

/// Of a text as the page gets it, the backend leaves out what stands in «»; what stands in ‹› only it sends.
Record record(const std::string& both) {
    Record made;
    bool sent = true, written = true;
    for (std::string_view rest = both; !rest.empty();) {
        const std::string_view sign = first_characters(rest, 1);
        rest.remove_prefix(sign.size());
        if (sign == "«" || sign == "»") {
            sent = sign == "»";
        } else if (sign == "‹" || sign == "›") {
            written = sign == "›";
        } else {
            if (sent) made.sent += sign;
            if (written) made.written += sign;
        }
    }
    return made;
}

const std::string user =
    R"({"id":"u","username":"ben","displayName":"‹ ›«ben»"«,"avatarUrl":null»‹,"email":1›})";
const std::string message = R"({"id":"m","senderId":"u",«"sender":null,»"content":"c","createdAt":"t"})";
const Record page = record(R"({"messages":[)" + message + R"(],"hasMore":true})");
const Record party = record(R"({"id":"p","ownerId":"u","allowPings":true,"createdAt":"t","owner":)" + user +
                            R"(,"members":[{"user":)" + user + R"(,"joinedAt":"t"}]«,"maxMembers":null»})");
const Record world =
    record(R"({"id":"s","hostId":"u","host":)" + user +
           R"(,«"joinCode":null,"title":null,»"visibility":"v","maxPlayers":8,)"
           R"("modpack":{"id":"k"«,"version":null,"hash":null»},«"loader":null,"mcVersion":null,»)"
           R"("relayRegion":"eu","status":"open","createdAt":"t","members":[{"user":)" +
           user + R"(,"role":"host","joinedAt":"t"}],"playerCount":1«,"relayOtp":null»})");
const std::string profile_start =
    R"({«"badges":[],"appearance":null,»"id":"u","username":"ben"«,"displayName":"",)"
    R"("avatarUrl":null,"roleName":null,"bio":null,"accentColor":null»)";
const std::string own_profile =
    profile_start +
    R"(«,"minecraftName":null,"language":null,"region":null»,)"
    R"("privacy":{"presence":"a","partyInvites":"b","messages":"c"«,"profileVisibility":"community",)"
    R"("activityVisibility":"community","showCosmetics":true,"allowFriendRequests":true»}})";
const Record anything = record(R"({"a":[1,null]})");
const Record dropped = {R"({"a":1})", "null"};
const Record unread = {"", "null"}; // not even an envelope comes

struct Case {
    std::string command, request;
    Record answer;
};

// Every command gets all of these and takes its own.
const json::Object arguments = {
    {"userId", "u/?"},
    {"toUserId", "t ä"},
    {"requestId", "r#%"},
    {"partyId", "p/1"},
    {"sessionId", "s\n"},
    {"inviteId", ""},
    {"notificationId", "n/"},
    {"query", " ä+&~"},
    {"content", " "},
    {"code", " ab "},
    {"allowPings", false},
    {"visibility", "v"},
    {"maxPlayers", 4294967295u},
    {"role", ""},
    {"amount", UINT64_MAX},
    {"message", "m"},
    {"level", "l"},
    {"presence", "Nobody"},
    {"partyInvites", "b"},
    {"messages", "c"},
    {"expectedRevision", 0},
    {"styleId", "royal"},
    {"visibleBadgeIds", json::Array{"b", "a"}},
};
const std::string to_user = R"( {"toUserId":"t ä"})";

const Case cases[] = {
    {"social_get_user_profile", "GET /users/u%2F%3F",
     record(profile_start + R"(«,"createdAt":null»‹,"privacy":1›})")},
    {"social_update_profile", "PATCH /users/@me {}", record(own_profile)},
    {"social_update_privacy",
     R"(PATCH /users/@me/privacy {"messages":"c","partyInvites":"b","presence":"Nobody"})", dropped},
    {"social_get_profile_appearance", "GET /users/@me/appearance", anything},
    {"social_update_profile_appearance",
     R"(PATCH /users/@me/appearance {"expectedRevision":0,"styleId":"royal","visibleBadgeIds":["b","a"]})",
     anything},

    {"social_search_users", "GET /users/search?q=%20%C3%A4%2B%26~&limit=10", record(user).list()},
    {"social_send_friend_request", "POST /friends/requests" + to_user, dropped},
    {"social_accept_friend_request", "POST /friends/requests/r%23%25/accept", unread},
    {"social_reject_friend_request", "POST /friends/requests/r%23%25/reject", unread},
    {"social_cancel_friend_request", "DELETE /friends/requests/r%23%25", unread},
    {"social_remove_friend", "DELETE /friends/u%2F%3F", unread},
    {"social_get_blocked_users", "GET /blocks", record(R"([{"user":)" + user + R"(,"blockedAt":"t"}])")},
    {"social_block_user", R"(POST /blocks {"userId":"u/?"})", dropped},
    {"social_unblock_user", "DELETE /blocks/u%2F%3F", unread},

    {"social_get_unread_count", "GET /messages/unread", record(R"(‹{"unreadCount":›3‹}›)")},
    {"social_get_conversations", "GET /messages/conversations",
     record(R"([{"peer":)" + user +
            R"(,"lastMessage":{"content":"c","senderId":"u"},«"lastAt":null,»"unreadCount":2}])")},
    {"social_get_dm_history", "GET /messages/u%2F%3F?limit=50", page},
    {"social_mark_dm_read", "POST /messages/u%2F%3F/read", unread},
    {"social_send_dm", R"(POST /messages {"content":" ","toUserId":"t ä"})", record(message)},
    {"social_get_party_messages", "GET /parties/p%2F1/messages?limit=50", page},
    {"social_send_party_message", R"(POST /parties/p%2F1/messages {"content":" "})", record(message)},
    {"social_mark_notification_read", "POST /notifications/n%2F/read", unread},
    {"social_mark_all_notifications_read", "POST /notifications/read-all", unread},

    {"social_create_party", "POST /parties {}", party},
    {"social_get_my_party", "GET /parties/@me", party},
    {"social_disband_party", "DELETE /parties/p%2F1", unread},
    {"social_leave_party", "POST /parties/p%2F1/leave", unread},
    {"social_transfer_party", "POST /parties/p%2F1/transfer" + to_user, dropped},
    {"social_set_party_pings", R"(PATCH /parties/p%2F1 {"allowPings":false})", dropped},
    {"social_invite_to_party", "POST /parties/p%2F1/invite" + to_user, dropped},
    {"social_get_party_invites", "GET /party-invites/@me",
     record(R"([{"id":"i","partyId":"p","fromUser":)" + user +
            R"(,"memberCount":2,"expiresAt":"e","createdAt":"t"}])")},
    {"social_accept_party_invite", "POST /party-invites//accept", party},
    {"social_reject_party_invite", "POST /party-invites//reject", unread},

    {"social_get_my_session", "GET /sessions/@me", world},
    {"social_get_friend_sessions", "GET /sessions/friends",
     record(R"([{"id":"s","host":)" + user +
            R"(,«"title":null,»"visibility":"v","maxPlayers":8,"playerCount":1,)"
            R"(«"mcVersion":null,"loader":null,"modpackId":null,»"createdAt":"t"}])")},
    {"social_join_session_by_id", "POST /sessions/s%0A/join", world},
    {"social_join_by_code", R"(POST /sessions/join {"code":" ab "})", world},
    {"social_reconnect_session", "POST /sessions/s%0A/reconnect",
     record(R"({"relayOtp":"o","joinCode":"j"})")},
    {"social_leave_session", "POST /sessions/s%0A/leave", unread},
    {"social_update_session",
     R"(PATCH /sessions/s%0A {"maxPlayers":4294967295,"title":null,"visibility":"v"})", world},
    {"social_close_session", "DELETE /sessions/s%0A", unread},
    {"social_kick_from_session", "POST /sessions/s%0A/kick/u%2F%3F {}", dropped},
    {"social_ban_from_session", R"(POST /sessions/s%0A/ban/u%2F%3F {"reason":null})", dropped},
    {"social_invite_friend_to_session", "POST /sessions/s%0A/invite" + to_user, dropped},
    {"social_get_pending_session_invites", "GET /sessions/s%0A/invites",
     record(R"([{"id":"i","toUser":)" + user +
            R"(,"fromUserId":"f","status":"s","expiresAt":"e","createdAt":"t"}])")},
    {"social_revoke_session_invite", "DELETE /sessions/s%0A/invites/", unread},
    {"social_get_my_session_invites", "GET /session-invites/@me",
     record(R"([{"id":"i","sessionId":"s","fromUser":)" + user +
            R"(,«"title":null,"mcVersion":null,"loader":null,"modpackId":null,»)"
            R"("playerCount":1,"maxPlayers":8,"expiresAt":"e","createdAt":"t"}])")},
    {"social_accept_session_invite", "POST /session-invites//accept", world},
    {"social_reject_session_invite", "POST /session-invites//reject", unread},

    {"admin_get_platform_stats", "GET /admin/stats",
     record(R"({«"totalUsers":0,»"onlineUsers":2«,"activeSessions":0»})")},
    {"admin_broadcast", R"(POST /admin/broadcast {"level":"l","message":"m"})", dropped},
    {"admin_search_users", "GET /admin/users/search?q=%20%C3%A4%2B%26~&limit=20", record(user).list()},
    {"admin_get_user", "GET /admin/users/u%2F%3F",
     record(R"({"id":"u","username":"ben","displayName":‹null›«"","avatarUrl":null,"roleName":null,)"
            R"("bio":null,"createdAt":null,"banned":false,"banReason":null,"coinBalance":null»})")},
    {"admin_ban_user", R"(POST /admin/users/u%2F%3F/ban {"reason":null})", dropped},
    {"admin_unban_user", "DELETE /admin/users/u%2F%3F/ban", unread},
    {"admin_set_user_role", R"(PATCH /admin/users/u%2F%3F/role {"role":""})", dropped},
    {"admin_grant_coins", R"(POST /admin/users/u%2F%3F/coins/grant {"amount":18446744073709551615})",
     dropped},
};

class SocialCommandsTest : public BackendTest {
protected:
    std::string call_with(const std::string& command, json::Object changed = {}) {
        changed.insert(arguments.begin(), arguments.end());
        return call_text(command, changed);
    }
};

} // namespace

TEST_F(SocialCommandsTest, EachSendsItsRequestAndHandsTheAnswerOn) {
    for (const Case& c : cases) {
        if (c.answer.sent.empty())
            answer("/*", {.status = 204});
        else
            answer_data("/*", c.answer.sent);
        EXPECT_EQ(call_with(c.command), c.answer.written) << c.command;
        EXPECT_EQ(sent(), c.request) << c.command;
    }
}

TEST_F(SocialCommandsTest, EachThatReadsTheAnswerFailsWithoutItsData) {
    answer("/*", {.body = "{}"});
    for (const Case& c : cases) {
        if (c.answer.sent.empty()) continue;
        EXPECT_EQ(call_with(c.command), undecodable) << c.command;
    }
}

TEST_F(SocialCommandsTest, WithoutASessionNothingIsSent) {
    run("social_disconnect");
    sent();
    const std::string advice = " Öffne Freunde und verbinde dich.";
    for (const Case& c : cases) {
        EXPECT_EQ(call_with(c.command), not_connected + (c.request.starts_with("GET") ? advice : ""))
            << c.command;
    }
    EXPECT_EQ(call_text("social_get_friends_data"), not_connected + advice);
    EXPECT_EQ(call_text("social_get_notifications"), not_connected);
    EXPECT_EQ(call_text("social_get_capabilities"), "[]");
    EXPECT_EQ(call_text("social_search_users", {{"query", " \t\u00a0"}}), "[]");
    EXPECT_EQ(call_text("admin_search_users", {{"query", ""}}), "[]");
    EXPECT_EQ(sent(), "");
}

TEST_F(SocialCommandsTest, OptionalArgumentsGoOutWhenTheyAreGiven) {
    answer("/*", {.status = 403});
    const std::string large(1 << 20, 'x');
    const std::tuple<std::string, json::Object, std::string> optional[] = {
        {"social_get_dm_history", {{"before", ""}}, "GET /messages/u%2F%3F?before=&limit=50"},
        {"social_get_dm_history",
         {{"userId", "{}"}, {"before", "{}"}},
         "GET /messages/%7B%7D?before=%7B%7D&limit=50"},
        {"social_get_notifications", {{"unreadOnly", true}}, "GET /notifications?unreadOnly=true&limit=50"},
        {"social_get_notifications", {{"unreadOnly", nullptr}}, "GET /notifications?limit=50"},
        {"admin_ban_user", {{"reason", ""}}, R"(POST /admin/users/u%2F%3F/ban {"reason":""})"},
        {"social_ban_from_session", {{"reason", "r"}}, R"(POST /sessions/s%0A/ban/u%2F%3F {"reason":"r"})"},
        {"social_update_session",
         {{"title", "t"}, {"maxPlayers", 0}},
         R"(PATCH /sessions/s%0A {"maxPlayers":0,"title":"t","visibility":"v"})"},
        {"social_update_profile", {{"bio", ""}, {"region", nullptr}}, R"(PATCH /users/@me {"bio":""})"},
        {"social_update_profile",
         {{"displayName", "d"}, {"bio", "b"}, {"accentColor", "a"}, {"language", "l"}, {"region", "r"}},
         R"(PATCH /users/@me {"accentColor":"a","bio":"b","displayName":"d","language":"l","region":"r"})"},
        {"social_update_privacy",
         {{"profileVisibility", "p"},
          {"activityVisibility", "private"},
          {"showCosmetics", false},
          {"allowFriendRequests", true}},
         R"(PATCH /users/@me/privacy {"activityVisibility":"private","allowFriendRequests":true,)"
         R"("messages":"c","partyInvites":"b","presence":"Nobody","profileVisibility":"p","showCosmetics":false})"},
        {"social_send_party_message",
         {{"content", large}},
         R"(POST /parties/p%2F1/messages {"content":")" + large + "\"}"},
        {"social_remove_friend", {{"userId", ".."}}, ""},
    };
    for (const auto& [command, given, request] : optional) {
        call_with(command, given);
        const std::string went = sent();
        EXPECT_TRUE(went == request) << went.substr(0, 300);
    }
}

TEST_F(SocialCommandsTest, OwnPartyAndWorldMayBeNoneAndNameWhatIsWrongWithThem) {
    const std::string wire_user = R"(["u","ben",null,null])";
    const std::tuple<std::string, std::string, std::string> own[] = {
        {"social_get_my_party", "null", "null"},
        {"social_get_my_session", "null", "null"},
        {"social_get_my_session", "{}", "missing field `id`"},
        {"social_get_my_party", "1", "invalid type: integer `1`, expected struct Party"},
        {"social_get_my_party", R"(["p","u",true,"t",)" + wire_user + ",[[" + wire_user + R"(,"t"]]])",
         party.written},
        {"social_get_my_party", R"(["p","u",true,"t",)" + wire_user + "]",
         "invalid length 5, expected struct Party with 7 elements"},
    };
    for (const auto& [command, data, result] : own) {
        answer_data("/*", data);
        EXPECT_EQ(call_text(command), result);
    }
}

TEST_F(SocialCommandsTest, NotificationsKeepUnknownKeysAndAreAskedForOnce) {
    const std::string end = R"("read":false,"createdAt":"t"}])";
    const Record notifications[] = {
        record(R"(‹{"cursor":"c","data":›[{"id":"n","‹type›«kind»":"k",«"payload":null,»"a":{"b":1},)" + end +
               "‹}›"),
        record(R"(‹{"data":›[{"id":"n","kind":"k","payload":"text",)" + end + "‹}›"),
        {R"({"data":[{"id":"n","kind":"k","type":"k",)" + end + "}", undecodable},
        {R"({"data":[["n","k",null,{},false,"t"]]})", undecodable},
    };
    for (const Record& given : notifications) {
        answer("/notifications", {.body = given.sent});
        EXPECT_EQ(call_text("social_get_notifications"), given.written);
    }
    answer("/notifications", {.status = 401, .body = R"({"error":{"code":"forbidden"}})"});
    EXPECT_EQ(call_text("social_get_notifications"), "Fehler 401");
    EXPECT_EQ(internet.requests(host, "/api/notifications").size(), std::size(notifications) + 1);
}

TEST_F(SocialCommandsTest, CapabilitiesAreNoneUnlessTheBackendTellsThem) {
    const std::string asked = "GET /user/capabilities", twice = asked + "\nrenewal\n" + asked;
    clock().advance(1h);
    torvane.expire_access_tokens();
    EXPECT_EQ(call_text("social_get_capabilities"), R"(["store","capes"])");
    EXPECT_EQ(sent(), twice);
    const std::tuple<PretendedAnswer, std::string, std::string> answers[] = {
        {{.status = 404}, "[]", asked},
        {{.status = 500, .body = R"({"error":{"code":"forbidden"}})"}, "[]", asked},
        {{.status = 401}, "[]", twice},
        {{.body = R"({"capabilities":["x"]})"}, undecodable, asked},
    };
    for (const auto& [given, result, requests] : answers) {
        answer("/user/capabilities", given);
        EXPECT_EQ(call_text("social_get_capabilities"), result);
        EXPECT_EQ(sent(), requests);
    }
}

TEST_F(SocialCommandsTest, AnAppearanceIsCheckedBeforeItIsSent) {
    answer_data("/users/@me/appearance", "1");
    const std::string bad = "Ungültige Profilgestaltung.", bad_badge = "Ungültige Abzeichenauswahl.";
    const auto badges = [](json::Array ids) { return json::Object{{"visibleBadgeIds", std::move(ids)}}; };
    const std::pair<json::Object, std::string> appearances[] = {
        {{{"expectedRevision", (1ull << 53) - 1}, {"styleId", "aurora"}}, "1"},
        {{{"styleId", "classic"}, {"visibleBadgeIds", json::Array()}}, "1"},
        {badges({"a", "A", "a_.:-9", "d", std::string(128, 'e')}), "1"},
        {{{"expectedRevision", 1ull << 53}}, bad},
        {{{"styleId", "Classic"}, {"visibleBadgeIds", json::Array{""}}}, bad},
        {badges({"", "b", "c", "d", "e", "f"}), bad},
        {badges({"a", "b", "a"}), bad_badge},
        {badges({"a/b"}), bad_badge},
    };
    for (const auto& [changed, result] : appearances) {
        EXPECT_EQ(call_with("social_update_profile_appearance", changed), result);
        EXPECT_EQ(sent().empty(), result != "1");
    }
}

TEST_F(SocialCommandsTest, TheFriendsOverviewIsWholeOrFailsWithItsFirstRead) {
    const Record friends = record(R"([{"user":)" + user + R"(,«"presence":null,»"since":"t"},{"user":)" +
                                  user + R"(,"presence":{"status":"s"«,"server":null»},"since":"t"}])");
    const Record incoming = record(R"([{"id":"i","fromUser":)" + user + R"(,"createdAt":"t"}])");
    const Record outgoing = record(R"([{"id":"o","toUser":)" + user + R"(,"createdAt":"t"}])");
    const std::map<std::string, std::string> data = {{"/api/friends", friends.sent},
                                                     {"/api/friends/requests/incoming", incoming.sent},
                                                     {"/api/friends/requests/outgoing", outgoing.sent},
                                                     {"/api/users/@me", record(own_profile).sent}};
    {
        PretendedService service(internet);
        service.answer(host, "/api/*", [&](const PretendedRequest& request) {
            // None is answered before all are asked.
            eventually([&] { return internet.requests().size() == 4; });
            return PretendedBackend::data(
                json::parse(data.at(request.path.substr(0, request.path.find('?')))));
        });
        EXPECT_EQ(call_text("social_get_friends_data"),
                  R"({"friends":)" + friends.written + R"(,"incoming":)" + incoming.written +
                      R"(,"outgoing":)" + outgoing.written + R"(,"me":)" + record(own_profile).written + "}");
    }
    answer_data("/friends*", "[]");
    answer("/users/@me", {.status = 500, .body = "me"});
    EXPECT_EQ(call_text("social_get_friends_data"), "Fehler 500 Internal Server Error: me");
    answer("/friends/requests/incoming", {.status = 502, .body = "late \xff", .delay_milliseconds = 200});
    EXPECT_EQ(call_text("social_get_friends_data"), "Fehler 502 Bad Gateway: late \ufffd");
}

TEST_F(SocialCommandsTest, AGameLooksUpAWorldByAPlainId) {
    const auto look_up = [&](const std::string& id) {
        std::string code;
        const std::string error = error_of([&] {
            code = social::get_hosted_session(launcher().rooms().social.api, id, {}).text_at("joinCode");
        });
        return error + code;
    };
    for (const std::string& id :
         {std::string(), std::string(129, 'a'), std::string("a.b"), std::string("ü")}) {
        EXPECT_EQ(look_up(id), "Ungültige Weltkennung");
    }
    EXPECT_EQ(sent(), "");
    EXPECT_EQ(look_up(backend.host_world("ben", "ABC")), "ABC");
    EXPECT_EQ(look_up(std::string(128, '_')), "Nutzer nicht gefunden.");
}

TEST_F(SocialCommandsTest, AHugeAnswerLeavesTheSessionUsable) {
    answer("/messages/unread", {.body = R"({"data":[1],"more":")" + std::string(100 << 20, 'x') + "\"}"});
    EXPECT_EQ(call("social_get_unread_count"), undecodable);
    answer("/messages/unread", {.status = 429, .body = std::string(2 << 20, 'x')});
    EXPECT_EQ(call("social_get_unread_count"), "Fehler 429 Too Many Requests: ");
    EXPECT_EQ(call_text("social_get_blocked_users"), "[]");
}

// This one takes those ten seconds.
TEST_F(SocialCommandsTest, ASilentBackendCostsEachCallTenSecondsHoweverManyWait) {
    answer("/*", {.delay_milliseconds = 100'000});
    const auto start = std::chrono::steady_clock::now();
    std::vector<std::string> commands(8, "social_get_friends_data");
    commands.insert(commands.end(),
                    {"social_create_party", "social_get_notifications", "social_get_capabilities"});
    std::vector<std::future<std::string>> answers;
    for (const std::string& command : commands) {
        answers.push_back(std::async(std::launch::async, [&] { return call_text(command); }));
    }
    EXPECT_EQ(call("seasonpass_list_mine"), "503: Dienst nicht erreichbar. Später erneut versuchen.");
    for (std::future<std::string>& given : answers) EXPECT_TRUE(given.get().starts_with("Netzwerkfehler: "));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 9s);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 50s);

    answer_data("/friends*", "[]");
    answer_data("/users/@me", record(own_profile).sent);
    EXPECT_EQ(run("social_get_friends_data").text_at({"me", "id"}), "u");
}
