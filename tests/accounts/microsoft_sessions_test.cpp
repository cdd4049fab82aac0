/*
 * Checks how stored Microsoft accounts get new Minecraft tokens without the user. A session is
 * looked up in the vault by its handle, renewed through a chain of pretended services if it is old
 * enough, and saved back under the same session id. Most failures are logged and leave the old
 * access token in use; a refresh token that Microsoft rejects signs the account out instead. The
 * tests count requests to the token address to tell a real renewal from a shared or skipped one.
 */
#include "accounts/microsoft_sessions.h"

#include "accounts/account_fixture.h"

#include <thread>

namespace {

using namespace std::chrono_literals;

// In seconds, to be added to the whole numbers that accounts store as their times.
constexpr std::int64_t hour = 3600;
const std::string expired = "Deine Microsoft-Anmeldung ist abgelaufen und konnte nicht automatisch erneuert "
                            "werden. Bitte melde dich neu an.";

class MicrosoftSessionsTest : public OnlineAccountTest {
protected:
    Tasks tasks;
    MicrosoftSessions sessions{vault, generation, profiles, web, tasks, events, clock, log};

    // Runs before the members are destroyed, so no renewal is still at work on sessions, which
    // goes first, or on the fixture's vault and web.
    ~MicrosoftSessionsTest() override { tasks.stop(); }

    std::int64_t now() const { return static_cast<std::int64_t>(clock.unix_seconds()); }

    /// An account that Microsoft knows, signed in so many seconds ago.
    Account signed_in(const std::string& player, std::int64_t age) {
        Account account = stored_account(player, now() - age);
        // The pretended Microsoft has to recognise the id and the refresh token, so both come from
        // it and replace what stored_account filled in.
        account.uuid = PretendedMicrosoft::id_of(player);
        account.refreshToken = microsoft.refresh_token_of(player);
        store({account});
        return account;
    }
    std::string resolve(const std::string& player) {
        return sessions.resolve_minecraft_session("native-session:session-of-" + player, {});
    }
    // A renewal sends one such request before all its other steps, so this counts the attempts.
    std::size_t token_requests() const {
        return internet.requests("login.live.com", "/oauth20_token.srf").size();
    }
    // The answer stays for later requests too: the rejection set up for anna below also meets
    // clara.
    void answer_token(PretendedAnswer answer) {
        internet.answer("login.live.com", "/oauth20_token.srf", std::move(answer));
    }
};

} // namespace

TEST_F(MicrosoftSessionsTest, AnOldSessionIsRenewedBeforeItIsUsed) {
    const Account before = signed_in("anna", 20 * hour);
    // ben signs in last and is the active account. Renewing anna must not change that, which the
    // check of activeMicrosoftUuid below confirms.
    signed_in("ben", 0);

    const std::string token = resolve("anna");
    EXPECT_TRUE(token.starts_with("minecraft-token-")) << token;
    EXPECT_NE(token, before.accessToken);

    const SavedAccounts saved = vault.load_vault();
    const Account* after = find_stored_microsoft_account(saved, before.uuid);
    ASSERT_NE(after, nullptr);
    EXPECT_EQ(after->accessToken, token);
    // The session id stays the same, or handles given out before the renewal would lead nowhere.
    EXPECT_EQ(after->sessionId, before.sessionId);
    // Microsoft hands out a new refresh token with each exchange, and the stored one has to
    // follow.
    EXPECT_NE(after->refreshToken, before.refreshToken);
    EXPECT_EQ(after->skinUrl, "https://textures.example.net/anna");
    // The clock runs on during the test, hence the 5 seconds of tolerance.
    EXPECT_NEAR(*after->expiresAt, now() + 24 * hour, 5);
    EXPECT_EQ(saved.activeMicrosoftUuid, PretendedMicrosoft::id_of("ben"));

    // The renewed account has an age near zero, so this call is served from the vault without a
    // second request.
    EXPECT_EQ(resolve("anna"), token);
    EXPECT_EQ(token_requests(), 1u);
}

