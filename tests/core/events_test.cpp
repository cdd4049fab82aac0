/*
 * Checks who hears an event, and what happens when subscriptions end in the middle of things. A
 * listener is called as long as its Subscription lives, and send returns only after calling it, so
 * the tests can compare heard right after sending.
 */
#include "core/events.h"

#include <gtest/gtest.h>

#include <latch>
#include <thread>

using Heard = std::vector<std::string>;

namespace {

struct EventsTest : testing::Test {
    Events events;
    Heard heard;

    // Joins who, the name, the payload as JSON text and the cause, so the number 7 gives
    // one:game-status7download-1.
    Events::Listener note(std::string who) {
        return [this, who](const Event& event) {
            heard.push_back(who + ":" + std::string(event.name) + std::string(event.payload) +
                            std::string(event.cause));
        };
    }
};

TEST_F(EventsTest, ReachWhoListensToThemUntilTheSubscriptionIsDropped) {
    auto all = events.listen("", note("all"));
    {
        auto one = events.listen("game-status", note("one"));
        events.send(EventOf<int>{"game-status"}, 7, "download-1");
        events.send(EventOf<std::string>{"other"}, "x");
    }
    events.send(EventOf<json::Value>{"game-status"}, {});
    EXPECT_EQ(heard, (Heard{"all:game-status7download-1", "one:game-status7download-1", "all:other\"x\"",
                            "all:game-statusnull"}));
    // Assigning drops the old subscription, so "other" is heard by nobody and only one entry joins
    // the four.
    all = events.listen("new", note("replaced"));
    events.send(EventOf<int>{"other"}, 1);
    events.send(EventOf<int>{"new"}, 1);
    EXPECT_EQ(heard.back(), "replaced:new1");
    EXPECT_EQ(heard.size(), 5u);
}

TEST_F(EventsTest, ListenersMaySendListenAndDropThemselves) {
    Events::Subscription later, itself;
    itself = events.listen("first", [&](const Event&) {
        later = events.listen("second", note("later"));
        events.send(EventOf<int>{"second"}, 2);
        // The listener ends itself while it runs: this must not wait for its own end, and what it
        // has captured must stay usable for the next line.
        itself = {};
        heard.push_back("still here");
    });
    events.send(EventOf<int>{"first"}, 1);
    // Nobody listens to "first" any more, so this adds nothing.
    events.send(EventOf<int>{"first"}, 1);
    EXPECT_EQ(heard, (Heard{"later:second2", "still here"}));
}

TEST_F(EventsTest, AListenerThatThrowsDoesNotStopTheOthers) {
    auto bad = events.listen("x", [](const Event&) { throw Error("broken"); });
    auto good = events.listen("x", note("good"));
    testing::internal::CaptureStderr();
    events.send(EventOf<int>{"x"}, 1);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "a listener to x failed: broken\n");
    EXPECT_EQ(heard, Heard{"good:x1"});
}

TEST_F(EventsTest, DroppingWaitsForACallUnderWay) {
    std::latch called(1);
    std::atomic<bool> finished = false;
    auto slow = std::make_unique<Events::Subscription>(events.listen("x", [&](const Event&) {
        called.count_down();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        finished = true;
    }));
    std::jthread sender([&] { events.send(EventOf<int>{"x"}, 1); });
    called.wait();
    // Blocks until the listener has returned; otherwise it could still use variables that its
    // owner has already destroyed.
    slow.reset();
    EXPECT_TRUE(finished);
}

TEST(EventSubscription, MayOutliveTheEvents) {
    Events::Subscription left;
    {
        // left is destroyed after events and must not reach into it.
        Events events;
        left = events.listen("x", [](const Event&) {});
    }
}

} // namespace
