/*
 * Checks two rules of running work side by side: of several failures the earliest item's is
 * reported, and a service that has timed out isn't asked again.
 */
#include "modpacks/side_by_side.h"
#include "stand_ins/error_of.h"

#include <gtest/gtest.h>

#include <future>

using namespace modpacks;

namespace {

TEST(SideBySide, TheEarliestFailureCountsAndWhatStandsBeforeItEnds) {
    std::promise<void> last_failed;
    const std::shared_future<void> after_it = last_failed.get_future();
    std::vector<std::size_t> finished;
    const auto work = [&](std::size_t index, std::stop_token stop) {
        if (index == 2) last_failed.set_value();
        after_it.wait();
        // Index 0 and 1 wait until index 2 has begun, so all three have to run at once. If a
        // failure of 2 stopped those before it, this line would throw and neither "1" nor {0}
        // would come out.
        if (stop.stop_requested()) throw Stopped();
        if (index > 0) throw Error(std::to_string(index));
    };
    EXPECT_EQ(error_of([&] {
                  place_side_by_side({"a", "b", "c"}, 3, {}, work,
                                     [&](std::size_t index) { finished.push_back(index); });
              }),
              "1");
    EXPECT_EQ(finished, std::vector<std::size_t>{0});
}

TEST(SideBySide, ASilentServiceIsWaitedForOnce) {
    SilentServices services;
    int asked = 0;
    const auto times_out = [&] {
        ++asked;
        throw http::TimedOut("silent");
    };
    // One that answers others meanwhile isn't silent.
    const auto among_answers = [&] {
        services.ask("a", [] {});
        times_out();
    };
    EXPECT_THROW(services.ask("a", among_answers), http::TimedOut);
    // The call above counts 1, the first round 2; the other two rounds get the error without
    // calling times_out.
    for (int round = 0; round < 3; ++round)
        EXPECT_EQ(error_of([&] { services.ask("a", times_out); }), "silent");
    EXPECT_EQ(asked, 2);
    EXPECT_NO_THROW(services.ask("b", [] {}));
}

} // namespace
