/*
 * Checks what becomes of a session when its refresh token is exchanged: on success, on refusal, on
 * other failures and when something else happens meanwhile. The tests compare the token in the
 * vault, the tokens the session holds in memory and the number of requests for a token. A caller
 * names the token it knows; if that has already been replaced, the renewal succeeds without a
 * request. An answer with invalid_grant ends the session, while the other failures tried here
 * leave it as it was.
 */
#include "social/session_renewal.h"

#include "social/social_fixture.h"
#include "stand_ins/full_disk.h"

using namespace std::chrono_literals;

namespace {

const std::string expired =
    "SESSION_EXPIRED: Deine Torvane-Sitzung ist abgelaufen. Bitte melde dich erneut an.";

class SessionRenewalTest : public SocialTest {
protected:
    // Gives the error's text, or an empty one on success.
    std::string renew(const std::string& refresh_token) {
        return error_of([&] { renewal.refresh_nerrit_session(refresh_token, {}); });
    }
    void answer_token(PretendedAnswer answer) {
        internet.answer(social_host, "/api/oauth/token", std::move(answer));
    }
};

} // namespace

TEST_F(SessionRenewalTest, ConnectsAndSpendsEachTokenOnce) {
    // Only the vault knows this token so far, so the first renewal also has to fill the session in
    // memory.
    const std::string first = store_session();
    EXPECT_EQ(renew(first), "");
    const std::string second = stored_refresh_token().value();
    EXPECT_NE(second, first);
    EXPECT_EQ(session.social_session_tokens()->refresh, second);
    EXPECT_EQ(renew(first), ""); // whoever asks with an older one finds it done
    EXPECT_EQ(token_requests(), 1u);
    EXPECT_EQ(renew(second), "");
    EXPECT_EQ(token_requests(), 2u);
}

TEST_F(SessionRenewalTest, ARejectedTokenEndsTheSession) {
    connect();
    const std::string profile = create_profile("one");
    // Without this export there would be no file for the refusal to delete, and the check below
    // would prove nothing.
    session.write_game_session_export(game_dir(profile), nullptr);
    const std::uint64_t checks = generation.link_checks();
    answer_token({.status = 400, .body = R"({"error":"invalid_grant"})"});
    EXPECT_EQ(renew(stored_refresh_token().value()), expired);
    EXPECT_EQ(session.social_access_token(), std::nullopt);
    EXPECT_EQ(stored_refresh_token(), std::nullopt);
    EXPECT_FALSE(std::filesystem::exists(game_dir(profile) / ".torvane" / "session.json"));
    EXPECT_NE(generation.link_checks(), checks);
    EXPECT_NE(logged().find("[session] NERRIT-Refresh abgelehnt, lokale Sitzung wird verworfen "
                            "(Neuanmeldung nötig)\n"),
              std::string::npos);
}

TEST_F(SessionRenewalTest, EveryOtherFailureKeepsTheSession) {
    connect();
    const std::string token = stored_refresh_token().value();
    // The status alone decides nothing: a 401 with an unreadable body is a failed exchange, not a
    // refused token. An answer without a refresh token is no better, since its access token could
    // not be renewed later.
    const std::pair<PretendedAnswer, std::string> cases[] = {
        {{.status = 500, .body = R"({"error":"server_error"})"},
         "NERRIT-Token-Austausch wurde abgelehnt (HTTP 500 Internal Server Error, server_error)."},
        {{.status = 401, .body = "<html>"}, "Ungültige NERRIT-Token-Antwort: "},
        {{.body = R"({"access_token":"access-token-secret"})"}, "Ungültige NERRIT-Token-Antwort: "},
    };
    for (const auto& [answer, text] : cases) {
        answer_token(answer);
        EXPECT_TRUE(renew(token).starts_with(text)) << renew(token);
        EXPECT_EQ(session.social_session_tokens()->refresh, token);
        EXPECT_EQ(stored_refresh_token(), token);
    }
}

