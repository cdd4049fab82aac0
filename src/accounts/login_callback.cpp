#include "accounts/login_callback.h"

#include "core/error.h"
#include "core/http/form.h"
#include "core/loopback.h"
#include "core/text/text.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <vector>

namespace {

using std::chrono::steady_clock;

constexpr std::size_t most_connections = 8;
constexpr std::size_t longest_request = 8192;
constexpr std::size_t longest_code = 4096;
constexpr std::chrono::seconds time_of_connection(2);
constexpr std::string_view end_of_head = "\r\n\r\n";

struct Connection {
    Descriptor socket;
    steady_clock::time_point end;
    std::string request = {};

    /// False when nothing more will come.
    bool receive() {
        char piece[1024];
        const ssize_t count = recv(socket.number(), piece, sizeof piece, MSG_DONTWAIT);
        if (count < 0) return errno == EAGAIN || errno == EINTR;
        request.append(piece, static_cast<std::size_t>(count));
        return count > 0;
    }
    bool is_whole() const {
        return request.size() >= longest_request || request.find(end_of_head) != std::string::npos;
    }
    /// The answer is small and the first: it fits into what the system keeps for a connection.
    void answer(const std::string& text) const {
        send(socket.number(), text.data(), text.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    }
};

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

bool serve_browsers(std::span<const Descriptor> listeners,
                    const std::function<BrowserAnswer(std::string_view)>& answer,
                    std::chrono::milliseconds limit, std::stop_token stop) {
    const steady_clock::time_point end = steady_clock::now() + limit;
    std::vector<Connection> connections;
    for (;;) {
        const steady_clock::time_point now = steady_clock::now();
        if (now >= end) return false;
        std::erase_if(connections, [&](const Connection& connection) { return connection.end <= now; });

        steady_clock::time_point next = end;
        std::vector<pollfd> watched;
        for (const Connection& connection : connections) {
            watched.push_back({connection.socket.number(), POLLIN, 0});
            next = std::min(next, connection.end);
        }
        const std::size_t heard = connections.size();
        if (heard < most_connections) {
            for (const Descriptor& listener : listeners) watched.push_back({listener.number(), POLLIN, 0});
        }
        const auto pause = std::chrono::ceil<std::chrono::milliseconds>(next - now);
        if (!wait_readable(watched, stop, pause)) continue;

        for (std::size_t i = heard; i < watched.size() && connections.size() < most_connections; ++i) {
            if (watched[i].revents == 0) continue;
            std::optional<Descriptor> accepted = accept_loopback(listeners[i - heard]);
            if (accepted) connections.push_back({*std::move(accepted), now + time_of_connection});
        }
        for (std::size_t i = heard; i-- > 0;) { // from the end, since those that are done go
            if (watched[i].revents == 0) continue;
            const bool open = connections[i].receive();
            if (open && !connections[i].is_whole()) continue;
            if (connections[i].is_whole()) {
                const BrowserAnswer given = answer(connections[i].request);
                connections[i].answer(given.text);
                if (given.ends_waiting) return true;
            }
            connections.erase(connections.begin() + static_cast<std::ptrdiff_t>(i));
        }
    }
}

CallbackOutcome parse_callback_request(std::string_view request, std::uint16_t port, std::string_view state) {
    if (request.size() > longest_request || !request.ends_with(end_of_head) || !is_valid_utf8(request)) {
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
    CallbackOutcome outcome;
    auto answer = [&](std::string_view request) -> BrowserAnswer {
        outcome = parse_callback_request(request, port, state);
        switch (outcome.kind) {
        case CallbackOutcome::Kind::code:
            return {
                plain_answer("200 OK", "Anmeldung empfangen. Du kannst zum Torvane Launcher zurueckkehren."),
                true};
        case CallbackOutcome::Kind::denied:
            return {plain_answer("200 OK",
                                 "Anmeldung abgebrochen. Du kannst zum Torvane Launcher zurueckkehren."),
                    true};
        case CallbackOutcome::Kind::invalid: break;
        }
        return {plain_answer("400 Bad Request", "Ungueltige Anfrage.")};
    };
    try {
        if (!serve_browsers(listeners, answer, limit, std::move(stop))) return std::nullopt;
    } catch (const SystemError&) {
        throw Error("Lokaler Login-Callback fehlgeschlagen.");
    }
    if (outcome.kind == CallbackOutcome::Kind::denied) throw Error("Microsoft-Anmeldung abgebrochen.");
    return outcome.code;
}
