/*
 * Plays whole sign-ins on one machine: start_torvane_login opens a callback on a loopback port and
 * returns the authorization URL, await_account waits for the callback, and browse() takes the part
 * of the browser that comes back to it. Where a test browses, complete() has already started the
 * wait on another thread. The tests look at the page the browser gets, at the account or error
 * that ends the wait, and at what the vault and the consent ledger hold afterwards. One port
 * serves a whole test and reaches the sign-in through the environment.
 */
#include "accounts/torvane_sign_in.h"

#include "accounts/account_fixture.h"
#include "core/http/address.h"
#include "core/loopback.h"
#include "core/text/text.h"
#include "core/torvane_services.h"
#include "stand_ins/pretended_browser.h"
#include "stand_ins/pretended_torvane.h"

#include <future>

using namespace std::chrono_literals;

namespace {

// A submission the sign-in takes. A test that needs a refused one copies it and takes back a
// single flag.
const ConsentSubmission accepted = {"2026-09-02", "2026-09-02", "2026-09-02", "2026-09-02",
                                    true,         true,         true,         true};

// Members are built in the order they stand, so the ledger exists before the sign-in is given it.
// The redirect address is set only in the constructor's body, after sign_in was built, so the
// sign-in has to read the environment when a login starts; ChecksItsSettings relies on that too.
class TorvaneSignInTest : public OnlineAccountTest {
protected:
    PretendedTorvane torvane{internet};
    const std::string social_host = http::Address::parse(TorvaneServices::get().social).host;
    const std::uint16_t port = free_port();
    ConsentLedger consents{data, clock, log};
    TorvaneSignIn sign_in{vault, generation, consents, web, environment};

    TorvaneSignInTest() { redirect_to("http://127.0.0.1:" + std::to_string(port) + "/callback"); }

    void redirect_to(const std::string& uri) { environment.variables["TORVANE_OIDC_REDIRECT_URI"] = uri; }

    /// The error's text; empty when it succeeds.
    std::future<std::string> complete(const std::string& session_id) {
        // The id is copied because the caller's string may be gone before the thread reads it. The
        // thread writes account, so read that only after get() has returned.
        return std::async(std::launch::async, [this, session_id] {
            return error_of([&] { account = sign_in.await_account(session_id, generation.maker.now(), {}); });
        });
    }
    TorvaneAccount account;
};

} // namespace

TEST_F(TorvaneSignInTest, TheBrowserBringsTheUserBack) {
    const LoginStart start = sign_in.start_torvane_login(accepted);
    EXPECT_FALSE(start.browserOpened);
    EXPECT_TRUE(start.authorizationUrl.starts_with(
        "https://social.torvane.example/api/oauth/authorize?client_id=torvane-mc-launcher&response_type=code"
        "&redirect_uri=http%3A%2F%2F127.0.0.1%3A" +
        std::to_string(port) + "%2Fcallback&scope=openid+profile&state="))
        << start.authorizationUrl;

    std::future<std::string> result = complete(start.sessionId);
    // This connection stays open through the whole test and the next is dropped at once. Neither
    // sends a request, and neither may keep the true callback from being served.
    const Descriptor silent = connect_to(port); // as browsers do
    connect_to(port);
    const std::string page = browse(torvane.redirect_after(start.authorizationUrl));
    // The exact length notices a page that was cut short or has grown, which the search for the
    // heading would miss.
    EXPECT_EQ(page.size(), 345u);
    EXPECT_NE(page.find("<h1>Torvane Login bestätigt</h1>"), std::string::npos);
    EXPECT_EQ(result.get(), "");
    EXPECT_EQ(account, (TorvaneAccount{"id-of-anna", "anna", "anna", std::nullopt, true}));
    EXPECT_TRUE(vault.load_vault().socialRefreshToken.value().starts_with("refresh-token-"));
    EXPECT_TRUE(consents.has_current_consent("id-of-anna", "torvane"));

    // A session can be redeemed once: the same id now gets the answer for an unknown one, and the
    // port is closed again.
    EXPECT_EQ(complete(start.sessionId).get(), "Login-Sitzung wurde nicht gefunden oder ist abgelaufen.");
    EXPECT_THROW(connect_to(port), SystemError);
}

