// Games and hooks that go on while the launcher is closed and opened again.
#include "app/launcher.h"
#include "app/rooms.h"
#include "launch_fixture.h"
#include "stand_ins/pretended_catalog.h"
#include "stand_ins/pretended_loaders.h"

#include <future>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

/// A hook that waits for the file "go", so that a test can look at what happens meanwhile.
constexpr const char* slow_hook =
    "touch hook-runs; while [ ! -e go ]; do sleep 0.01; done; rm hook-runs go; echo after >> order";

// Holds one profile across launchers. After quit(), the next call of launcher() or of a command
// opens another launcher on the same data, so what it knows of a game must come from what was left
// behind.
class LeftGamesTest : public LaunchTest {
protected:
    // Creates a new profile and points id and dir at it, so it has to come before a launch and
    // before play_time() or comes().
    void set_hooks(const std::string& before, const std::string& after) {
        id = create_profile(
            "Insel", {{"useCustomHooks", true}, {"gamePreLaunchHook", before}, {"gamePostExitHook", after}});
        dir = game_dir(id);
    }
    std::uint64_t play_time() { return launcher().rooms().profiles.store.find_profile(id).totalPlaytimeSecs; }
    // Polls for a file relative to the game folder and gives false when it does not come in time.
    // Where later steps depend on the file, the tests assert the result.
    bool comes(const std::string& file) {
        return eventually([&] { return fs::exists(dir / file); });
    }

    std::string id;
    fs::path dir;
};

} // namespace

TEST_F(LeftGamesTest, AGameIsKnownAgainAndFollowedToItsEnd) {
    set_hooks("", "touch after");
    run("launch_game", player("anna"));
    wait_for("the game runs");
    const std::string games = call_text("list_game_instances");
    quit();
    forget_events();

    // This call opens the next launcher. Its list must match, character for character, the one
    // taken before quit(), and it must be the first event told.
    EXPECT_EQ(call_text("list_game_instances"), games);
    EXPECT_EQ(heard().at(0), "game-instances " + games);
    EXPECT_EQ(call("launch_game", player("anna")), "Dieses Profil läuft bereits");
    EXPECT_EQ(call("delete_profile", {{"profileId", id}, {"deleteFiles", true}}),
              "Das Spiel läuft noch. Bitte zuerst beenden.");
    // Must return while the game still runs; the game is told to leave only further down, so a
    // wait for it here would not end.
    launcher().wait_for_work(); // not for this game

    clock().advance(100s);
    leave_game(dir);
    const std::string end = wait_for("\"exited\"");
    // The system gives an exit status to the parent process, and this launcher did not start the
    // game, so the code is null.
    EXPECT_NE(end.find(R"("exitCode":null,"message":"Minecraft wurde beendet")"), std::string::npos) << end;
    EXPECT_TRUE(fs::exists(dir / "after"));
    EXPECT_GE(play_time(), 100u);
    EXPECT_EQ(call_text("list_game_instances"), "[]");
    EXPECT_NE(read_file(dir / "logs/latest.log").find("[stdout] the game runs\n"), std::string::npos);
    EXPECT_EQ(read_file(data_dir / "left-games.json"), "[]");
}

