#include "social/social_api.h"

#include "core/http/unanswered.h"
#include "core/text/text.h"
#include "core/torvane_services.h"

#include <algorithm>

namespace {

struct CapabilitiesResponse {
    std::vector<std::string> capabilities;
};

} // namespace

template <>
struct json::Describe<CapabilitiesResponse> {
    using R = CapabilitiesResponse;
    static constexpr Field fields[] = {
        field<&R::capabilities>(),
    };
    static constexpr Info info{"CapabilitiesResponse", fields};
};

namespace {

const http::Client client = {.time_limit = std::chrono::seconds(10)};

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

/// An id of "." or ".." would be resolved as in any address, and the request would reach another path.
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
        const std::string* text = answer.find<std::string>({"error", "code"});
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

std::string api_path(std::string_view pattern, std::initializer_list<std::string_view> pieces) {
    std::string path;
    for (const std::string_view piece : pieces) {
        const std::size_t place = pattern.find("{}");
        if (place == pattern.npos) throw std::logic_error("a path has more pieces than places");
        path.append(pattern.substr(0, place)).append(percent_encode(piece));
        pattern.remove_prefix(place + 2);
    }
    return path.append(pattern);
}

std::optional<SocialTokens> SocialApi::fresh_tokens(std::stop_token stop) {
    const std::optional<SocialTokens> tokens = session_.social_session_tokens();
    if (!tokens || !is_renewal_due(*tokens, clock_)) return tokens;
    renewal_.refresh_nerrit_session(tokens->refresh, std::move(stop));
    return session_.social_session_tokens();
}

http::Response SocialApi::send(const http::Request& request, std::stop_token stop) {
    const std::optional<SocialTokens> tokens = fresh_tokens(stop);
    if (!tokens) throw NotConnected();
    http::Response response = send_as(tokens->access, request, stop);
    // For the user's next try: what changes something is never sent twice.
    if (response.status() == 401)
        pass_over_errors([&] { renewal_.refresh_nerrit_session(tokens->refresh, stop); });
    return response;
}

http::Response SocialApi::send_at_once(const http::Request& request, std::stop_token stop) {
    const std::optional<std::string> access_token = session_.social_access_token();
    if (!access_token) throw NotConnected();
    return send_as(*access_token, request, std::move(stop));
}

http::Response SocialApi::send_as(const std::string& access_token, http::Request request,
                                  std::stop_token stop, http::Admission admission) {
    check_path(request.url);
    request.url = TorvaneServices::get().social_api() + with_service_scope(request.url);
    request.headers.emplace_back("Authorization", "Bearer " + access_token);
    constexpr const char* network_failure = "Netzwerkfehler: ";
    try {
        return admission == http::Admission::refused ? web_.send_guarded_request(client, request, stop)
                                                     : send_in_turn(request, stop, admission);
    } catch (const http::Unanswered& failure) {
        throw http::Unanswered(network_failure + std::string(failure.what()));
    } catch (const Error& error) {
        throw Error(network_failure + std::string(error.what()));
    }
}

/// When a request times out, the equal ones that waited behind it fail with it. Otherwise the last of twenty
/// would wait for twenty time limits.
http::Response SocialApi::send_in_turn(const http::Request& request, std::stop_token stop,
                                       http::Admission admission) {
    const auto arrival = std::chrono::steady_clock::now();
    const OneAtATime::Turn turn = awaited_.wait_for(request.url, stop);
    {
        std::lock_guard lock(time_outs_mutex_);
        const auto latest = time_outs_.find(request.url);
        if (latest != time_outs_.end() && latest->second.when > arrival)
            throw http::TimedOut(latest->second.text);
    }
    try {
        return web_.send_guarded_request(client, request, stop, admission);
    } catch (const http::TimedOut& error) {
        std::lock_guard lock(time_outs_mutex_);
        time_outs_[request.url] = {std::chrono::steady_clock::now(), error.what()};
        throw;
    }
}

http::Response SocialApi::successful(const http::Request& request, std::stop_token stop) {
    http::Response response = send(request, std::move(stop));
    if (response.ok()) return response;
    const std::string body = text_of(response);
    if (response.status() >= 500 && !error_code(body))
        throw http::Unanswered("Fehler " + response.status_text());
    fail(response, body);
}

http::Response SocialApi::get_answer(const std::string& path, std::stop_token stop,
                                     http::Admission admission) {
    const std::optional<SocialTokens> tokens = fresh_tokens(stop);
    if (!tokens) throw NotConnected(" Öffne Freunde und verbinde dich.");

    http::Response response = send_as(tokens->access, {.url = path}, stop, admission);
    if (response.ok()) return response;
    if (response.status() != 401) {
        const std::string body = to_valid_utf8(text_of(response));
        // Some servers tell in their error pages what they were sent.
        fail(response, body, ": " + replace_all(body, tokens->access, "…"));
    }

    std::optional<http::Response> second = get_again(path, *tokens, stop, admission);
    if (!second) throw Error("Anmeldung abgelaufen");
    if (!second->ok()) fail(*second, text_of(*second));
    return std::move(*second);
}

/// Repeats a GET that was answered with 401. The session is renewed first, unless somebody else has replaced
/// the refused tokens meanwhile. Gives nothing when the session has ended.
std::optional<http::Response> SocialApi::get_again(const std::string& path, const SocialTokens& refused,
                                                   std::stop_token stop, http::Admission admission) {
    if (!session_.social_access_token()) return std::nullopt;
    renewal_.refresh_nerrit_session(refused.refresh, stop);
    const std::optional<std::string> access_token = session_.social_access_token();
    if (!access_token) return std::nullopt;
    return send_as(*access_token, {.url = path}, stop, admission);
}

std::vector<std::string> SocialApi::capabilities(std::stop_token stop, http::Admission admission) {
    const std::string path = "/user/capabilities";
    const std::optional<SocialTokens> tokens = session_.social_session_tokens();
    if (!tokens) return {};
    std::optional<http::Response> response = send_as(tokens->access, {.url = path}, stop, admission);
    if (response->status() == 401) response = get_again(path, *tokens, stop, admission);
    if (!response || !response->ok()) return {};
    return read_data<CapabilitiesResponse>(std::move(*response)).capabilities;
}