TEST_F(SessionRenewalTest, ANewSignInMeanwhileHasTheLastWord) {
    for (const int status : {200, 400}) {
        // Vault and session both start with "old". Otherwise the renewal would take it for a token
        // already replaced and send nothing.
        vault.change([](SavedAccounts& saved) { saved.socialRefreshToken = "old"; });
        session.store_social_tokens({"access", "old"});
        // The vault changes while the request is under way, so the renewal comes back to a token
        // it didn't start from. Both rounds get the same body, and the status tells success from
        // refusal.
        internet.answer(social_host, "/api/oauth/token", [&](const PretendedRequest&) {
            vault.change([](SavedAccounts& saved) { saved.socialRefreshToken = "newer"; });
            return PretendedAnswer{.status = status,
                                   .body =
                                       R"({"access_token":"a","refresh_token":"r","error":"invalid_grant"})"};
        });
        const bool renewed = status == 200;
        EXPECT_EQ(renew("old"), renewed ? "Sitzung wurde während der Erneuerung geändert." : expired);
        // After a 200 the session in memory keeps its old access token, and "a" is not taken over.
        // After a 400 it is emptied. The vault keeps "newer" both times.
        EXPECT_EQ(session.social_access_token(), renewed ? std::optional("access") : std::nullopt);
        EXPECT_EQ(stored_refresh_token(), "newer");
    }
}

TEST_F(SessionRenewalTest, AFullDiskCostsNoToken) {
    connect();
    const std::string before = stored_refresh_token().value();
    {
        const FullDisk full;
        EXPECT_EQ(renew(before), "");
        EXPECT_EQ(renew(stored_refresh_token().value()), ""); // by the one that is only in memory
    }
    // A new Vault reads what is on the disk, which is still the token from before both renewals.
    EXPECT_EQ(Vault(UserFolders::of(environment)).load_vault().socialRefreshToken, before);
    store({}); // the next write takes it along
    EXPECT_EQ(Vault(UserFolders::of(environment)).load_vault().socialRefreshToken,
              session.social_session_tokens()->refresh);
    EXPECT_EQ(token_requests(), 2u);
}

TEST_F(SessionRenewalTest, ASilentServiceHoldsUpASignOutForHalfAMinute) {
    connect();
    // Longer than the 60 seconds allowed below, so the sign-out can only be in time if the renewal
    // gives up by itself.
    answer_token({.delay_milliseconds = 100'000});
    auto renewed = std::async(std::launch::async, [&] { return renew(stored_refresh_token().value()); });
    // The sign-out must meet a renewal already under way, so it waits until the request has
    // arrived.
    EXPECT_TRUE(eventually([&] { return token_requests() == 1; }));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(call_text("social_disconnect"), "null");
    EXPECT_LT(std::chrono::steady_clock::now() - start, 60s);
    EXPECT_TRUE(renewed.get().starts_with("NERRIT-Token-Austausch fehlgeschlagen: "));
}

TEST_F(SessionRenewalTest, NoCallerCutsItShort) {
    connect();
    const std::string before = stored_refresh_token().value();
    std::stop_source stop;
    PretendedService service(internet);
    service.answer(social_host, "/api/oauth/token", [&](const PretendedRequest&) {
        // The caller is stopped while the answer is still 300 ms away. It leaves at once with
        // Stopped, but the exchange goes on: the service may have spent the old token by then, and
        // dropping the new one would lose the session.
        stop.request_stop();
        return PretendedAnswer{.body = R"({"access_token":"a","refresh_token":"r"})",
                               .delay_milliseconds = 300};
    });
    EXPECT_THROW(renewal.refresh_nerrit_session(before, stop.get_token()), Stopped);
    EXPECT_EQ(stored_refresh_token(), before);
    // Stopping the tasks waits for the exchange, so "r" is stored by the time this returns.
    tasks.stop(); // the launcher quits
    EXPECT_EQ(stored_refresh_token(), "r");
}
