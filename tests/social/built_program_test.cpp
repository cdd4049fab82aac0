// Two users at one backend, each with the built program and a data folder of their own.
#include "app/online_program.h"
#include "core/files/files.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_backend.h"
#include "stand_ins/pretended_game.h"

namespace {

// TemporaryFolder comes first among the bases because path() is needed to build OnlineProgram.
// Destruction runs the other way, so the program goes before its folder.
struct User : TemporaryFolder, OnlineProgram {
    User(PretendedInternet& internet, PretendedTorvane& torvane, const std::string& name)
        : OnlineProgram(path(), internet) {
        sign_in_with_maker(torvane, name);
    }
    // Each user's program has to end with exit code 0, which is checked whenever a User goes out
    // of scope.
    ~User() { EXPECT_EQ(end(), 0); }

    // For calls that are meant to fail: reads the error from the raw answer.
    std::string failure(const std::string& command, const json::Object& arguments) {
        return json::parse(call(command, arguments)).text_at("error");
    }
};

// std::get throws if the value holds no array, so a wrong answer fails the test at once.
json::Array list(const json::Value& value) { return std::get<json::Array>(value.held()); }

class SocialProgramTest : public testing::Test {
protected:
    // The order matters: the backend needs torvane, and Anna's program needs both to sign in.
    // Being declared last, she is also destroyed first, while the others still exist.
    PretendedInternet internet;
    PretendedTorvane torvane{internet};
    PretendedBackend backend{internet, torvane};
    const std::string host = PretendedBackend::host();
    User anna{internet, torvane, "anna"};

    // Needs at least one request to the backend, as back() on an empty list is undefined.
    std::string last_path() const { return internet.requests(host).back().path; }
};

// Closes the query of the backend's paths that are compared below.
const std::string scope = "serviceScope=torvane-mc-launcher";

} // namespace

TEST_F(SocialProgramTest, TwoBecomeFriendsTalkAndFallOut) {
    User ben(internet, torvane, "ben");
    ben.run("social_update_profile", {{"displayName", "Der Bä ben"}});
    // "ä b" occurs inside "Der Bä ben", so a part of the display name with a space is enough. In
    // the path below, ä becomes its two UTF-8 bytes and the space becomes %20, not a plus.
    const std::string id = list(anna.run("social_search_users", {{"query", "ä b"}})).at(0).text_at("id");
    EXPECT_EQ(last_path(), "/api/users/search?q=%C3%A4%20b&limit=10&" + scope);
    anna.run("social_send_friend_request", {{"toUserId", id}});
    EXPECT_EQ(anna.failure("social_send_friend_request", {{"toUserId", id}}),
              "Freundschaftsanfrage wurde bereits gesendet.");

    const json::Value request = list(ben.run("social_get_friends_data")["incoming"]).at(0);
    EXPECT_EQ(request.text_at({"fromUser", "username"}), "anna");
    ben.run("social_accept_friend_request", {{"requestId", request.text_at("id")}});
    EXPECT_EQ(list(anna.run("social_get_friends_data")["friends"]).at(0).text_at({"user", "displayName"}),
              "Der Bä ben");

    const json::Value hello = anna.run("social_send_dm", {{"toUserId", id}, {"content", "Hallo"}});
    // Unread messages belong to the receiver: Anna's message raises Ben's count to 1, and marking
    // the talk with her as read brings it back to 0.
    EXPECT_EQ(ben.run("social_get_unread_count"), 1);
    ben.run("social_mark_dm_read", {{"userId", "id-of-anna"}});
    EXPECT_EQ(ben.run("social_get_unread_count"), 0);
    const json::Value reply = ben.run("social_send_dm", {{"toUserId", "id-of-anna"}, {"content", "Nein"}});
    // The history holds both directions, the older message first.
    EXPECT_EQ(list(anna.run("social_get_dm_history", {{"userId", id}})["messages"]),
              (json::Array{hello, reply}));

    // Blocking also ends the friendship, so Anna's list is empty although she did nothing, and her
    // new request is refused.
    ben.run("social_block_user", {{"userId", "id-of-anna"}});
    EXPECT_EQ(list(ben.run("social_get_blocked_users")).at(0).text_at({"user", "id"}), "id-of-anna");
    EXPECT_EQ(list(anna.run("social_get_friends_data")["friends"]).size(), 0u);
    EXPECT_EQ(anna.failure("social_send_friend_request", {{"toUserId", id}}),
              "Du kannst keine Freundschaftsanfrage an gesperrte Nutzer senden.");
}