TEST_F(TorvaneSignInTest, ThePageTellsWhetherItWorked) {
    // The real state replaces STATE, since a callback with another one wouldn't end the wait. In
    // the first query the error outweighs the code beside it, and %20 is told as a blank.
    const std::pair<std::string, std::string> cases[] = {
        {"?code=abc&error=access%20denied&state=STATE", "Torvane-Login wurde abgebrochen: access denied"},
        {"?code=&state=STATE", "NERRIT hat keinen Login-Code zurückgegeben."},
    };
    for (const auto& [query, text] : cases) {
        const LoginStart start = sign_in.start_torvane_login(accepted);
        const std::string url = torvane.redirect_after(start.authorizationUrl);
        // Skips the 7 characters of "&state=" and takes all that follows, so the state has to be
        // the last parameter of the redirect.
        const std::string state = url.substr(url.find("&state=") + 7);
        std::future<std::string> result = complete(start.sessionId);
        const std::string page = browse(url.substr(0, url.find('?')) + replace_all(query, "STATE", state));
        EXPECT_NE(page.find("Torvane Login nicht bestätigt"), std::string::npos) << page;
        EXPECT_EQ(result.get(), text);
    }
    // Neither callback brought a usable code, so no token was asked for and nothing was stored.
    EXPECT_TRUE(internet.requests(social_host).empty());
    EXPECT_EQ(vault.load_vault(), SavedAccounts());
}

TEST_F(TorvaneSignInTest, OnlyItsOwnStateEndsTheWait) {
    // A well-formed redirect whose state belongs to a sign-in that the next start replaces.
    const std::string earlier =
        torvane.redirect_after(sign_in.start_torvane_login(accepted).authorizationUrl);
    const LoginStart start = sign_in.start_torvane_login(accepted);
    std::future<std::string> result = complete(start.sessionId);
    const std::string own = torvane.redirect_after(start.authorizationUrl),
                      callback = own.substr(0, own.find('?'));
    // The fifth address carries two states, a foreign one before the right one, and must not pass
    // either. After each of these the browser gets the page of refusal while the wait goes on, or
    // browse(own) below couldn't succeed.
    for (const std::string& strange :
         {earlier, callback, callback + "?code=abc", callback + "?error=access_denied&state=other",
          callback + "?state=other&code=abc" + own.substr(own.find("&state=")),
          replace_all(callback, "/callback", "/favicon.ico")}) {
        const std::string page = browse(strange);
        EXPECT_NE(page.find("Torvane Login nicht bestätigt"), std::string::npos) << strange << page;
    }
    // Sends two line ends and no request line; the true callback must still get through.
    const Descriptor wordless = connect_to(port);
    EXPECT_EQ(write(wordless.number(), "\r\n\r\n", 4), 4);
    browse(own);
    EXPECT_EQ(result.get(), "");
}

TEST_F(TorvaneSignInTest, ALaterSignInTakesThePlaceOfTheOneBefore) {
    const LoginStart first = sign_in.start_torvane_login(accepted);
    std::future<std::string> waiting = complete(first.sessionId);
    ConsentSubmission incomplete = accepted;
    incomplete.nerritAccepted = false;
    EXPECT_TRUE(error_of([&] { sign_in.start_torvane_login(incomplete); }).starts_with("CONSENT_REQUIRED: "));
    // The timeout is the wanted result: a start refused for lack of consent must leave the running
    // sign-in waiting.
    EXPECT_EQ(waiting.wait_for(50ms), std::future_status::timeout);

    // The second start ends the wait that is under way, and the third ends the second before
    // anyone has waited for it. Both are told the same as for an unknown session.
    const LoginStart second = sign_in.start_torvane_login(accepted);
    const LoginStart third = sign_in.start_torvane_login(accepted);
    const std::string over = "Login-Sitzung wurde nicht gefunden oder ist abgelaufen.";
    EXPECT_EQ(waiting.get(), over);
    EXPECT_EQ(complete(second.sessionId).get(), over);
    std::future<std::string> result = complete(third.sessionId);
    browse(torvane.redirect_after(third.authorizationUrl));
    EXPECT_EQ(result.get(), "");
}

