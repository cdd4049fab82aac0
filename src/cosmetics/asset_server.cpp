/*
 * Serves the built-in images over HTTP on the loopback. The first call that asks for the address
 * of a known image binds a listener to a port the system picks and hands it to a task, which
 * answers request after request until it is stopped. Later calls reuse the port kept in port_ and
 * only put the address together. The id at the end of that address is what the task later looks up
 * again.
 */
#include "cosmetics/asset_server.h"

#include "core/error.h"
#include "core/loopback.h"
#include "core/text/text.h"
#include "cosmetics/builtin_cosmetics.h"

namespace cosmetics {
namespace {

constexpr std::string_view assets_path = "/cosmetics/assets/";

/// The method and the headers don't matter, and the path is taken as it is written.
const BuiltinCosmetic* asked_for(const LoopbackRequest& request) {
    // Without a "\n", find() gives npos and this limit applies instead; substr() shortens it
    // further for a shorter text.
    constexpr std::size_t longest_first_line = 1024;
    if (request.kind == LoopbackRequest::Kind::too_long) return nullptr;
    const std::string_view text = request.text;
    // "GET /cosmetics/assets/vanilla-migrator HTTP/1.1" gives three words; the second, without the
    // prefix, is the id "vanilla-migrator". A query would stay part of the id and so find nothing.
    const std::vector<std::string_view> words =
        split_white_space(text.substr(0, std::min(text.find('\n'), longest_first_line)));
    if (words.size() < 2 || !words[1].starts_with(assets_path)) return nullptr;
    return find_builtin_cosmetic(words[1].substr(assets_path.size()));
}

std::string answer_for(const BuiltinCosmetic* cosmetic) {
    if (!cosmetic) {
        // The 9 is the length of "not found" and has to change with it.
        return "HTTP/1.1 404 Not Found\r\nContent-Type: text/plain\r\nContent-Length: 9\r\n"
               "Connection: close\r\n\r\nnot found";
    }
    const std::string png = cosmetic->png();
    return "HTTP/1.1 200 OK\r\nContent-Type: image/png\r\nContent-Length: " + std::to_string(png.size()) +
           "\r\nCache-Control: no-store\r\nConnection: close\r\n\r\n" + png;
}

void run_cosmetics_asset_server(const Descriptor& listener, std::stop_token stop) {
    LoopbackServer server(std::span(&listener, 1), {.most_connections = 64});
    while (std::optional<LoopbackRequest> request = server.next_request(stop))
        request->answer(answer_for(asked_for(*request)));
}

/// Gives the port.
std::optional<std::uint16_t> start_server(Tasks& tasks) {
    try {
        const auto listener = std::make_shared<Descriptor>(listen_on_loopback(0));
        const std::uint16_t port = port_of(*listener);
        // The task's copy of the pointer keeps the listener open after this function has returned.
        tasks.start([listener](std::stop_token stop) { run_cosmetics_asset_server(*listener, stop); });
        return port;
    } catch (const SystemError&) {
        return std::nullopt;
    } catch (const std::system_error&) { // no thread
        return std::nullopt;
    }
}

} // namespace

std::optional<std::string> AssetServer::builtin_asset_url(std::string_view id) {
    // Comes before the lock, so an unknown id neither waits for a start nor causes one.
    if (!find_builtin_cosmetic(id)) return std::nullopt;
    std::lock_guard lock(mutex_);
    if (!port_) port_ = start_server(tasks_);
    if (!port_) return std::nullopt;
    return "http://127.0.0.1:" + std::to_string(*port_) + std::string(assets_path) + std::string(id);
}

} // namespace cosmetics
