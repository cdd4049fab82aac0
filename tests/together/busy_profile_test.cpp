/*
 * Prepares the launcher and its pretended servers for tests in which several calls work on one
 * profile, and checks afterwards that nothing was harmed. The constructor's steps depend on their
 * order: the game is published before the modpack is installed, and the pack is made with the id
 * that the installation gave. The begin methods return the number of a call at once, and
 * failure_of waits for its answer. Gates hold back downloads until release opens them. Both
 * interrupt and expect_all_is_well replace the launcher by a new one, so earlier calls can't be
 * asked about after them.
 */
#include "together/busy_profile.h"

#include "core/files/files.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_loaders.h"

#include <gmock/gmock.h>

#include <algorithm>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::ContainsRegex, testing::Not;

namespace {

const std::string server = "play.example.net";
const Object sync_request{{"cmd", "sync"}, {"address", server}, {"port", 25565}};
const std::string huge_file = "saves/Huge/region/r.0.0.mca";

// own.jar holds jar_of("own"), not jar_of("own.jar") as the other mods would, which the last check
// has to allow for.
const std::map<std::string, std::string> players_files = {{"mods/own.jar", jar_of("own")},
                                                          {"config/own.toml", "mine"},
                                                          {"saves/Home/level.dat", "years of work"},
                                                          {"saves/Home/region/r.0.0.mca", "a castle"}};

/// Host and path.
std::pair<std::string, std::string> address_of_mod(const std::string& name) {
    // Alone among the mods, this one comes from Modrinth. A new mod from elsewhere needs a line
    // here, or the gates and waits would watch the wrong address.
    if (name == "alpha.jar") return {PretendedModrinth::cdn, "/data/alpha.jar"};
    return {PretendedCatalog::content, "/files/" + name};
}

} // namespace

BusyProfile::BusyProfile() {
    make_playable(minecraft);
    minecraft.publish();
    publish_loader(minecraft, ModLoader::fabric, "0.15.7");
    internet.answer(catalog.content, "/api/cosmetics/*", PretendedAnswer{.body = "{}"});
    catalog.set_modpack("p", {catalog.modpack_mod("old", "old.jar", jar_of("old.jar"))});

    start();
    player = launcher->sign_in();
    launcher->sign_in_with_maker(torvane, "anna");
    id = launcher->run("install_torvane_modpack", {{"modpackId", "p"}}).text_at("profileId");
    launcher->run("select_profile", {{"profileId", id}});
    dir = data_dir / "profiles" / id / ".minecraft";
    // Written after the installation, so that they are the player's and not the modpack's.
    for (const auto& [path, content] : players_files) put_file(dir / path, content);
    pack = launcher->run("create_sync_pack", {{"name", "Pack"}, {"profileIds", Array{id}}}).text_at("id");
    // From now on each launch applies the pack, which is how a launch comes to bring alpha.jar.
    launcher->run("set_prepared_auto_apply", {{"packId", pack}, {"enabled", true}});
    fs::create_directories(exported.parent_path());
}

BusyProfile::~BusyProfile() {
    // First of all, since the launcher might otherwise be waiting for an answer that never comes.
    release();
    launcher->call("kill_game");
    EXPECT_EQ(launcher->end(), 0);
}

void BusyProfile::start() {
    // Replaces an earlier launcher, in the same folder, so the new one finds its data. The
    // listener belongs to the object and has to be set again.
    launcher.emplace(folder, internet);
    launcher->listener = [this](const std::string& event, const Value& payload) {
        if (event == "server-sync-error") sync_error = *payload.get<std::string>();
    };
}

void BusyProfile::quit() {
    launcher->process().close_input();
    // Reads on to the end of the output: a launcher whose pipe is full could not finish.
    while (!launcher->line().empty()) {
    }
    EXPECT_EQ(launcher->end(), 0);
}

