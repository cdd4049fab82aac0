/*
 * Finds the socket of the user's own Discord, shakes hands over it and then sets activities one
 * exchange at a time. A request goes out through send(), and next_message() reads frames until a
 * message comes, answering pings on the way. Bytes that have arrived but aren't used yet stay in
 * received_, which between calls begins at the start of a frame. That is why a mere timeout leaves
 * the socket open, while a fault after which the two sides may disagree goes through give_up(),
 * which closes it.
 */
#include "integrations/discord/discord_connection.h"

#include "core/error.h"
#include "core/json/records.h"

#include <endian.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstring>

namespace integrations {
namespace {

using std::chrono::steady_clock;

constexpr std::chrono::seconds time_for_exchange(2);
constexpr std::size_t longest_body = 64 << 10;

/// Both little-endian.
struct FrameHead {
    std::uint32_t kind;
    std::uint32_t length;
};

/// Everybody may put a socket into the temporary folder; what the user plays is for his own Discord.
bool is_the_users(const Descriptor& socket) {
    // The kernel supplies these credentials, so the other side can't claim another user. A failed
    // query counts as a stranger.
    ucred peer{};
    socklen_t size = sizeof peer;
    return getsockopt(socket.number(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == geteuid();
}

bool connects(const Descriptor& socket, const std::string& path) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    // The address starts out zeroed, and a path that would fill sun_path to the last byte is
    // refused, so a terminating zero remains after the copy.
    if (path.size() >= sizeof address.sun_path) return false;
    path.copy(address.sun_path, path.size());
    return connect(socket.number(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

// Tries ten numbers in a folder before it goes on to the next one, the runtime folder and its two
// subfolders ahead of the temporary one. A socket that connects but belongs to someone else is
// passed over like one that doesn't connect.
Descriptor find_discord(const Environment& environment) {
    std::vector<std::string> folders;
    if (const std::string runtime = environment.get("XDG_RUNTIME_DIR"); !runtime.empty())
        folders = {runtime, runtime + "/app/com.discordapp.Discord", runtime + "/snap.discord"};
    folders.push_back(environment.get("TMPDIR").empty() ? "/tmp" : environment.get("TMPDIR"));
    for (const std::string& folder : folders) {
        for (int number = 0; number < 10; ++number) {
            Descriptor connection(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
            if (connects(connection, folder + "/discord-ipc-" + std::to_string(number)) &&
                is_the_users(connection)) {
                return connection;
            }
        }
    }
    throw Error("Discord doesn't run");
}

} // namespace

DiscordConnection::DiscordConnection(const Environment& environment, const std::string& client_id,
                                     std::stop_token stop)
    : socket_(find_discord(environment)) {
    // One deadline covers sending and all the reading of this exchange. Pings don't extend it.
    const Time end = steady_clock::now() + time_for_exchange;
    send(Kind::handshake, json::write_compact_json(json::Object{{"v", 1}, {"client_id", client_id}}));
    if (next_message(end, std::move(stop)).text_at("evt") != "READY") give_up("Discord isn't ready");
}

void DiscordConnection::set_activity(const json::Value& activity, std::stop_token stop) {
    const Time end = steady_clock::now() + time_for_exchange;
    const std::string nonce = std::to_string(++requests_);
    const json::Object arguments{{"pid", getpid()}, {"activity", activity}};
    send(Kind::message, json::write_compact_json(
                            json::Object{{"cmd", "SET_ACTIVITY"}, {"args", arguments}, {"nonce", nonce}}));
    for (;;) {
        const json::Value answer = next_message(end, stop);
        // An earlier call may have timed out before its answer came. That answer still arrives on
        // this socket, with a smaller number, and must not be taken for this one's.
        if (answer.text_at("nonce") != nonce) continue;
        if (answer.text_at("evt") == "ERROR") throw Error("Discord refuses the activity");
        return;
    }
}

/// Never waits: a frame fits into what the system keeps for a socket,
/// unless Discord has long stopped reading.
void DiscordConnection::send(Kind kind, std::string_view body) {
    if (body.size() > longest_body) throw Error("too long for Discord");
    const FrameHead head{htole32(static_cast<std::uint32_t>(kind)),
                         htole32(static_cast<std::uint32_t>(body.size()))};
    std::string frame(reinterpret_cast<const char*>(&head), sizeof head);
    frame += body;
    // A frame sent in part can't be continued later, since the next one would begin in its middle.
    // So anything short of the whole frame, 28 bytes for a body of 20, ends the connection.
    if (::send(socket_.number(), frame.data(), frame.size(), MSG_NOSIGNAL) != std::ssize(frame))
        give_up("Discord doesn't listen");
}

json::Value DiscordConnection::next_message(Time end, std::stop_token stop) {
    for (;;) {
        FrameHead head{};
        receive_until(sizeof head, end, stop);
        std::memcpy(&head, received_.data(), sizeof head);
        const std::size_t length = le32toh(head.length);
        if (length > longest_body) give_up("Discord's answer is too long");
        // Counts the head again, as it is still in the buffer: for a body of 20 bytes this waits
        // for 28. They are removed together below, and what follows them is kept for the next
        // frame.
        receive_until(sizeof head + length, end, stop);
        const std::string body = received_.substr(sizeof head, length);
        received_.erase(0, sizeof head + length);

        switch (static_cast<Kind>(le32toh(head.kind))) {
        case Kind::message: return json::parse(body);
        // The pong carries the ping's body back unchanged, and the loop goes on to the next frame.
        case Kind::ping: send(Kind::pong, body); break;
        case Kind::pong: break;
        default: give_up("Discord has ended the connection");
        }
    }
}

void DiscordConnection::receive_until(std::size_t bytes, Time end, std::stop_token stop) {
    while (received_.size() < bytes) {
        // Rounded up, so that a remainder of 0.4 ms still waits 1 ms instead of counting as over.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - steady_clock::now());
        if (left.count() <= 0 || !wait_readable(socket_.number(), stop, left))
            throw Error("Discord doesn't answer");
        char piece[4096];
        const std::size_t count = read_some(socket_.number(), piece, sizeof piece);
        if (count == 0) give_up("Discord has gone");
        received_.append(piece, count);
    }
}

void DiscordConnection::give_up(const char* reason) {
    socket_.close();
    throw Error(reason);
}

} // namespace integrations
