/*
 * Checks the sign-in through a Microsoft window, from the limits on starting one to the stored
 * account. A sign-in passes the device, Sisu, OAuth, XSTS and Minecraft steps; the window sits in
 * the middle and is replaced by a function that each test can choose. The fixture's tests go
 * through MicrosoftSignIn, which shares, limits, cancels and stores sign-ins, while the long table
 * of wrong answers calls the flow beneath it directly. The last tests cover two helpers: the
 * checks of the window's addresses and the signed request header.
 */
#include "accounts/microsoft_sign_in.h"

#include "accounts/account_fixture.h"
#include "accounts/microsoft_sign_in_flow.h"
#include "accounts/request_signature.h"
#include "accounts/sign_in_redirect.h"
#include "core/text/text.h"
#include "stand_ins/signature_check.h"

#include <future>

namespace {

using namespace std::chrono_literals;

// Thrown by a test's own window, and expected to reach the caller word for word.
const std::string closed_by_user = "Microsoft-Anmeldung abgebrochen.";

class MicrosoftSignInTest : public OnlineAccountTest {
protected:
    // Atomic because the test's thread polls it while a sign-in counts it up on another one.
    std::atomic<int> windows = 0;
    SignInWindow window = microsoft.window(); // what the next sign-in shows
    Tasks tasks;
    MicrosoftSignIn sign_in{
        vault,
        generation,
        web,
        [this](const std::string& address, const NavigationCheck& check, std::stop_token stop) {
            // Reads the member window at the time of the call, so a test may exchange it between
            // two sign-ins, but not while one is running.
            ++windows;
            window(address, check, stop);
        },
        tasks,
        events,
        clock,
        log};

    // Ends the work in the background first, as it may still use the window, the counter and the
    // vault.
    ~MicrosoftSignInTest() override { tasks.stop(); }