void BusyProfile::interrupt(Ending ending) {
    if (ending == Ending::quit) {
        const auto begin = std::chrono::steady_clock::now();
        quit();
        const auto taken = std::chrono::steady_clock::now() - begin;
        RecordProperty("milliseconds_to_quit", static_cast<int>(taken / 1ms));
        EXPECT_LT(taken, 15s) << "whatever is held up would take 30 seconds or more";
    } else {
        // Holds for the rest of the test: temporary files may be left from now on.
        was_killed_ = true;
        launcher->process().kill();
        launcher->process().wait();
    }
    // Only after the launcher is gone, or the work that is to be interrupted could still come to
    // its end. The game outlives the launcher and is ended next, before the new one starts.
    release();
    end_game();
    start();
    // It may have seen the last of the game's process.
    EXPECT_TRUE(eventually([&] { return launcher->run("list_game_instances").get<Array>()->empty(); }));
}

void BusyProfile::end_game() {
    if (!somebody_works_in(dir)) return;
    leave_game(dir);
    EXPECT_TRUE(eventually([&] { return !somebody_works_in(dir); }));
    // Or the next game would find it in the directory.
    fs::remove(dir / "leave");
}

void BusyProfile::publish_news() {
    const auto mod = [&](const std::string& name) { return catalog.modpack_mod(name, name, jar_of(name)); };
    catalog.set_modpack("p", {mod("new.jar")}, {}, {{"version", "2"}});
    catalog.set_mandatory_mods({catalog.mandatory_file("core.jar", jar_of("core.jar"))});
    modrinth.add_version({.id = "alpha.jar", .project = "alpha", .filename = "alpha.jar"});
    launcher->run("add_prepared_mod", {{"packId", pack},
                                       {"source", "modrinth"},
                                       {"projectId", "alpha"},
                                       {"name", "Alpha"},
                                       {"contentType", "mod"}});
    // The server wants new.jar as well, so a sync can bring the modpack's new mod before the
    // update does.
    const Array wanted{mod("new.jar"), mod("chat.jar")};
    server_packs.bind(server, wanted, {}, {{"loader", "fabric"}, {"loaderVersion", "0.15.7"}});
    catalog.set_modpack("skyblock", wanted);
}

void BusyProfile::play_before_the_news() {
    // The game has to run before anything is published, or this launch would already bring the new
    // mods.
    launcher->run("launch_game", player);
    launcher->wait_for("game-log-line", "line", "the game runs");
    publish_news();
}

Call BusyProfile::begin_update() { return launcher->begin("update_profile_modpack", {{"profileId", id}}); }

Call BusyProfile::begin_application() { return launcher->begin("apply_prepared_pack", {{"packId", pack}}); }

Call BusyProfile::begin_launch() {
    Object arguments = player;
    arguments["profileId"] = id;
    return launcher->begin("launch_game", arguments);
}

void BusyProfile::begin_sync() { game_begins_to_send(dir, sync_request); }

void BusyProfile::stage_sync() {
    // "restart" says that the mod is staged and waits for the end of the game. A failed ASSERT
    // leaves only this method; the test itself goes on.
    const Value answer = game_asks(dir, sync_request);
    ASSERT_EQ(answer.text_at("kind"), "restart") << json::write_compact_json(answer);
}

Call BusyProfile::begin_export() {
    return launcher->begin(
        "export_profile_cmd",
        {{"profileId", id}, {"outputPath", exported.string()}, {"options", Object{{"includeWorlds", true}}}});
}

Call BusyProfile::begin_deletion() {
    return launcher->begin("delete_profile", {{"profileId", id}, {"deleteFiles", true}});
}

std::string BusyProfile::failure_of(Call call) { return launcher->answer_to(call).text_at("error"); }

Gate& BusyProfile::hold_up(const std::string& host, const std::string& path, PretendedAnswer answer) {
    // The answer keeps its own share of the gate, so a request that still waits can't lose it. The
    // reference stays valid when the list grows, as only the pointers move.
    const std::shared_ptr<Gate> gate = gates_.emplace_back(std::make_shared<Gate>());
    internet.answer(host, path, [gate, answer](const PretendedRequest& request) {
        // A HEAD request is answered at once; the download itself has to wait.
        if (request.method != "HEAD") gate->wait();
        return answer;
    });
    return *gate;
}

