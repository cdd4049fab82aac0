/*
 * Opens a TCP connection to a server and exchanges bytes over it, all under one deadline that is
 * fixed at the start. Looking up the name, connecting, sending and receiving draw on the same
 * remaining time, so a slow lookup leaves less for the rest. The socket doesn't block; sending and
 * receiving first wait until it is ready, the time runs out or a stop is asked for.
 */
#include "servers/server_connection.h"

#include "core/tasks/outcome.h"

#include <netdb.h>
#include <sys/socket.h>

#include <algorithm>

namespace servers {
namespace {

using std::chrono::steady_clock;
using Addresses = std::shared_ptr<const addrinfo>;

Addresses look_up(const std::string& host, std::uint16_t port) {
    addrinfo wanted{};
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    // c_str() would end at the first NUL and look up only the part before it, so such a name is
    // refused as unknown.
    const int failure = host.find('\0') != std::string::npos
                            ? EAI_NONAME
                            : getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wanted, &found);
    if (failure != 0)
        throw Error("failed to lookup address information: " + std::string(gai_strerror(failure)));
    return {found, freeaddrinfo};
}

/// The system's resolver can't be interrupted. So it is no task, for which quitting would wait, but a thread
/// that owns all it uses.
std::shared_ptr<Outcome<Addresses>> look_up_apart(const std::string& host, std::uint16_t port) {
    auto outcome = std::make_shared<Outcome<Addresses>>();
    std::thread([outcome, host, port] {
        try {
            outcome->set(look_up(host, port));
        } catch (...) {
            outcome->fail(std::current_exception());
        }
    }).detach();
    return outcome;
}

} // namespace

ServerConnection::ServerConnection(const std::string& host, std::uint16_t port, TimeLimit limit,
                                   std::stop_token stop)
    : end_(steady_clock::now() + limit.time), timed_out_(std::move(limit.error)), stop_(std::move(stop)) {
    // On a timeout the thread runs on, with its own share of the outcome.
    const std::optional<Addresses> addresses = look_up_apart(host, port)->wait(stop_, time_left());
    if (!addresses) throw Error(timed_out_);
    std::vector<const addrinfo*> tried;
    for (const addrinfo* address = addresses->get(); address; address = address->ai_next)
        tried.push_back(address);
    // As the game's Java does: the IPv6 address of a server behind a home's router often lets nobody in.
    std::ranges::stable_partition(tried, [](const addrinfo* one) { return one->ai_family == AF_INET; });
    for (const addrinfo* address : tried) {
        try {
            connect_to(*address);
            return;
        } catch (const SystemError&) {
            // Only a SystemError moves on to the next address. A timeout is thrown as Error and
            // ends the loop, since no time is left for the others.
            if (address == tried.back()) throw;
        }
    }
}

void ServerConnection::connect_to(const addrinfo& address) {
    socket_ = Descriptor(socket(address.ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (socket_.number() < 0) throw SystemError(errno);
    if (connect(socket_.number(), address.ai_addr, address.ai_addrlen) == 0) return;
    if (errno != EINPROGRESS) throw SystemError(errno);
    wait_until_ready(POLLOUT);
    // Writable means only that the attempt is over; SO_ERROR tells whether it succeeded.
    int failure = 0;
    socklen_t size = sizeof failure;
    getsockopt(socket_.number(), SOL_SOCKET, SO_ERROR, &failure, &size);
    if (failure != 0) throw SystemError(failure);
}

void ServerConnection::send(std::string_view bytes) {
    while (!bytes.empty()) {
        wait_until_ready(POLLOUT);
        // Part of the bytes may go out: of 10 with 4 sent, 6 remain for the next round. EAGAIN
        // just waits again, and MSG_NOSIGNAL turns a closed peer into EPIPE instead of a signal
        // that would end the process.
        const ssize_t count = ::send(socket_.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count < 0 && errno != EAGAIN) throw SystemError(errno);
        if (count > 0) bytes.remove_prefix(static_cast<std::size_t>(count));
    }
}

// Gives exactly count bytes or throws; a count of 0 returns at once without a look at the socket.
std::string ServerConnection::receive(std::size_t count) {
    std::string bytes(count, '\0');
    for (std::size_t filled = 0; filled < count;) {
        wait_until_ready(POLLIN);
        const std::size_t more = read_some(socket_.number(), bytes.data() + filled, count - filled);
        if (more == 0) throw Error("unexpected end of file");
        filled += more;
    }
    return bytes;
}

std::chrono::milliseconds ServerConnection::time_left() const {
    // Rounded up, so that 0.4 ms left gives 1 ms and isn't taken for time up.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end_ - steady_clock::now());
    if (left.count() <= 0) throw Error(timed_out_);
    return left;
}

void ServerConnection::wait_until_ready(short for_what) const {
    pollfd watched{socket_.number(), for_what, 0};
    if (!wait_readable(std::span(&watched, 1), stop_, time_left())) throw Error(timed_out_);
}

} // namespace servers
