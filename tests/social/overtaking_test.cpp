// Sign-ins, sign-outs and renewals that meet each other.
#include "accounts/vault.h"
#include "core/http/address.h"
#include "core/torvane_services.h"
#include "stand_ins/error_of.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_torvane.h"

#include <atomic>
#include <future>

namespace {

class OvertakingTest : public LauncherTest {
protected:
    // A new Vault each time, so the answer comes from what was saved and not from what the running
    // launcher holds in memory.
    SavedAccounts stored() const { return Vault(UserFolders::of(environment)).load_vault(); }
    std::size_t token_requests() const { return internet.requests(host, "/api/oauth/token").size(); }

    const std::string host = http::Address::parse(TorvaneServices::get().social).host;
    PretendedTorvane torvane{internet};
};

} // namespace

TEST_F(OvertakingTest, ASignInThatIsOvertakenStoresNothing) {
    // Each overtaking action comes with the id of the account that must be left afterwards, or
    // with none after a sign-out. The case that leaves ben has to stay last, because the check
    // after the loop asks for his profile.
    const std::pair<std::function<void()>, std::optional<std::string>> cases[] = {
        {[&] { run("clear_saved_torvane_account"); }, {}},
        {[&] { run("clear_saved_accounts"); }, {}},
        {[&] { run("social_disconnect"); }, {}},
        {[&] { sign_in_with_maker(torvane, "ben"); }, "id-of-ben"},
    };
    for (const auto& [overtake, remaining] : cases) {
        // Only the first userinfo request sets off the overtaking, in the middle of anna's
        // sign-in. In the last case ben's nested sign-in asks as well; it finds asked at 1 and
        // gets its answer at once instead of starting another round.
        std::atomic<int> asked = 0;
        PretendedService service(internet);
        service.answer(host, "/api/oauth/userinfo", [&, overtake = overtake](const PretendedRequest&) {
            if (asked++ > 0) return PretendedAnswer{.body = R"({"sub":"id-of-ben"})"};
            overtake();
            return PretendedAnswer{.body = R"({"sub":"id-of-anna"})"};
        });
        EXPECT_EQ(error_of([&] { sign_in_with_maker(torvane, "anna"); }),
                  "complete_torvane_login: Anmeldung wurde abgebrochen oder geändert.");
        const SavedAccounts saved = stored();
        EXPECT_EQ(saved.torvaneAccount ? std::optional(saved.torvaneAccount->id) : std::nullopt, remaining);
        // Account and refresh token go together: both are there or neither.
        EXPECT_EQ(saved.socialRefreshToken.has_value(), remaining.has_value());
        EXPECT_EQ(call("social_is_connected"), json::Value(remaining.has_value()));
    }
    EXPECT_EQ(call("social_get_my_profile").text_at("username"), "ben");
}

TEST_F(OvertakingTest, AllWhoWaitForARenewalGetItsOneFailure) {
    sign_in_with_maker(torvane, "anna");
    for (const int status : {503, 401}) {
        // Quitting comes before forgetting, so that nothing the closing launcher sends is counted
        // in the new round.
        quit();
        internet.forget_requests();
        std::atomic<int> calling = 0;
        PretendedService service(internet);
        service.answer(host, "/api/oauth/token", [&](const PretendedRequest&) {
            // The answer waits until all ten threads are about to call, and then a second more, so
            // that the last of them can join the renewal under way.
            eventually([&] { return calling == 10; });
            return PretendedAnswer{.status = status, .body = "{}", .delay_milliseconds = 1000};
        });
        // Started before the threads, so that their calls meet a launcher that is already there.
        launcher();
        std::vector<std::future<json::Value>> answers;
        for (int i = 0; i < 10; ++i) {
            answers.push_back(std::async(std::launch::async, [&] {
                ++calling;
                return call("social_connect");
            }));
        }
        const json::Value first = answers[0].get();
        EXPECT_NE(first.get<std::string>(), nullptr);
        for (int i = 1; i < 10; ++i) EXPECT_EQ(answers[i].get(), first);
        EXPECT_EQ(token_requests(), 1u);
    }
}

TEST_F(OvertakingTest, AnEmptyRefreshTokenReplacesNoGoodOne) {
    sign_in_with_maker(torvane, "anna");
    const SavedAccounts before = stored();
    quit();
    internet.answer(host, "/api/oauth/token",
                    PretendedAnswer{.body = R"({"access_token":"a","refresh_token":""})"});
    EXPECT_NE(error_of([&] { sign_in_with_maker(torvane, "ben"); }), "");
    // The token answer with the empty refresh token still holds here, so connecting gets it too,
    // and now the profile can't be read either. The launcher still counts as connected, and anna's
    // token and account stay as they were saved.
    internet.answer(host, "/api/users/@me", PretendedAnswer{.status = 500});
    call("social_connect");
    EXPECT_EQ(call("social_is_connected"), json::Value(true));
    EXPECT_EQ(stored().socialRefreshToken, before.socialRefreshToken);
    EXPECT_EQ(stored().torvaneAccount, before.torvaneAccount);
}
