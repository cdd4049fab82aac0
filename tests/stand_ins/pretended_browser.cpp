/*
 * Plays the browser on this machine with plain sockets: it connects to a loopback port, sends one
 * GET and collects the raw answer, headers included. browse() is built from connect_to() and
 * read_to_end(), which tests can also use alone. free_port() picks the port for a server, and
 * keeps parallel test processes from picking the same one.
 */
#include "stand_ins/pretended_browser.h"

#include "core/error.h"
#include "core/http/address.h"
#include "core/loopback.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <cerrno>
#include <mutex>
#include <random>
#include <vector>

std::uint16_t free_port() {
    // Below the ports that the system hands out by itself. Tests that run side by side claim theirs by a
    // socket's name, which is free again when the process ends.
    static std::mutex mutex;
    static std::vector<Descriptor> claims;
    const std::lock_guard lock(mutex);
    for (int attempt = 0; attempt < 1000; ++attempt) {
        // Gives 20000 to 29999.
        const auto port = static_cast<std::uint16_t>(20'000 + std::random_device()() % 10'000);
        Descriptor claim(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        sockaddr_un name{};
        // The name starts at the second byte. The first stays zero, which on Linux makes it an
        // abstract name that leaves no file behind.
        name.sun_family = AF_UNIX;
        ("torvane-test-port-" + std::to_string(port)).copy(name.sun_path + 1, sizeof name.sun_path - 1);
        if (bind(claim.number(), reinterpret_cast<const sockaddr*>(&name), sizeof name) != 0) continue;
        try {
            listen_on_loopback(port);
        } catch (const Error&) {
            continue; // another program's
        }
        // Keeps the name bound until the process ends, so neither this process nor another test
        // gets the port again.
        claims.push_back(std::move(claim));
        return port;
    }
    throw Error("no port is free");
}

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
    // The request doesn't ask for the connection to be closed, yet read_to_end() returns only once
    // the server closes it.
    write_all(connection.number(), "GET " + address.path + (address.query.empty() ? "" : "?") +
                                       address.query + " HTTP/1.1\r\nHost: " + address.host + ":" +
                                       address.port + "\r\n\r\n");
    return read_to_end(connection);
}
