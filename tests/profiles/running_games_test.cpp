/*
 * Checks how RunningGames limits, ends and reports the games it is told of. The tests start real
 * shell scripts as games and wrappers, register them by pid and have them ended, then judge by the
 * exit status, the remaining output and /proc. Scripts that catch TERM write a line once the trap
 * is set, and the test reads that line before it goes on, as an earlier signal would end them
 * unprepared. The time given to RunningGames is short where a game hangs and long where something
 * else must end the wait.
 */
#include "profiles/running_games.h"

#include "core/error.h"
#include "core/files/files.h"
#include "core/text/text.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/launcher_program.h"
#include "stand_ins/pretended_game.h"

#include <gtest/gtest.h>

#include <csignal>
#include <future>
#include <thread>

using namespace std::chrono_literals;

namespace {

// The output goes to a pipe, which tells a test both what was written and, by its end, that no
// process holds it any more.
std::shared_ptr<Process> run_shell(const std::string& script) {
    Process::Options options;
    options.arguments = {"/bin/sh", "-c", script};
    options.output = Process::Stream::pipe;
    return std::make_shared<Process>(options);
}

// The handle of a successful start is dropped at once, so asking leaves no profile behind as
// starting.
std::string refusal(RunningGames& games, const std::string& profile) {
    try {
        games.begin_profile_launch(profile);
        return {};
    } catch (const Error& error) {
        return error.what();
    }
}

GameInstance game_of(const std::string& profile, std::uint32_t pid) {
    GameInstance game;
    game.pid = pid;
    game.profileId = profile;
    return game;
}

// The state follows the name in brackets, and Z is a process that has ended but hasn't been
// collected. A file that isn't there is treated the same, so both count as not running.
bool runs(std::string_view pid) {
    const std::string file = "/proc/" + std::string(pid) + "/stat";
    const std::string status = read_file_if_present(file).value_or(") Z ");
    return status.find(") Z ") == std::string::npos;
}

} // namespace

TEST(RunningGames, EachProfilePlaysOnceAndSixAtMost) {
    RunningGames games;
    std::shared_ptr<void> first = games.begin_profile_launch("p");
    EXPECT_EQ(refusal(games, "p"), "Dieses Profil wird bereits gestartet");
    EXPECT_TRUE(games.is_running_or_starting("p"));
    // Registered while the start is still held, so there is no moment in which "p" is neither
    // starting nor running. No process is needed, as nothing is ended here.
    games.register_running_game(game_of("p", 1), nullptr);
    first.reset();
    EXPECT_EQ(refusal(games, "p"), "Dieses Profil läuft bereits");

    for (std::uint32_t pid = 2; pid <= 5; ++pid)
        games.register_running_game(game_of(std::to_string(pid), pid), nullptr);
    // Five games run and this start is the sixth, so a start takes up a place before its game is
    // registered.
    std::shared_ptr<void> sixth = games.begin_profile_launch("6");
    const std::string too_many =
        "Es laufen bereits 6 Minecraft-Instanzen. Beende eine Instanz, bevor du eine weitere startest.";
    EXPECT_EQ(refusal(games, "7"), too_many);
    games.register_running_game(game_of("6", 6), nullptr);
    EXPECT_EQ(refusal(games, "7"), too_many);
    sixth.reset();
    // Leaves pids 2 to 6, so there is room for one more.
    games.unregister_running_game(1);
    EXPECT_EQ(refusal(games, "7"), "");
    EXPECT_FALSE(games.is_running_or_starting("7"));
    EXPECT_EQ(games.list_running_games().size(), 5u);
}

