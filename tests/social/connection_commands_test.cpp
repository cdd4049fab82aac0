
#include "social/social_fixture.h"

using namespace std::chrono_literals;

namespace {

const std::string expired =
    "SESSION_EXPIRED: Deine Torvane-Sitzung ist abgelaufen. Bitte melde dich erneut an.";

class ConnectionCommandsTest : public SocialTest {
protected:
    /// The whole sign-in as the page does it: the account, or the error's text.
    std::string sign_in(const std::string& user = "anna") {
        std::string answer;
        torvane.sign_in(user, [&](const std::string& command, const json::Object& arguments) {
            answer = call_text(command, arguments);
            return answer.starts_with('{') ? json::parse(answer) : json::Value();
        });
        return answer;
    }
    std::size_t requests(const std::string& path) const {
        return internet.requests(social_host, "/api" + path).size();
    }
};

} // namespace

TEST_F(ConnectionCommandsTest, TheUserSignsInWithTheMaker) {
    store({stored_account("anna", clock().unix_seconds())});
    EXPECT_EQ(
        sign_in(),
        R"({"id":"id-of-anna","username":"anna","displayName":"The anna","avatarUrl":null,"isMember":true})");
    EXPECT_EQ(json::parse(call_text("get_saved_accounts")).text_at({"torvaneAccount", "id"}), "id-of-anna");
    EXPECT_EQ(
        json::parse(read_file(data_dir / "consent-ledger.json")).find("records")->get<json::Array>()->size(),
        1u);
    EXPECT_EQ(call_text("social_is_connected"), "true");
    EXPECT_EQ(stored_refresh_token(), session.social_session_tokens()->refresh);

    const std::vector<PretendedRequest> links =
        internet.requests(social_host, "/api/accounts/minecraft/link");
    ASSERT_EQ(links.size(), 1u);
    EXPECT_EQ(links[0].path, "/api/accounts/minecraft/link");
    EXPECT_EQ(links[0].body, "{}");
    EXPECT_EQ(links[0].header("x-minecraft-token"), "minecraft-token-of-anna");

    EXPECT_EQ(json::parse(sign_in("ben")).text_at("displayName"), "The ben");
    EXPECT_EQ(json::parse(call_text("social_get_my_profile")).text_at("id"), "id-of-ben");
}

TEST_F(ConnectionCommandsTest, AFailedSignInEndsTheSessionThatItHasReplaced) {
    sign_in();
    const std::string profile = create_profile("one");
    session.write_game_session_export(game_dir(profile), nullptr);
    internet.answer(social_host, "/api/oauth/userinfo", {.status = 503});
    EXPECT_EQ(sign_in("ben"), "NERRIT-Benutzerabfrage wurde abgelehnt: HTTP 503 Service Unavailable");
    EXPECT_EQ(call_text("social_is_connected"), "false");
    EXPECT_FALSE(std::filesystem::exists(game_dir(profile) / ".torvane" / "session.json"));
    EXPECT_EQ(json::parse(call_text("social_connect")).text_at("id"), "id-of-ben");

    internet.answer(social_host, "/api/oauth/token", {.status = 503, .body = "{}"});
    EXPECT_TRUE(sign_in("clara").starts_with("NERRIT-Token-Austausch wurde abgelehnt"));
    EXPECT_EQ(call_text("social_is_connected"), "true") << "nothing has taken its place";
}

TEST_F(ConnectionCommandsTest, AReplacedSessionEndsAtOnceAndNoRenewalBringsItBack) {
    connect();
    store_session("ben");
    std::unique_lock renewing = renewal.hold_renewals();
    auto dropping = std::async(std::launch::async, [&] { connection.drop_replaced_session(); });
    EXPECT_TRUE(eventually([&] { return !session.social_access_token(); }));
    session.store_social_tokens({"renewed", "renewed"});
    renewing.unlock();
    dropping.get();
    EXPECT_EQ(session.social_access_token(), std::nullopt);
}

TEST_F(ConnectionCommandsTest, ARunningGameGoesOnWithTheSessionOfTheNextSignIn) {
    const std::string playing = create_profile("playing"), other = create_profile("other");
    const auto copy = [&](const std::string& id) { return game_dir(id) / ".torvane" / "session.json"; };
    const auto is_told = [&] {
        const std::vector<PretendedRequest> told = internet.requests(social_host, "/api/me/activity");
        return !told.empty() && told.back().method == "PUT" &&
               told.back().header("authorization") == "Bearer " + session.social_access_token().value_or("");
    };
    RunningGames& games = rooms.profiles.games;
    games.register_running_game({1, playing, "playing", "", "", 0, false, "1.20.4"}, nullptr);
    sign_in();
    const std::function<void()> ends[] = {
        [] {}, // the old session is still good
        [&] { call_text("social_disconnect"); },
        [&] { // it was refused
            session.store_social_tokens({"spent", "spent"});
            EXPECT_EQ(error_of([&] { renewal.refresh_nerrit_session("spent", {}); }), expired);
        },
    };
    for (const auto& end : ends) {
        for (const std::string& id : {playing, other})
            session.write_game_session_export(game_dir(id), nullptr);
        end();
        sign_in("ben");
        EXPECT_EQ(json::parse(read_file(copy(playing))).text_at("jwt"), session.social_access_token());
        EXPECT_FALSE(std::filesystem::exists(copy(other)));
        EXPECT_TRUE(eventually(is_told));
    }
    games.unregister_running_game(1);
}

