// The season pass. Its records go to the page unread, its failures begin with a status,
// and no request of it is sent twice.
#include "store/store_commands.h"

#include "accounts/torvane_tokens.h"
#include "core/text/identifier.h"

namespace {

// Puts the status in front, as in "409: ...", so that the page can tell the cases apart without
// knowing the text.
[[noreturn]] void fail(int status, std::string_view text) {
    throw Error(std::to_string(status) + ": " + std::string(text));
}

// Each case ends in the overload above, which doesn't return, so none falls through to the next. A
// status without a text of its own, such as 500, gets the last one but keeps its number.
[[noreturn]] void fail(int status) {
    switch (status) {
    case 401: fail(status, "Torvane-Anmeldung erforderlich.");
    case 403: fail(status, "Für dein Konto nicht freigeschaltet.");
    case 404: fail(status, "Derzeit ist kein Season Pass für diesen Dienst verfügbar.");
    case 409: fail(status, "Fortschritt geändert oder bereits abgeholt. Bitte neu laden.");
    case 429: fail(status, "Zu viele Anfragen. Bitte kurz warten.");
    default: fail(status, "Dienst nicht erreichbar. Später erneut versuchen.");
    }
}

// Gives failures without an answer a status as well: 401 when there is no usable session, 503 for
// other errors. The two narrow catches must stay ahead of the one for Error. An answer with an
// error status isn't a failure here; seasonpass_request judges it.
http::Response send(SocialApi& api, const http::Request& request, std::stop_token stop) {
    try {
        return api.send(request, std::move(stop));
    } catch (const NotConnected&) {
        fail(401);
    } catch (const SessionExpired&) {
        fail(401);
    } catch (const Error&) {
        fail(503);
    }
}

json::Value seasonpass_request(SocialApi& api, std::string method, std::string path, std::stop_token stop) {
    http::Response response =
        send(api, {.method = std::move(method), .url = std::move(path)}, std::move(stop));
    json::Value body;
    try {
        // Read before the status is judged, so an unreadable body decides the text: a 502 with an
        // HTML page gives "502: Ungültige Season-Pass-Antwort." and not the general message.
        body = response.json<json::Value>();
    } catch (const Error&) {
        fail(response.status(), "Ungültige Season-Pass-Antwort.");
    }
    // The body of a refusal is dropped; only its status chooses what the user reads.
    if (!response.ok()) fail(response.status());
    if (!body.find("data")) throw Error("Ungültige Season-Pass-Antwort: data fehlt.");
    return std::move(body["data"]);
}

/// For paths whose pieces are names of services and missions, tiers and tracks.
std::string checked_path(std::string_view pattern, std::initializer_list<std::string_view> pieces) {
    // Every piece is checked before the path is built, so a bad one ends the command without a
    // request.
    for (const std::string_view piece : pieces) {
        if (!is_plain_identifier(piece)) throw Error("Ungültiger Dienst oder Missionsschlüssel.");
    }
    return api_path(pattern, pieces);
}

} // namespace

// The commands keep a reference to `api`, which must outlive them.
void store::add_season_pass_commands(Commands& commands, SocialApi& api) {
    commands.add("seasonpass_list_mine", {}, [&](std::stop_token stop) {
        return seasonpass_request(api, "GET", "/seasonpass/mine", stop);
    });
    commands.add("seasonpass_get_active", {"scope"}, [&](std::stop_token stop, std::string scope) {
        return seasonpass_request(api, "GET", checked_path("/seasonpass/{}/active", {scope}), stop);
    });
    commands.add("seasonpass_get_me", {"scope"}, [&](std::stop_token stop, std::string scope) {
        return seasonpass_request(api, "GET", checked_path("/seasonpass/{}/me", {scope}), stop);
    });
    commands.add("seasonpass_claim", {"scope", "key"},
                 [&](std::stop_token stop, std::string scope, std::string key) {
                     return seasonpass_request(
                         api, "POST", checked_path("/seasonpass/{}/missions/{}/claim", {scope, key}), stop);
                 });
    commands.add("seasonpass_claim_tier", {"scope", "tier", "track"},
                 [&](std::stop_token stop, std::string scope, std::uint32_t tier, std::string track) {
                     // Limits the tier to 1 through 999999999 and the track to two exact words,
                     // before anything is sent. Tier 3 on "free" then gives a path that ends in
                     // "/tiers/3/claim?track=free".
                     if (tier < 1 || tier > 999'999'999 || (track != "free" && track != "premium")) {
                         throw Error("Ungültige Stufe oder Belohnungsspur.");
                     }
                     const std::string path = checked_path("/seasonpass/{}/tiers/{}/claim?track={}",
                                                           {scope, std::to_string(tier), track});
                     return seasonpass_request(api, "POST", path, stop);
                 });
}
