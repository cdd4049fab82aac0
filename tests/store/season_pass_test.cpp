/*
 * Checks how the season pass commands turn arguments into requests and answers into texts. Both
 * tests walk through a table: each row runs a command, compares its text and then compares what
 * was sent, so that a row sees only its own requests.
 */
#include "core/clock.h"
#include "social/backend_fixture.h"

using namespace std::chrono_literals;

namespace {
class SeasonPassTest : public BackendTest {};
} // namespace

TEST_F(SeasonPassTest, ChecksItsArgumentsAndHandsTheDataOn) {
    answer_data("/seasonpass/*", R"({"tiers":[1]})");
    // 128 characters is the longest name that is accepted; a row below adds one more and is
    // refused.
    const std::string data = R"({"tiers":[1]})", bad_name = "Ungültiger Dienst oder Missionsschlüssel.",
                      bad_tier = "Ungültige Stufe oder Belohnungsspur.", longest(128, 'x');
    const auto tier = [](const char* scope, int number, const char* track) {
        return json::Object{{"scope", scope}, {"tier", number}, {"track", track}};
    };
    struct Case {
        std::string command;
        json::Object arguments;
        // An empty `request` means that nothing may be sent: bad arguments are refused before they
        // reach the network.
        std::string result, request = {};
    };
    // Tiers are accepted at 1 and 999,999,999 and refused at 0 and 1,000,000,000. The row with "ä"
    // and tier 0 is wrong in both ways and expects the tier's text, so the tier is checked before
    // the name.
    const Case cases[] = {
        {"seasonpass_list_mine", {}, data, "GET /seasonpass/mine"},
        {"seasonpass_get_active", {{"scope", "Mc_1-a"}}, data, "GET /seasonpass/Mc_1-a/active"},
        {"seasonpass_get_me", {{"scope", longest}}, data, "GET /seasonpass/" + longest + "/me"},
        {"seasonpass_claim", {{"scope", "s"}, {"key", "k"}}, data, "POST /seasonpass/s/missions/k/claim"},
        {"seasonpass_claim_tier", tier("s", 1, "free"), data, "POST /seasonpass/s/tiers/1/claim?track=free"},
        {"seasonpass_claim_tier", tier("s", 999'999'999, "premium"), data,
         "POST /seasonpass/s/tiers/999999999/claim?track=premium"},
        {"seasonpass_get_active", {{"scope", ""}}, bad_name},
        {"seasonpass_get_me", {{"scope", longest + "x"}}, bad_name},
        {"seasonpass_claim", {{"scope", "s"}, {"key", "a.b"}}, bad_name},
        {"seasonpass_claim_tier", tier("ä", 1, "free"), bad_name},
        {"seasonpass_claim_tier", tier("ä", 0, "free"), bad_tier},
        {"seasonpass_claim_tier", tier("s", 1'000'000'000, "free"), bad_tier},
        {"seasonpass_claim_tier", tier("s", 1, "FREE"), bad_tier},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(call_text(c.command, c.arguments), c.result) << c.command;
        EXPECT_EQ(sent(), c.request);
    }
}

TEST_F(SeasonPassTest, HasItsOwnTextsAndSendsNothingTwice) {
    const std::string no_data = "Ungültige Season-Pass-Antwort: data fehlt.",
                      down = "Dienst nicht erreichbar. Später erneut versuchen.",
                      signed_out = "401: Torvane-Anmeldung erforderlich.";
    // A `data` that is null is still a result, a missing one isn't. The two rows with 404 differ
    // by body: one that isn't JSON gets the general text, a JSON one the text for its status. With
    // 500 even good data is ignored.
    const std::tuple<int, std::string, std::string> cases[] = {
        {200, R"({"data":null})", "null"},
        {200, "{}", no_data},
        {200, "[1]", no_data},
        {204, "", "204: Ungültige Season-Pass-Antwort."},
        {404, "<html>", "404: Ungültige Season-Pass-Antwort."},
        {401, "{}", signed_out},
        {403, R"({"error":{"code":"forbidden"}})", "403: Für dein Konto nicht freigeschaltet."},
        {404, "{}", "404: Derzeit ist kein Season Pass für diesen Dienst verfügbar."},
        {409, "{}", "409: Fortschritt geändert oder bereits abgeholt. Bitte neu laden."},
        {429, "{}", "429: Zu viele Anfragen. Bitte kurz warten."},
        {500, R"({"data":1})", "500: " + down},
    };
    for (const auto& [status, body, text] : cases) {
        answer("/seasonpass/*", {.status = status, .body = body});
        EXPECT_EQ(call_text("seasonpass_list_mine"), text);
        // After a 401 the sign-in is renewed, but the request itself still appears only once.
        EXPECT_EQ(sent(), status == 401 ? "GET /seasonpass/mine\nrenewal" : "GET /seasonpass/mine");
    }
    internet.unplug();
    EXPECT_EQ(call("seasonpass_list_mine"), "503: " + down);
    // The internet is still unplugged, so the changed text shows that the missing sign-in is
    // noticed before any connection is tried.
    run("social_disconnect");
    EXPECT_EQ(call("seasonpass_list_mine"), signed_out);

    // Signing in needs the network again.
    internet.unplug(false);
    sign_in_with_maker(torvane, "anna");
    // An access token is good for an hour, so the next call has to renew it first. The refused
    // renewal must read like being signed out, not like a failure of the service.
    clock().advance(1h);
    answer("/oauth/token", {.status = 400, .body = R"({"error":"invalid_grant"})"});
    EXPECT_EQ(call("seasonpass_list_mine"), signed_out);
}
