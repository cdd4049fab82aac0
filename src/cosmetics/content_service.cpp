/*
 * Turns a player's id into a request to the content service and the answer into a record. Both
 * fetch functions check the id before it enters the address, then go through ask(), which sends
 * the request, throws a German text for a refusal and decodes the body otherwise. They differ in
 * the address, the access token and the time limit.
 */
#include "cosmetics/content_service.h"

#include "core/http/decode.h"
#include "core/torvane_services.h"

namespace cosmetics {
namespace {

using namespace std::chrono_literals;

std::string_view meaning_of(int status) {
    if (status == 401 || status == 403) return "Nicht angemeldet oder ohne Berechtigung. Bitte neu anmelden.";
    if (status == 404) return "Der Server kennt diesen Eintrag nicht.";
    if (status == 429) return "Zu viele Anfragen. Bitte einen Moment warten.";
    // Has to stand before the last text, which is for 500 to 599 only: 400 ends here, 503 goes on.
    if (status < 500 || status > 599) return "Unerwartete Antwort vom Server.";
    return "Der Torvane-Dienst ist gerade nicht erreichbar. Das liegt am Server, nicht an dir - bitte in ein "
           "paar Minuten noch einmal versuchen.";
}

// Reads as "context: meaning (status)", so the user learns what failed and why, and the status
// stays visible.
Error cosmetics_http_error(const std::string& context, const http::Response& response) {
    return Error(context + ": " + std::string(meaning_of(response.status())) + " (" + response.status_text() +
                 ")");
}

/// `context` says what has failed when the service refuses.
template <class Answer>
Answer ask(http::Web& web, const http::Request& request, const std::string& context, std::stop_token stop,
           http::Admission admission = http::Admission::refused) {
    const http::Client client{.time_limit = 15s, .user_agent = "TorvaneLauncher/1.0"};
    http::Response response = web.send_guarded_request(client, request, stop, admission);
    // The status is looked at first, so the body of a refusal is never decoded as an Answer.
    if (!response.ok()) throw cosmetics_http_error(context, response);
    return http::decode<Answer>(response, http::BrokenBody::undecodable);
}

} // namespace

bool is_player_uuid(std::string_view text) {
    // No slash, dot or percent sign gets through, so the id stays within one part of a path.
    // Length and grouping aren't looked at: "a-1" passes.
    return !text.empty() && text.find_first_not_of("0123456789abcdefABCDEF-") == std::string_view::npos;
}

void check_player_uuid(std::string_view text) {
    if (!is_player_uuid(text)) throw Error("Ungültige Spieler-UUID.");
}

PlayerEquipped fetch_player_equipped(http::Web& web, const std::string& uuid, std::stop_token stop,
                                     http::Admission admission,
                                     std::optional<std::chrono::milliseconds> time_limit) {
    check_player_uuid(uuid);
    const std::string url = TorvaneServices::get().content_api() + "/cosmetics/player/" + uuid + "/equipped";
    // This limit belongs to the single request, beside the 15 seconds of the client; the launch
    // uses it to wait for less.
    return ask<PlayerEquipped>(web, {.url = url, .time_limit = time_limit},
                               "Ausgerüstete Cosmetics konnten nicht geladen werden", stop, admission);
}

UserCosmeticsV2 fetch_user_cosmetics(http::Web& web, const std::string& uuid, const std::string& access_token,
                                     std::stop_token stop, http::Admission admission) {
    check_player_uuid(uuid);
    const std::string url = TorvaneServices::get().content_api() + "/cosmetics/user/" + uuid + "/cosmetics";
    // The token goes into a header, not into the address as the id does.
    return ask<UserCosmeticsV2>(web, {.url = url, .headers = {{"Authorization", "Bearer " + access_token}}},
                                "Deine Cosmetics konnten nicht geladen werden", stop, admission);
}

} // namespace cosmetics
