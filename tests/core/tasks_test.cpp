/*
 * Checks the threads of Tasks, the sleep that can be interrupted and the parallel loops, above all
 * how they end: by a stop, an exception or destruction. Latches and semaphores force the order
 * that a test relies on, so that the outcome doesn't hang on how the threads happen to be
 * scheduled. Bodies that are to be stopped sleep for an hour, which makes a missed stop request
 * plain.
 */
#include "core/error.h"
#include "core/tasks/tasks.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <latch>
#include <numeric>
#include <semaphore>
#include <set>

using namespace std::chrono_literals;

namespace {

TEST(Tasks, RunSideBySideAndAreJoinedWhenTheyStop) {
    std::atomic<int> ended = 0;
    {
        Tasks tasks;
        std::latch all_run(20); // passed only when no task waits for another's thread
        for (int i = 0; i < 20; ++i) {
            tasks.start([&](std::stop_token stop) {
                all_run.arrive_and_wait();
                // False means that the stop came before the hour was over.
                EXPECT_FALSE(sleep_for(1h, stop));
                ++ended;
            });
        }
        all_run.wait();
        EXPECT_EQ(ended, 0);
        tasks.stop();
        // stop returns only after the tasks have ended, so the count is exact here without further
        // waiting.
        EXPECT_EQ(ended, 20);
        EXPECT_THROW(tasks.start([&](std::stop_token) { ++ended; }), Stopped);
    }
    EXPECT_EQ(ended, 20);
}

// Made as a thread_local object, it calls its body when the thread itself ends, after the task has
// returned. This lets a test hold a thread in the time between the two.
struct AtThreadEnd {
    std::function<void()> body;
    ~AtThreadEnd() { body(); }
};

TEST(Tasks, ThatHaveEndedWaitForNoOther) {
    // Declared before tasks, so they are still there while its destructor waits for the threads.
    std::binary_semaphore second_runs(0), first_ends(0), second_is_gone(0);
    Tasks tasks;
    tasks.start([&](std::stop_token) {
        // The first thread hangs in its own end until the second has come to its end as well. If
        // the second had to wait for the first to be joined, the 20 seconds would run out.
        thread_local const AtThreadEnd end{[&] {
            first_ends.release();
            EXPECT_TRUE(second_is_gone.try_acquire_for(20s)) << "threads pile up behind a slow one";
        }};
        second_runs.acquire();
    });
    tasks.start([&](std::stop_token) {
        thread_local const AtThreadEnd end{[&] { second_is_gone.release(); }};
        second_runs.release();
        first_ends.acquire();
    });
}

TEST(Tasks, ThatThrowAreToldAndHarmNothing) {
    testing::internal::CaptureStderr();
    {
        Tasks tasks;
        std::latch thrown(2);
        for (int i = 0; i < 2; ++i) {
            tasks.start([&, i](std::stop_token stop) {
                // Counted before anything is thrown, so both tasks are sure to have begun when
                // tasks is destroyed.
                thrown.count_down();
                if (i == 0) throw Error("the disk is full");
                sleep_for(1h, stop);
                throw Stopped(); // as whatever waits does at the end
            });
        }
        thrown.wait();
    }
    // There is one line for two exceptions, because Stopped counts as a regular end and isn't
    // told.
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "a task failed: the disk is full\n");
}

TEST(Tasks, RepeatUntilTheyAreStopped) {
    testing::internal::CaptureStderr();
    std::atomic<int> rounds = 0;
    {
        Tasks tasks;
        std::latch three(3);
        tasks.repeat(0ms, 1ms, [&](std::stop_token) {
            // The rounds go on after the third, and a latch must not be counted below zero.
            if (++rounds <= 3) three.count_down();
            throw Error("a bad round");
        });
        // The first time passes before the first round, so this body must not get its turn; -1000
        // would give it away.
        tasks.repeat(1h, 0ms, [&](std::stop_token) { rounds = -1000; });
        three.wait();
    }
    testing::internal::GetCapturedStderr();
    EXPECT_GE(rounds, 3);
}

TEST(SleepFor, EndsWhenItIsAskedTo) {
    EXPECT_TRUE(sleep_for(1ms, {}));
    std::stop_source stop;
    std::jthread asking([&] { stop.request_stop(); });
    EXPECT_FALSE(sleep_for(1h, stop.get_token()));
}

TEST(RunParallel, CallsTheBodyOnceForEachWithinTheLimit) {
    for (const std::size_t limit : {1, 3, 100}) {
        std::array<std::atomic<int>, 50> calls{};
        std::atomic<std::size_t> at_once = 0, most = 0;
        for_each_parallel(calls, limit, {}, [&](std::atomic<int>& call, std::stop_token) {
            const std::size_t now = ++at_once;
            // Raises most to now unless another thread has noted more already. A failed exchange
            // loads the current value into seen, and the loop ends once that is no longer smaller.
            for (std::size_t seen = most; seen < now && !most.compare_exchange_weak(seen, now);) {
            }
            ++call;
            --at_once;
        });
        for (const std::atomic<int>& call : calls) EXPECT_EQ(call, 1);
        EXPECT_LE(most, limit);
    }
    run_parallel(0, 4, {}, [](std::size_t, std::stop_token) { ADD_FAILURE(); });
    // With a limit of 1 the work is done on the caller's own thread.
    run_parallel(2, 1, {}, [here = std::this_thread::get_id()](std::size_t, std::stop_token) {
        EXPECT_EQ(std::this_thread::get_id(), here);
    });
    std::latch all_run(4); // as many threads as the limit allows
    run_parallel(4, 4, {}, [&](std::size_t, std::stop_token) { all_run.arrive_and_wait(); });
}

TEST(RunParallel, StopsTheOthersAfterTheFirstException) {
    std::atomic<int> calls = 0;
    std::latch both(2);
    try {
        // The latch holds index 0 and 1 until both run, then 1 throws. Index 0 is woken by its
        // token, and its Stopped must not take the place of the first exception. The other 998 are
        // not begun, so calls stays at 2.
        run_parallel(1000, 2, {}, [&](std::size_t index, std::stop_token stop) {
            ++calls;
            both.arrive_and_wait();
            if (index == 1) throw Error("the first");
            EXPECT_FALSE(sleep_for(1h, stop));
            throw Stopped();
        });
        ADD_FAILURE() << "nothing was thrown";
    } catch (const Error& error) {
        EXPECT_STREQ(error.what(), "the first");
    }
    EXPECT_EQ(calls, 2);
}

TEST(RunParallel, SaysThatItWasStoppedBeforeAllWasDone) {
    std::stop_source stop;
    EXPECT_THROW(run_parallel(3, 1, stop.get_token(),
                              [&](std::size_t, std::stop_token inner) {
                                  // The stop comes during the first of three calls. The body's own
                                  // token shows it at once, and the two calls left undone are the
                                  // reason for Stopped.
                                  stop.request_stop();
                                  EXPECT_TRUE(inner.stop_requested());
                              }),
                 Stopped);
}

} // namespace
