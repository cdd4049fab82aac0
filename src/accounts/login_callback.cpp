#include "accounts/login_callback.h"

#include "core/error.h"
#include "core/http/form.h"
#include "core/loopback.h"
#include "core/text/text.h"

#include <algorithm>
#include <vector>

namespace {

constexpr LoopbackRules rules;
constexpr std::size_t longest_code = 4096;

std::string plain_answer(std::string_view status, std::string_view body) {
    std::string text = "HTTP/1.1 ";
    text += status;
    text += "\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Length: ";
    text += std::to_string(body.size());
    text += "\r\nCache-Control: no-store\r\nReferrer-Policy: no-referrer\r\n"
            "Content-Security-Policy: default-src 'none'\r\nConnection: close\r\n\r\n";
    return text += body;
}

bool names_host(std::string_view head, std::uint16_t port) {
    std::vector<std::string_view> hosts;
    while (!head.empty()) {
        const std::string_view line = head.substr(0, head.find("\r\n"));
        head.remove_prefix(std::min(line.size() + 2, head.size()));
        const std::size_t colon = line.find(':');
        if (colon != std::string_view::npos && equal_ignoring_ascii_case(line.substr(0, colon), "host")) {
            hosts.push_back(trim(line.substr(colon + 1)));
        }
    }
    const std::string end = ":" + std::to_string(port);
    return hosts.size() == 1 && (hosts[0] == "localhost" + end || hosts[0] == "127.0.0.1" + end);
}

} // namespace

CallbackOutcome parse_callback_request(std::string_view request, std::uint16_t port, std::string_view state) {
    if (request.size() > rules.longest_request || !request.ends_with(rules.end_of_request) ||
        !is_valid_utf8(request)) {
        return {};
    }
    const std::string_view first_line = request.substr(0, request.find("\r\n"));
    const std::vector<std::string_view> words = split_white_space(first_line);
    if (words.size() != 3 || words[0] != "GET" || words[2] != "HTTP/1.1") return {};
    const std::string_view target = words[1];
    if (!target.starts_with("/?") || target.find('#') != std::string_view::npos) return {};
    if (!names_host(request.substr(first_line.size() + 2), port)) return {};

    const http::Form query = http::read_form(target.substr(2));
    std::vector<std::string> keys;
    for (const auto& [key, value] : query) keys.push_back(key);
    std::sort(keys.begin(), keys.end());
    if (std::adjacent_find(keys.begin(), keys.end()) != keys.end()) return {};

    const std::vector<std::string> states = http::form_values(query, "state"),
                                   codes = http::form_values(query, "code");
    const bool denied = !http::form_values(query, "error").empty();
    if (states.empty() || states[0] != state || (denied && !codes.empty())) return {};
    if (denied) return {CallbackOutcome::Kind::denied, {}};
    if (codes.empty() || codes[0].empty() || codes[0].size() > longest_code) return {};
    return {CallbackOutcome::Kind::code, codes[0]};
}

std::optional<std::string> serve_login_callback(std::span<const Descriptor> listeners, std::uint16_t port,
                                                const std::string& state, std::chrono::milliseconds limit,
                                                std::stop_token stop) {
    const LoopbackServer::Time until = std::chrono::steady_clock::now() + limit;
    const std::string back = " Du kannst zum Torvane Launcher zurueckkehren.";
    try {
        LoopbackServer server(listeners, rules);
        while (std::optional<LoopbackRequest> request = server.next_request(stop, until)) {
            // Browsers open connections that they don't use.
            if (request->kind == LoopbackRequest::Kind::unfinished) continue;
            const CallbackOutcome outcome = parse_callback_request(request->text, port, state);
            switch (outcome.kind) {
            case CallbackOutcome::Kind::code:
                request->answer(plain_answer("200 OK", "Anmeldung empfangen." + back));
                return outcome.code;
            case CallbackOutcome::Kind::denied:
                request->answer(plain_answer("200 OK", "Anmeldung abgebrochen." + back));
                throw Error("Microsoft-Anmeldung abgebrochen.");
            case CallbackOutcome::Kind::invalid:
                request->answer(plain_answer("400 Bad Request", "Ungueltige Anfrage."));
            }
        }
    } catch (const SystemError&) {
        throw Error("Lokaler Login-Callback fehlgeschlagen.");
    }
    return std::nullopt;
}
