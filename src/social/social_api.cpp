#include "social/social_api.h"

#include "core/text/text.h"
#include "core/torvane_services.h"

#include <algorithm>

namespace {

constexpr std::size_t longest_failure = 1 << 20;

std::string social_error_message(std::string_view code) {
    constexpr std::pair<std::string_view, std::string_view> texts[] = {
        {"blocked", "Du kannst keine Freundschaftsanfrage an gesperrte Nutzer senden."},
        {"forbidden", "Aktion nicht erlaubt."},
        {"not_found", "Nutzer nicht gefunden."},
        {"rate_limited", "Zu viele Anfragen. Bitte warte kurz."},
        {"already_owned", "Du besitzt dieses Produkt bereits."},
        {"request_exists", "Freundschaftsanfrage wurde bereits gesendet."},
        {"item_not_found", "Der Artikel wurde nicht gefunden oder ist nicht mehr verfügbar."},
        {"already_friends", "Ihr seid bereits befreundet."},
        {"premium_required", "Dieses Produkt ist nur für Premium-Mitglieder freigeschaltet."},
        {"insufficient_funds", "Nicht genug Varnet Coins für diese Transaktion."},
        {"supporter_required", "Dieses Produkt ist nur für Supporter-Mitglieder freigeschaltet."},
        {"wallet_unavailable", "Dein Wallet ist aktuell nicht verfügbar. Bitte versuche es später erneut."},
        {"item_not_purchasable",
         "Dieser Inhalt ist nicht einzeln kaufbar. Beachte die Mitgliedschaftsangabe im Store."},
        {"insufficient_privilege", "Dein Account hat nicht die nötigen Berechtigungen."},
    };
    for (const auto& [known, text] : texts) {
        if (known == code) return std::string(text);
    }
    return "Fehler: " + std::string(code);
}

std::string with_service_scope(const std::string& path) {
    const char separator = path.find('?') == std::string::npos ? '?' : '&';
    return path + separator + "serviceScope=" + TorvaneServices::get().clientId;
}

/// "." and ".." would lead to another path than the caller meant: the way there resolves them.
void check_path(std::string_view path) {
    for (const std::string_view part : split(path.substr(0, path.find('?')), '/')) {
        if (part == "." || part == "..") throw Error("Ungültige Kennung.");
    }
}

std::string text_of(http::Response& response) {
    try {
        return response.text(longest_failure);
    } catch (const Error&) {
        return {};
    }
}

/// The code that the backend gives for a refusal, if there is one.
std::optional<std::string> error_code(const std::string& body) {
    try {
        const json::Value answer = json::parse(body);
        const json::Value* code = answer.find({"error", "code"});
        const std::string* text = code ? code->get<std::string>() : nullptr;
        return text ? std::optional(*text) : std::nullopt;
    } catch (const json::ReadError&) {
        return std::nullopt;
    }
}

[[noreturn]] void fail(const http::Response& response, const std::string& body,
                       const std::string& further = {}) {
    const std::optional<std::string> code = error_code(body);
    throw Error(code ? social_error_message(*code) : "Fehler " + response.status_text() + further);
}

} // namespace

http::Response SocialApi::send(const http::Request& request, std::stop_token stop) {
    const std::optional<std::string> access_token = session_.social_access_token();
    if (!access_token) throw Error("Nicht mit Social-Backend verbunden.");
    return send_as(*access_token, request, std::move(stop));
}

http::Response SocialApi::send_as(const std::string& access_token, http::Request request,
                                  std::stop_token stop, http::Admission admission) {
    check_path(request.url);
    request.url = TorvaneServices::get().social_api() + with_service_scope(request.url);
    request.headers.emplace_back("Authorization", "Bearer " + access_token);
    return with_prefix("Netzwerkfehler: ",
                       [&] { return web_.send_guarded_request({}, request, stop, admission); });
}

http::Response SocialApi::successful(const http::Request& request, std::stop_token stop) {
    http::Response response = send(request, std::move(stop));
    if (!response.ok()) fail(response, text_of(response));
    return response;
}

http::Response SocialApi::get_answer(const std::string& path, std::stop_token stop,
                                     http::Admission admission) {
    std::optional<SocialTokens> tokens = session_.social_session_tokens();
    if (tokens && social_token_expiring(tokens->access, clock_)) {
        renewal_.refresh_nerrit_session(tokens->refresh, stop);
        tokens = session_.social_session_tokens();
    }
    if (!tokens) throw Error("Nicht mit Social-Backend verbunden. Öffne Freunde und verbinde dich.");

    const http::Request request = {.url = path};
    http::Response response = send_as(tokens->access, request, stop, admission);
    if (response.ok()) return response;
    if (response.status() != 401) {
        const std::string body = text_of(response);
        // Some servers tell in their error pages what they were sent.
        fail(response, body, ": " + replace_all(body, tokens->access, "…"));
    }

    // The refusal is about these tokens; the session may have others by now.
    const std::string expired = "Anmeldung abgelaufen";
    if (!session_.social_access_token()) throw Error(expired);
    renewal_.refresh_nerrit_session(tokens->refresh, stop);
    tokens = session_.social_session_tokens();
    if (!tokens) throw Error(expired);
    response = send_as(tokens->access, request, stop, admission);
    if (!response.ok()) fail(response, text_of(response));
    return response;
}
