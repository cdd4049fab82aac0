// The built program and a game on a real Java that speaks over the bridge.
#include "app/online_program.h"
#include "folder_contents.h"
#include "stand_ins/pretended_backend.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_game_server.h"
#include "stand_ins/pretended_modrinth.h"
#include "stand_ins/pretended_server_packs.h"

#include <atomic>

namespace fs = std::filesystem;
using json::Array, json::Object, json::Value;

namespace {

const std::string server = "play.example.net";

class BuiltServers : public testing::Test {
protected:
    BuiltServers() {
        make_playable(minecraft);
        minecraft.publish();
        start();
        player = launcher->sign_in();
        dir = launcher->create_profile("Insel", minecraft.version);
        put_file(dir / "mods/own.jar", "own");
    }
    // Also holds for a launcher that a test has started a second time: it must end with exit code
    // 0 after its game is killed.
    void TearDown() override {
        launcher->run("kill_game");
        EXPECT_EQ(launcher->end(), 0);
    }

    // Replaces a launcher that is already there with a new one over the same folder and internet,
    // so what the earlier one saved is found again. The listener belongs to the launcher object
    // and has to be set anew.
    void start() {
        launcher.emplace(folder, internet);
        launcher->listener = [this](const std::string& event, const Value& payload) {
            // Overwritten at each start of a game, so a test that compares two starts copies the
            // earlier value first.
            if (payload.text_at("line").starts_with("arguments: ")) arguments = payload.text_at("line");
            if (event == "server-sync-error") sync_error = *payload.get<std::string>();
        };
    }
    // Tests read arguments right after this, which counts on the game printing them before this
    // line.
    void wait_for_game() { launcher->wait_for("game-log-line", "line", "the game runs"); }
    void play() {
        launcher->run("launch_game", player);
        wait_for_game();
    }
    // insert keeps keys that are already there, so an address or port in more wins over the
    // defaults.
    Value ask(const std::string& name, Object more = {}) {
        more.insert({{"cmd", name}, {"address", server}, {"port", 25565}});
        return game_asks(dir, more);
    }
    // The jar's bytes are the mod's name: mod("chat") is chat.jar with the content "chat".
    Object mod(const std::string& name) { return catalog.modpack_mod(name, name + ".jar", name); }

    TemporaryFolder folder;
    PretendedInternet internet;
    PretendedMicrosoft microsoft{internet};
    PretendedMinecraft minecraft{internet};
    PretendedTorvane torvane{internet};
    PretendedBackend backend{internet, torvane};
    PretendedCatalog catalog{internet};
    PretendedModrinth modrinth{internet}; // is asked what the profile's mods are
    PretendedServerPacks packs{internet, torvane, catalog};
    std::optional<OnlineProgram> launcher;
    Object player;
    fs::path dir;
    std::string arguments, sync_error; // as they were last heard
};

} // namespace

TEST_F(BuiltServers, AListedServerIsJoinedWhenItsModpackIsThere) {
    PretendedGameServer game_server(
        {PretendedGameServer::status_packet(R"({"players":{"max":20,"online":3},"description":"Himmel"})")});
    const Object address{{"address", "127.0.0.1"}, {"port", game_server.port()}};
    Object listed{{"name", "Sky"}, {"description", ""}, {"category", ""}, {"modpackId", "skyblock"}};
    listed.insert(address.begin(), address.end());
    internet.answer(catalog.site, "/api/servers",
                    {.body = json::write_compact_json(Object{{"servers", Array{listed}}})});
    const std::string jar = jar_of("chat");
    packs.bind("127.0.0.1", {catalog.modpack_mod("chat", "chat.jar", jar)});
    // Holds back the jar's download until the test has seen the launch refused. Atomic, because
    // the handler polls it while the test sets it.
    std::atomic<bool> released = false;
    PretendedService service(internet);
    service.answer(catalog.content, "/files/chat.jar", [&](const PretendedRequest&) {
        eventually([&] { return released.load(); });
        return PretendedAnswer{.body = jar};
    });

    Value status = launcher->run("query_server_status", address);
    EXPECT_EQ(status["motd"], "Himmel");
    EXPECT_EQ(status["playersOnline"], 3);

    Object join = player;
    join.insert(address.begin(), address.end());
    join["taskId"] = launcher->run("prepare_server_join", address)["taskId"];
    // Goes through call and parses the reply itself, as the error text in it is what matters here.
    const auto refusal = [&] {
        return json::parse(launcher->call("launch_prepared_server_join", join)).text_at("error");
    };
    EXPECT_EQ(refusal(), "Das Server-Modpack wird noch heruntergeladen");
    released = true;
    // Both counts must be zero: a download that still waits its turn is pending and not active.
    EXPECT_TRUE(eventually([&] {
        Value downloads = launcher->run("get_downloads");
        return downloads["activeCount"] == 0 && downloads["pendingCount"] == 0;
    }));
    const Value launched = launcher->run("launch_prepared_server_join", join);
    wait_for_game();
    EXPECT_EQ(launched.text_at("profileName"), "Sky Server");
    EXPECT_NE(arguments.find("|127.0.0.1:" + std::to_string(game_server.port())), std::string::npos)
        << arguments;
    // The server got a profile of its own. dir ends in a profile's id and .minecraft, so two
    // levels up lies the folder that holds both profiles.
    EXPECT_EQ(read_file(dir.parent_path().parent_path() / launched.text_at("profileId") /
                        ".minecraft/mods/chat.jar"),
              jar);
}