TEST_F(MicrosoftSessionsTest, OnlyWhatIsOldEnoughIsRenewed) {
    // Without an age the account keeps the issue time that stored_account gives it by default, and
    // that one counts as due.
    auto is_due = [&](std::optional<std::int64_t> age, std::optional<std::string> refresh_token = "x") {
        Account account = stored_account("anna");
        if (age) account.issuedAt = now() - *age;
        account.refreshToken = std::move(refresh_token);
        return sessions.is_renewal_due(account);
    };
    // Begins on a full second. Ages are counted in whole seconds, so 71,999 would turn into the
    // due 72,000 if a second boundary fell between setting the age and checking it.
    clock.set(std::chrono::sys_days(std::chrono::January / 1 / 2030));
    EXPECT_FALSE(is_due(20 * hour - 1));
    EXPECT_TRUE(is_due(20 * hour));
    EXPECT_TRUE(is_due(std::nullopt));
    // An issue time one hour ahead is taken for a small clock error and doesn't make the account
    // due; a whole year ahead does.
    EXPECT_FALSE(is_due(-1 * hour));
    EXPECT_TRUE(is_due(-365 * 24 * hour)); // signed in while the clock was wrong
    // Without a refresh token there is nothing to renew with, so even an unknown age isn't due.
    EXPECT_FALSE(is_due(std::nullopt, ""));
    EXPECT_FALSE(is_due(std::nullopt, std::nullopt));

    Account anna = stored_account("anna");
    anna.refreshToken = "";
    store({anna});
    // The flag asks for new tokens whatever their age, but without a refresh token the account
    // comes back unchanged and nobody is asked.
    EXPECT_EQ(sessions.silently_renew_microsoft_session(anna, true, {}), anna);
    EXPECT_EQ(token_requests(), 0u);
}

TEST_F(MicrosoftSessionsTest, WhoeverAsksDuringARenewalGetsItsResult) {
    const Account account = signed_in("anna", 20 * hour);
    std::vector<std::string> tokens(6);
    {
        // The threads are joined at the end of this block, so all six tokens are written before
        // they are compared. Each thread writes to its own element, and the vector doesn't grow
        // meanwhile.
        std::vector<std::jthread> callers;
        for (std::string& token : tokens) callers.emplace_back([&] { token = resolve("anna"); });
    }
    // The six callers may come during the renewal or just after it. Either way they get the one
    // result, as the first renewal makes the account too young for another.
    EXPECT_EQ(token_requests(), 1u);
    EXPECT_EQ(std::set(tokens.begin(), tokens.end()).size(), 1u);

    // Whoever needs new tokens whatever their age gets them.
    const Account fresh = sessions.silently_renew_microsoft_session(account, false, {});
    // The account passed in is still the old one, 20 hours of age, yet the answer has the token of
    // the six: the vault's state decides, not the caller's copy.
    EXPECT_EQ(fresh.accessToken, tokens[0]);
    EXPECT_NE(sessions.silently_renew_microsoft_session(account, true, {}).accessToken, tokens[0]);
    EXPECT_EQ(token_requests(), 2u);
}

TEST_F(MicrosoftSessionsTest, ARejectedTokenSignsItsAccountOut) {
    signed_in("ben", 0);
    const Account anna = signed_in("anna", 20 * hour);
    Profile linked = profiles.add_new_profile("linked", "1.21", ModLoader::vanilla);
    linked.accountUuid = anna.uuid;
    profiles.replace_profile(linked);
    // Status 400 together with invalid_grant is what counts as a rejection. Another error code
    // with the same status leaves the account alone, as a later test shows.
    answer_token({.status = 400, .body = R"({"error":"invalid_grant"})"});
    // Taken beforehand, as the sign-out has to change this number.
    const std::uint64_t checks = generation.checks();

    // ben has just signed in and isn't due, so anna's is the one request, and the one account
    // lost.
    sessions.renew_due_accounts({});
    EXPECT_EQ(heard(), "microsoft-session-expired \"" + expired + "\"\n");
    const SavedAccounts saved = vault.load_vault();
    EXPECT_EQ(saved.microsoftAccounts.size(), 1u);
    EXPECT_EQ(saved.activeMicrosoftUuid, PretendedMicrosoft::id_of("ben"));
    // The profile itself stays and merely loses its link to the removed account.
    EXPECT_EQ(profiles.load_profile_store().find(linked.id)->accountUuid, std::nullopt);
    EXPECT_NE(generation.checks(), checks);

    // Whoever still holds the account asks nobody.
    EXPECT_EQ(sessions.silently_renew_microsoft_session(anna, true, {}), anna);
    EXPECT_EQ(token_requests(), 1u);

    signed_in("clara", 20 * hour);
    // Other failures fall back on the old token. After a rejection there is no account left to
    // fall back on, so the caller gets the error.
    EXPECT_EQ(error_of([&] { resolve("clara"); }), expired);
}

