/*
 * Checks that CallOrder makes calls with the same key wait for each other. admit takes a call's
 * place at once and hands back a function that runs it, so places follow the order of the admit
 * calls.
 */
#include "core/call_order.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

TEST(CallOrder, CallsThatSetTheSameThingWaitForThoseSentBefore) {
    Commands commands;
    std::promise<void> slow_part;
    const Command& set = commands
                             .add("set", {"key", "how"},
                                  [&](std::string, std::string how) {
                                      if (how == "fails") throw Error("no");
                                      if (how != "slowly") return;
                                      call_has_taken_effect();
                                      slow_part.get_future().wait();
                                  })
                             .in_order("things", {"key"});

    CallOrder order;
    const auto admit = [&](const char* key, const char* how) {
        const json::Object arguments{{"key", key}, {"how", how}};
        return [run = order.admit(set, arguments), arguments] { return run(arguments, {}); };
    };
    auto first = admit("a", "fails");
    auto second = std::async(std::launch::async, admit("a", "slowly"));
    EXPECT_EQ(admit("b", "at once")(), "null");
    EXPECT_EQ(second.wait_for(50ms), std::future_status::timeout);

    // Running first frees the way although it throws. second then reports its effect with
    // call_has_taken_effect, so the next call for a ends while second still waits for slow_part.
    EXPECT_THROW(first(), Error);
    EXPECT_EQ(admit("a", "at once")(), "null");
    slow_part.set_value();
    EXPECT_EQ(second.get(), "null");
}