TEST(RunningGames, EndsOnlyItsOwnGamesAndAllThatTheyStarted) {
    RunningGames games(100ms);
    const std::shared_ptr<Process> stranger = run_shell("exec sleep 30");
    // Its pid is valid, but it was never registered, so nothing is done and the answer is false.
    EXPECT_FALSE(games.kill_game_process(static_cast<std::uint32_t>(stranger->pid()), {}));
    EXPECT_FALSE(games.kill_all_games({}));
    EXPECT_FALSE(stranger->wait({}, 0ms));
    stranger->kill();

    // One saves its world first, one hangs with a helper that has the output, too.
    const std::shared_ptr<Process> saves =
        run_shell("trap 'echo saved; exit 7' TERM; echo; while :; do sleep 0.05; done");
    // An ignored TERM is passed on to the sleeps as well, so nothing here ends without a kill.
    const std::shared_ptr<Process> hangs = run_shell("trap '' TERM; echo; sleep 30; sleep 30");
    char text[16];
    for (const auto& process : {saves, hangs}) {
        process->read_output(text, sizeof text); // the trap is set
        const auto pid = static_cast<std::uint32_t>(process->pid());
        games.register_running_game(game_of(std::to_string(pid), pid), process);
    }
    EXPECT_TRUE(games.kill_all_games({}));
    // The 7 comes from the trap, so the game got its TERM and the time to act on it.
    EXPECT_EQ(saves->wait()->code, 7);
    // "saved" and its newline.
    EXPECT_EQ(saves->read_output(text, sizeof text), 6u);
    EXPECT_EQ(hangs->wait()->signal, 9);
    // The pipe ends only when the last process holding it is gone, so the sleep has been ended
    // along with its shell.
    EXPECT_EQ(hangs->read_output(text, sizeof text), 0u);
    for (const auto& process : {saves, hangs})
        games.unregister_running_game(static_cast<std::uint32_t>(process->pid()));
    EXPECT_FALSE(games.kill_all_games({}));
}

TEST(RunningGames, AGameToldToEndStaysUntilAllOfItHasEnded) {
    // Far longer than the test should take, so that the waits end by what happens and not by the
    // time running out.
    RunningGames games(60s);
    // Like a wrapper that starts Java: it goes at once, and Java still saves.
    const std::shared_ptr<Process> wrapper = run_shell(
        "(trap 'sleep 0.3; echo saved; exit' TERM; echo; while :; do sleep 0.05; done) & sleep 60 & wait");
    char text[16];
    wrapper->read_output(text, sizeof text); // the trap is set
    const auto pid = static_cast<std::uint32_t>(wrapper->pid());
    games.register_running_game(game_of("p", pid), wrapper);

    // Runs beside the test, as it returns only after unregister_running_game below.
    std::future<bool> killed =
        std::async(std::launch::async, [&] { return games.kill_game_process(pid, {}); });
    wrapper->wait();
    // The wrapper has ended by now, but what it started is still busy for 0.3 seconds. Only after
    // this wait is "saved" certain to be in the pipe.
    games.wait_for_rest_of_game(pid, {});
    EXPECT_EQ(wrapper->read_output(text, sizeof text), 6u) << "it has saved";
    EXPECT_EQ(games.list_running_games().size(), 1u);
    EXPECT_NE(killed.wait_for(0s), std::future_status::ready);
    games.unregister_running_game(pid);
    EXPECT_TRUE(killed.get());
}

