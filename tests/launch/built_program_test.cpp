/*
 * Runs the built launcher as a process of its own and follows what outlives it. A typical test
 * signs in, creates a profile, saves settings, starts the pretended game and waits for its first
 * log line. Then it ends or kills the launcher and looks at the game, its wrapper or its hook
 * through `/proc` and files in the game folder. Launchers started one after the other on the same
 * `folder` share what is saved there, so a later one can find the game of an earlier one.
 */
#include "app/online_program.h"
#include "core/files/files.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/playable_test.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <csignal>

using namespace std::chrono_literals;

using BuiltLauncher = PlayableTest;

TEST_F(BuiltLauncher, EndsBeforeItsGameOrStaysForACall) {
    OnlineProgram launcher(folder, internet);
    const json::Object player = launcher.sign_in();
    const std::filesystem::path game_dir = launcher.create_profile("Insel", minecraft.version);
    const json::Value launched = launcher.run("launch_game", player);
    // The command line in `/proc` reads as empty once a process has died, even before its parent
    // has collected it, so an empty file counts as ended just like a missing one.
    const std::filesystem::path game =
        "/proc/" + std::to_string(*launched.find("pid")->get<std::uint64_t>()) + "/cmdline";
    const auto game_runs = [&] { return !read_file_if_present(game).value_or("").empty(); };
    launcher.wait_for("game-log-line", "line", "the game runs");

    // The page goes: nobody hears the game any more, but it plays on.
    EXPECT_EQ(launcher.end(), 0);
    EXPECT_TRUE(game_runs());
    write_file_atomic(game_dir / "end", "0");
    // Waits about ten seconds at most, 1000 rounds of 10 ms; the check after it tells whether the
    // time ran out.
    for (int i = 0; i < 1000 && game_runs(); ++i) sleep_for(10ms, {});
    EXPECT_FALSE(game_runs());
    const auto argument_files = [&] {
        int count = 0;
        for (const auto& entry : std::filesystem::directory_iterator(game_dir))
            count += entry.path().filename().string().starts_with(".torvane-launch-args");
        return count;
    };
    // The launcher left before the game and could not clear the argument file away, so it lies
    // there until the next start.
    EXPECT_EQ(argument_files(), 1);

    Program call(folder, {"call", "launch_game", json::write_compact_json(json::Value(player))},
                 Process::Stream::pipe, folder / "torvane-launcher",
                 internet.environment(Environment::of_process()));
    EXPECT_EQ(json::parse(call.line()).text_at("profileName"), "Insel");
    // The answer is a line on the output, while events come on the error stream, here with the
    // message that the game has ended.
    const std::string events = call.errors();
    EXPECT_NE(events.find("Minecraft wurde beendet"), std::string::npos) << events;
    EXPECT_EQ(call.end(), 0);
    EXPECT_EQ(argument_files(), 0) << "the one that was left is gone, too";
}

TEST_F(BuiltLauncher, KnowsItsGameAgainAfterItWasKilled) {
    json::Value games;
    json::Object player;
    {
        OnlineProgram launcher(folder, internet);
        player = launcher.sign_in();
        launcher.create_profile("Insel", minecraft.version);
        launcher.run("launch_game", player);
        launcher.wait_for("game-log-line", "line", "the game runs");
        // Taken before the kill. The list holds the pid and the start time, so equality below
        // means that the second launcher found the same process and made no new entry.
        games = launcher.run("list_game_instances");
        launcher.process().kill();
        launcher.process().wait();
    }
    OnlineProgram launcher(folder, internet);
    EXPECT_EQ(launcher.run("list_game_instances"), games);
    EXPECT_EQ(launcher.answer_to(launcher.begin("launch_game", player)).text_at("error"),
              "Dieses Profil läuft bereits");
    EXPECT_EQ(launcher.run("kill_game"), true);
    // The game is no child of this launcher, which therefore cannot wait for it as a parent would,
    // yet its end must still be told.
    launcher.wait_for("game-status", "status", "exited");
    EXPECT_EQ(launcher.end(), 0);
}

TEST_F(BuiltLauncher, IsOutlivedByAWrapperThatTalks) {
    // Starts the game in the background and stays silent until `go` appears. `talked` is made only
    // if both writes succeed, and they would fail on a pipe whose reader died with the launcher.
    // `/bin/echo` is a separate program, so a broken pipe ends it alone and not the shell.
    write_file_atomic(folder / "wrapper", "#!/bin/sh\n\"$@\" &\nwhile [ ! -e go ]; do sleep 0.01; done\n"
                                          "/bin/echo now && /bin/echo then >&2 && touch talked\nwait\n");
    std::filesystem::permissions(folder / "wrapper", std::filesystem::perms(0755));
    for (const bool is_killed : {true, false}) {
        OnlineProgram launcher(folder, internet);
        const json::Object player = launcher.sign_in();
        const std::filesystem::path game_dir = launcher.create_profile("Insel", minecraft.version);
        json::Value settings = launcher.run("get_settings");
        settings["gameWrapperHook"] = (folder / "wrapper").native();
        launcher.run("save_settings", {{"settings", settings}});
        launcher.run("launch_game", player);
        launcher.wait_for("game-log-line", "line", "the game runs");
        if (is_killed) launcher.process().kill();
        launcher.end();
        write_file_atomic(game_dir / "go", "");
        EXPECT_TRUE(eventually([&] { return std::filesystem::exists(game_dir / "talked"); })) << is_killed;

        OnlineProgram next(folder, internet);
        // Wrapper and game together are one entry.
        EXPECT_EQ(next.run("list_game_instances").get<json::Array>()->size(), 1u);
        EXPECT_EQ(next.run("kill_game"), true);
        next.end();
    }
}

