#include "stand_ins/pretended_game_server.h"

#include "core/error.h"
#include "core/loopback.h"
#include "core/tasks/tasks.h"

#include <sys/socket.h>

namespace {

std::string length_of(const std::string& bytes) {
    std::string groups;
    for (std::size_t left = bytes.size(); groups.empty() || left > 0; left /= 128)
        groups += static_cast<char>(left % 128 + (left >= 128 ? 128 : 0));
    return groups;
}

} // namespace

PretendedGameServer::PretendedGameServer(Reply reply)
    : reply_(std::move(reply)), listener_(listen_on_loopback(0)), accepting_([this](std::stop_token stop) {
          Tasks clients;
          try {
              while (wait_readable(listener_.number(), stop)) {
                  auto client = std::make_shared<Descriptor>(
                      accept4(listener_.number(), nullptr, nullptr, SOCK_CLOEXEC));
                  clients.start([this, client](std::stop_token ending) {
                      pass_over_errors([&] { serve(*client, ending); });
                  });
              }
          } catch (const Stopped&) {
          }
      }) {}

std::string PretendedGameServer::status_packet(const std::string& text) {
    const std::string body = '\0' + length_of(text) + text;
    return length_of(body) + body;
}

std::uint16_t PretendedGameServer::port() const { return port_of(listener_); }

std::string PretendedGameServer::heard() {
    std::lock_guard lock(mutex_);
    return heard_;
}

void PretendedGameServer::serve(const Descriptor& client, std::stop_token stop) {
    // A handshake of less than 128 bytes behind its length, and then the request's two.
    std::string request;
    while (request.empty() || request.size() < request[0] + 3u) {
        char byte = 0;
        if (!wait_readable(client.number(), stop) || read_some(client.number(), &byte, 1) == 0) return;
        request += byte;
    }
    std::unique_lock lock(mutex_);
    heard_ = request;
    for (++clients_; clients_ < reply_.after_clients; lock.lock()) {
        lock.unlock();
        if (!sleep_for(std::chrono::milliseconds(5), stop)) return;
    }
    lock.unlock();

    const std::size_t piece = reply_.pause_after_byte.count() > 0 ? 1 : reply_.bytes.size();
    for (std::size_t sent = 0; sent < reply_.bytes.size(); sent += piece) {
        if (!sleep_for(sent == 0 ? reply_.delay : reply_.pause_after_byte, stop)) return;
        if (send(client.number(), reply_.bytes.data() + sent, piece, MSG_NOSIGNAL) < 0) return;
    }
}
