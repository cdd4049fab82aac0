// ./run demo: one player's evening with the built launcher, from an empty folder to a friend who has the same
// profile. The services are those of the tests, and so is the game. It is a test too: it ends with code 1
// when anything is not as it says.
#include "app/online_program.h"
#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/text/text.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_backend.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_loaders.h"
#include "stand_ins/pretended_modrinth.h"
#include "stand_ins/pretended_server_packs.h"
#include "stand_ins/pretended_shares.h"

#include <csignal>
#include <cstdio>

namespace fs = std::filesystem;
using json::Array, json::Object, json::Value;
using Names = std::vector<std::string>;

namespace {

// World publishes this loader version, names it in both packs and expects it in the launched
// version, so the steps agree. The server name must be the one that World binds a pack to, since
// join_server asks for it.
const std::string server = "play.example.net", fabric = "0.15.7";

void heading(const std::string& text) { std::printf("\n%s\n", text.c_str()); }

/// Shows what was found, and ends the evening when it isn't what was expected.
void show(const std::string& what, const std::string& found, const std::string& expected) {
    // Printed before the comparison, so that a wrong value is already on the screen when the error
    // ends the run.
    std::printf("      %s: %s\n", what.c_str(), found.c_str());
    if (found != expected) throw Error("expected " + what + ": " + expected);
}

/// All that lies outside the launcher.
struct World {
    World() {
        make_playable(minecraft);
        minecraft.publish();
        publish_loader(minecraft, ModLoader::fabric, fabric);
        internet.answer(catalog.content, "/api/cosmetics/*", PretendedAnswer{.body = "{}"});
        modrinth.add_version({.id = "library-1", .project = "library", .filename = "library.jar"});
        modrinth.add_version({.id = "minimap-1", .project = "minimap", .filename = "minimap.jar"});
        // The zoom names its library as a dependency. Nothing in step 4 asks for the library by
        // name, so library.jar can appear there only because the launcher follows this entry.
        modrinth.add_version({.id = "zoom-1",
                              .project = "zoom",
                              .filename = "zoom.jar",
                              .dependencies = {PretendedModrinth::dependency("library")}});
        // The server and the catalog's modpack want the same single mod, chat.jar. Anna doesn't
        // have it before step 6, which is what makes the server ask for a sync.
        const Array wanted{catalog.modpack_mod("chat", "chat.jar", jar_of("chat"))};
        server_packs.bind(server, wanted, {}, {{"loader", "fabric"}, {"loaderVersion", fabric}});
        catalog.set_modpack("skyblock", wanted);
    }

    /// A Modrinth modpack with one mod to fetch and its settings.
    std::string modpack() {
        // The one text is hosted, hashed and measured, so the download, its sha512 and its
        // fileSize in the index always agree. Changing only one of them would describe a file that
        // isn't there.
        const std::string jar = jar_of("islands");
        const Object mod{{"path", "mods/islands.jar"},
                         {"downloads", Array{catalog.host_file("islands.jar", jar)}},
                         {"hashes", Object{{"sha512", digest_hex(DigestKind::sha512, jar)}}},
                         {"fileSize", jar.size()}};
        const Object index{
            {"formatVersion", 1},
            {"name", "Islands"},
            {"dependencies", Object{{"minecraft", minecraft.version}, {"fabric-loader", fabric}}},
            {"files", Array{mod}}};
        // What lies below overrides/ lands in the game folder without that prefix:
        // overrides/config/islands.toml becomes config/islands.toml, which import_share looks for
        // at Ben's.
        return zip_of({{"modrinth.index.json", json::write_compact_json(index)},
                       {"overrides/config/islands.toml", "size = 3\n"}});
    }

    // The order of these members matters. The services below hold on to internet, and some also to
    // torvane or catalog, so each must be declared after those it is given. They are destroyed in
    // the opposite order.
    PretendedInternet internet;
    PretendedMicrosoft microsoft{internet};
    PretendedMinecraft minecraft{internet};
    PretendedModrinth modrinth{internet};
    PretendedTorvane torvane{internet};
    PretendedBackend backend{internet, torvane};
    PretendedShares shares{internet, torvane};
    PretendedCatalog catalog{internet};
    PretendedServerPacks server_packs{internet, torvane, catalog};
};

/// Somebody at a machine of their own. Each command is shown, with the names of its arguments.
struct Player {
    explicit Player(World& world) : launcher(home, world.internet) {
        // Only the names of the arguments are printed, not their values, so the session that
        // launch_game gets stays off the screen. Selecting a profile shows as ">
        // select_profile(profileId)".
        launcher.caller = [](const std::string& command, const Object& arguments) {
            Names keys;
            for (const auto& [key, value] : arguments) keys.push_back(key);
            std::printf("    > %s(%s)\n", command.c_str(), join(keys, ", ").c_str());
        };
        // Turns a failure that the launcher merely reports as an event into an exception. Without
        // this a crashed game or a failed sync would show only as a wait for something that
        // doesn't come.
        launcher.listener = [](const std::string& event, const Value& payload) {
            if (event == "server-sync-error") throw Error(*payload.get<std::string>());
            if (event == "game-status" && payload.text_at("status") == "crashed")
                throw Error(payload.text_at("message"));
        };
    }

