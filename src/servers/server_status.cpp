/*
 * Asks a Minecraft server for its status: a handshake and a request go out in one send, and a
 * single reply is read back and flattened into the record for the page. The parser gets its bytes
 * through a function, so it knows nothing of sockets. Lengths announced by the server are checked
 * before the text is fetched. The ping shares only the connection and its time limit, and measures
 * how long connecting takes.
 */
#include "servers/server_status.h"

#include "servers/server_connection.h"

namespace {

struct StatusVersion {
    std::string name;
};

struct StatusPlayers {
    std::uint64_t max = 0;
    std::uint64_t online = 0;
};

struct StatusResponse {
    StatusVersion version;
    StatusPlayers players;
    // Kept as raw JSON because it may be a string, an array or an object; it is flattened to text
    // later.
    json::Value description; // a chat component
    std::optional<std::string> favicon;
};

} // namespace

template <>
struct json::Describe<StatusVersion> {
    static constexpr Field fields[] = {field<&StatusVersion::name>().defaulted()};
    static constexpr Info info{"StatusVersion", fields};
};

template <>
struct json::Describe<StatusPlayers> {
    using R = StatusPlayers;
    static constexpr Field fields[] = {field<&R::max>().defaulted(), field<&R::online>().defaulted()};
    static constexpr Info info{"StatusPlayers", fields};
};

template <>
struct json::Describe<StatusResponse> {
    using R = StatusResponse;
    static constexpr Field fields[] = {field<&R::version>().defaulted(), field<&R::players>().defaulted(),
                                       field<&R::description>().defaulted(), field<&R::favicon>()};
    static constexpr Info info{"StatusResponse", fields};
};

namespace servers {
namespace {

using Receive = std::function<std::string(std::size_t)>;

constexpr std::chrono::seconds time_limit(4);
// 2,097,152 bytes, the most that a server can make the launcher hold for one reply.
constexpr std::uint32_t largest_response = 2 << 20;

// The protocol's numbers come in groups of seven bits, the lowest first; a set eighth bit announces another.

std::string varint(std::uint32_t number) {
    // The cast keeps the low eight bits. 300 gives AC 02: its low seven bits, 2C, with the eighth
    // set, then 300 >> 7 = 2.
    std::string bytes;
    for (; number >= 0x80; number >>= 7) bytes += static_cast<char>(number | 0x80);
    return bytes += static_cast<char>(number);
}

/// A negative number reads as a huge one.
std::uint32_t read_varint(const Receive& receive) {
    // AC 02 gives 2C + (2 << 7) = 44 + 256 = 300. Five groups are enough for 32 bits, so a fifth
    // byte that announces another is an error, and a server can't keep the loop going.
    std::uint32_t number = 0;
    for (int shift = 0; shift < 35; shift += 7) {
        const auto byte = static_cast<unsigned char>(receive(1)[0]);
        number |= (byte & 0x7Fu) << shift;
        if (byte < 0x80) return number;
    }
    throw Error("VarInt is too large");
}

/// A string, and a packet too.
std::string with_length(const std::string& bytes) {
    // The length counts bytes, not characters.
    return varint(static_cast<std::uint32_t>(bytes.size())) + bytes;
}

// The port goes high byte first, unlike the varints: 25565 is sent as 63 DD. The version is -1, in
// five bytes, as no particular one is meant. The second packet has nothing but its id and so is
// just 01 00.
std::string status_request(const std::string& address, std::uint16_t port) {
    const std::string packet_id = varint(0), any_version = varint(-1u), state_of_status = varint(1);
    const std::string port_bytes{static_cast<char>(port >> 8), static_cast<char>(port)};
    const std::string handshake =
        packet_id + any_version + with_length(address) + port_bytes + state_of_status;
    return with_length(handshake) + with_length(packet_id);
}

/// The reader has bounded the depth.
void append_chat_component_text(const json::Value& component, std::string& text) {
    // A component's own text comes before its extras: {"text":"A","extra":["B",{"text":"C"}]}
    // gives "ABC". Colours and other keys add nothing.
    if (const auto* plain = component.get<std::string>()) text += *plain;
    if (const auto* parts = component.get<json::Array>()) {
        for (const json::Value& part : *parts) append_chat_component_text(part, text);
    }
    for (const char* key : {"text", "extra"}) {
        if (const json::Value* inner = component.find(key)) append_chat_component_text(*inner, text);
    }
}

} // namespace

// The text may not be longer than its packet, and the packet not longer than the limit, so both
// bounds hold before any text is asked for. A negative length reads as a huge one and fails here
// too.
ServerStatusInfo read_status_response(const Receive& receive) {
    const std::uint32_t packet_length = read_varint(receive);
    if (packet_length > largest_response) throw Error("Server response is too large");
    if (read_varint(receive) != 0) throw Error("Unexpected server response packet");
    const std::uint32_t text_length = read_varint(receive);
    if (text_length > packet_length) throw Error("Invalid server response length");

    auto said = json::read_record_text<StatusResponse>(receive(text_length));
    ServerStatusInfo status{
        true, "", said.players.online, said.players.max, said.version.name, std::move(said.favicon)};
    append_chat_component_text(said.description, status.motd);
    return status;
}

ServerStatusInfo request_server_status(const std::string& address, std::uint16_t port, std::stop_token stop) {
    ServerConnection connection(address, port, {time_limit, "Server status query timed out"}, stop);
    connection.send(status_request(address, port));
    return read_status_response([&](std::size_t count) { return connection.receive(count); });
}

std::uint64_t ping_server(const std::string& address, std::uint16_t port, std::stop_token stop) {
    // Taken before the constructor, which does the look-up and the connecting, so both count.
    // Parts of a millisecond are dropped: 12.9 gives 12.
    const auto start = std::chrono::steady_clock::now();
    const ServerConnection connection(address, port, {time_limit, "Server ping timed out"}, stop);
    const auto taken = std::chrono::steady_clock::now() - start;
    return static_cast<std::uint64_t>(std::chrono::floor<std::chrono::milliseconds>(taken).count());
}

} // namespace servers
