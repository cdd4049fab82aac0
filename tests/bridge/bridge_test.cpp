/*
 * Tests the bridge through which a running game sends requests to the launcher: one line of JSON
 * with a token over a local connection, answered by one line. The first tests launch a pretended
 * game that finds the bridge by itself. Others open a bridge without a game and write raw bytes to
 * its port, to check limits, bad input, idle connections and the end of the bridge. The LaunchMods
 * tests call the listing and hashing of mod files directly, which the "mods" request relies on.
 */
#include "app/launcher.h"
#include "app/rooms.h"
#include "bridge/launch_context.h"
#include "launch/launch_fixture.h"
#include "stand_ins/error_of.h"
#include "stand_ins/pretended_browser.h"

#include <sys/socket.h>
#include <sys/stat.h>

namespace fs = std::filesystem;
using namespace bridge;

namespace {

// Sent for whatever isn't a complete, well-formed request. The other answer is for a well-formed
// one with a wrong token or an unknown command, and it doesn't say which of the two it was.
const std::string no_request = "{\"error\":\"Ungültige Core-Anfrage\",\"ok\":false}\n";
const std::string no_right = "{\"error\":\"Ungültige Core-Berechtigung\",\"ok\":false}\n";

// Adds two commands to the launcher's bridge room: echo, which shows what reached it, and mods,
// which returns the hashes of the game's mod files.
class BridgeTest : public LaunchTest {
protected:
    BridgeTest() {
        room.requests.add("echo",
                          [](const BridgeRequest& request, const BridgeLaunchContext& game,
                             std::stop_token) -> json::Value {
                              if (request.action == "fail") throw Error("Das geht nicht");
                              // The value sets how many exclamation marks follow, so that a test
                              // can ask for a long answer; the remainder keeps it below a million.
                              return game.account_uuid + " says " + request.query +
                                     std::string(request.value % 1'000'000, '!');
                          });
        room.requests.add("mods",
                          [](const BridgeRequest&, const BridgeLaunchContext& game, std::stop_token stop) {
                              return json::to_json_value(game.mod_digests(stop));
                          });
    }

    /// Without a game.
    void open() { handle = room.core.start_core_bridge({}, folder / "game", "anna"); }
    // A valid request by default. The extra text goes in before the closing brace, so it can add a
    // field or repeat one that is already there.
    std::string line(const std::string& more = "") const {
        return R"({"token":")" + handle->capability + R"(","cmd":"echo","address":"","port":0)" + more +
               "}\n";
    }
    std::string send(const std::string& bytes) const {
        const Descriptor connection = connect_to(handle->port);
        write_all(connection.number(), bytes);
        // Ends the sending side only. The bridge sees the end of the request, and its answer can
        // still be read.
        shutdown(connection.number(), SHUT_WR);
        return read_to_end(connection);
    }

    BridgeRoom& room = launcher().rooms().bridge;
    std::shared_ptr<CoreBridgeHandle> handle;
    const std::string echo = "{\"data\":\"anna says \",\"ok\":true}\n";
};

// The three hashes in the order the bridge gives them: SHA-256, SHA-512, SHA-1.
std::string digest_string_of(std::string_view content) {
    return sha256_hex(content) + ":" + digest_hex(DigestKind::sha512, content) + ":" +
           digest_hex(DigestKind::sha1, content);
}

} // namespace

