/*
 * Tests results shared between threads: an Outcome is settled once and wakes its waiters,
 * run_apart() fills one from a task, and AskedTogether lets askers of the same key share one
 * search. Giving up as a waiter must not harm the others.
 */
#include "core/tasks/asked_together.h"

#include <gtest/gtest.h>

#include <latch>

using namespace std::chrono_literals;

TEST(Outcome, TheFirstValueReachesEverybody) {
    Outcome<int> outcome;
    std::atomic<int> sum = 0;
    std::vector<std::jthread> waiting;
    for (int i = 0; i < 5; ++i) waiting.emplace_back([&] { sum += *outcome.wait({}); });
    // Nothing is set yet, so the wait runs out after 1 ms.
    EXPECT_EQ(outcome.wait({}, 1ms), std::nullopt);
    EXPECT_TRUE(outcome.set(3));
    EXPECT_FALSE(outcome.set(4));
    EXPECT_FALSE(outcome.fail(std::make_exception_ptr(Error("late"))));
    // Joins the five threads, so that each has added its 3 before the sum is compared with 15.
    waiting.clear();
    EXPECT_EQ(sum, 15);
}

TEST(RunApart, GoesOnWhenItsCallerLeaves) {
    // Declared before tasks, as is ended, so both outlive the task that uses them.
    Outcome<bool> may_end;
    std::atomic<bool> ended = false;
    Tasks tasks;
    auto outcome = run_apart(tasks, [&](std::stop_token) {
        may_end.wait({});
        ended = true;
        return 7;
    });
    std::stop_source stop;
    std::jthread stopping([&] { stop.request_stop(); });
    // Only the waiting ends: the task ignores its stop token and is held by may_end.
    EXPECT_THROW(outcome->wait(stop.get_token()), Stopped);
    EXPECT_FALSE(ended);
    may_end.set(true);
    EXPECT_EQ(outcome->wait({}), 7);

    // An exception in the task reaches whoever waits for its outcome.
    auto failing = run_apart(tasks, [](std::stop_token) -> int { throw Error("why"); });
    EXPECT_THROW(failing->wait({}), Error);
}

TEST(AskedTogether, OthersGoOnWhenWhoFindsOutGivesUp) {
    AskedTogether<int> questions;
    std::latch is_asked(1);
    std::jthread leaves([&](std::stop_token stop) {
        const auto find_out = [&]() -> int {
            is_asked.count_down();
            sleep_for(1h, stop);
            throw Stopped();
        };
        EXPECT_THROW(questions.ask("list", stop, find_out), Stopped);
    });
    // Makes sure the first asker is already searching for "list" before others ask.
    is_asked.wait();
    EXPECT_EQ(questions.ask("other", {}, [] { return 1; }), 1);
    // Waits for the first search; once that is given up, its own function has to run and give 5.
    std::jthread stays([&] { EXPECT_EQ(questions.ask("list", {}, [] { return 5; }), 5); });
    std::this_thread::sleep_for(20ms); // so that it most likely waits already
    // Must come before the end of the scope, where stays is joined first and would otherwise wait
    // for the sleeping search.
    leaves.request_stop();
}
