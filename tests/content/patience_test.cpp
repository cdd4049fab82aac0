// A Modrinth that takes no more requests for now.
#include "content/content_fixture.h"

#include "app/rooms.h"
#include "content/modrinth_records.h"
#include "stand_ins/error_of.h"

using namespace std::chrono_literals;

namespace {

// Checks what the Modrinth client does when requests are refused with status 429. The plain client
// passes the refusal on at once, while the one from patient() waits and asks again for about a
// minute. The tests arrange refusals, send eight requests side by side and compare the error
// texts, where an empty text stands for success. Waits are measured on the fixture's clock, except
// in the stop test, which uses real time; the last test checks rest_after_refusal by itself.
class PatienceTest : public ContentTest {
protected:
    /// Each of eight threads asks for a project of its own. The texts of their errors.
    Names ask_side_by_side(const content::Modrinth& client, std::stop_token stop = {}) {
        // Sized before the threads start, so each one writes its own entry and no lock is needed.
        Names errors(8);
        run_parallel(errors.size(), errors.size(), {}, [&](std::size_t index, std::stop_token) {
            try {
                // The caller's stop goes to the fetch, not to run_parallel, so a stop still leaves
                // eight filled entries.
                errors[index] = error_of([&] { client.fetch_modrinth_project(std::to_string(index), stop); });
            } catch (const Stopped&) {
                errors[index] = "stopped";
            }
        });
        return errors;
    }
    content::Modrinth patient() { return launcher().rooms().content.modrinth.patient(); }
};

TEST_F(PatienceTest, ThePageHearsOfARefusalAtOnceAndLargeWorkWaits) {
    for (int i = 0; i < 8; ++i) modrinth.add_project(std::to_string(i), "Project");
    modrinth.limit_requests(2, 0.1);
    // Eight requests go past the limit just set, so the two calls below meet a refusal.
    EXPECT_EQ(ask_side_by_side(launcher().rooms().content.modrinth).size(), 8u);
    const Object search{{"query", ""}, {"contentType", "mod"}, {"limit", 20u}, {"offset", 0u}};
    EXPECT_THAT(text(call("search_modrinth_mods", search)), HasSubstr("429 Too Many Requests"));
    EXPECT_THAT(text(call("get_modrinth_mod", {{"projectId", "1"}})), HasSubstr("429 Too Many Requests"));

    const std::jthread time = modrinth.hurry(clock());
    EXPECT_EQ(ask_side_by_side(patient()), Names(8));
}

TEST_F(PatienceTest, AllGiveUpAfterOneMinuteWhateverTheHeadersSay) {
    const std::pair<std::string, std::string> headers[] = {{"Retry-After", "25"},
                                                           {"Retry-After", "86400"},
                                                           {"X-Ratelimit-Reset", "1790000000"},
                                                           {"X-Ratelimit-Reset", "-5"}};
    for (const auto& header : headers) {
        internet.answer(PretendedModrinth::api, "/v2/*", PretendedAnswer{.status = 429, .headers = {header}});
        internet.forget_requests();
        const content::Modrinth client = patient();
        {
            // Lives in an inner block, so the clock is no longer hurried when the same client is
            // asked again below.
            const std::jthread time = modrinth.hurry(clock());
            const auto start = clock().steady_now();
            for (const std::string& error : ask_side_by_side(client))
                EXPECT_THAT(error, HasSubstr("seit einer Minute"));
            const auto waited = clock().steady_now() - start;
            EXPECT_GE(waited, 60s) << header.second;
            // Eight waits one after another would take 480 seconds; staying under 180 shows that
            // the threads share one wait.
            EXPECT_LT(waited, 180s) << "not a minute for each";
        }
        const std::size_t asked = internet.requests().size();
        // The eight first requests plus one every three seconds of the minute, 28 at most.
        EXPECT_LE(asked, 8u + 60 / 3) << "only one asks after a refusal";
        EXPECT_THAT(ask_side_by_side(client).back(), HasSubstr("seit einer Minute"));
        EXPECT_EQ(internet.requests().size(), asked);
        clock().advance(1min);
    }
}

TEST_F(PatienceTest, AStopEndsEveryWait) {
    modrinth.limit_requests(0, 1);
    std::stop_source stop;
    // Declared after stop, so the thread is joined before the source it refers to is destroyed.
    const std::jthread later([&] {
        EXPECT_TRUE(eventually([&] { return modrinth.refusals() > 0; }));
        stop.request_stop();
    });
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(ask_side_by_side(patient(), stop.get_token()), Names(8, "stopped"));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
}

TEST(RestAfterRefusal, IsWhatAHeaderSaysWithinReason) {
    using Header = std::optional<std::string>;
    // Retry-After, reset, expected rest. A readable Retry-After wins; 0 is raised to 1 second,
    // 1790000000 is cut to 60, and without a usable number the rest is 3.
    const std::tuple<Header, Header, std::chrono::seconds> cases[] = {
        {"7", "9", 7s},
        {{}, "9", 9s},
        {"Fri, 31 Dec 1999 23:59:59 GMT", "9", 9s},
        {{}, "0", 1s},
        {{}, "1790000000", 60s},
        {"99999999999999999999999", "-1", 3s},
        {"soon", "", 3s},
        {{}, {}, 3s},
    };
    for (const auto& [retry_after, reset, rest] : cases)
        EXPECT_EQ(content::rest_after_refusal(retry_after, reset), rest) << reset.value_or("none");
}

} // namespace