// A page may close as soon as it hears of the game.
TEST_F(LeftGamesTest, AGameGoesOnWhenTheLauncherQuitsAsItStarts) {
    environment.variables["GAME_WORLD"] = "Insel";
    // The launcher may take long to end, and the game prints more than a pipe holds.
    put_file(folder / "talker", "#!/bin/sh\nhead -c 200000 /dev/zero && exec \"$@\"\n");
    // The script reaches exec only when head has written all 200000 bytes. A pipe on Linux usually
    // holds 65536, so with nobody reading head would block, and with the reader gone it would
    // fail; either way the game would not start.
    fs::permissions(folder / "talker", fs::perms(0755));
    id = create_profile("Insel",
                        {{"useCustomHooks", true}, {"gameWrapperHook", (folder / "talker").native()}});
    dir = game_dir(id);
    put_file(dir / "saves/Insel/level.dat");
    for (const char* event : {"game-instances", "game-status"}) {
        // Stops the tasks from within the event itself, the earliest moment at which a page could
        // react. The subscription ends with each round, so the second round listens to its own
        // event only.
        const Events::Subscription closing =
            launcher().events().listen(event, [&](const Event&) { launcher().tasks().stop(); });
        // The launch must still answer with a process number, although the stop came while it was
        // under way.
        EXPECT_TRUE(call("launch_game", player("anna")).find("pid")) << event;
        EXPECT_TRUE(comes("saves/Insel/session.lock")) << event;
        quit();
        EXPECT_EQ(call("kill_game"), true) << event;
        wait_for("\"exited\"");
        // Left in place, this file would satisfy comes() in the second round before the game had
        // started.
        fs::remove(dir / "saves/Insel/session.lock");
    }
}

TEST_F(LeftGamesTest, AGameIsEndedByTheNextLauncher) {
    set_hooks("", "");
    run("launch_game", player("anna"));
    wait_for("the game runs");
    quit();
    EXPECT_EQ(call("kill_profile_instance", {{"profileId", id}}), true);
    EXPECT_EQ(call_text("list_game_instances"), "[]");
    // A launch right after the kill shows that the profile no longer counts as running.
    run("launch_game", player("anna"));
    EXPECT_EQ(call("kill_game"), true);
}

TEST_F(LeftGamesTest, WhatFollowsAGameIsDoneAtTheNextOpening) {
    set_hooks("", "touch after");
    // The game starts an hour ago by this clock and ends in the real present, which gives 3600
    // seconds of play without waiting for them.
    clock().set(std::chrono::system_clock::now() - 1h);
    run("launch_game", player("anna"));
    wait_for("the game runs");
    quit();
    put_file(dir / "end", "0");
    const auto left = json::read_record_text<std::vector<LeftGame>>(read_file(data_dir / "left-games.json"));
    // The process must be gone before a launcher opens, or that one would find a running game and
    // follow it instead. With no launcher open, the hook cannot have run yet.
    ASSERT_TRUE(eventually([&] { return !Process::find(left.at(0).process); }));
    EXPECT_FALSE(fs::exists(dir / "after"));

    forget_events();
    // Opening is enough: no command is needed to have the hook run and the play time counted.
    launcher();
    wait_for("\"exited\"");
    EXPECT_TRUE(fs::exists(dir / "after"));
    EXPECT_GE(play_time(), 3600u);
    quit();
    // A hook run a second time would make this file again at the next opening.
    fs::remove(dir / "after");
    launcher().tasks().stop();
    EXPECT_FALSE(fs::exists(dir / "after")) << "once";
}

TEST_F(LeftGamesTest, ALaunchWaitsForTheHookOfTheLastGame) {
    set_hooks("echo before >> order", slow_hook);
    // The first round waits for a hook of the same launcher, the second for one that an earlier
    // launcher left running.
    for (const bool is_restarted : {false, true}) {
        put_file(dir / "end", "0");
        run("launch_game", player("anna"));
        ASSERT_TRUE(comes("hook-runs"));
        if (is_restarted) quit();
        forget_events();
        // The launch blocks until the hook is over, and the hook until "go" exists, so the launch
        // needs a thread of its own while the test writes that file.
        std::future<json::Value> next =
            std::async(std::launch::async, [&] { return call("launch_game", player("anna")); });
        // Without this wait, "go" could be written before the launch had met the running hook, and
        // the order below would prove nothing.
        EXPECT_TRUE(eventually([&] {
            const std::vector<json::Value> told = heard("download-progress");
            return !told.empty() && told.back().text_at("file") == "Post-Exit-Hook läuft noch…";
        }));
        put_file(dir / "go");
        EXPECT_EQ(next.get().text_at("profileName"), "Insel");
        // The first "before" and "after" belong to the first game. A launch that did not wait
        // would have put the second "before" ahead of "after". The second hook is still held here,
        // so its "after" is missing.
        EXPECT_EQ(read_file(dir / "order"), "before\nafter\nbefore\n");
        ASSERT_TRUE(comes("hook-runs"));
        // The second hook waits for its own "go", as the first one removed the file;
        // wait_for_work() would otherwise not return.
        put_file(dir / "go");
        launcher().wait_for_work();
        fs::remove(dir / "order");
    }
}