TEST_F(BridgeTest, AGameFindsItsBridgeUntilItEnds) {
    const fs::path dir = game_dir(create_profile("Insel"));
    put_file(dir / "mods/Karte.JAR", "a map");
    // Neither the switched-off file nor the one in a subfolder may show up in the answer to mods,
    // while the ending .JAR in capitals counts.
    put_file(dir / "mods/off.jar.disabled");
    put_file(dir / "mods/deeper/not-loaded.jar");
    const std::string pid = json::write_compact_json(run("launch_game", player("anna"))["pid"]);

    EXPECT_EQ(game_asks(dir, {{"cmd", "echo"}, {"query", "grüß dich"}}), "anna says grüß dich");
    // "anna says " has 10 characters and 900,000 exclamation marks follow, so a long answer must
    // arrive whole.
    EXPECT_EQ(game_asks(dir, {{"cmd", "echo"}, {"value", 900'000}}).get<std::string>()->size(), 900'010u);
    EXPECT_EQ(game_asks(dir, {{"cmd", "echo"}, {"action", "fail"}}), "Das geht nicht");
    // A token of the right length but with the wrong content.
    EXPECT_EQ(game_sends(dir, {{"cmd", "echo"}, {"token", std::string(64, 'a')}}), no_right);
    EXPECT_EQ(game_asks(dir, {{"cmd", "mods"}}),
              json::Value(json::Object{{"mods/Karte.JAR", digest_string_of("a map")}}));

    // Read while the game still runs, because its folder under /proc goes when it ends.
    const std::string variables = read_file("/proc/" + pid + "/environ");
    const auto port =
        static_cast<std::uint16_t>(std::stoi(variables.substr(variables.find("CORE_PORT=") + 10)));
    leave_game(dir);
    wait_for("Minecraft wurde beendet");
    EXPECT_EQ(error_of([&] { connect_to(port); }), "Connection refused (os error 111)");
}

TEST_F(BridgeTest, AGameWhoseModsCantBeListedStartsWithoutOne) {
    const fs::path dir = game_dir(create_profile("Insel"));
    fs::create_directories(dir / "mods");
    // A named pipe is no plain file, so the mods can't be listed. The game must start all the
    // same, just without a bridge.
    mkfifo((dir / "mods/x.jar").c_str(), 0644);
    run("launch_game", player("anna"));
    EXPECT_EQ(game_sends(dir, {{"cmd", "echo"}}), "no bridge");
}

TEST_F(BridgeTest, AnswersWhateverIsSent) {
    open();
    // Spaces in front bring the line to exactly this size, its line feed included: 8192 bytes are
    // taken, 8193 are refused.
    const auto padded = [&](std::size_t size) { return std::string(size - line().size(), ' ') + line(); };
    const auto with = [&](std::string_view from, std::string_view to) {
        return replace_all(line(), from, to);
    };
    // Only the first line of a connection is answered. sessionId may be null but query may not;
    // unknown or repeated fields, a negative value, an absent port and one above 65535 are
    // refused, and so is a line without its line feed. Token and command come into play only once
    // the form is right, and both must match exactly, case included.
    const std::pair<std::string, std::string> cases[] = {
        {line(), echo},
        {line() + line(R"(,"action":"fail")"), echo},
        {line(R"(,"sessionId":null,"leaseId":"x")"), echo},
        {padded(8192), echo},
        {padded(8193), no_request},
        {std::string(1 << 20, 'x') + "\n", no_request},
        {"", no_request},
        {with("\n", ""), no_request},
        {with("\n", "{}\n"), no_request},
        {"\xff\xfe\n", no_request},
        {line(",\"query\":\"\xff\""), no_request},
        {"GET / HTTP/1.1\r\nHost: localhost\r\n\r\n", no_request},
        {"[\"" + handle->capability + "\",\"echo\",\"\",0,null,null]\n", no_request},
        {line(R"(,"query":null)"), no_request},
        {line(R"(,"other":1)"), no_request},
        {line(R"(,"port":0)"), no_request},
        {line(R"(,"value":-5)"), no_request},
        {with(R"(,"port":0)", ""), no_request},
        {with(R"("port":0)", R"("port":65536)"), no_request},
        {with(handle->capability, ""), no_right},
        {with(handle->capability, handle->capability.substr(0, 63)), no_right},
        {with(handle->capability, handle->capability.substr(0, 63) + "x"), no_right},
        {with("echo", "Echo"), no_right},
    };
    for (const auto& [sent, answer] : cases) EXPECT_EQ(send(sent), answer) << sent.substr(0, 200);
}

// Connections that send nothing must not use up the places. When more come, the oldest silent one
// is closed without an answer, while the newest is told in the end that it sent no request.
TEST_F(BridgeTest, SilentStrangersDontKeepTheGameOut) {
    open();
    std::vector<Descriptor> silent;
    for (int i = 0; i < 9; ++i) silent.push_back(connect_to(handle->port));
    EXPECT_EQ(send(line()), echo);
    EXPECT_EQ(read_to_end(silent.front()), "") << "its place was taken";
    EXPECT_EQ(read_to_end(silent.back()), no_request);
    // Each connection is a temporary and is gone with its statement, so a thousand strangers come
    // and go at once.
    for (int i = 0; i < 1000; ++i) connect_to(handle->port);
    EXPECT_EQ(send(line()), echo);
}

// Stopping the bridge must not cut off a connection that was accepted earlier: its request arrives
// after the stop and is still answered.
TEST_F(BridgeTest, WhoIsConnectedAtItsEndIsStillAnswered) {
    open();
    const Descriptor early = connect_to(handle->port);
    EXPECT_EQ(send(line()), echo); // so the early one has been accepted
    handle->stop_core_bridge();
    write_all(early.number(), line());
    EXPECT_EQ(read_to_end(early), echo);

    // Copied, because open() replaces the handle. Each bridge gets a new token of 64 characters.
    const std::string capability = handle->capability;
    open();
    EXPECT_NE(handle->capability, capability);
    EXPECT_EQ(handle->capability.size(), 64u);
}

TEST(LaunchMods, ListsOnlyPlainFiles) {
    const std::string linked = "Verknüpfte Dateien werden nicht verändert.";
    // Each case fills the mods folder and names the error expected, with an empty text for none.
    // No folder at all is fine. A file in its place, a folder named like a jar, a link as the
    // folder or inside it, and 2049 jars make the whole listing fail.
    const std::pair<std::function<void(const fs::path& mods)>, std::string> cases[] = {
        {[](const fs::path&) {}, ""},
        {[](const fs::path& mods) { put_file(mods); }, "Mods können nicht gelesen werden"},
        {[](const fs::path& mods) { fs::create_directory_symlink(".", mods); }, linked},
        {[](const fs::path& mods) { put_file(mods / "a.jar/b"); }, "Datei kann nicht gelesen werden"},
        {[](const fs::path& mods) {
             put_file(mods / "a.jar");
             fs::create_symlink("a.jar", mods / "b.jar");
         },
         linked},
        {[](const fs::path& mods) {
             for (int i = 0; i < 2049; ++i) put_file(mods / (std::to_string(i) + ".jar"));
         },
         "Zu viele Moddateien"},
    };
    for (const auto& [prepare, error] : cases) {
        const TemporaryFolder folder;
        prepare(folder / "mods");
        EXPECT_EQ(error_of([&] { list_profile_mods(folder.path()); }), error);
    }
}

// One file changes and one vanishes between the listing and the hashing. Both are left out without
// an error, so that a hash is given only for a file that is still as it was listed.
TEST(LaunchMods, LeavesOutWhatHasChangedSinceTheStart) {
    const TemporaryFolder folder;
    for (const char* name : {"mods/stays.jar", "mods/grows.jar", "mods/goes.jar"})
        put_file(folder / name, "mod");
    const std::vector<ListedMod> listed = list_profile_mods(folder.path());
    put_file(folder / "mods/grows.jar", "a newer mod");
    fs::remove(folder / "mods/goes.jar");
    FileDigests digests;
    EXPECT_EQ(read_mod_digests(listed, digests, {}),
              (LaunchModDigests{{"mods/stays.jar", digest_string_of("mod")}}));
    EXPECT_EQ(digests.readings(), 2u);
}