void BusyProfile::hold_up_mod(const std::string& name) {
    const auto [host, path] = address_of_mod(name);
    hold_up(host, path, {.body = jar_of(name)});
}

void BusyProfile::wait_until_asked_for(const std::string& name) {
    const auto [host, path] = address_of_mod(name);
    const auto is_under_way = [&] {
        // Only GET counts, since a HEAD request doesn't show that the download has begun.
        return std::ranges::count(internet.requests(host, path), "GET", &PretendedRequest::method) > 0;
    };
    EXPECT_TRUE(eventually(is_under_way)) << name;
}

void BusyProfile::release() {
    for (const auto& gate : gates_) gate->open();
}

void BusyProfile::add_huge_world() {
    put_file(dir / "saves/Huge/level.dat");
    put_file(dir / huge_file);
    // 500 GiB by size alone: nothing is written, so a file system with sparse files gives it no
    // blocks.
    fs::resize_file(dir / huge_file, 500ull << 30);
}

void BusyProfile::wait_until_huge_world_is_read() {
    const fs::path process = "/proc/" + std::to_string(launcher->process().pid());
    // The process's entry in /proc, where Linux lists its open files.
    EXPECT_TRUE(eventually([&] { return has_open(process, dir / huge_file); }));
}

bool BusyProfile::is_listed() {
    return json::write_compact_json(launcher->run("get_profiles")).find(id) != std::string::npos;
}

void BusyProfile::expect_players_files(const fs::path& game_dir) {
    for (const auto& [path, content] : players_files)
        EXPECT_EQ(read_file_if_present(game_dir / path), content) << path;
}

void BusyProfile::expect_all_is_well() {
    // The pack stays even when its only profile has been deleted.
    EXPECT_EQ(launcher->run("get_sync_packs").get<Array>()->size(), 1u);
    if (is_listed()) {
        expect_players_files(dir);
        launcher->run("kill_game");
        // This launch has to bring whatever earlier calls failed to bring. That is why the full
        // list of mods can be expected below, whichever of them won.
        EXPECT_EQ(failure_of(begin_launch()), "");
        launcher->run("kill_game");
        expect_players_files(dir);
        Names found = mods();
        // A sync that came to its end has put its modpack in the other's place,
        // whose mod is the player's now.
        if (std::erase(found, "chat.jar") > 0) std::erase(found, "old.jar");
        EXPECT_EQ(found, (Names{"alpha.jar", "core.jar", "new.jar", "own.jar"}));
        for (const std::string& name : mods())
            EXPECT_EQ(read_file(dir / "mods" / name), jar_of(name == "own.jar" ? "own" : name)) << name;
    } else if (fs::exists(dir)) {
        expect_players_files(dir); // killed between the list and the files
    }
    EXPECT_TRUE(eventually([&] {
        return std::ranges::none_of(fs::directory_iterator(data_dir / "profiles"), [](const fs::path& entry) {
            std::error_code gone;
            // A folder may vanish between the listing and this question. is_empty then gives
            // false, the folder counts as still there, and the next round decides.
            return entry.filename().native().starts_with('.') && !fs::is_empty(entry, gone);
        });
    })) << "what is left of a deleted profile stays";
    quit(); // so that nothing changes under the listing
    for (const std::string& path : files_below(data_dir)) {
        EXPECT_THAT(path, Not(ContainsRegex(R"(\.damaged-|journal\.json$)")));
        // A kill may come between the naming of a temporary file and its renaming.
        if (!was_killed_) {
            EXPECT_THAT(path, Not(ContainsRegex("[.-]tmp$|-old$")));
        }
        if (path.ends_with(".json")) {
            EXPECT_NO_THROW(json::parse(read_file(data_dir / path))) << path;
        }
    }
    // The destructor and further steps of a test talk to a running launcher.
    start();
}