TEST_F(SocialProgramTest, TwoMeetInAParty) {
    User ben(internet, torvane, "ben");
    const std::string id = anna.run("social_create_party").text_at("id");
    anna.run("social_invite_to_party", {{"partyId", id}, {"toUserId", "id-of-ben"}});
    const std::string invite = list(ben.run("social_get_party_invites")).at(0).text_at("id");
    const json::Value party = ben.run("social_accept_party_invite", {{"inviteId", invite}});
    const json::Value hello = ben.run("social_send_party_message", {{"partyId", id}, {"content", "Hallo"}});
    // The made-up ID and time contain characters that need escaping. The slash must become %2F, or
    // p/1 would turn into two parts of the path; the colon, space and plus become %3A, %20 and
    // %2B.
    EXPECT_EQ(
        list(anna.run("social_get_party_messages", {{"partyId", "p/1"}, {"before", "a:b +"}})["messages"])
            .at(0),
        hello);
    EXPECT_EQ(last_path(), "/api/parties/p%2F1/messages?before=a%3Ab%20%2B&limit=50&" + scope);

    // Leaving fails with the expired token and isn't sent again. The query after it succeeds with
    // a renewed token, and the party is the one Ben got on joining, so Anna is still in it.
    torvane.expire_access_tokens();
    internet.forget_requests();
    EXPECT_EQ(anna.failure("social_leave_party", {{"partyId", id}}), "Fehler 401 Unauthorized");
    EXPECT_EQ(anna.run("social_get_my_party"), party);
    EXPECT_EQ(internet.requests(host, "/api/oauth/token").size(), 1u);
    EXPECT_EQ(internet.requests(host, "/api/parties/@me").size(), 1u);
    // The three are the refused leave, one renewal and one query for the party. A query sent with
    // the old token first would have made it four.
    EXPECT_EQ(internet.requests(host).size(), 3u);
}