TEST(RunningGames, AGameThatHangsIsEndedWithItsWrappersAndNothingElse) {
    const TemporaryFolder folder;
    // Tells its own pid and that of the sleep it started. It ignores TERM, so it can only be ended
    // by force.
    put_file(folder / "java", "#!/bin/sh\ntrap '' TERM\nsleep 1000 & echo $$ $!\nwait\n");
    std::filesystem::permissions(folder / "java", std::filesystem::perms(0755));
    const std::string java = folder / "java";
    // The last one has left it to itself.
    for (const std::string& script : {java, "setsid -w " + java, "(" + java + " &); exec sleep 1000"}) {
        // The wrapper is java's shell, then a setsid that puts java into a session of its own,
        // then a shell whose child has left java behind. Signals to a process group alone wouldn't
        // reach the last two in each case, so java must be found by other means.
        RunningGames games(100ms);
        const std::shared_ptr<Process> wrapper = run_shell(script);
        char text[32];
        const std::string told(text, wrapper->read_output(text, sizeof text));
        const std::vector<std::string_view> pids = split_white_space(told);
        ASSERT_EQ(pids.size(), 2u) << told;
        // Until then it is a copy of the shell and called like that.
        EXPECT_TRUE(eventually(
            [&] { return read_file_if_present("/proc/" + std::string(pids[1]) + "/comm") == "sleep\n"; }));
        const auto pid = static_cast<std::uint32_t>(wrapper->pid());
        games.register_running_game(game_of("p", pid), wrapper);
        EXPECT_TRUE(games.kill_game_process(pid, {}));
        EXPECT_FALSE(runs(pids[0])) << script;
        // What java itself had started isn't part of the game and goes on, which is why the test
        // has to end it below.
        EXPECT_TRUE(runs(pids[1])) << script;
        EXPECT_TRUE(wrapper->wait({}, 0ms)) << script;
        kill(static_cast<int>(parse_number(pids[1]).value()), SIGKILL);
    }
}

TEST(RunningGames, AGameWhoseWrapperHasNotReachedJavaIsEndedWithAllThatComesYet) {
    const TemporaryFolder folder;
    // Ignores TERM and notes its pid beside itself. exec keeps that pid, so the note stays true
    // for the sleep.
    put_file(folder / "java", "#!/bin/sh\ntrap '' TERM\necho $$ > \"$0-runs\"\nexec sleep 1000\n");
    std::filesystem::permissions(folder / "java", std::filesystem::perms(0755));
    const std::string java = folder / "java";
    RunningGames games(3s);
    // What it waits for is ended, so Java comes at once.
    const std::shared_ptr<Process> wrapper = run_shell("trap : TERM; echo; sleep 1000; " + java + "; exit");
    char text[16];
    wrapper->read_output(text, sizeof text); // the trap is set
    const auto pid = static_cast<std::uint32_t>(wrapper->pid());
    games.register_running_game(game_of("p", pid), wrapper);
    EXPECT_TRUE(games.kill_game_process(pid, {}));
    const std::string late(trim(read_file_if_present(java + "-runs").value_or("")));
    // If java had never started, there would be nothing to end and the check below would mean
    // nothing.
    ASSERT_NE(late, "");
    EXPECT_TRUE(eventually([&] { return !runs(late); })) << "it plays on";
}

TEST(RunningGames, AGameHasTimeAsLongAsItSaves) {
    // On a disk: what is kept in memory isn't counted as written.
    const TemporaryFolder folder(launcher_program().parent_path());
    const std::string java = folder / "java";
    // Each round writes 300,000 bytes and pauses 0.1 seconds, and "saved" comes only after the
    // last one. The returned text is therefore empty if the game was ended before that.
    const auto end_one_that_saves = [&](const std::string& rounds, std::chrono::milliseconds time_to_end) {
        put_file(java, "#!/bin/sh\ntrap 'for i in " + rounds +
                           "; do head -c 300000 /dev/zero > \"$0-world\"; sleep 0.1; done; echo saved; exit' "
                           "TERM\necho\nwhile :; do sleep 0.01; done\n");
        std::filesystem::permissions(java, std::filesystem::perms(0755));
        RunningGames games(time_to_end);
        const std::shared_ptr<Process> game = run_shell("exec " + java);
        char text[16];
        game->read_output(text, sizeof text); // the trap is set
        const auto pid = static_cast<std::uint32_t>(game->pid());
        games.register_running_game(game_of("p", pid), game);
        EXPECT_TRUE(games.kill_game_process(pid, {}));
        return std::string(text, game->read_output(text, sizeof text));
    };
    // 20 rounds take at least 2 seconds, twice the time given, so only the ongoing writing can
    // have gained the rest. In the second call each pause is longer than the 20 ms, and the rounds
    // would take over 1000 seconds.
    EXPECT_EQ(end_one_that_saves("$(seq 20)", 1s), "saved\n");
    EXPECT_EQ(end_one_that_saves("$(seq 10000)", 20ms), "") << "it never ends";
}

