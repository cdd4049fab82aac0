/*
 * Takes short requests over TCP from this machine, on nonblocking sockets that one poll loop
 * watches. next_request hands out a client whose time `done` has come, and otherwise lets
 * wait_and_hear poll: hear then collects what clients send, and accept_from takes new ones, for
 * whom make_room may drop an older one. These steps tell next_request that a client is finished by
 * setting `done`, where the clock's zero means at once. A request leaves the server together with
 * its socket, and answer sends the reply and closes it. The count of open connections is shared
 * between the server and those sockets, so it outlives either.
 */
#include "core/loopback.h"

#include "core/error.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr auto time_for_answer = 5s;
constexpr auto pause_after_shortage = 50ms;
/// A connection that is closed while its client still sends is reset, and the client may never read its
/// answer. So what is too much is read and dropped until it pauses for this long.
constexpr auto pause_that_ends_surplus = 200ms;

bool is_loopback(const sockaddr_storage& peer) {
    if (peer.ss_family == AF_INET) {
        const auto& address = reinterpret_cast<const sockaddr_in&>(peer).sin_addr;
        return ntohl(address.s_addr) >> 24 == IN_LOOPBACKNET;
    }
    return peer.ss_family == AF_INET6 &&
           IN6_IS_ADDR_LOOPBACK(&reinterpret_cast<const sockaddr_in6&>(peer).sin6_addr);
}