TEST_F(TorvaneSignInTest, WaitsForTheBrowserForALimitedTime) {
    // Has a limit of 50 ms of its own but the same port, which is free because sign_in hasn't
    // started anything yet.
    TorvaneSignIn hasty(vault, generation, consents, web, environment, 50ms);
    const LoginStart start = hasty.start_torvane_login(accepted);
    EXPECT_EQ(error_of([&] { hasty.await_account(start.sessionId, generation.maker.now(), {}); }),
              "Torvane-Login ist abgelaufen. Bitte versuche es erneut.");
    // The port must be given up after the timeout, as the next start listens on it.
    EXPECT_THROW(connect_to(port), SystemError);

    const LoginStart stopped = sign_in.start_torvane_login(accepted);
    std::stop_source stop;
    auto waiting = std::async(std::launch::async, [&] {
        sign_in.await_account(stopped.sessionId, generation.maker.now(), stop.get_token());
    });
    // May come before or after the wait has begun; either way Stopped has to reach get(), which
    // throws again what the thread threw.
    stop.request_stop();
    EXPECT_THROW(waiting.get(), Stopped);
}

TEST_F(TorvaneSignInTest, ChecksItsSettings) {
    const std::string wrong = "TORVANE_OIDC_REDIRECT_URI muss auf http://127.0.0.1:<port>/callback zeigen.";
    const std::string no_port = "TORVANE_OIDC_REDIRECT_URI benötigt einen Port.";
    const std::pair<std::string, std::string> cases[] = {
        {"http://localhost:53682/callback", wrong}, {"http://127.0.0.1:53682/callback/", wrong},
        {"http://127.0.0.1/callback", no_port},     {"http://127.0.0.1:80/callback", no_port},
        {"", "Ungültige OIDC-Redirect-URI: "},      {"callback", "Ungültige OIDC-Redirect-URI: "},
    };
    for (const auto& [uri, text] : cases) {
        redirect_to(uri);
        EXPECT_TRUE(error_of([&] { sign_in.start_torvane_login(accepted); }).starts_with(text)) << uri;
    }
    const std::string uri = "https://127.0.0.1:" + std::to_string(port) + "/callback";
    redirect_to(uri);
    environment.variables["TORVANE_OIDC_ISSUER"] = "https://other.example/at//";
    const std::string url = sign_in.start_torvane_login(accepted).authorizationUrl;
    EXPECT_TRUE(url.starts_with("https://other.example/at/api/oauth/authorize?client_id=")) << url;
    EXPECT_EQ(http::form_values(http::read_form(http::Address::parse(url).query), "redirect_uri").at(0), uri);

    environment.variables["TORVANE_OIDC_ISSUER"] = "";
    EXPECT_NE(error_of([&] { sign_in.start_torvane_login(accepted); }), "");
    // The test holds the port itself, so the sign-in can't listen there. What follows the colon
    // isn't compared.
    const Descriptor taken = listen_on_loopback(port);
    EXPECT_TRUE(error_of([&] {
                    sign_in.start_torvane_login(accepted);
                }).starts_with("Lokaler OIDC-Callback konnte nicht gestartet werden: "));
}