TEST_F(ConnectionCommandsTest, FriendsSeeAGameThatOutlivedItsLauncher) {
    RunningGames& games = rooms.profiles.games;
    games.register_running_game({1, "p", "Insel", "", "", 0, false, "1.20.4"}, nullptr);
    store_session();
    for (int i = 0; i < 3; ++i) call_text("social_connect");
    EXPECT_TRUE(eventually([&] { return requests("/me/activity") == 1; }));
    games.unregister_running_game(1);
}

TEST_F(ConnectionCommandsTest, ASignInStandsWithoutTheSocialBackend) {
    internet.answer(social_host, "/api/users/@me", {.status = 500});
    EXPECT_EQ(
        sign_in(),
        R"({"id":"id-of-anna","username":"anna","displayName":"anna","avatarUrl":null,"isMember":true})");
    EXPECT_EQ(vault.load_vault().torvaneAccount->displayName, "anna");
}

TEST_F(ConnectionCommandsTest, AStartedLauncherConnectsByTheStoredSession) {
    EXPECT_EQ(call_text("social_connect"), expired);
    EXPECT_TRUE(internet.requests().empty());
    store_session();
    EXPECT_EQ(call_text("social_is_connected"), "false");
    EXPECT_EQ(call_text("social_get_my_profile"),
              "Nicht mit Social-Backend verbunden. Öffne Freunde und verbinde dich.");

    auto other = std::async(std::launch::async, [&] { return call_text("social_connect"); });
    const std::string profile = call_text("social_connect");
    EXPECT_EQ(profile, other.get());
    EXPECT_EQ(profile, R"({"badges":[],"appearance":null,"id":"id-of-anna","username":"anna",)"
                       R"("displayName":"The anna","avatarUrl":null,"roleName":null,"bio":null,)"
                       R"("accentColor":null,"minecraftName":null,"language":null,"region":null,)"
                       R"("privacy":{"presence":"friends","partyInvites":"friends","messages":"everyone",)"
                       R"("profileVisibility":"community","activityVisibility":"community",)"
                       R"("showCosmetics":true,"allowFriendRequests":true}})");
    EXPECT_EQ(token_requests(), 1u);
    EXPECT_EQ(call_text("social_is_connected"), "true");
}

TEST_F(ConnectionCommandsTest, SignsOutAfterARestart) {
    EXPECT_EQ(call_text("social_disconnect"), "null");
    EXPECT_FALSE(std::filesystem::exists((data_dir / "vault.dat")));

    // Nothing is in memory yet: the file in the game directory is from the launcher before.
    store_session();
    const std::string profile = create_profile("one");
    const std::filesystem::path exported = game_dir(profile) / ".torvane" / "session.json";
    put_file(exported);
    EXPECT_EQ(call_text("clear_saved_torvane_account"), "null");
    EXPECT_EQ(stored_refresh_token(), std::nullopt);
    EXPECT_FALSE(std::filesystem::exists(exported));
    EXPECT_TRUE(internet.requests().empty());
    EXPECT_EQ(call_text("social_connect"), expired);
}

TEST_F(ConnectionCommandsTest, SigningOutEndsTheActivityAndSucceedsWithoutANetwork) {
    connect();
    const std::uint64_t checks = generation.link_checks();
    EXPECT_EQ(call_text("social_disconnect"), "null");
    EXPECT_EQ(requests("/me/activity"), 1u);
    EXPECT_EQ(call_text("social_is_connected"), "false");
    EXPECT_EQ(stored_refresh_token(), std::nullopt);
    EXPECT_NE(generation.link_checks(), checks);

    connect();
    internet.unplug();
    EXPECT_EQ(call_text("clear_saved_accounts"), "null");
    EXPECT_FALSE(std::filesystem::exists((data_dir / "vault.dat")));
    EXPECT_EQ(call_text("social_is_connected"), "false");
}

TEST_F(ConnectionCommandsTest, SigningOutWaitsForARenewalAndLeavesNothingOfIt) {
    connect();
    std::promise<void> asked;
    PretendedService service(internet);
    service.answer(social_host, "/api/oauth/token", [&](const PretendedRequest&) {
        asked.set_value();
        return PretendedAnswer{.body = R"({"access_token":"a","refresh_token":"r"})",
                               .delay_milliseconds = 200};
    });
    auto renewed = std::async(std::launch::async,
                              [&] { renewal.refresh_nerrit_session(stored_refresh_token().value(), {}); });
    asked.get_future().wait();
    EXPECT_EQ(call_text("social_disconnect"), "null");
    EXPECT_EQ(session.social_access_token(), std::nullopt);
    EXPECT_EQ(stored_refresh_token(), std::nullopt);
    renewed.get();
}