TEST(RunningGames, NothingComesOutOfAWrapperInItsOwnSessionWhileItIsEnded) {
    const TemporaryFolder folder;
    RunningGames games(500ms);
    // All that comes out of the wrapper inherits this working folder, by which a process that got
    // away can be found. The line is written before the loop, so the ending falls into the time
    // when sleeps are still being started.
    const std::shared_ptr<Process> wrapper =
        run_shell("cd " + folder.path().string() +
                  " && exec setsid -w sh -c 'echo; for i in $(seq 2000); do sleep 30 & done; wait'");
    char text[16];
    wrapper->read_output(text, sizeof text);
    const auto pid = static_cast<std::uint32_t>(wrapper->pid());
    games.register_running_game(game_of("p", pid), wrapper);
    EXPECT_TRUE(games.kill_game_process(pid, {}));
    EXPECT_FALSE(somebody_works_in(folder));
}

// As a sandbox with a process list of its own does, where a browser was opened.
TEST(RunningGames, AWrapperThatStaysForSomethingElseIsNeitherAwaitedNorEnded) {
    const TemporaryFolder folder;
    put_file(folder / "java",
             "#!/bin/sh\ntrap 'touch \"$0-ended\"; exit' TERM\necho\nwhile :; do sleep 0.01; done\n");
    std::filesystem::permissions(folder / "java", std::filesystem::perms(0755));
    const std::string java = folder / "java";
    RunningGames games(3s);
    // The part in the background turns into a sleep after java, with the pid that $! has told. The
    // wrapper itself goes as soon as java has ended.
    const std::shared_ptr<Process> wrapper = run_shell(
        "(" + java + "; exec sleep 1000) & echo $!; while [ ! -e " + java + "-ended ]; do sleep 0.01; done");
    std::string told;
    // The pid and java's empty line may come in either order, so two newlines are awaited and the
    // blank one is trimmed off later.
    for (char c; std::ranges::count(told, '\n') < 2 && wrapper->read_output(&c, 1) == 1;) told += c;
    const auto pid = static_cast<std::uint32_t>(wrapper->pid());
    games.register_running_game(game_of("p", pid), wrapper);
    EXPECT_TRUE(games.kill_game_process(pid, {}));
    EXPECT_TRUE(wrapper->wait({}, 0ms));
    const int inner = static_cast<int>(parse_number(trim(told)).value());
    // The signal can only be sent if the process is still there, so this is the check and the
    // cleanup in one.
    EXPECT_EQ(kill(inner, SIGKILL), 0) << "it was ended";
}

TEST(RunningGames, TheLastListThatIsToldIsTheNewest) {
    // The order in which the threads get their turn differs from round to round, and a wrong one
    // may show only rarely.
    for (int round = 0; round < 200; ++round) {
        RunningGames games;
        Events events;
        std::string last;
        std::mutex hearing; // guards last
        const Events::Subscription subscription =
            events.listen(game_instances_event.name, [&](const Event& event) {
                std::lock_guard lock(hearing);
                last = event.payload;
            });
        for (std::uint32_t pid = 1; pid <= 4; ++pid)
            games.register_running_game(game_of(std::to_string(pid), pid), nullptr);
        std::vector<std::jthread> ends;
        for (std::uint32_t pid = 1; pid <= 4; ++pid) {
            // Each thread removes its game and then tells the list. If a list could be taken early
            // and told late, an older one with games in it might arrive after the empty one.
            ends.emplace_back([&, pid] {
                games.unregister_running_game(pid);
                games.tell_running_games(events);
            });
        }
        // Waits for all threads, so last can be read below without the lock.
        ends.clear();
        ASSERT_EQ(last, "[]") << "in round " << round;
    }
}
