#include "accounts/torvane_tokens.h"

#include "core/torvane_services.h"

namespace {

/// What is sent holds a secret, and a redirect would carry it elsewhere. A sign-out, the next sign-in and
/// quitting wait for a renewal under way, also when the service is silent.
const http::Client client = {.time_limit = std::chrono::seconds(30), .follows_redirects = false};

constexpr std::size_t longest_answer = 1 << 20;

} // namespace

std::string torvane_sign_in_address(const Environment& environment, std::string_view path) {
    std::string issuer = environment.has("TORVANE_OIDC_ISSUER") ? environment.get("TORVANE_OIDC_ISSUER")
                                                                : TorvaneServices::get().social;
    while (issuer.ends_with('/')) issuer.pop_back();
    return issuer.append(path);
}

TokenResponse exchange_nerrit_token(http::Web& web, const Environment& environment, const http::Form& form,
                                    std::stop_token stop) {
    const auto request = http::Request::form(torvane_sign_in_address(environment, "/api/oauth/token"), form);
    http::Response response = with_prefix("NERRIT-Token-Austausch fehlgeschlagen: ",
                                          [&] { return web.send_guarded_request(client, request, stop); });
    // It holds tokens, which no error text may quote.
    constexpr std::string_view unreadable = "Ungültige NERRIT-Token-Antwort: ";
    const auto answer = with_prefix(unreadable, [&] {
        return json::read_record_text<json::Value>(response.text(longest_answer), json::Quotes::left_out);
    });
    if (response.ok()) {
        return with_prefix(unreadable, [&] {
            return json::read_record_value<TokenResponse>(answer, json::Quotes::left_out);
        });
    }
    const std::string* code = answer.find<std::string>("error");
    const bool rejected =
        code && (*code == "invalid_grant" || *code == "invalid_client" || *code == "unauthorized_client");
    if (response.status() == 401 || rejected) throw SessionExpired();
    throw Error("NERRIT-Token-Austausch wurde abgelehnt (HTTP " + response.status_text() +
                (code ? ", " + *code : "") + ").");
}
