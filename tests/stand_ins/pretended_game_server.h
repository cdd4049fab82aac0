// A game server on this machine, as far as it answers those who ask for its status.
#pragma once

#include "core/files/descriptor.h"

#include <mutex>
#include <string>
#include <thread>

class PretendedGameServer {
public:
    struct Reply {
        std::string bytes;
        std::size_t after_clients = 1;                   // nobody is answered before so many have asked
        std::chrono::milliseconds delay = {};            // before the first byte
        std::chrono::milliseconds pause_after_byte = {}; // makes it trickle
    };
    explicit PretendedGameServer(Reply reply);

    /// The packet that carries this JSON text.
    static std::string status_packet(const std::string& text);

    std::uint16_t port() const;
    /// What the last client has sent.
    std::string heard();

private:
    void serve(const Descriptor& client, std::stop_token stop);

    const Reply reply_;
    const Descriptor listener_;
    std::mutex mutex_; // guards the next two
    std::string heard_;
    std::size_t clients_ = 0;
    std::jthread accepting_;
};