    /// The player's name, or the error's text.
    std::string outcome() {
        try {
            return sign_in.sign_in({}).username;
        } catch (const Error& error) {
            return error.what();
        }
    }
    std::string stored() const {
        std::string names;
        for (const Account& account : vault.load_vault().microsoftAccounts) names += account.username + " ";
        return names;
    }
    /// The user leaves the window open.
    static void wait_in_window(const std::string&, const NavigationCheck&, std::stop_token stop) {
        // A stop request ends the sleep early. The 20 seconds merely keep a sign-in that nobody
        // stops from hanging the test.
        sleep_for(20s, stop);
        throw Stopped();
    }
    void wait_for_window() const {
        // Gives up after 10,000 rounds of a millisecond each, so a window that never opens fails
        // the check below instead of blocking.
        for (int i = 0; i < 10'000 && windows == 0; ++i) std::this_thread::sleep_for(1ms);
        EXPECT_EQ(windows, 1);
    }
};

} // namespace

TEST_F(MicrosoftSignInTest, TwoCallsShareOneWindowAndAMinuteLaterAnotherAccountCanFollow) {
    // With the clock standing still, the 59 and 60 seconds below are exact.
    clock.stop();
    auto first = std::async(std::launch::async, [&] { return outcome(); });
    // This call either joins the running sign-in or comes just after it and gets its result. In
    // both cases there is one window and one series of events.
    EXPECT_EQ(outcome(), "anna");
    EXPECT_EQ(first.get(), "anna");
    EXPECT_EQ(windows, 1);
    EXPECT_EQ(heard(), "microsoft-login-status \"preparing\"\n"
                       "microsoft-login-status \"window\"\n"
                       "microsoft-login-status \"verifying\"\n");

    const Account anna = vault.load_vault().microsoftAccounts.at(0);
    EXPECT_EQ(anna.uuid, PretendedMicrosoft::id_of("anna"));
    EXPECT_EQ(anna.skinUrl, "https://textures.example.net/anna");
    EXPECT_EQ(anna.loginClientId, MicrosoftServices::get().clientId);
    EXPECT_TRUE(is_uuid(anna.sessionId));
    EXPECT_TRUE(anna.accessToken.starts_with("minecraft-token-"));
    EXPECT_TRUE(anna.refreshToken.value().starts_with("refresh-token-"));
    EXPECT_EQ(*anna.expiresAt - *anna.issuedAt, 86400);

    microsoft.next_player("ben");
    clock.advance(59s);
    // 59 seconds after the first sign-in its result is given out again, although ben would be
    // next. At 60 seconds a new window opens.
    EXPECT_EQ(outcome(), "anna");
    clock.advance(1s);
    EXPECT_EQ(outcome(), "ben");
    EXPECT_EQ(stored(), "anna ben ");
    EXPECT_EQ(vault.load_vault().activeMicrosoftUuid, PretendedMicrosoft::id_of("ben"));
}

TEST_F(MicrosoftSignInTest, AWrongClockHoldsNobodyUp) {
    // The steps add up: the clock is first two hours slow, then three hours fast. The second step
    // also puts the first sign-in five hours back, so its result isn't reused.
    for (const auto wrong : {-2h, 5h}) {
        clock.advance(wrong);
        internet.forget_requests();
        EXPECT_EQ(outcome(), "anna");
        // The device request is refused for its wrong time and repeated once with a corrected one.
        // The later steps use the correction from the start: the two Sisu requests are its two
        // different steps, not a repetition.
        EXPECT_EQ(internet.requests("device.auth.xboxlive.com").size(), 2u);
        EXPECT_EQ(internet.requests("sisu.xboxlive.com").size(), 2u);
        EXPECT_EQ(internet.requests("xsts.auth.xboxlive.com").size(), 1u);
        // The refusal caused by the clock must not count as a refusal by the service, or the next
        // sign-in would be held up.
        EXPECT_EQ(web.longest_auth_host_pause(), std::nullopt);
    }
}

TEST_F(MicrosoftSignInTest, ARefusalThatIsNotTheClocksEndsItAndPausesTheService) {
    // Refuses whatever the time says, so the repeated request fails as well. There is no third
    // one.
    internet.answer("device.auth.xboxlive.com", "/*", {.status = 403});
    EXPECT_EQ(outcome(), "Anmeldeschritt Device abgelehnt (HTTP 403). Kein automatischer neuer Versuch.");
    EXPECT_EQ(internet.requests("device.auth.xboxlive.com").size(), 2u);
    EXPECT_TRUE(web.longest_auth_host_pause());
}

TEST_F(MicrosoftSignInTest, ACancelledSignInClosesItsWindowAndStoresNothing) {
    window = wait_in_window;
    auto waiting = std::async(std::launch::async, [&] { return outcome(); });
    wait_for_window();
    generation.microsoft.cancel();
    // The cancelled sign-in is still closing its window, and a new one can't start until that is
    // done.
    EXPECT_EQ(outcome(), "Der vorherige Anmeldeversuch wird noch beendet. Bitte kurz warten.");
    // The caller hears the reason for the stop, not the Stopped that the window threw.
    EXPECT_EQ(waiting.get(), "Anmeldung wurde geändert.");

    // A sign-out while the window is on its way back.
    window = [this, finish = microsoft.window()](const std::string& address, const NavigationCheck& check,
                                                 std::stop_token stop) {
        finish(address, check, stop);
        // The window has already delivered its answer here, so no stop can hold that back. The
        // sign-in has to notice the change before it stores the account.
        generation.microsoft.cancel();
    };
    EXPECT_EQ(outcome(), "Anmeldung wurde geändert.");
    EXPECT_EQ(stored(), "");

    window = microsoft.window();
    // This is the third start within 15 minutes and the last one allowed. The call refused above
    // therefore can't have been counted.
    EXPECT_EQ(outcome(), "anna");
}

TEST_F(MicrosoftSignInTest, EndsAfterFiveMinutes) {
    clock.stop();
    window = wait_in_window;
    auto waiting = std::async(std::launch::async, [&] { return outcome(); });
    // The sign-in must have taken its starting time before the clock moves, or the five minutes
    // would begin too late.
    wait_for_window();
    clock.advance(299s);
    // At 299 seconds the sign-in is still open after 300 real milliseconds; the next second makes
    // it 300 and ends it.
    EXPECT_EQ(waiting.wait_for(300ms), std::future_status::timeout);
    clock.advance(1s);
    EXPECT_EQ(waiting.get(), "Anmeldung nach fünf Minuten beendet.");
}

TEST_F(MicrosoftSignInTest, StartsThreeTimesInAQuarterOfAnHour) {
    clock.stop();
    window = [](const std::string&, const NavigationCheck&, std::stop_token) { throw Error(closed_by_user); };
    const std::string refused =
        "Drei Anmeldestarts innerhalb von 15 Minuten. Weitere Versuche sind vorübergehend pausiert.";
    EXPECT_EQ(outcome(), closed_by_user); // at 0 seconds
    clock.advance(10s);
    EXPECT_EQ(outcome(), closed_by_user);
    clock.advance(10s);
    EXPECT_EQ(outcome(), closed_by_user);
    clock.advance(870s);
    // At 890 seconds the starts at 0, 10 and 20 all lie within the last 900, so a fourth is
    // refused.
    EXPECT_EQ(outcome(), refused);
    clock.advance(10s);
    // The start at 0 is now exactly 900 seconds old and no longer counts. That leaves 10 and 20,
    // and this one makes three again.
    EXPECT_EQ(outcome(), closed_by_user); // at 900
    EXPECT_EQ(outcome(), refused);
    clock.advance(10s);
    // The start at 10 has dropped out. Refused calls aren't counted, or those at 890 and 900 would
    // block this one.
    EXPECT_EQ(outcome(), closed_by_user); // at 910
    // The starts at 0, 10, 20, 900 and 910; a refused call opens no window.
    EXPECT_EQ(windows, 5);
}

TEST_F(MicrosoftSignInTest, APausedServiceRefusesTheStartWithoutCountingIt) {
    internet.answer("device.auth.xboxlive.com", "/*", {.status = 429, .headers = {{"Retry-After", "200"}}});
    EXPECT_EQ(outcome(), "Der Anmeldedienst begrenzt Anfragen (429). Die Wartezeit wird eingehalten; kein "
                         "automatischer Versuch.");
    // With the first call that makes five, more than the three starts allowed, yet each of these
    // names the pause and not the limit. The number of seconds left varies, so just the end of the
    // text is compared.
    for (int i = 0; i < 4; ++i) {
        EXPECT_TRUE(outcome().ends_with(" Sekunden pausiert. Es wurde kein neuer Anmeldeversuch gestartet."));
    }
}

TEST_F(MicrosoftSignInTest, AnAccountThatCannotBeStoredIsNoSuccess) {
    write_file_atomic(vault_file, "damaged");
    // All services agreed, but without a stored account the sign-in counts as failed. The damaged
    // file is left as it is, since it may still be of use.
    EXPECT_EQ(outcome(), "Anmeldung konnte nicht sicher gespeichert werden.");
    EXPECT_EQ(read_file(vault_file), "damaged");
    EXPECT_NE(logged().find("vault.dat ist beschädigt"), std::string::npos);
}

TEST_F(MicrosoftSignInTest, TheFirstWrongAnswerEndsIt) {
    const std::string incomplete = "Anmeldeantwort enthält nicht alle erforderlichen Felder.";
    const std::string device = "device.auth.xboxlive.com", sisu = "sisu.xboxlive.com",
                      live = "login.live.com", minecraft = "api.minecraftservices.com";
    // Builds the answer of Sisu's first step: the address that the window is to open, and the
    // session id in a header.
    auto session = [](std::string address, std::string id = "session") {
        return PretendedAnswer{.headers = {{"X-SessionId", std::move(id)}},
                               .body = R"({"MsaOauthRedirect":")" + address + "\"}"};
    };
    struct Case {
        std::string host, path;
        PretendedAnswer answer;
        std::string text;
    };
    // Each row spoils one step. A session id outside ASCII counts as none, and
    // login.live.com.example.net is refused although it begins with the right name. Error codes
    // from the body, such as invalid_grant with its correlation id, are quoted in the text, and an
    // XErr is recognised in the body as well as in the X-Err header.
    const Case cases[] = {
        {device, "/device/authenticate", {.body = R"({"Token":""})"}, incomplete},
        {device,
         "/device/authenticate",
         {.body = "<html>device-token-secret</html>"},
         "Anmeldeschritt Device: ungültige Antwort."},
        {sisu,
         "/authenticate",
         {.body = R"({"MsaOauthRedirect":"https://login.live.com/"})"},
         "Xbox lieferte keine Anmeldesitzung."},
        {sisu, "/authenticate", session("https://login.live.com/", "\xc3\xa4"),
         "Xbox lieferte keine Anmeldesitzung."},
        {sisu, "/authenticate", session(""), incomplete},
        {sisu, "/authenticate", session("https://login.live.com.example.net/"),
         "Unerwartete Microsoft-Anmeldeadresse."},
        {live,
         "/oauth20_token.srf",
         {.status = 400, .body = R"({"error":"invalid_grant","correlation_id":"c-1"})"},
         "Anmeldeschritt OAuth abgelehnt (HTTP 400, invalid_grant, correlation c-1). Kein automatischer "
         "neuer Versuch."},
        {live, "/oauth20_token.srf", {.body = ""}, "Anmeldeschritt OAuth: ungültige Antwort."},
        {live,
         "/oauth20_token.srf",
         {.body = "\"" + std::string(50'000'000, 'x') + "\""},
         "Anmeldeschritt OAuth: ungültige Antwort."},
        {live, "/oauth20_token.srf", {.body = R"({"access_token":7})"}, incomplete},
        {sisu,
         "/authorize",
         {.status = 403, .body = "<html>", .type = "text/html"},
         "Anmeldeschritt Authorize abgelehnt (HTTP 403). Kein automatischer neuer Versuch."},
        {sisu,
         "/authorize",
         {.status = 401, .headers = {{"X-Err", "2148916233"}}},
         "Xbox-Anmeldung abgelehnt (XErr 2148916233). Bitte Xbox-Profil und Kontoeinstellungen prüfen."},
        {sisu, "/authorize", {.body = R"({"UserToken":{"Token":"user-token-secret"}})"}, incomplete},
        {"xsts.auth.xboxlive.com",
         "/xsts/authorize",
         {.body = R"({"Token":"xsts-token-secret"})"},
         incomplete},
        {"xsts.auth.xboxlive.com",
         "/xsts/authorize",
         {.status = 401, .body = R"({"Identity":"0","XErr":2148916238,"Message":"","Redirect":"https://x"})"},
         "Xbox-Anmeldung abgelehnt (XErr 2148916238). Bitte Xbox-Profil und Kontoeinstellungen prüfen."},
        {"xsts.auth.xboxlive.com",
         "/xsts/authorize",
         {.status = 401, .body = R"({"error":"denied"})"},
         "Anmeldeschritt Xsts abgelehnt (HTTP 401, denied). Kein automatischer neuer Versuch."},
        {minecraft,
         "/minecraft/profile",
         {.status = 404, .body = R"({"path":"/minecraft/profile","error":"NOT_FOUND"})"},
         "Für dieses Konto wurde kein Minecraft-Java-Profil gefunden."},
        {minecraft,
         "/authentication/login_with_xbox",
         {.body = "{}"},
         "Anmeldeantwort enthält kein gültiges Feld access_token."},
        {minecraft,
         "/minecraft/profile",
         {.body = R"({"id":"abc","name":"x"})"},
         "Ungültige Minecraft-Profil-ID."},
        {minecraft,
         "/minecraft/profile",
         {.body = R"({"id":"0f8c2d1e5b7a4c399e612a4b8d7c3f10"})"},
         "Anmeldeantwort enthält kein gültiges Feld name."},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.path + " " + c.text);
        PretendedInternet broken; // has the usual services but for one
        PretendedMicrosoft services(broken);
        broken.answer(c.host, c.path, c.answer);
        http::Web broken_web(broken.environment(environment), clock, log, folder / "other.json");
        // Calls the flow itself, without MicrosoftSignIn, whose limit of three starts would
        // otherwise refuse the fourth row.
        EXPECT_EQ(error_of([&] { microsoft_sign_in_flow(broken_web, services.window(), events, clock, {}); }),
                  c.text);
        clock.advance(1h); // pauses of the services are over
    }
}

TEST(SignInRedirect, OnlyMicrosoftsOwnPagesBeginASignIn) {
    const std::string unexpected = "Unerwartete Microsoft-Anmeldeadresse.";
    const std::pair<std::string, std::string> cases[] = {
        {"https://login.live.com/oauth20_authorize.srf?x=1", ""},
        {"https://LOGIN.microsoftonline.com:443/", ""},
        {"http://login.live.com/", unexpected},
        {"https://login.live.com:8443/", unexpected},
        {"https://me@login.live.com/", unexpected},
        {"https://:word@login.live.com/", unexpected},
        {"https://login.live.com@example.net/", unexpected},
        {"https://example.net/?login.live.com", unexpected},
        {"login", "Ungültige Microsoft-Anmeldeadresse."},
    };
    for (const auto& [address, text] : cases) {
        EXPECT_EQ(error_of([&] { check_sign_in_address(address); }), text) << address;
    }
}

TEST(SignInRedirect, ItsAnswerBelongsToThisSignInOrIsRefused) {
    const std::string foreign = "Anmeldeantwort gehört nicht zu diesem Versuch.";
    const std::string denied = "Microsoft-Anmeldung abgebrochen oder abgelehnt.";
    const std::string unclear = "Anmeldeantwort enthält keinen eindeutigen Code.";
    // The state is checked first, so an error that comes with a foreign state is reported as
    // foreign, not as a refusal by the user. State and code must each occur once, even if the
    // values agree, and what follows a # is ignored. In the first row %2B becomes a plus and the
    // bare plus a blank.
    const std::pair<std::string, std::string> cases[] = {
        {"?state=mine&code=a%2Bb+c", "a+b c"},
        {"?code=x&state=mine#code=y", "x"},
        {"?state=other&code=x", foreign},
        {"?state=mine&state=mine&code=x", foreign},
        {"?code=x", foreign},
        {"#state=mine&code=x", foreign},
        {"?state=other&error=access_denied", foreign},
        {"?state=mine&error=access_denied&code=x", denied},
        {"?state=mine&error", denied},
        {"?state=mine", unclear},
        {"?state=mine&code=", unclear},
        {"?state=mine&code=x&code=x", unclear},
        {"?state=mine#code=x", unclear},
    };
    for (const auto& [answer, expected] : cases) {
        const auto redirect =
            check_sign_in_redirect("https://Login.Live.com/oauth20_desktop.srf" + answer, "mine");
        // An address that isn't the redirect page gives no result at all; a redirect page gives
        // one even when its answer is refused.
        ASSERT_TRUE(redirect) << answer;
        // Joining both texts is enough for the comparison, as the next check makes sure that one
        // of them is empty.
        EXPECT_EQ(redirect->code + redirect->failure, expected) << answer;
        EXPECT_TRUE(redirect->code.empty() || redirect->failure.empty());
    }
    // The same answer on a page that differs in path, scheme, port, user or host isn't taken for
    // the redirect.
    for (const char* other :
         {"https://login.live.com/oauth20_desktop.srf/x", "http://login.live.com/oauth20_desktop.srf",
          "https://login.live.com:8443/oauth20_desktop.srf", "https://me@login.live.com/oauth20_desktop.srf",
          "https://example.net/oauth20_desktop.srf", "about:blank"}) {
        EXPECT_FALSE(check_sign_in_redirect(std::string(other) + "?state=mine&code=x", "mine")) << other;
    }
    EXPECT_TRUE(is_secure_page("https://account.live.com/x"));
    for (const char* page :
         {"http://account.live.com/", "about:blank", "data:text/html,x", "file:///etc/passwd"}) {
        EXPECT_FALSE(is_secure_page(page)) << page;
    }
}

TEST(RequestSignature, CoversMethodPathBodyAndTime) {
    const SigningKey key = SigningKey::generate();
    const std::string header =
        build_signature_header(key, "POST", "/device/authenticate", "{}", 0x0102030405060708);
    // 4 bytes of version, 8 of time and 64 of signature make 76 bytes, which Base64 turns into 26
    // groups of 4 characters.
    ASSERT_EQ(header.size(), 104u);
    const std::string bytes = from_base64(header).value();
    // The length is given because the text begins with zero bytes and would otherwise end at once.
    // The time follows with its highest byte first.
    const std::string start("\0\0\0\1\1\2\3\4\5\6\7\x8", 12);
    EXPECT_EQ(bytes.substr(0, 12), start);
    // Each signed field ends with a zero byte, also the version and the time, which stand next to
    // each other in the header. The two zeros after the path enclose an empty field; leaving it
    // out would make the signature fail.
    const std::string message = start.substr(0, 4) + '\0' + start.substr(4) + '\0' + "POST" + '\0' +
                                "/device/authenticate" + '\0' + '\0' + "{}" + '\0';
    EXPECT_TRUE(is_signed_by(key.x(), key.y(), message, bytes.substr(12)));

    const std::chrono::system_clock::time_point year_1970;
    // The time counts steps of 100 nanoseconds, so 100ns after the start of 1970 adds exactly one.
    EXPECT_EQ(signature_timestamp(year_1970 + 100ns), 116444736000000001u);
    // A time before 1970 gives the value of 1970 itself, not a smaller one.
    EXPECT_EQ(signature_timestamp(year_1970 - 1h), 116444736000000000u);
}
