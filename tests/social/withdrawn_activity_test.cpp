/*
 * Starts a whole launcher against a pretended backend and checks that a published game activity
 * goes away once the privacy settings hide it or the user signs out. The tests publish with
 * play(), wait until the activity or its request has arrived, make the change through a command,
 * and then look at the backend or the recorded requests. The wait is needed because the activity
 * is sent in the background: without it the change could come before there is anything to
 * withdraw.
 */
#include "app/launcher.h"
#include "app/rooms.h"
#include "social/backend_fixture.h"

#include <future>

using namespace std::chrono_literals;

namespace {

class WithdrawnActivityTest : public BackendTest {
protected:
    void play() { launcher().rooms().social.activity.set_playing_activity("Insel", "1.20.4", false); }
    // Gives null on success and the text of the error otherwise, as call() does, so comparing with
    // nullptr checks that the command went through.
    json::Value set_privacy(const std::string& presence, const json::Value& activity) {
        return call("social_update_privacy", {{"presence", presence},
                                              {"partyInvites", "friends"},
                                              {"messages", "friends"},
                                              {"activityVisibility", activity}});
    }
};

} // namespace

TEST_F(WithdrawnActivityTest, GoesWithSettingsThatHideIt) {
    for (const auto& [presence, activity] :
         {std::pair<std::string, json::Value>("nobody", nullptr), {"friends", "private"}}) {
        // The first pass ends with presence "nobody", so the second needs visible settings again
        // before it can publish anything.
        run("social_update_privacy", {{"presence", "friends"}, {"partyInvites", ""}, {"messages", ""}});
        play();
        ASSERT_TRUE(eventually([&] { return !backend.activity_of("anna").is_null(); }));
        // Spelled with a capital letter the value hides nothing, so the activity has to survive
        // this change.
        EXPECT_EQ(set_privacy("everyone", "Private"), nullptr);
        EXPECT_NE(backend.activity_of("anna"), nullptr);
        EXPECT_EQ(set_privacy(presence, activity), nullptr);
        EXPECT_EQ(backend.activity_of("anna"), nullptr);
    }
    answer("/me/activity", {.status = 500});
    EXPECT_EQ(set_privacy("nobody", nullptr), nullptr) << "the backend forgets it by itself";
}

TEST_F(WithdrawnActivityTest, ARunningGameKeepsTheSessionFreshAllTheSame) {
    RunningGames& games = launcher().rooms().profiles.games;
    games.register_running_game({1, "p", "Insel", "", "", 0, false, "1.20.4"}, nullptr);
    play();
    ASSERT_TRUE(eventually([&] { return !backend.activity_of("anna").is_null(); }));
    internet.forget_requests();
    EXPECT_EQ(set_privacy("nobody", nullptr), nullptr);
    // The heartbeat looks at the settings itself, and each look renews a session that has run out.
    EXPECT_TRUE(eventually([&] { return internet.requests(host, "/api/me/activity").size() == 2; }));
    EXPECT_EQ(internet.requests(host, "/api/users/@me").size(), 1u);
    EXPECT_EQ(backend.activity_of("anna"), nullptr);
    games.unregister_running_game(1);
}

TEST_F(WithdrawnActivityTest, IsNotOvertakenByAHeartbeatOnItsWay) {
    // The heartbeat is slow to land, and then refused: it would renew the session and come again.
    std::mutex mutex;
    std::string landed;
    PretendedService service(internet);
    service.answer(host, "/api/me/activity", [&](const PretendedRequest& request) {
        const bool is_heartbeat = request.method == "PUT";
        // Holds the heartbeat until a privacy request is seen, and half a second more, so that a
        // DELETE which didn't wait for it would land first.
        if (is_heartbeat) {
            eventually([&] { return !internet.requests(host, "/api/users/@me/privacy").empty(); });
            std::this_thread::sleep_for(500ms);
        }
        // Locked only after the wait, so a DELETE can pass a held PUT and landed shows the order
        // in which requests finish, not arrive.
        std::lock_guard lock(mutex);
        landed += request.method + " ";
        return PretendedAnswer{.status = is_heartbeat ? 401 : 204};
    });
    play();
    ASSERT_TRUE(eventually([&] { return !internet.requests(host, "/api/me/activity").empty(); }));
    EXPECT_EQ(set_privacy("nobody", nullptr), nullptr);
    // Leaves time for the refused PUT to come again, which would add a third word to landed.
    std::this_thread::sleep_for(300ms);
    quit();
    std::lock_guard lock(mutex);
    EXPECT_EQ(landed, "PUT DELETE ");
}

TEST_F(WithdrawnActivityTest, SigningOutDoesNotWaitForAHeartbeatThatWaitsForARenewal) {
    answer("/me/activity", {.status = 401, .delay_milliseconds = 300});
    play();
    ASSERT_TRUE(eventually([&] { return !internet.requests(host, "/api/me/activity").empty(); }));
    EXPECT_EQ(call("social_disconnect"), nullptr);
    EXPECT_EQ(internet.requests(host, "/api/me/activity").back().method, "DELETE");
    EXPECT_EQ(call("social_is_connected"), false);
}