TEST_F(LeftGamesTest, WhatAHookMayBeSavingIsLeftAlone) {
    const PretendedCatalog catalog{internet};
    publish_loader(minecraft, ModLoader::fabric, "0.15.7");
    id = create_profile("Insel", {{"loader", "fabric"},
                                  {"loaderVersion", "0.15.7"},
                                  {"useCustomHooks", true},
                                  {"gamePostExitHook", slow_hook}});
    dir = game_dir(id);
    const json::Value pack =
        run("create_sync_pack", {{"name", "Pack"}, {"profileIds", json::Array{id}}}).text_at("id");
    const json::Object game{{"packId", pack}, {"gameVersion", "1.20.4"}, {"loader", "fabric"}};
    // Takes the arguments by value, so that game stays unchanged for the next command.
    const auto with = [](json::Object arguments, const json::Object& more) {
        arguments.insert(more.begin(), more.end());
        return arguments;
    };
    put_file(folder / "a.toml");
    run("add_pack_file", with(game, {{"file", (folder / "a.toml").native()}, {"target", "config/a.toml"}}));
    put_file(dir / "end", "0");
    run("launch_game", player("anna"));
    ASSERT_TRUE(comes("hook-runs"));
    // Both rounds meet the same hook, which is started once and outlives quit().
    for (const bool is_restarted : {false, true}) {
        if (is_restarted) quit();
        const json::Value refusal = "Post-Exit-Hook läuft noch…";
        EXPECT_EQ(call("delete_profile", {{"profileId", id}, {"deleteFiles", true}}), refusal);
        EXPECT_EQ(call("apply_prepared_pack", {{"packId", pack}}), refusal);
        EXPECT_EQ(call("apply_pack_directory", with(game, {{"directory", dir.native()}, {"preview", false}})),
                  refusal);
    }

    // A launch waits, and so does what it brings.
    run("set_prepared_auto_apply", {{"packId", pack}, {"enabled", true}});
    forget_events();
    auto next = std::async(std::launch::async, [&] { return call("launch_game", player("anna")); });
    EXPECT_TRUE(eventually([&] {
        const std::vector<json::Value> told = heard("download-progress");
        return !told.empty() && told.back().text_at("file") == "Post-Exit-Hook läuft noch…";
    }));
    // The pack is applied by itself at a launch, but only after the hook is over, so its file must
    // not be there yet.
    EXPECT_FALSE(fs::exists(dir / "config/a.toml"));
    put_file(dir / "go");
    EXPECT_EQ(next.get().text_at("profileName"), "Insel");
    EXPECT_TRUE(fs::exists(dir / "config/a.toml"));
    ASSERT_TRUE(comes("hook-runs"));
    put_file(dir / "go");
    launcher().wait_for_work();
    // The same command that was refused above now passes, so the hook alone stood in its way.
    EXPECT_EQ(call("delete_profile", {{"profileId", id}, {"deleteFiles", true}}), nullptr);
}

