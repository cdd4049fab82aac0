// What a game server says of itself when it is asked for the list of servers, and how near it is. Both take
// four seconds at most, the look-up of its name included, and throw the text for the user.
#pragma once

#include "core/json/records.h"

#include <stop_token>

namespace servers {

struct ServerStatusInfo {
    bool online = true; // one that isn't gives an error
    std::string motd;
    std::uint64_t playersOnline = 0;
    std::uint64_t playersMax = 0;
    std::string version;
    std::optional<std::string> favicon; // as it was sent: usually a data URL
};

ServerStatusInfo request_server_status(const std::string& address, std::uint16_t port, std::stop_token stop);

/// The milliseconds until a connection stands. Nothing is sent.
std::uint64_t ping_server(const std::string& address, std::uint16_t port, std::stop_token stop);

/// The server's reply, from a function that gives exactly so many further bytes of it or throws.
ServerStatusInfo read_status_response(const std::function<std::string(std::size_t count)>& receive);

} // namespace servers

template <>
struct json::Describe<servers::ServerStatusInfo> {
    using R = servers::ServerStatusInfo;
    static constexpr Field fields[] = {
        field<&R::online>(),     field<&R::motd>(),    field<&R::playersOnline>(),
        field<&R::playersMax>(), field<&R::version>(), field<&R::favicon>(),
    };
    static constexpr Info info{"ServerStatusInfo", fields};
};