template <class Address>
Descriptor listen_at(int family, const Address& address) {
    Descriptor listener(socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (listener.number() < 0) throw SystemError(errno);
    // Else the port stays taken for a minute after the last connection.
    const int reused = 1;
    setsockopt(listener.number(), SOL_SOCKET, SO_REUSEADDR, &reused, sizeof reused);
    if (bind(listener.number(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener.number(), SOMAXCONN) != 0) {
        throw SystemError(errno);
    }
    return listener;
}

// Rounds up: with 0.3 ms left, rounding down would give 0, and the callers' loops would spin until
// the time has come. A time that has passed gives 0, since poll takes a negative number as no
// limit.
std::chrono::milliseconds time_until(steady_clock::time_point time) {
    const steady_clock::time_point now = steady_clock::now();
    return time <= now ? 0ms : std::chrono::ceil<std::chrono::milliseconds>(time - now);
}

} // namespace

Descriptor listen_on_loopback(std::uint16_t port, IpVersion version) {
    if (version == IpVersion::v6) {
        sockaddr_in6 address{};
        address.sin6_family = AF_INET6;
        address.sin6_port = htons(port);
        address.sin6_addr = in6addr_loopback;
        return listen_at(AF_INET6, address);
    }
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return listen_at(AF_INET, address);
}

std::uint16_t port_of(const Descriptor& listener) {
    sockaddr_in6 address{}; // the port lies at the same place in both versions
    socklen_t size = sizeof address;
    if (getsockname(listener.number(), reinterpret_cast<sockaddr*>(&address), &size) != 0) {
        throw SystemError(errno);
    }
    return ntohs(address.sin6_port);
}

// The shared count is still there when the server is gone. unique_ptr doesn't call this for an
// empty socket_, so each place is given back once.
void LoopbackRequest::GiveBackPlace::operator()(Descriptor* socket) const {
    --*open_connections; // first, so that a client that sees the end finds room for its next request
    shutdown(socket->number(), SHUT_WR);
    delete socket;
}

// Sends piece by piece, and polls when the connection takes no more for now. The socket is given
// up at the end whether or not all was sent, so a second call does nothing.
void LoopbackRequest::answer(std::string_view bytes) {
    const steady_clock::time_point limit = steady_clock::now() + time_for_answer;
    while (socket_ && !bytes.empty() && steady_clock::now() < limit) {
        // Without MSG_NOSIGNAL, a client that has gone would raise SIGPIPE, which by default ends
        // the whole program; so it's just an error that ends the loop.
        const ssize_t count = send(socket_->number(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count >= 0) {
            bytes.remove_prefix(static_cast<std::size_t>(count));
            continue;
        }
        if (errno != EAGAIN && errno != EINTR) break;
        pollfd room{socket_->number(), POLLOUT, 0};
        poll(&room, 1, static_cast<int>(time_until(limit).count()));
    }
    // Unread bytes would make the closing drop what isn't sent yet.
    if (socket_) recv(socket_->number(), nullptr, 16 << 20, MSG_TRUNC);
    socket_.reset();
}

LoopbackServer::LoopbackServer(std::span<const Descriptor> listeners, LoopbackRules rules)
    : listeners_(listeners), rules_(rules), wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      open_connections_(std::make_shared<std::atomic<std::size_t>>(0)) {
    if (wake_.number() < 0) throw SystemError(errno);
}

std::optional<LoopbackRequest> LoopbackServer::next_request(std::stop_token stop, Time until) {
    // The eventfd stays readable until it is read, so a stop that comes between the check below
    // and the poll still ends the wait.
    const std::stop_callback on_stop(stop, [&] { eventfd_write(wake_.number(), 1); });
    for (;;) {
        if (stop.stop_requested()) throw Stopped();
        const Time now = steady_clock::now();
        // Tested before the clients: one that is done when `until` has passed stays in clients_
        // for the next call.
        if (now >= until || (listeners_.empty() && clients_.empty())) return std::nullopt;
        const auto done = std::ranges::find_if(clients_, [&](const Client& one) { return one.done <= now; });
        if (done != clients_.end()) {
            // Moving the request takes its socket along, so erasing the client closes nothing and
            // its place stays counted until the answer.
            LoopbackRequest request = std::move(done->request);
            clients_.erase(done);
            return request;
        }
        wait_and_hear(until);
    }
}

void LoopbackServer::wait_and_hear(Time until) {
    std::vector<pollfd> watched;
    for (const Client& client : clients_) {
        watched.push_back({client.request.socket_->number(), POLLIN, 0});
        until = std::min(until, client.done);
    }
    const std::size_t heard = clients_.size();
    // After a shortage the listeners are left out for a while; a connection that waits there would
    // end each poll at once.
    if (steady_clock::now() < accepts_from_) {
        until = std::min(until, accepts_from_);
    } else {
        for (const Descriptor& listener : listeners_) watched.push_back({listener.number(), POLLIN, 0});
    }
    watched.push_back({wake_.number(), POLLIN, 0});
    if (!wait_readable(watched, {}, time_until(until))) return;

    // The entries are the clients, the listeners, then wake_: with two clients and one listener, 0
    // and 1 are clients, 2 is the listener and 3 is wake_. Clients must come first, because
    // accept_from may erase from clients_ and add to it, which shifts their places.
    for (std::size_t i = 0; i + 1 < watched.size(); ++i) {
        if (watched[i].revents == 0) continue;
        if (i < heard)
            hear(clients_[i]);
        else
            accept_from(listeners_[i - heard]);
    }
    eventfd_t ignored;
    // Unless it is read, wake_ would stay readable and end every later poll at once.
    if (watched.back().revents != 0) eventfd_read(wake_.number(), &ignored);
}

void LoopbackServer::accept_from(const Descriptor& listener) {
    sockaddr_storage peer{};
    socklen_t size = sizeof peer;
    Descriptor socket(
        accept4(listener.number(), reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC | SOCK_NONBLOCK));
    if (socket.number() < 0) {
        const int error = errno;
        if (error == EBADF || error == EINVAL || error == ENOTSOCK) throw SystemError(error);
        // All else concerns one connection, or passes; the listener stays readable meanwhile.
        if (error != EAGAIN && error != EINTR && error != ECONNABORTED) {
            accepts_from_ = steady_clock::now() + pause_after_shortage;
        }
        return;
    }
    // The address is tested first, so that a stranger can't push out a client.
    if (!is_loopback(peer) || !make_room()) return;

    Client client;
    client.request.socket_ = {new Descriptor(std::move(socket)), {open_connections_}};
    ++*open_connections_;
    client.done = client.limit = steady_clock::now() + rules_.time_for_request;
    clients_.push_back(std::move(client));
}

/// False when all places are taken by clients that wait for their answer.
bool LoopbackServer::make_room() {
    // With turns_away, requests that were handed out but not yet answered count as well; else only
    // those still in clients_.
    const std::size_t taken = rules_.turns_away ? open_connections_->load() : clients_.size();
    if (taken < rules_.most_connections) return true;
    const auto oldest = std::ranges::find_if(clients_, [&](Client& client) {
        if (client.request.kind != LoopbackRequest::Kind::whole) hear(client); // it may just have asked
        return client.request.kind != LoopbackRequest::Kind::whole;
    });
    // Here every client left in clients_ has a whole request, and none of these is dropped.
    // Without turns_away the new one is let in beyond most_connections.
    if (oldest == clients_.end()) return !rules_.turns_away;
    clients_.erase(oldest);
    return true;
}

// Reads one piece at most; what remains keeps the socket readable for the next poll. When the
// client has gone, its request is handed out with the kind it has by then.
void LoopbackServer::hear(Client& client) const {
    using Kind = LoopbackRequest::Kind;
    LoopbackRequest& request = client.request;
    char piece[16384];
    const ssize_t count = recv(request.socket_->number(), piece, sizeof piece, 0);
    if (count < 0 && (errno == EAGAIN || errno == EINTR)) return;
    if (count <= 0) {
        client.done = {};
        return;
    }
    // With the default limit of 32768 bytes and 30000 held, a piece of 16384 adds 2768 and the
    // rest is dropped. From then on room is 0, and further pieces are read only to be dropped.
    const std::size_t room = rules_.longest_request - request.text.size();
    request.text.append(piece, std::min(static_cast<std::size_t>(count), room));
    // Searches the whole text, as the end may arrive split over two pieces. It comes before the
    // test for length, so a request that just fills the limit is still whole.
    if (room > 0 && request.text.find(rules_.end_of_request) != std::string::npos) {
        request.kind = Kind::whole;
        client.done = {};
    } else if (request.text.size() == rules_.longest_request) {
        request.kind = Kind::too_long;
        // Each further piece puts this off again, but never past the client's limit, so one that
        // sends without pause is handed out then.
        client.done = std::min(client.limit, steady_clock::now() + pause_that_ends_surplus);
    }
}