TEST_F(LeftGamesTest, AHookBeforeTheGameThatHangsCanBeEndedByThePlayer) {
    set_hooks("touch hook-runs; while [ ! -e go ]; do sleep 0.01; done", "");
    // It may end as if all were well.
    for (const char* at_end : {"", "trap 'exit 0' TERM; "}) {
        // With the trap in front, the shell answers TERM with status 0. The launch must then know
        // from the kill, not from the status, that it was aborted.
        launcher().rooms().profiles.store.change([&](ProfileStore& store) {
            std::string& hook = store.find(id)->gamePreLaunchHook;
            hook = at_end + hook;
        });
        auto launch = std::async(std::launch::async, [&] { return call("launch_game", player("anna")); });
        ASSERT_TRUE(comes("hook-runs"));
        EXPECT_EQ(call("launch_game", player("anna")), "Dieses Profil wird bereits gestartet");
        EXPECT_EQ(call("kill_profile_instance", {{"profileId", id}}), true);
        // Lets the hook of the next launch end by itself. It must come after the kill, or the
        // first hook could finish normally and its launch go on.
        put_file(dir / "go");
        EXPECT_TRUE(call("launch_game", player("anna")).find("pid")) << "at once";
        EXPECT_EQ(launch.get(), "Start abgebrochen: Der Pre-Launch-Hook wurde beendet.");
        // This game has no "end" file and still runs, so it has to be ended before the next round
        // launches the same profile.
        EXPECT_EQ(call("kill_profile_instance", {{"profileId", id}}), true);
        for (const char* file : {"go", "hook-runs"}) fs::remove(dir / file);
    }
}

TEST_F(LeftGamesTest, AHookThatHangsCanBeEndedByThePlayer) {
    set_hooks("echo before >> order", "touch hook-runs; trap 'rm hook-runs; exit' TERM; "
                                      "while [ -e hook-runs ]; do sleep 0.01; done");
    std::stop_source quitting;
    // Returns only when the launch has said that it waits for the hook, so callers can act on a
    // launch that is surely waiting.
    const auto begin_launch = [&] {
        forget_events();
        std::future<json::Value> launch = std::async(
            std::launch::async, [&] { return call("launch_game", player("anna"), quitting.get_token()); });
        EXPECT_TRUE(eventually([&] {
            const std::vector<json::Value> told = heard("download-progress");
            return !told.empty() && told.back().text_at("file") == "Post-Exit-Hook läuft noch…";
        }));
        return launch;
    };
    const auto end_game = [&] { return call("kill_profile_instance", {{"profileId", id}}); };

    put_file(dir / "end", "0");
    run("launch_game", player("anna"));
    ASSERT_TRUE(comes("hook-runs"));
    EXPECT_EQ(end_game(), false) << "a second click on a game that has ended leaves its hook alone";

    std::future<json::Value> launch = begin_launch();
    // Stopping a waiting launch ends the wait, not the hook: "hook-runs" must still be there after
    // this and after quit().
    quitting.request_stop();
    launch.wait();
    quit();
    // A stop once requested cannot be taken back, so the next launch needs a new source, or it
    // would be stopped from the start.
    quitting = {};
    EXPECT_TRUE(fs::exists(dir / "hook-runs"));

    launch = begin_launch();
    // Would block if the waiting launch held the profile's turn.
    EXPECT_EQ(launcher().rooms().profiles.store.take_turn(id, {}).profile.id, id) << "no work waits for it";
    // The same call gave false above. Now a launch waits for the hook, so the hook is ended, and
    // that launch is given up instead of going on.
    EXPECT_EQ(end_game(), true);
    EXPECT_EQ(launch.get(), "Start abgebrochen: Der Post-Exit-Hook wurde beendet.");
    EXPECT_FALSE(fs::exists(dir / "hook-runs"));
    run("launch_game", player("anna"));
    // One "before" is from the first game and one from the last launch; the two that were given up
    // while waiting ran no hook of their own.
    EXPECT_EQ(read_file(dir / "order"), "before\nbefore\n");
    ASSERT_TRUE(comes("hook-runs"));
    // Ends the loop of the hook without a signal, so that wait_for_work() can return.
    fs::remove(dir / "hook-runs");
    launcher().wait_for_work();
}
