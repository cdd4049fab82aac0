
/*
 * Runs the launcher's status and ping commands against pretended game servers on this machine and
 * compares the returned text with exact JSON or the start of an error. Scripted replies cover
 * well-formed, odd and broken packets, while other cases deal with slow, silent, absent and
 * simultaneous connections. A replacement getaddrinfo in the same binary gives one made-up host
 * two loopback addresses, so address order can be tested without a real name server.
 */
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_game_server.h"

#include <dlfcn.h>
#include <netdb.h>
#include <netinet/in.h>

#include <future>

using namespace std::literals;

namespace {

class ServerStatusTest : public LauncherTest {
protected:
    std::string status_of(const PretendedGameServer& server, const std::string& address = "127.0.0.1") {
        return call_text("query_server_status", {{"address", address}, {"port", server.port()}});
    }
};

std::string packet(const std::string& text) { return PretendedGameServer::status_packet(text); }

constexpr const char* host_with_both = "both.example";

// `players` is a raw JSON fragment holding both counts, so a caller that changes the online number
// must repeat the `playersMax` part too.
std::string online(const std::string& motd, const std::string& players = R"(0,"playersMax":0)") {
    return R"({"online":true,"motd":")" + motd + R"(","playersOnline":)" + players +
           R"(,"version":"","favicon":null})";
}

} // namespace

/// Stands before the system's, which knows no name with both an IPv6 and an IPv4 address here.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** found) {
    static const auto of_system = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    // The null check must come first, since a string_view can't be built from a null pointer.
    if (!name || name != std::string_view(host_with_both)) return of_system(name, service, hints, found);
    const int failure = of_system("::1", service, hints, found);
    // Hooks the IPv4 result behind the IPv6 one, so the caller gets a single list with ::1 in
    // front.
    return failure ? failure : of_system("127.0.0.1", service, hints, &(*found)->ai_next);
}

TEST_F(ServerStatusTest, AsksAsTheGameDoes) {
    PretendedGameServer server({packet(R"({"version":{"name":"1.20.4","protocol":765},"favicon":"data:x",
        "players":{"max":20,"online":3,"sample":[]},"description":"§aInsel","enforcesSecureChat":true})")});
    EXPECT_EQ(status_of(server, "localhost"),
              R"({"online":true,"motd":"§aInsel","playersOnline":3,"playersMax":20,)"
              R"("version":"1.20.4","favicon":"data:x"})");
    // The port travels high byte first: 25565 would be 99, then 221.
    const std::string port{static_cast<char>(server.port() / 256), static_cast<char>(server.port() % 256)};
    // 0x13 is 19, the bytes of the first packet after its length: id 1, version 5, name length 1,
    // name 9, port 2, next state 1. The last two bytes are the separate status request. The `s`
    // suffix keeps the zero bytes.
    EXPECT_EQ(server.heard(), "\x13\0\xFF\xFF\xFF\xFF\x0F\x09localhost"s + port + "\x01\x01\0"s);
}

TEST_F(ServerStatusTest, TakesNothingOnTrust) {
    // 2 << 20 is 2,097,152, written as a VarInt in `two_mib`; the two braces count towards it.
    const std::string largest = "{}" + std::string((2 << 20) - 2, ' '), two_mib = "\x80\x80\x80\x01";
    // The size limit is inclusive: 2,097,152 passes, while 0x81 in the first byte makes 2,097,153
    // and is refused from the length alone. FF FF FF FF 0F is a complete VarInt, -1 when signed,
    // but a fifth FF overflows it.
    const std::pair<std::string, std::string> cases[] = {
        {packet("{}"), online("")},
        {packet(
             R"({"description":{"text":"A","extra":[{"text":"B"},"C",{"extra":[{"text":{"text":"D"}}]},5]}})"),
         online("ABCD")},
        {packet(R"({"description":{"translate":"x"},"players":{"online":5}})"),
         online("", R"(5,"playersMax":0)")},
        {"\x05\x80\x80\x80\x80\0\x02{}"s, online("")},
        {two_mib + '\0' + two_mib + largest, online("")},
        {"\x81\x80\x80\x01", "Server response is too large"},
        {"\xFF\xFF\xFF\xFF\x0F", "Server response is too large"},
        {"\xFF\xFF\xFF\xFF\xFF", "VarInt is too large"},
        {"\x04\x01\x02{}", "Unexpected server response packet"},
        {"\x01\0\x02{}"s, "Invalid server response length"},
        {"\x04\0\xFF\xFF\xFF\xFF\x0F"s, "Invalid server response length"},
        {packet("{   }").substr(0, 5), "unexpected end of file"},
        {packet(R"({"players":{"online":-1}})"), "invalid value: integer `-1`"},
        {packet(R"({"version":"1.20"})"), "invalid type: string"},
        {packet(R"({"description":)" + std::string(100'000, '[')), "recursion limit exceeded"},
    };
    for (const auto& [reply, told] : cases) {
        // The temporary server lives until the end of this statement, so it outlasts the query.
        const std::string status = status_of(PretendedGameServer({reply}));
        EXPECT_TRUE(status.starts_with(told)) << status << " is not " << told;
    }
}

TEST_F(ServerStatusTest, GivesUpOnAServerThatTrickles) {
    // Over 1000 bytes at 100 ms each take more than 100 seconds. Bytes keep arriving, so only a
    // limit on the whole query, not on each read, ends it.
    PretendedGameServer server({.bytes = packet("{}" + std::string(1000, ' ')), .pause_after_byte = 100ms});
    const json::Object where{{"address", "127.0.0.1"}, {"port", server.port()}};
    EXPECT_NE(call("ping_server", where).get<std::uint64_t>(), nullptr);
    EXPECT_EQ(status_of(server), "Server status query timed out");
}

TEST_F(ServerStatusTest, TriesTheAddressFirstThatTheGameTriesFirst) {
    const PretendedGameServer server({packet("{}")});
    // A router lets connections to its IPv6 addresses wait for ever.
    const Descriptor silent(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(server.port());
    address.sin6_addr = in6addr_loopback;
    ASSERT_EQ(bind(silent.number(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    // Nothing ever accepts here, yet the kernel completes the connection, so a client that settled
    // on ::1 would wait for a reply in vain.
    ASSERT_EQ(listen(silent.number(), 1), 0);
    EXPECT_EQ(status_of(server, host_with_both), online(""));
}

TEST_F(ServerStatusTest, SaysAtOnceWhenNobodyIsThere) {
    for (const char* command : {"query_server_status", "ping_server"}) {
        EXPECT_EQ(call(command, {{"address", "127.0.0.1"}, {"port", 1}}),
                  "Connection refused (os error 111)");
        // The `s` suffix keeps what follows the zero byte. Cut off there, the name would be plain
        // localhost and the lookup would succeed.
        EXPECT_TRUE(call_text(command, {{"address", "localhost\0.example"s}, {"port", 1}})
                        .starts_with("failed to lookup"));
    }
}

TEST_F(ServerStatusTest, FiftyDontWaitForEachOther) {
    const PretendedGameServer server({.bytes = packet("{}"), .after_clients = 50});
    launcher();
    // Declared after the server, so these futures, whose destructors wait for their threads, go
    // first and no thread outlives the server it refers to.
    std::vector<std::future<std::string>> calls;
    // `std::launch::async` is needed: a deferred call would run only inside `get()`, one after
    // another.
    for (int i = 0; i < 50; ++i)
        calls.push_back(std::async(std::launch::async, [&] { return status_of(server); }));
    for (auto& one : calls) EXPECT_EQ(one.get(), online(""));
}
