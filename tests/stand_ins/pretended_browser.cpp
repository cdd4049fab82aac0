#include "stand_ins/pretended_browser.h"

#include "core/error.h"
#include "core/http/address.h"
#include "core/loopback.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>

std::uint16_t free_port() { return port_of(listen_on_loopback(0)); }

Descriptor connect_to(std::uint16_t port) {
    Descriptor connection(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (connect(connection.number(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        throw SystemError(errno);
    }
    return connection;
}

std::string read_to_end(const Descriptor& connection) {
    std::string text;
    char piece[4096];
    while (const std::size_t count = read_some(connection.number(), piece, sizeof piece)) {
        text.append(piece, count);
    }
    return text;
}

std::string browse(const std::string& url) {
    const http::Address address = http::Address::parse(url);
    const Descriptor connection = connect_to(static_cast<std::uint16_t>(std::stoi(address.port)));
    write_all(connection.number(), "GET " + address.path + (address.query.empty() ? "" : "?") +
                                       address.query + " HTTP/1.1\r\nHost: " + address.host + ":" +
                                       address.port + "\r\n\r\n");
    return read_to_end(connection);
}
