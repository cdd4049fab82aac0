// A plain TCP connection to a game server, with one time limit for all that is done with it. The server is a
// stranger: it may say nothing, or a byte now and then.
#pragma once

#include "core/files/descriptor.h"

#include <string>

struct addrinfo;

namespace servers {

class ServerConnection {
public:
    struct TimeLimit {
        std::chrono::milliseconds time;
        std::string error; // thrown when it is over
    };

    /// Looks the name up, just as it is given, and tries its addresses in their order, IPv4 first.
    ServerConnection(const std::string& host, std::uint16_t port, TimeLimit limit, std::stop_token stop);

    void send(std::string_view bytes);
    /// Exactly so many bytes; throws when the server ends first.
    std::string receive(std::size_t count);

private:
    void connect_to(const addrinfo& address);
    std::chrono::milliseconds time_left() const;
    void wait_until_ready(short for_what) const;

    const std::chrono::steady_clock::time_point end_;
    const std::string timed_out_;
    const std::stop_token stop_;
    Descriptor socket_;
};

} // namespace servers