TEST_F(MicrosoftSessionsTest, ARejectionLeavesANewerSignInAlone) {
    const Account anna = signed_in("anna", 20 * hour);
    internet.answer("login.live.com", "/oauth20_token.srf", [&](const PretendedRequest&) {
        // Plays a new sign-in that lands while the renewal awaits its answer. The renewal
        // therefore must not keep others out of the vault while it waits for the network.
        vault.change([&](SavedAccounts& saved) {
            find_account_by_session(saved, anna.sessionId)->refreshToken = "newer";
        });
        return PretendedAnswer{.status = 400, .body = R"({"error":"invalid_grant"})"};
    });
    // The rejection concerns the token that was sent. The vault now holds "newer", so removing the
    // account would undo a sign-in that still works.
    resolve("anna");
    EXPECT_EQ(vault.load_vault().microsoftAccounts.at(0).refreshToken, "newer");
    EXPECT_EQ(heard(), "");
}

TEST_F(MicrosoftSessionsTest, AFailureKeepsTheSessionAndTheNewToken) {
    struct Case {
        std::string host, path;
        PretendedAnswer answer;
        std::string logged;
    };
    const std::string xsts = "xsts.auth.xboxlive.com", minecraft = "api.minecraftservices.com";
    // The token exchange succeeds in all of these and a later step fails, in the order of the
    // chain: Xbox user, XSTS, Minecraft login, profile. The logged text depends on the details: an
    // XErr of 2148916233 is named, whereas -1 isn't accepted and the HTTP status is shown instead.
    const Case cases[] = {
        {"user.auth.xboxlive.com",
         "/user/authenticate",
         {.body = R"({"Token":""})"},
         "Anmeldeantwort enthält kein gültiges Feld Token."},
        {"user.auth.xboxlive.com",
         "/user/authenticate",
         {.body = R"(["user-token-secret"])"},
         "Ungültige Antwort des Anmeldedienstes."},
        {xsts,
         "/xsts/authorize",
         {.status = 401, .body = R"({"XErr":2148916233})"},
         "Xbox-Anmeldung abgelehnt (XErr 2148916233). Bitte Xbox-Profil und Kontoeinstellungen prüfen."},
        {xsts,
         "/xsts/authorize",
         {.status = 400, .body = R"({"XErr":-1})"},
         "Xbox-Anmeldung abgelehnt (HTTP 400)."},
        {xsts,
         "/xsts/authorize",
         {.body = R"({"Token":"xsts-token-secret"})"},
         "Xbox lieferte keinen Benutzer-Hash."},
        {minecraft,
         "/authentication/login_with_xbox",
         {.status = 403, .body = R"({"errorMessage":"Invalid App Registration"})"},
         "Minecraft akzeptiert diese App-Registrierung nicht. App-Zugriff muss geklärt werden; kein "
         "Ausweichlogin."},
        {minecraft,
         "/authentication/login_with_xbox",
         {.status = 404, .body = R"({"errorMessage":7,"developerMessage":"app registration"})"},
         "Anmeldeschritt Minecraft abgelehnt (HTTP 404). Keine automatische Wiederholung."},
        {minecraft,
         "/minecraft/profile",
         {.status = 404},
         "Für dieses Konto wurde kein Minecraft-Java-Profil gefunden."},
        {minecraft,
         "/minecraft/profile",
         {.status = 503},
         "Anmeldedienst vorübergehend nicht verfügbar. Bitte später manuell erneut versuchen."},
        {minecraft,
         "/minecraft/profile",
         {.status = 429},
         "Anmeldedienst hat die Anfrage begrenzt (429). Die Wartezeit wird eingehalten; kein automatischer "
         "Versuch."},
        {minecraft,
         "/minecraft/profile",
         {.body = R"({"id":"abc","name":"anna"})"},
         "Ungültige Minecraft-Profil-ID."},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.logged);
        PretendedInternet broken; // has the usual services but for one
        PretendedMicrosoft services(broken);
        broken.answer(c.host, c.path, c.answer);
        // A separate web with its own file keeps the refusals provoked here away from the
        // fixture's web.
        http::Web broken_web(broken.environment(environment), clock, log, folder / "other.json");
        Tasks own_tasks;
        MicrosoftSessions broken_sessions(vault, generation, profiles, broken_web, own_tasks, events, clock,
                                          log);

        Account account = stored_account("anna", now() - 20 * hour);
        account.refreshToken = services.refresh_token_of("anna");
        store({account});
        // The renewal failed, but the old access token may still work, so the caller gets it
        // instead of an error.
        EXPECT_EQ(broken_sessions.resolve_minecraft_session("native-session:session-of-anna", {}),
                  account.accessToken);
        EXPECT_NE(logged().find("Stille Erneuerung fehlgeschlagen: " + c.logged + "\n"), std::string::npos)
            << logged();
        EXPECT_EQ(broken_sessions.refusal_of(account), c.logged);

        // The token that Microsoft gave in exchange isn't lost: it is the one that opens the next session.
        const Account kept = vault.load_vault().microsoftAccounts.at(0);
        EXPECT_NE(kept.refreshToken, account.refreshToken);
        // The issue time stays old although the refresh token is new. The account thus remains
        // due, and a later call tries again with the new token.
        EXPECT_EQ(kept.issuedAt, account.issuedAt);
        // Lets the pauses that answers such as 429 bring about run out before the next case.
        clock.advance(1h);
        // Without this, the search in the next round could find a line of an earlier one.
        std::filesystem::remove(data / "logs" / "launcher.log");
    }
}

