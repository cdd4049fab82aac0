// A small server for the other programs of this machine: a browser that comes back from a sign-in or asks for
// an image, the running game. Each connection brings one request and gets one answer. Any program may
// connect, so memory and time are bounded, and clients that say nothing hold up nobody.
//
//     LoopbackServer server(std::span(&listener, 1), {});
//     while (std::optional<LoopbackRequest> request = server.next_request(stop)) request->answer(...);
#pragma once

#include "core/files/descriptor.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

enum class IpVersion { v4, v6 };

/// Listens on 127.0.0.1 or ::1; with port 0 the system chooses one.
/// Throws SystemError when the port is taken.
Descriptor listen_on_loopback(std::uint16_t port, IpVersion version = IpVersion::v4);
/// Throws SystemError.
std::uint16_t port_of(const Descriptor& listener);

/// As they stand, the rules suit a browser: a request is the head of an HTTP request.
struct LoopbackRules {
    std::string_view end_of_request = "\r\n\r\n";
    /// A browser sends the cookies of all that ever ran on 127.0.0.1, whatever the port.
    std::size_t longest_request = 32 << 10;
    std::chrono::milliseconds time_for_request = std::chrono::seconds(2);
    /// One more takes the place of the oldest whose request isn't complete.
    std::size_t most_connections = 8;
    /// Those that still wait for their answer count, too. When all do, one more is closed at once.
    bool turns_away = false;
};

/// What a client has sent, and its connection, which is closed with the answer or with this object. It may be
/// answered on any thread, also when the server is gone.
class LoopbackRequest {
public:
    enum class Kind {
        whole,     // the text holds the end of a request, and perhaps more behind it
        too_long,  // the text is its beginning
        unfinished // the client has gone, or its time is over
    };
    Kind kind = Kind::unfinished;
    std::string text;

    /// Waits only when the answer is larger than what the system keeps for a connection (some 64 KB), and
    /// then for five seconds at most. A client that has gone is no failure.
    void answer(std::string_view bytes);

private:
    friend class LoopbackServer;
    struct GiveBackPlace {
        std::shared_ptr<std::atomic<std::size_t>> open_connections;
        void operator()(Descriptor* socket) const;
    };
    std::unique_ptr<Descriptor, GiveBackPlace> socket_;
};

class LoopbackServer {
public:
    using Time = std::chrono::steady_clock::time_point;

    /// The listeners stay the caller's. Throws SystemError.
    LoopbackServer(std::span<const Descriptor> listeners, LoopbackRules rules);

    /// Hears all clients side by side until one is done; nothing when `until` came first. A lack of
    /// descriptors or memory only delays it.
    /// Throws Stopped, or SystemError when a listener is of no more use.
    std::optional<LoopbackRequest> next_request(std::stop_token stop, Time until = Time::max());

    /// Only those who are connected are heard from now on; after the last of them comes nothing.
    void stop_accepting() { listeners_ = {}; }

private:
    struct Client {
        LoopbackRequest request;
        Time limit; // for the whole request
        Time done;  // when it is handed out as it is
    };

    void wait_and_hear(Time until);
    void accept_from(const Descriptor& listener);
    bool make_room();
    void hear(Client& client) const;

    std::span<const Descriptor> listeners_;
    const LoopbackRules rules_;
    const Descriptor wake_; // made once, so that waiting needs no new descriptor
    const std::shared_ptr<std::atomic<std::size_t>> open_connections_;
    std::vector<Client> clients_; // those that haven't finished their request, the oldest first
    Time accepts_from_;
};