TEST_F(TorvaneSignInTest, AFailureAfterTheBrowserIsTold) {
    struct Case {
        std::string path;
        PretendedAnswer answer;
        std::string text;
    };
    // Told for a 400 with exactly "invalid_grant" and for a 401 with readable JSON.
    // "Invalid_grant" is an ordinary refusal, and a 401 with "<html>" is an unreadable answer, so
    // the body is judged before the status.
    const std::string expired =
        "SESSION_EXPIRED: Deine Torvane-Sitzung ist abgelaufen. Bitte melde dich erneut an.";
    // The userinfo cases have to come first. Nothing takes an answer back after its case, and once
    // the token request fails the sign-in never gets as far as userinfo.
    const Case cases[] = {
        {"/api/oauth/userinfo",
         {.status = 403},
         "NERRIT-Benutzerabfrage wurde abgelehnt: HTTP 403 Forbidden"},
        {"/api/oauth/userinfo",
         {.body = "{}"},
         "Ungültige NERRIT-Benutzerantwort: missing field `sub` at line 1 column 2"},
        {"/api/oauth/token", {.status = 400, .body = R"({"error":"invalid_grant"})"}, expired},
        {"/api/oauth/token", {.status = 401, .body = "{}"}, expired},
        {"/api/oauth/token",
         {.status = 400, .body = R"({"error":"Invalid_grant"})"},
         "NERRIT-Token-Austausch wurde abgelehnt (HTTP 400 Bad Request, Invalid_grant)."},
        {"/api/oauth/token",
         {.status = 503, .body = "{}"},
         "NERRIT-Token-Austausch wurde abgelehnt (HTTP 503 Service Unavailable)."},
        {"/api/oauth/token",
         {.status = 307, .headers = {{"Location", "https://elsewhere.example/"}}, .body = "{}"},
         "NERRIT-Token-Austausch wurde abgelehnt (HTTP 307 Temporary Redirect)."},
        {"/api/oauth/token", {.status = 401, .body = "<html>"}, "Ungültige NERRIT-Token-Antwort: "},
        {"/api/oauth/token", {.body = ""}, "Ungültige NERRIT-Token-Antwort: "},
        {"/api/oauth/token",
         {.body = "\"" + std::string(50'000'000, 'x') + "\""},
         "Ungültige NERRIT-Token-Antwort: "},
        {"/api/oauth/token",
         {.body = R"({"access_token":"access-token-secret"})"},
         "Ungültige NERRIT-Token-Antwort: missing field `refresh_token`"},
        {"/api/oauth/token",
         {.body = R"("access-token-secret")"},
         "Ungültige NERRIT-Token-Antwort: invalid type: "},
    };
    const TorvaneAccount ben = {"id-of-ben", "ben", "ben", std::nullopt, true};
    for (const Case& c : cases) {
        // Put back for each case, because a failed userinfo request leaves no account behind.
        vault.change([&](SavedAccounts& saved) { saved.torvaneAccount = ben; });
        internet.answer(social_host, c.path, c.answer);
        const LoginStart start = sign_in.start_torvane_login(accepted);
        std::future<std::string> result = complete(start.sessionId);
        browse(torvane.redirect_after(start.authorizationUrl));
        const std::string text = result.get();
        EXPECT_TRUE(text.starts_with(c.text)) << text;
        // The tokens in the pretended answers contain "-token-" in small letters, while the
        // messages write "-Token-", so a match means that a token was quoted.
        EXPECT_EQ(text.find("-token-"), std::string::npos) << text;
        // Anna's session, once it is stored, doesn't pass for Ben's.
        EXPECT_EQ(vault.load_vault().torvaneAccount.has_value(), c.path == "/api/oauth/token");
    }
    // No case learned who had signed in, so no consent may stand under her id.
    EXPECT_FALSE(consents.has_current_consent("id-of-anna", "torvane"));

    const LoginStart start = sign_in.start_torvane_login(accepted);
    std::future<std::string> result = complete(start.sessionId);
    // Cut off only after the start, so that the callback arrives and the token exchange is the
    // step that fails.
    internet.unplug();
    browse(torvane.redirect_after(start.authorizationUrl));
    EXPECT_TRUE(result.get().starts_with("NERRIT-Token-Austausch fehlgeschlagen: "));
}
