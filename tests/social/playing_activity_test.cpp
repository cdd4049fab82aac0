/*
 * Checks how the heartbeat tells the social service what the user plays: by repeated PUTs that
 * outlast failures, by DELETEs where privacy settings hide it, and not at all when nobody is
 * signed in. It works beside the test, so the tests count the requests that arrive instead of
 * looking at return values. A test connects, sets an activity, waits for enough requests of one
 * method and, where it matters, ends the activity through the connection.
 */
#include "social/playing_activity.h"

#include "social/social_fixture.h"

using namespace std::chrono_literals;

namespace {

class PlayingActivityTest : public SocialTest {
protected:
    ActivityHeartbeat heartbeat{connection, session, renewal, rooms.profiles.games, tasks, clock(), 1ms};

    std::size_t sent(std::string_view method) const {
        const std::vector<PretendedRequest> requests = internet.requests(social_host, "/api/me/activity*");
        return static_cast<std::size_t>(std::count_if(
            requests.begin(), requests.end(), [&](const auto& request) { return request.method == method; }));
    }
    // Gives up after 2000 waits of 5 ms, about ten seconds, and then counts once more, so that a
    // request arriving during the last wait still counts.
    bool wait_until_sent(std::string_view method, std::size_t times) const {
        for (int i = 0; i < 2000 && sent(method) < times; ++i) sleep_for(5ms, {});
        return sent(method) >= times;
    }
    // Both words go into the JSON unescaped, so they must hold no quotes or backslashes.
    void answer_privacy(const std::string& presence, const std::string& visibility) {
        internet.answer(
            social_host, "/api/users/@me",
            PretendedAnswer{.body = R"({"data":{"id":"a","username":"a","privacy":{"presence":")" + presence +
                                    R"(","partyInvites":"","messages":"",)" + R"("activityVisibility":")" +
                                    visibility + "\"}}}"});
    }
};

} // namespace

TEST_F(PlayingActivityTest, IsToldAgainAndAgainUntilTheGameEnds) {
    connect();
    // The body is expected to begin its start with 17000000, the first eight of these ten digits.
    // The last two are left open, so the clock may run on for up to 99 seconds.
    clock().set(std::chrono::system_clock::time_point(1700000000s));
    heartbeat.set_playing_activity(" Insel\t", "1.20.4", false);
    ASSERT_TRUE(wait_until_sent("PUT", 2));
    const std::string body = internet.requests(social_host, "/api/me/activity*")[0].body;
    EXPECT_TRUE(
        body.starts_with(R"({"type":"playing","name":"Minecraft","details":"Profil: Insel",)"
                         R"("status":"Minecraft 1.20.4","application":"Torvane Launcher","source":")" +
                         TorvaneServices::get().clientId + R"(","start":17000000)"))
        << body;
    EXPECT_TRUE(body.ends_with(R"(,"ttl":300})")) << body;

    heartbeat.set_playing_activity("Server", "1.20.4", true);
    // Three more, because a request with the previous activity may still be on its way when the
    // new one is set.
    ASSERT_TRUE(wait_until_sent("PUT", sent("PUT") + 3));
    EXPECT_NE(internet.requests(social_host, "/api/me/activity*").back().body.find("Spielt auf einem Server"),
              std::string::npos);
    connection.clear_playing_activity({});
    EXPECT_EQ(internet.requests(social_host, "/api/me/activity*").back().method, "DELETE");
    const std::size_t before = sent("PUT");
    sleep_for(250ms, {});
    EXPECT_EQ(sent("PUT"), before);
}

TEST_F(PlayingActivityTest, GoesOnAfterFailuresAndAnExpiredToken) {
    connect();
    int asked = 0;
    PretendedService service(internet); // the heartbeat outlives the test's body
    service.answer(social_host, "/api/me/activity", [&](const PretendedRequest&) {
        // The index stops at 3, so the fourth answer and all later ones are 200. Five PUTs
        // therefore show that it went on past both failures and the refusal.
        constexpr int statuses[] = {500, 500, 401, 200};
        return PretendedAnswer{.status = statuses[std::min(asked++, 3)]};
    });
    heartbeat.set_playing_activity("p", "1", false);
    EXPECT_TRUE(wait_until_sent("PUT", 5));
    EXPECT_EQ(token_requests(), 1u);
}

TEST_F(PlayingActivityTest, StaysHiddenWhereTheUserWantsIt) {
    connect();
    // One setting at a time forbids it while the other would allow it, so either alone must be
    // enough.
    for (const auto& [presence, visibility] :
         {std::pair("friends", "private"), std::pair("nobody", "public")}) {
        internet.forget_requests();
        answer_privacy(presence, visibility);
        heartbeat.set_playing_activity("p", "1", false);
        EXPECT_TRUE(wait_until_sent("DELETE", 2));
        EXPECT_EQ(sent("PUT"), 0u);
        connection.clear_playing_activity({});
    }
}

TEST_F(PlayingActivityTest, NobodySignedInCostsNoRequest) {
    heartbeat.set_playing_activity("p", "1", false);
    sleep_for(50ms, {});
    // No host is named, so a renewal or a profile request would fail this too.
    EXPECT_TRUE(internet.requests().empty());
}