TEST_F(MicrosoftSessionsTest, AnUnusableTokenAnswerKeepsTheAccountAsItIs) {
    const Account account = signed_in("anna", 20 * hour);
    // None of these yields a token or proves the refresh token invalid. The redirect isn't
    // followed but reported as a refusal, and a body of 50 million characters is treated like one
    // without a token.
    const std::pair<PretendedAnswer, std::string> cases[] = {
        {{.status = 400, .body = R"({"error":"invalid_request"})"},
         "Microsoft-Token-Erneuerung abgelehnt (HTTP 400 Bad Request)."},
        {{.status = 502, .body = "<html>refresh-token-secret</html>", .type = "text/html"},
         "Microsoft-Token-Erneuerung abgelehnt (HTTP 502 Bad Gateway)."},
        {{.status = 307, .headers = {{"Location", "https://elsewhere.example.net/"}}},
         "Microsoft-Token-Erneuerung abgelehnt (HTTP 307 Temporary Redirect)."},
        {{.body = "<html></html>", .type = "text/html"}, "Microsoft-Antwort enthält keinen Zugriffstoken."},
        {{.body = ""}, "Microsoft-Antwort enthält keinen Zugriffstoken."},
        {{.body = R"({"access_token":")" + std::string(50'000'000, 'x') + R"("})"},
         "Microsoft-Antwort enthält keinen Zugriffstoken."},
    };
    for (const auto& [answer, text] : cases) {
        answer_token(answer);
        EXPECT_EQ(resolve("anna"), account.accessToken);
        EXPECT_NE(logged().find("Stille Erneuerung fehlgeschlagen: " + text), std::string::npos)
            << text << logged();
        // Compares the whole account: with no exchange made, even the refresh token has to be the
        // old one.
        EXPECT_EQ(vault.load_vault().microsoftAccounts, std::vector{account});
        clock.advance(1h);
    }
    internet.unplug();
    // No connection at all is handled like a refusal: the old token is used.
    EXPECT_EQ(resolve("anna"), account.accessToken);
}

TEST_F(MicrosoftSessionsTest, AFullDiskCostsNoToken) {
    const Account account = signed_in("anna", 20 * hour);
    std::string token;
    {
        // Saving fails while this object lives. The exchange has already used up the old refresh
        // token, so the new one must be kept in memory or the account would be lost.
        const FullDisk full;
        token = resolve("anna");
        EXPECT_NE(token, account.accessToken);
        // Makes the account due again, although its renewed state has not reached the disk.
        clock.advance(20h);
        EXPECT_NE(resolve("anna"), token); // by the token that is only in memory
        // Renews nothing: the token of the call above is young, and the count at the end stays at
        // two requests.
        token = resolve("anna");
    }
    // A new Vault sees just the file, which still holds the account from before both renewals.
    EXPECT_EQ(Vault(folders).load_vault().microsoftAccounts, std::vector{account});
    // Changes nothing by itself, but saves, and with that the state kept in memory reaches the
    // disk.
    store({});
    EXPECT_EQ(Vault(folders).load_vault().microsoftAccounts.at(0).accessToken, token);
    EXPECT_EQ(token_requests(), 2u);
}

TEST_F(MicrosoftSessionsTest, NoCallerCutsARenewalShort) {
    const Account account = signed_in("anna", 20 * hour);
    std::stop_source stop;
    PretendedService service(internet);
    service.answer("user.auth.xboxlive.com", "/user/authenticate", [&](const PretendedRequest&) {
        // The token exchange is over when this service is asked, so the caller leaves at a point
        // where the old refresh token is already spent.
        stop.request_stop();
        return PretendedAnswer{.status = 500, .delay_milliseconds = 500}; // the caller has left by then
    });
    EXPECT_THROW(sessions.silently_renew_microsoft_session(account, false, stop.get_token()), Stopped);
    tasks.stop();
    // The caller got Stopped, yet the new refresh token is in the vault. Had the renewal ended
    // with its caller, the next one would have been left with the spent token.
    EXPECT_NE(vault.load_vault().microsoftAccounts.at(0).refreshToken, account.refreshToken);
}
