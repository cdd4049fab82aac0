#include "core/http/public_address.h"

#include "core/http/address.h"
#include "core/http/pause_store.h"
#include "core/http/web.h"

#include <algorithm>
#include <array>

#include <arpa/inet.h>

namespace http {
namespace {

struct Network {
    std::uint32_t address;
    int prefix;
};

/// Nothing of the internet lies there: this machine, private networks, a provider's inner ones, link-local
/// addresses, and those for groups and for later.
constexpr Network inner_networks[] = {
    {0x00000000, 8},  {0x0A000000, 8},  {0x64400000, 10}, {0x7F000000, 8}, {0xA9FE0000, 16},
    {0xAC100000, 12}, {0xC0A80000, 16}, {0xE0000000, 4},  {0xF0000000, 4},
};

bool is_inner(std::uint32_t address) {
    return std::ranges::any_of(inner_networks, [&](const Network& network) {
        return (address ^ network.address) >> (32 - network.prefix) == 0;
    });
}

/// An address of version 6 that isn't from 2000::/3 isn't the internet's, nor is one that leads to an inner
/// address of version 4.
bool is_inner(const std::array<std::uint8_t, 16>& address) {
    const auto four_from = [&](std::size_t begin) {
        std::uint32_t value = 0;
        for (std::size_t i = begin; i < begin + 4; ++i) value = value << 8 | address[i];
        return value;
    };
    if (four_from(0) == 0x0064FF9B) return is_inner(four_from(12)); // the way to version 4
    if (address[0] == 0x20 && address[1] == 0x02) return is_inner(four_from(2));
    return (address[0] & 0xE0) != 0x20;
}

/// libcurl has written every spelling of an address of version 4 as four numbers.
bool is_inner(std::string host) {
    in_addr four;
    if (inet_pton(AF_INET, host.c_str(), &four) == 1) return is_inner(ntohl(four.s_addr));
    if (host.starts_with('[')) {
        host = host.substr(1, host.find_first_of("]%") - 1);
        std::array<std::uint8_t, 16> six;
        return inet_pton(AF_INET6, host.c_str(), six.data()) != 1 || is_inner(six);
    }
    return host == "localhost" || host.ends_with(".localhost");
}

} // namespace

void ensure_public_download_address(const std::string& text) {
    const Address address = Address::parse(text);
    std::string host = address.host;
    if (host.ends_with('.')) host.pop_back(); // names the same host
    if (address.scheme != "https" || !address.port.empty() || host.empty() || is_auth_service_host(host) ||
        is_inner(host))
        throw Failure("Unsichere Download-Adresse abgelehnt: " + address.text);
}

} // namespace http
