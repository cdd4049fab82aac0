#include "core/loopback.h"

#include "core/error.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>

namespace {

bool is_loopback(const sockaddr_storage& peer) {
    if (peer.ss_family == AF_INET) {
        const auto& address = reinterpret_cast<const sockaddr_in&>(peer).sin_addr;
        return ntohl(address.s_addr) >> 24 == IN_LOOPBACKNET;
    }
    return peer.ss_family == AF_INET6 &&
           IN6_IS_ADDR_LOOPBACK(&reinterpret_cast<const sockaddr_in6&>(peer).sin6_addr);
}

} // namespace

Descriptor listen_on_loopback(std::uint16_t port) {
    Descriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (listener.number() < 0) throw SystemError(errno);
    // Else the port stays taken for a minute after the last connection.
    const int reused = 1;
    setsockopt(listener.number(), SOL_SOCKET, SO_REUSEADDR, &reused, sizeof reused);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (bind(listener.number(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener.number(), SOMAXCONN) != 0) {
        throw SystemError(errno);
    }
    return listener;
}

std::optional<Descriptor> accept_loopback(const Descriptor& listener) {
    sockaddr_storage peer{};
    socklen_t size = sizeof peer;
    Descriptor connection(
        accept4(listener.number(), reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC));
    if (connection.number() >= 0)
        return is_loopback(peer) ? std::optional(std::move(connection)) : std::nullopt;
    if (errno == EAGAIN || errno == EINTR || errno == ECONNABORTED) return std::nullopt;
    throw SystemError(errno);
}