TEST_F(BuiltServers, AGameHasItsModsBroughtInAndItsSessionRenewed) {
    // Has the same file name as the player's jar but other bytes, and the pack doesn't require it,
    // so his must survive the sync.
    Object optional = catalog.modpack_mod("own", "own.jar", jar_of("theirs"));
    optional["required"] = false;
    packs.bind(server, {mod("chat"), optional});
    launcher->sign_in_with_maker(torvane, "anna");
    play();
    // Sent raw, to check the whole reply line that a wrong token gets.
    EXPECT_EQ(game_sends(dir, {{"cmd", "sync"}, {"token", "wrong"}}),
              "{\"error\":\"Ungültige Core-Berechtigung\",\"ok\":false}\n");
    EXPECT_EQ(ask("preflight").text_at("kind"), "sync");
    EXPECT_EQ(ask("sync").text_at("kind"), "restart");
    // The sync has only prepared the files. They are installed once the game has ended, and the
    // launcher then starts it again by itself, so there is no second play().
    leave_game(dir);
    wait_for_game();
    EXPECT_EQ(read_file(dir / "mods/chat.jar"), "chat");
    EXPECT_EQ(read_file(dir / "mods/own.jar"), "own") << "the player's, whatever the pack offers";
    EXPECT_FALSE(fs::exists(dir / "torvane_pack.json")) << "a visit makes no modpack of the profile";
    EXPECT_NE(arguments.find("|" + server + ":25565"), std::string::npos) << arguments;

    const Value ready = ask("preflight");
    EXPECT_EQ(ready.text_at("kind"), "ready");
    // The preflight itself delivers the first proof, before the game reports that it has joined.
    EXPECT_EQ(packs.proofs(ready.text_at("leaseId")).size(), 1u);
    EXPECT_EQ(ask("joined", {{"leaseId", ready.text_at("leaseId")}}).text_at("kind"), "acknowledged");

    const std::string before = arguments;
    EXPECT_EQ(ask("renew").text_at("kind"), "restart");
    leave_game(dir);
    wait_for_game();
    EXPECT_NE(arguments, before) << "only the token differs";
    EXPECT_NE(arguments.find("|" + server + ":25565"), std::string::npos) << arguments;
}

TEST_F(BuiltServers, AJarThatAppearsMeanwhileStopsTheSync) {
    packs.bind(server, {mod("chat"), mod("map")});
    play();
    EXPECT_EQ(ask("sync").text_at("kind"), "restart");
    // Comes after the files were prepared and before they are installed. chat.jar has no conflict
    // of its own, yet it mustn't be installed either.
    put_file(dir / "mods/map.jar", "the player's");
    leave_game(dir);
    launcher->wait_for("server-sync-error", "", "");
    EXPECT_EQ(sync_error, "Profil wurde während der Vorbereitung verändert; Dateien bleiben erhalten.");
    EXPECT_EQ(contents_of(dir / "mods"), (Contents{{"map.jar", "the player's"}, {"own.jar", "own"}}));
}

TEST_F(BuiltServers, KilledInTheMiddleOfAnInstallationItIsFinishedBeforeTheNextGame) {
    Array mods;
    // Odd numbers replace a jar and even ones are new, so the interruption can hit both kinds:
    // 1.jar exists beforehand, 2.jar doesn't.
    for (int i = 0; i < 200; ++i) {
        mods.push_back(mod(std::to_string(i)));
        if (i % 2 == 1) put_file(dir / "mods" / (std::to_string(i) + ".jar"), "an earlier one");
    }
    packs.bind(server, mods);
    play();
    ASSERT_EQ(ask("sync").text_at("kind"), "restart");
    const fs::path journals = launcher->data_dir() / "unfinished-changes";
    leave_game(dir);
    // Without a pause: the renames take a few milliseconds in all.
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    // 2.jar wasn't there before, so its appearance shows that the installation is under way. The
    // time limit only keeps a failed one from hanging the test.
    while (!fs::exists(dir / "mods/2.jar") && std::chrono::steady_clock::now() < end) {
    }
    launcher->process().kill();
    launcher->process().wait();
    // Journals that are left over mean an unfinished change. The kill may also come too late; the
    // checks below must hold in both cases, so this is only printed.
    const bool was_midway = !files_below(journals).empty();
    std::printf("killed %s\n", was_midway ? "midway" : "after the installation");

    start();
    play();
    // Checked when the game already runs: by then the 100 replaced and the 100 new jars must all
    // have the pack's bytes.
    for (int i = 0; i < 200; ++i)
        EXPECT_EQ(read_file(dir / "mods" / (std::to_string(i) + ".jar")), std::to_string(i));
    EXPECT_EQ(files_below(journals), std::vector<std::string>());
}
