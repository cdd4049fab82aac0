// What a running game may ask of its launcher. A room adds each of its requests as an ordinary function:
//
//     requests.add("skin-list", [&](const BridgeRequest& request, const BridgeLaunchContext& game,
//                                   std::stop_token stop) -> json::Value { ... });
//
// It runs as a task, beside all others, and only for a game that has shown its capability. It throws Error
// with the text that the game is to read. The game's end doesn't stop it; the launcher's does.
#pragma once

#include "core/json/value.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>

namespace bridge {

class BridgeLaunchContext; // bridge/launch_context.h

/// One line from the game. All but the first four members may be left out.
struct BridgeRequest {
    std::string token; // the capability
    std::string cmd;
    std::string address; // of the server that the game is on or wants to join
    std::uint16_t port = 0;
    std::optional<std::string> leaseId;
    std::optional<std::string> sessionId; // of a friend's world
    std::string query;
    std::string action;
    std::string uri;
    std::string deviceId;
    std::uint64_t value = 0;
    std::string requestId;
};

/// The request in the first line of these bytes. Throws "Ungültige Core-Anfrage".
BridgeRequest read_bridge_request(std::string_view received);

/// Filled while the rooms are joined, and only read afterwards.
class Requests {
public:
    using Handler = std::function<json::Value(const BridgeRequest& request, const BridgeLaunchContext& game,
                                              std::stop_token stop)>;

    void add(std::string name, Handler handler);

    /// Throws "Ungültige Core-Berechtigung" for another capability, and for a request that nobody has added.
    const Handler& admit(const BridgeRequest& request, std::string_view capability) const;

private:
    std::map<std::string, Handler> handlers_;
};

} // namespace bridge
