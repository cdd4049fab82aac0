// The way to the Discord of this machine: a socket on which both sides send frames, each a kind, a length and
// a JSON object. An exchange has two seconds. Whatever goes wrong is an Error, or Stopped.
#pragma once

#include "core/environment.h"
#include "core/files/descriptor.h"
#include "core/json/value.h"

namespace integrations {

class DiscordConnection {
public:
    /// Takes the first of Discord's sockets that connects, and names the application there.
    DiscordConnection(const Environment& environment, const std::string& client_id, std::stop_token stop);

    /// Returns when Discord has accepted it. A late answer to an earlier call is passed over.
    void set_activity(const json::Value& activity, std::stop_token stop);

private:
    using Time = std::chrono::steady_clock::time_point;
    enum class Kind : std::uint32_t { handshake, message, close, ping, pong };

    void send(Kind kind, std::string_view body);
    json::Value next_message(Time end, std::stop_token stop);
    void receive_until(std::size_t bytes, Time end, std::stop_token stop);
    [[noreturn]] void give_up(const char* reason);

    Descriptor socket_; // none once the two sides no longer agree where a frame begins
    std::string received_;
    std::uint64_t requests_ = 0;
};

} // namespace integrations