TEST_F(SocialProgramTest, AJoinedWorldReachesTheGame) {
    const std::string id = backend.host_world("ben", "ABC123");
    EXPECT_EQ(anna.failure("social_join_by_code", {{"code", "wrong"}}), "Nutzer nicht gefunden.");
    json::Value world = anna.run("social_join_by_code", {{"code", "ABC123"}});
    // Hands on what joining returned, so that the game finds the session in a file.
    anna.run("social_arm_shared_world_join",
             {{"sessionId", world["id"]}, {"relayOtp", world["relayOtp"]}, {"joinCode", world["joinCode"]}});
    const std::filesystem::path file = anna / "data/torvane-launcher/minecraft/.torvane/relay-session.json";
    // The file is compared to the letter: keys in alphabetical order, an indent of two spaces and
    // no line break at the end.
    EXPECT_EQ(read_file(file), "{\n  \"autoJoin\": true,\n  \"joinCode\": \"ABC123\",\n"
                               "  \"relayOtp\": \"otp-of-id-of-anna\",\n  \"sessionId\": \"" +
                                   id + "\"\n}");
    anna.run("social_leave_session", {{"sessionId", id}});
    EXPECT_EQ(anna.run("social_get_my_session"), nullptr);
    anna.run("social_clear_relay_session");
    EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(SocialProgramTest, BuysInTheStoreAndClaimsATierTooLate) {
    backend.sell("cape", 300, {{"glow", "blue"}});
    EXPECT_EQ(list(anna.run("social_get_store_items")).at(0).text_at("glow"), "blue");
    anna.run("social_purchase_store_item", {{"itemId", "cape"}});
    // A price of 300 leaves 700, so the wallet began with 1,000.
    EXPECT_EQ(anna.run("social_get_store_wallet")["balance"], 700);

    // Answers in the backend's place. The empty object brings no text of its own, so the launcher
    // has to choose one by the status.
    internet.answer(host, "/api/seasonpass/s1/tiers/3/claim", {.status = 409, .body = "{}"});
    EXPECT_EQ(anna.failure("seasonpass_claim_tier", {{"scope", "s1"}, {"tier", 3}, {"track", "free"}}),
              "409: Fortschritt geändert oder bereits abgeholt. Bitte neu laden.");
    // The argument scope becomes a part of the path and is unrelated to the serviceScope in the
    // query.
    EXPECT_EQ(last_path(), "/api/seasonpass/s1/tiers/3/claim?track=free&" + scope);
}

TEST_F(SocialProgramTest, TheLastOfManySettingsWins) {
    std::string calls;
    // Each round gives three commands, so 30 are sent in one go without waiting for answers. If
    // later ones could overtake earlier ones, an older bio or a stored session might be left at
    // the end.
    for (int i = 1; i <= 10; ++i) {
        calls +=
            R"({"id":2,"command":"social_update_profile","args":{"bio":")" + std::to_string(i) + "\"}}\n";
        calls += R"({"id":2,"command":"social_store_relay_session","args":{"sessionId":"","relayOtp":"",)"
                 R"("joinCode":""}})"
                 "\n"
                 R"({"id":2,"command":"social_clear_relay_session"})"
                 "\n";
    }
    anna.send(calls);
    // Lines without an id are events and add 0, so the loop ends after the 30 answers.
    for (int answered = 0; answered < 30;) answered += json::parse(anna.line()).find("id") != nullptr;
    EXPECT_EQ(anna.run("social_get_my_profile").text_at("bio"), "10");
    // The last command clears the session, so no file may be left, temporary ones included.
    // is_empty throws if the folder is missing, so storing must have created it.
    EXPECT_TRUE(std::filesystem::is_empty(anna / "data/torvane-launcher/minecraft/.torvane"));
}

TEST_F(SocialProgramTest, TwentyViewsOfTheFriendsAndALaunchAllSucceed) {
    PretendedMicrosoft microsoft(internet);
    PretendedMinecraft minecraft(internet);
    make_playable(minecraft);
    minecraft.publish();
    // Gives a plain 404 for whatever is asked of this host.
    internet.answer("content.torvane.example", "/*", {.status = 404});
    const json::Object player = anna.sign_in();
    const std::filesystem::path game_dir = anna.create_profile("Insel", minecraft.version);

    std::string calls;
    for (int i = 0; i < 20; ++i) {
        // The launch goes in after ten views, with ten more behind it, so it has to get along with
        // views on either side.
        if (i == 10)
            calls += R"({"id":2,"command":"launch_game","args":)" + json::write_compact_json(player) + "}\n";
        calls += R"({"id":2,"command":"social_get_friends_data"})"
                 "\n";
    }
    anna.send(calls);
    // Waits for 20 views and one launch, in whatever order they are answered. Events pass through
    // the same loop and may not carry an error either.
    for (int answered = 0; answered < 21;) {
        const json::Value said = json::parse(anna.line());
        // The text after << is evaluated only on failure, when there is an error to read.
        EXPECT_FALSE(said.find("error")) << said.text_at("error");
        answered += said.find("id") != nullptr;
    }
    // The activity may reach the backend after the launch was answered, hence the repeated look.
    EXPECT_TRUE(
        eventually([&] { return backend.activity_of("anna").text_at("details") == "Profil: Insel"; }));
    // This file tells the pretended game to end. Its exit must then take the activity back from
    // the backend.
    put_file(game_dir / "end", "0");
    anna.wait_for("game-status", "status", "exited");
    EXPECT_TRUE(eventually([&] { return backend.activity_of("anna").is_null(); }));
}