TEST_F(BuiltLauncher, IsOutlivedByAHookThatTalks) {
    std::filesystem::path game_dir;
    {
        OnlineProgram launcher(folder, internet, Process::Stream::pipe);
        const json::Object player = launcher.sign_in();
        game_dir = launcher.create_profile("Insel", minecraft.version);
        json::Value settings = launcher.run("get_settings");
        // The first word tells the test that the hook has begun. The others are written after the
        // launcher has gone, and `saved` appears only if both writes went through.
        settings["gamePostExitHook"] = "echo saving; while [ ! -e go ]; do sleep 0.01; done; "
                                       "/bin/echo half && /bin/echo all && touch saved";
        launcher.run("save_settings", {{"settings", settings}});
        write_file_atomic(game_dir / "end", "0");
        launcher.run("launch_game", player);
        std::string told;
        // Reads up to the hook's first line, so that the kill falls while the hook is running. A
        // closed stream ends the loop too, and the next check then fails.
        for (char c; !told.ends_with("saving\n") && launcher.process().read_errors(&c, 1) == 1;) told += c;
        EXPECT_TRUE(told.ends_with("saving\n")) << told;
        launcher.process().kill();
        launcher.process().wait();
    }
    write_file_atomic(game_dir / "go", "");
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(game_dir / "saved"); }));
}

// Sandboxes and wrappers as players have them.
TEST_F(BuiltLauncher, EndsTheGameAloneBehindAnyWrapper) {
    const std::string takes_it_along = folder / "takes-it-along";
    // On TERM this wrapper kills its child at once, so the game would have no chance to save if
    // the wrapper were ended first.
    write_file_atomic(takes_it_along, "#!/bin/sh\ntrap 'kill -9 $!; exit' TERM\n\"$@\" &\nwait\n");
    std::filesystem::permissions(takes_it_along, std::filesystem::perms(0755));
    OnlineProgram launcher(folder, internet);
    const json::Object player = launcher.sign_in();
    const std::filesystem::path game_dir = launcher.create_profile("Insel", minecraft.version);
    json::Value settings = launcher.run("get_settings");
    settings["gameEnvironmentVariables"] = "GAME_OPENS=browser";
    // No wrapper, one that has the kernel kill the game when its parent dies, one that moves the
    // game into a session of its own, and the script above.
    for (const std::string wrapper : {"", "setpriv --pdeathsig KILL", "setsid -w", takes_it_along.c_str()}) {
        settings["gameWrapperHook"] = wrapper;
        launcher.run("save_settings", {{"settings", settings}});
        launcher.run("launch_game", player);
        launcher.wait_for("game-log-line", "line", "the game runs");
        const std::string browser(trim(read_file(game_dir / "browser")));
        EXPECT_EQ(launcher.run("kill_game"), true);
        EXPECT_FALSE(somebody_works_in(game_dir)) << wrapper;
        // Removing gives true only if the file was there, so this both checks that it was written
        // and clears it for the next wrapper.
        EXPECT_TRUE(std::filesystem::remove(game_dir / "saved")) << wrapper;
        EXPECT_EQ(read_file_if_present("/proc/" + browser + "/comm"), "sleep\n") << wrapper;
        // The browser had to survive the game, so the test ends it itself.
        kill(static_cast<int>(parse_number(browser).value()), SIGKILL);
        std::filesystem::remove(game_dir / "browser");
    }
    EXPECT_EQ(launcher.end(), 0);
}

TEST_F(BuiltLauncher, WaitsForNobodyToReadItsErrors) {
    OnlineProgram launcher(folder, internet, Process::Stream::pipe);
    const json::Object player = launcher.sign_in();
    launcher.create_profile("Insel", minecraft.version);
    json::Value settings = launcher.run("get_settings");
    // A Linux pipe usually holds 65536 bytes, and nobody here reads these 200000. A launcher that
    // waited for a reader would never answer; the second round shows that it still works
    // afterwards.
    settings["gamePreLaunchHook"] = "head -c 200000 /dev/zero; exit 3";
    launcher.run("save_settings", {{"settings", settings}});
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(launcher.answer_to(launcher.begin("launch_game", player)).text_at("error"),
                  "Pre-Launch-Hook fehlgeschlagen: exit code: 3");
    }
    launcher.process().close_input();
    EXPECT_TRUE(launcher.process().wait({}, 10s));
}