    // Valid once profile is set, for Anna by import_modpack and for Ben by import_share. Before
    // that the path names no profile.
    fs::path game_dir() const { return home / "data/torvane-launcher/profiles" / profile / ".minecraft"; }
    void show_mods(const std::string& expected) const {
        // The names are compared as one text, so a missing mod, an extra one or another order all
        // fail. Expected lists are therefore written in alphabetical order.
        show("mods", join(files_below(game_dir() / "mods"), ", "), expected);
    }
    void wait_for_game() {
        launcher.wait_for("game-log-line", "line", "the game runs");
        std::printf("      the game runs\n");
    }

    // Declared before launcher, whose constructor uses it. The folder is thus also removed after
    // the launcher has gone.
    TemporaryFolder home;
    OnlineProgram launcher;
    Object session; // as launch_game wants it
    std::string profile;
};

void sign_in(World& world, Player& anna) {
    heading("1. Anna signs in: at Microsoft to play, and at Torvane to share.");
    // Two separate accounts: this session is kept for launch_game in step 5, while the second
    // sign-in is the one that sharing in step 7 relies on.
    anna.session = anna.launcher.sign_in();
    show("player", Value(anna.session).text_at("username"), "anna");
    anna.launcher.sign_in_with_maker(world.torvane, "anna");
}

void import_modpack(World& world, Player& anna) {
    heading("2. She imports a modpack, which becomes a profile.");
    const fs::path file = anna.home / "islands.mrpack";
    put_file(file, world.modpack());
    const Value result = anna.launcher.run("import_modrinth_pack", {{"mrpackPath", file.string()}});
    anna.profile = result.text_at("profileId");
    show("profile", result.text_at("profileName"), "Islands");
    anna.show_mods("islands.jar");
}

void add_mod(Player& anna) {
    heading("3. She adds a mod from Modrinth.");
    anna.launcher.run("download_modrinth_mod", {{"versionId", "minimap-1"}, {"profileId", anna.profile}});
    anna.show_mods("islands.jar, minimap.jar");
}

void apply_pack(Player& anna) {
    heading("4. A pack holds what she wants in several profiles: a zoom, which needs a library.");
    // The pack is tied to Anna's profile from the start. Adding the zoom changes only the pack;
    // the jars reach the profile when apply_prepared_pack runs.
    const std::string pack =
        anna.launcher.run("create_sync_pack", {{"name", "Favourites"}, {"profileIds", Array{anna.profile}}})
            .text_at("id");
    anna.launcher.run("add_prepared_mod", {{"packId", pack},
                                           {"source", "modrinth"},
                                           {"projectId", "zoom"},
                                           {"name", "Zoom"},
                                           {"contentType", "mod"}});
    anna.launcher.run("apply_prepared_pack", {{"packId", pack}});
    anna.show_mods("islands.jar, library.jar, minimap.jar, zoom.jar");
}

void start_game(Player& anna) {
    heading("5. She starts the game. Its files and the mod loader are fetched first.");
    // launch_game is given the session and no profile, so the profile has to be selected first.
    anna.launcher.run("select_profile", {{"profileId", anna.profile}});
    const Value launched = anna.launcher.run("launch_game", anna.session);
    show("version", launched.text_at("version"), "fabric-loader-" + fabric + "-1.20.4");
    anna.wait_for_game();
}

void join_server(Player& anna) {
    heading(
        "6. She joins a server, which wants one more mod. The game talks to the launcher over the bridge.");
    // Plays the game's side of the bridge from Anna's game folder and compares the kind of the
    // answer. The folder tells which profile is asking, so it must be the one that is running.
    const auto ask = [&](const std::string& request, const std::string& expected) {
        const Value answer =
            game_asks(anna.game_dir(), {{"cmd", request}, {"address", server}, {"port", 25565}});
        show("the game sends \"" + request + "\" and hears", answer.text_at("kind"), expected);
    };
    // The pack's chat.jar is missing, so the answer is "sync"; after the sync the game has to
    // restart to load it. No command launches it again here: once the game has left, the launcher
    // starts it by itself, and the second preflight finds nothing more to do.
    ask("preflight", "sync");
    ask("sync", "restart");
    leave_game(anna.game_dir());
    anna.wait_for_game();
    anna.show_mods("chat.jar, islands.jar, library.jar, minimap.jar, zoom.jar");
    ask("preflight", "ready");
    // This time no restart is pending, so leaving ends in the status "exited" and not in another
    // start.
    leave_game(anna.game_dir());
    anna.launcher.wait_for("game-status", "status", "exited");
    std::printf("      she plays, and closes the game\n");
}

/// Gives the code.
std::string share_profile(Player& anna) {
    heading("7. She shares the profile.");
    const Value found = anna.launcher.run("profile_share_scan", {{"profileId", anna.profile}});
    Array paths;
    // Everything the scan offers is shared. Leaving a path out would leave that file out of the
    // draft, and step 8 would miss it at Ben's.
    for (const Value& file : *found.get<Array>()) paths.push_back(file.text_at("path"));
    // Sharing takes two steps: this makes a draft, and publishing names the draft by its id and
    // returns the code. Each operation gets a new random id of its own.
    const Value draft = anna.launcher.run(
        "profile_share_prepare",
        {{"operationId", random_uuid()}, {"profileId", anna.profile}, {"paths", paths}, {"name", "Islands"}});
    const std::string code = anna.launcher
                                 .run("social_publish_profile_share", {{"operationId", random_uuid()},
                                                                       {"draftId", draft.text_at("draftId")},
                                                                       {"expiresInDays", 30},
                                                                       {"redistributionConfirmed", true}})
                                 .text_at("code");
    std::printf("      code: %s\n", code.c_str());
    return code;
}

void import_share(World& world, Player& ben, const std::string& code, const Player& anna) {
    heading("8. Ben, on another machine, signs in and imports it with that code.");
    ben.launcher.sign_in_with_maker(world.torvane, "ben");
    // The preview gives the checksum of the archive. The import passes it back as expectedSha256,
    // which ties it to the archive that was previewed.
    const Value preview = ben.launcher.run("social_get_profile_share", {{"code", code}});
    ben.profile = ben.launcher
                      .run("social_import_profile_share",
                           {{"operationId", random_uuid()},
                            {"code", code},
                            {"name", "Anna's islands"},
                            {"expectedSha256", preview.text_at({"share", "archiveSha256"})}})
                      .text_at("id");
    ben.show_mods("chat.jar, islands.jar, library.jar, minimap.jar, zoom.jar");
    // The file ends with a line break, which trim removes before the comparison.
    show("config/islands.toml", std::string(trim(read_file(ben.game_dir() / "config/islands.toml"))),
         "size = 3");
    // The names were compared above; this compares the contents, so a jar with the right name and
    // other bytes fails too.
    for (const std::string& mod : files_below(ben.game_dir() / "mods")) {
        if (read_file(ben.game_dir() / "mods" / mod) != read_file(anna.game_dir() / "mods" / mod))
            throw Error(mod + " differs from Anna's");
    }
}

} // namespace

int main() try {
    // Writing to a launcher that has ended then fails as an ordinary write error and doesn't kill
    // this program without a message.
    std::signal(SIGPIPE, SIG_IGN);
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ); // each line as it happens, into a pipe too
    std::printf(
        "One player's evening. The launcher is the real one, in a temporary folder; the internet and the\n"
        "game are pretended. A line with \">\" is a command that a front end sends to the launcher.\n");
    // Must outlive both players, whose launchers use its internet.
    World world;
    Player anna(world), ben(world);
    sign_in(world, anna);
    import_modpack(world, anna);
    add_mod(anna);
    apply_pack(anna);
    start_game(anna);
    join_server(anna);
    // share_profile runs first, as its result is an argument, so heading 7 still comes before
    // heading 8.
    import_share(world, ben, share_profile(anna), anna);
    if (anna.launcher.end() != 0 || ben.launcher.end() != 0) throw Error("a launcher ended badly");
    // The pretended services have said what was wrong with a request.
    return testing::UnitTest::GetInstance()->ad_hoc_test_result().Failed() ? 1 : 0;
} catch (const std::exception& error) {
    // World and players are already destroyed here, since the try block spans the whole body of
    // main.
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
