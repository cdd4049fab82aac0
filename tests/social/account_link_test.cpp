/*
 * Has AccountLink tell the backend about the player's Minecraft account and checks the error text
 * and the number of requests. The fixture stores a Torvane and a Microsoft account; sync gives the
 * error as text, or an empty string on success, and links counts what reached the backend. Results
 * are remembered for a time measured by the test's clock, so the tests move that clock instead of
 * waiting. Voiding the checks makes a remembered result useless, and a running one too.
 */
#include "social/account_link.h"

#include "social/social_fixture.h"

using namespace std::chrono_literals;

namespace {

const std::string overtaken = "Anmeldung wurde geändert. Bitte erneut versuchen.";

class AccountLinkTest : public SocialTest {
protected:
    // The last argument is how long a link request may take; a test below builds a second link
    // with 300 ms.
    AccountLink link{connection, social_api, session,          rooms.accounts.microsoft_sessions,
                     vault,      generation, launcher().web(), tasks,
                     clock(),    60s};
    const Account anna = stored_account("anna", static_cast<std::int64_t>(clock().unix_seconds()));

    AccountLinkTest() {
        store({anna});
        store_session();
        vault.change([](SavedAccounts& saved) {
            saved.torvaneAccount = TorvaneAccount{"7", "anna", "Anna", std::nullopt, true};
        });
    }
    std::string sync(const Account& account) {
        return error_of([&] { link.sync_torvane_account_link(account, {}); });
    }
    void answer_link(PretendedAnswer answer) {
        internet.answer(social_host, "/api/accounts/minecraft/link", std::move(answer));
    }
    std::size_t links() const {
        return internet.requests(social_host, "/api/accounts/minecraft/link").size();
    }
};

} // namespace

TEST_F(AccountLinkTest, AnswersForAWhileFromWhatItKnows) {
    // With the clock stopped, the seconds are exact: a success still holds after 299 s and is
    // asked for anew at 300.
    clock().stop();
    EXPECT_EQ(sync(anna), "");
    clock().advance(299s);
    EXPECT_EQ(sync(anna), "");
    EXPECT_EQ(links(), 1u);
    clock().advance(1s);
    EXPECT_EQ(sync(anna), "");
    EXPECT_EQ(links(), 2u);
    generation.void_account_checks();
    EXPECT_EQ(sync(anna), "");
    EXPECT_EQ(links(), 3u);

    answer_link({.status = 409});
    // Outlasts the last success, so the 409 is seen. A failure is held for 5 s only: after 4 s the
    // text comes without a request, after 5 s with one.
    clock().advance(300s);
    const std::string text = "Dieses Torvane- oder Minecraft-Konto ist bereits anders verknüpft. Bitte den "
                             "Support kontaktieren.";
    EXPECT_EQ(sync(anna), text);
    clock().advance(4s);
    EXPECT_EQ(sync(anna), text);
    EXPECT_EQ(links(), 4u);
    clock().advance(1s);
    EXPECT_EQ(sync(anna), text);
    EXPECT_EQ(links(), 5u);
}

TEST_F(AccountLinkTest, SaysWhyTheAccountsArentLinked) {
    const std::string again = "AUTH_REQUIRED: Bitte erneut bei Torvane und Microsoft anmelden.";
    const std::string unavailable = "Kontoverknüpfung ist momentan nicht verfügbar. Bitte erneut versuchen.";
    // Not every 2xx is a success: 204 is treated like the redirect.
    const std::pair<PretendedAnswer, std::string> cases[] = {
        {{.status = 401}, again},
        {{.status = 403}, again},
        {{.status = 204}, unavailable},
        {{.status = 307, .headers = {{"Location", "https://elsewhere.example/"}}}, unavailable},
    };
    for (const auto& [answer, text] : cases) {
        answer_link(answer);
        EXPECT_EQ(sync(anna), text);
        // Outlasts the remembered failure, so that the next row sends a request.
        clock().advance(5s);
    }

    answer_link({.delay_milliseconds = 60'000});
    AccountLink impatient{connection, social_api, session,          rooms.accounts.microsoft_sessions,
                          vault,      generation, launcher().web(), tasks,
                          clock(),    300ms};
    EXPECT_EQ(error_of([&] { impatient.sync_torvane_account_link(anna, {}); }),
              "Kontoverknüpfung antwortet nicht. Bitte erneut versuchen.");
    // tasks belongs to the fixture and outlives impatient, so it is stopped while that link still
    // exists.
    tasks.stop();
}

TEST_F(AccountLinkTest, AChangeOfAccountsMeanwhileVoidsIt) {
    Account old = anna;
    // Differs from the stored token, which ends the check before a request; the count of 2 below
    // comes from the two calls after it.
    old.accessToken = "minecraft-token-before";
    EXPECT_EQ(sync(old), "AUTH_REQUIRED: Die Microsoft-Sitzung wurde geändert. Bitte erneut versuchen.");

    // The checks are voided while the request is being answered, so even a good answer is thrown
    // away.
    internet.answer(social_host, "/api/accounts/minecraft/link", [this](const PretendedRequest&) {
        generation.void_account_checks();
        return PretendedAnswer{};
    });
    EXPECT_EQ(sync(anna), overtaken);
    answer_link({});
    EXPECT_EQ(sync(anna), "");
    EXPECT_EQ(links(), 2u);

    vault.change([](SavedAccounts& saved) { saved.microsoftAccounts.clear(); });
    EXPECT_EQ(sync(anna), "AUTH_REQUIRED: Bitte bei Microsoft anmelden.");
    // Without a Torvane account there is nothing to link, which is no error and sends nothing.
    vault.change([](SavedAccounts& saved) { saved.torvaneAccount.reset(); });
    EXPECT_EQ(sync(anna), "");
    EXPECT_EQ(links(), 2u);
}

TEST_F(AccountLinkTest, RenewsAnOldMinecraftSessionFirst) {
    // 72,000 s are 20 hours, enough for the session to be renewed before linking.
    Account old = stored_account("ben", static_cast<std::int64_t>(clock().unix_seconds()) - 72000);
    old.uuid = PretendedMicrosoft::id_of("ben");
    old.refreshToken = microsoft.refresh_token_of("ben");
    store({old});
    EXPECT_EQ(sync(old), "");
    // The backend must get the renewed token; at(0) throws if no request was made.
    EXPECT_NE(
        internet.requests(social_host, "/api/accounts/minecraft/link").at(0).header("x-minecraft-token"),
        old.accessToken);
}
