/*
 * Accompanies a started game until the last work after its end is done. follow() leaves a note on
 * disk, lists the game as running and starts tasks that read its two output streams and watch its
 * process. The watch waits for the end, closes the log, announces the post-exit hook, takes the
 * game off the list and hands over to finish(), which removes the note last of its file work.
 * Notes that are still there at the next start lead follow_left_games() into the same path at the
 * point that was reached. Tasks share the game as an immutable object; the list of watches is
 * guarded by the mutex.
 */
#include "launch/game_watch.h"

#include "core/text/text.h"

#include <algorithm>
#include <iostream>

using namespace std::chrono_literals;

namespace {

// Measured after the complete lines have been taken out, so a part can be larger than this by
// almost one piece: 1048575 bytes kept plus 65536 read make 1114111.
constexpr std::size_t longest_line = 1 << 20; // what is longer comes in parts

/// For the last words of a game that has ended. What it has left running in the background may keep its
/// output open for much longer.
constexpr std::chrono::seconds patience_with_output(1);

constexpr const char* ended_text = "Minecraft wurde beendet";

} // namespace

GameWatch::GameWatch(Foundation& base, RunningGames& running, Profiles& profiles, SocialConnection& social,
                     ActivityHeartbeat& activity, Hooks& hooks)
    : base_(base), running_(running), profiles_(profiles), social_(social), activity_(activity),
      hooks_(hooks),
      left_(base.data_dir / "left-games.json", base.clock, base.log, {.access = Access::owner_only}) {}

// The process and the log must be set: both are used without a check. What the watch sets itself
// is filled in before the game becomes const and is shared with the tasks.
void GameWatch::follow(StartedGame started) {
    started.started_at = base_.clock.steady_now();
    started.identity = started.process->identity();
    const auto game = std::make_shared<const StartedGame>(std::move(started));
    const GameInstance& instance = game->instance;
    // Comes before the game is listed and the page is told, so that a launcher ending at any later
    // step leaves a note to go on from.
    leave_for_next_launcher(*game);
    game->log->begin_game(instance.pid);
    running_.register_running_game(instance, game->process);
    running_.tell_running_games(base_.events);
    pass_over_errors([&] { profiles_.touch_profile_last_played(instance.profileId); });

    // Starts one reader as its own task. The game is captured by value, which keeps its process
    // and log alive for as long as the task reads.
    auto forward = [&](const char* stream, Output output) {
        return run_apart(base_.tasks, [this, game, stream, output](std::stop_token stop) {
            forward_game_output(*game, stream, output, stop);
            return true;
        });
    };
    try {
        activity_.set_playing_activity(instance.profileName, instance.minecraft_version, instance.onServer);
        tell(*game, "started", instance.profileName + " wird gestartet");
        const std::vector<Ending> outputs = {forward("stdout", &Process::read_output),
                                             forward("stderr", &Process::read_errors)};
        // The lock is held from the start of the watch until it is in the list, so a reader of the
        // list can't look between the two. Watches that have ended are dropped here, which keeps
        // the list from growing with each game.
        std::lock_guard lock(mutex_);
        std::erase_if(watches_, [](const Watch& watch) { return watch.ending->is_set(); });
        watches_.push_back({instance.pid, watch(game, outputs)});
    } catch (const Stopped&) {
        game->process->stop_reading(); // the next launcher follows it
    } catch (...) {
        // Takes back what has been set up: without this, the list would go on showing a game that
        // no watch will ever take off, and the next launcher would find a note about it.
        game->process->kill();
        game->log->end_game(ended_text, false);
        running_.unregister_running_game(instance.pid);
        running_.tell_running_games(base_.events);
        forget_left_game(*game);
        throw;
    }
}

// Starts the task that sees the game through. The outcome it returns is set only after finish(),
// so waiting for it covers the post-exit hook as well.
GameWatch::Ending GameWatch::watch(std::shared_ptr<const StartedGame> game, std::vector<Ending> outputs) {
    return run_apart(base_.tasks, [this, game, outputs](std::stop_token stop) {
        try {
            watch_game_process(*game, outputs, stop);
        } catch (const Stopped&) {
            game->process->stop_reading(); // our own end may still take a while
            throw;
        }
        return true;
    });
}

// Over the end of a launcher --------------------------------------------------------------------------------

void GameWatch::leave_for_next_launcher(const StartedGame& game) {
    LeftGame left;
    left.process = game.identity;
    left.game = game.instance;
    left.minecraftVersion = game.instance.minecraft_version;
    left.gameDir = game.game_dir;
    left.argumentFile = game.argument_file;
    left.logBefore = game.log->log_before();
    left.postExitHook = game.post_exit_hook;
    // A reading of the steady clock in whole seconds, not a time of day: 5000.7 s is kept as 5000.
    // follow_left_game() turns it back into a point on the same clock, so the played time may come
    // out up to a second longer.
    const auto since_start = std::chrono::floor<std::chrono::seconds>(game.started_at.time_since_epoch());
    left.startedAfter = static_cast<std::uint64_t>(since_start.count());
    // The game is worth more than the note.
    pass_over_errors([&] { left_.change([&](std::vector<LeftGame>& games) { games.push_back(left); }); });
}

void GameWatch::forget_left_game(const StartedGame& game) {
    pass_over_errors([&] {
        left_.change([&](std::vector<LeftGame>& games) {
            // Compared by the process's identity rather than its pid, the same key by which the
            // process is looked up again.
            std::erase_if(games, [&](const LeftGame& left) { return left.process == game.identity; });
        });
    });
}

// Works on a copy of the notes, since following a game that has ended changes the stored ones from
// another task. The page is told once, after all of them are listed.
void GameWatch::follow_left_games() {
    const std::vector<LeftGame> games = left_.load();
    for (const LeftGame& left : games) follow_left_game(left);
    if (!running_.list_running_games().empty()) running_.tell_running_games(base_.events);
}

void GameWatch::follow_left_game(const LeftGame& left) {
    StartedGame found;
    found.instance = left.game;
    found.instance.minecraft_version = left.minecraftVersion;
    found.game_dir = left.gameDir;
    found.argument_file = left.argumentFile;
    found.post_exit_hook = left.postExitHook;
    found.hook_process = left.hookProcess;
    found.identity = left.process;
    found.started_at = std::chrono::steady_clock::time_point(std::chrono::seconds(left.startedAfter));
    found.by_earlier_launcher = true;
    // A hook process is noted only from finish(), after the game's end. So its presence means that
    // the log is closed and the time booked, and only the hook and what comes after it remain.
    const bool is_over = !left.hookProcess.empty();
    if (!is_over) {
        found.log = std::make_shared<GameLogFile>(left.gameDir, left.game.pid, left.logBefore);
        if (std::optional<Process> process = Process::find(left.process))
            found.process = std::make_shared<Process>(std::move(*process));
    }
    const auto game = std::make_shared<const StartedGame>(std::move(found));
    // Still running: it is listed and watched as usual, but without outputs to wait for. Its watch
    // isn't put into watches_, so wait_for_all() doesn't wait for it.
    if (game->process) {
        running_.register_running_game(game->instance, game->process);
        watch(game, {});
        return;
    }
    End end{.message = ended_text};
    if (!is_over) {
        // Nobody saw the end. Its log tells until when it was played.
        const std::uint64_t last_sign = std::min(game->log->last_written(), base_.clock.unix_seconds());
        // These are unsigned, so a last sign before the start would wrap to a huge time. Started
        // at 1000 and last written at 1600 gives 600 seconds; last written at 990 leaves the 0
        // that `end` begins with.
        if (last_sign > left.game.startedAt)
            end.played = std::chrono::seconds(last_sign - left.game.startedAt);
        game->log->end_game(ended_text, false);
    }
    // The hook is announced while the capture is built, before the task runs: when this call
    // returns, launches in the directory already have to wait. The lambda is mutable because it
    // moves the hook on to finish().
    base_.tasks.start([this, game, end, hook = announce_post_exit_hook(*game)](std::stop_token stop) mutable {
        finish(*game, end, std::move(hook), stop);
    });
}

// Waiting ---------------------------------------------------------------------------------------------------

void GameWatch::wait_for_all(std::stop_token stop) {
    // Looks again after every wait, because a game or task may have been added meanwhile. It
    // returns only when a whole pass finds none that is still open.
    for (;;) {
        Ending next;
        {
            std::lock_guard lock(mutex_);
            for (const Watch& watch : watches_) {
                if (!watch.ending->is_set()) next = watch.ending;
            }
        }
        if (!next) return;
        // Waits without the lock; otherwise follow() and wait_also_for() would be blocked until
        // the game ends.
        next->wait(stop);
    }
}

void GameWatch::wait_also_for(Ending task) {
    std::lock_guard lock(mutex_);
    watches_.push_back({0, std::move(task)});
}

// Returns at once for a pid that has no watch here, such as a game from an earlier launcher.
void GameWatch::wait_for_aftermath(std::uint32_t pid, std::chrono::milliseconds limit, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    const auto watch = std::ranges::find(watches_, pid, &Watch::pid);
    if (watch == watches_.end()) return;
    // Copied while locked: once the lock is released, the list may change and the iterator may no
    // longer be valid.
    const Ending ending = watch->ending;
    lock.unlock();
    pass_over_errors([&] { ending->wait(stop, limit); });
}

// One game --------------------------------------------------------------------------------------------------

void GameWatch::tell(const StartedGame& game, const std::string& status, const std::string& message,
                     std::optional<std::int32_t> exit_code) {
    const GameInstance& instance = game.instance;
    base_.events.send(game_status_event, GameStatus{status, instance.pid, exit_code, message,
                                                    instance.profileId, instance.profileName});
}

void GameWatch::forward_game_output(const StartedGame& game, const std::string& stream, Output output,
                                    std::stop_token stop) {
    // Gets a line without its '\n' and also drops the '\r' of a Windows line end. The text is made
    // valid UTF-8 here, on the joined line, so a character that was split between two reads is
    // whole again.
    auto pass_on = [&](std::string_view line) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        const GameLogLine told{stream, to_valid_utf8(line)};
        game.log->write_game_log_line(told.stream, told.line);
        base_.events.send(game_log_line_event, told);
    };
    std::string received;
    std::vector<char> piece(65536);
    // A count of 0 is the end of the stream. `output` selects which of the two streams of the
    // process is read.
    while (const std::size_t count = (game.process.get()->*output)(piece.data(), piece.size(), stop)) {
        received.append(piece.data(), count);
        std::size_t begin = 0;
        // With "ab\ncd" received, "ab" is passed on, begin becomes 3, and "cd" stays for the next
        // piece to complete.
        for (std::size_t end; (end = received.find('\n', begin)) != std::string::npos; begin = end + 1)
            pass_on(std::string_view(received).substr(begin, end - begin));
        received.erase(0, begin);
        if (received.size() >= longest_line) {
            pass_on(received);
            received.clear();
        }
    }
    // The last line may have come without a line end.
    if (!received.empty()) pass_on(received);
}

void GameWatch::watch_game_process(const StartedGame& game, const std::vector<Ending>& outputs,
                                   std::stop_token stop) {
    const GameInstance& instance = game.instance;
    if (!game.by_earlier_launcher) tell(game, "running", instance.profileName + " läuft");
    const End end = wait_for_end(game, stop);
    if (game.bridge) game.bridge->stop_core_bridge();
    // Gives each reader its own second, so two streams that are kept open hold this up for about
    // two seconds at most. After that the log is closed.
    for (const Ending& output : outputs) {
        pass_over_errors([&] { output->wait(stop, patience_with_output); });
    }
    // The next game in this directory may start as soon as this one isn't listed any more.
    game.log->end_game(end.message, end.has_crashed);
    // Announced before the game leaves the list. The other way round, a launch could begin in
    // between, while the hook is about to work on the same directory.
    std::shared_ptr<Hooks::Hook> hook = announce_post_exit_hook(game);
    running_.unregister_running_game(instance.pid);
    running_.tell_running_games(base_.events);
    finish(game, end, std::move(hook), stop);
}

// A process whose state can't be read counts as crashed, with the reason as its message. For a
// game of an earlier launcher no exit code is reported.
GameWatch::End GameWatch::wait_for_end(const StartedGame& game, std::stop_token stop) {
    End end{.message = ended_text};
    try {
        const int code = game.process->wait(stop)->code;
        if (!game.by_earlier_launcher) end.exit_code = code;
        end.has_crashed = code != 0;
        if (end.has_crashed)
            end.message = "Minecraft ist abgestürzt (Exit-Code " + std::to_string(code) + ")";
    } catch (const SystemError& error) {
        end.has_crashed = true;
        end.message = "Prozessstatus konnte nicht gelesen werden: " + std::string(error.what());
    }
    const auto played = std::chrono::floor<std::chrono::seconds>(base_.clock.steady_now() - game.started_at);
    // Kept from going below zero, since the start may come from a note: started at 5000 with the
    // clock now at 300 would give -4700. The time is taken before the wait for the rest of the
    // game, which therefore doesn't count as played.
    end.played = std::max(played, 0s);
    running_.wait_for_rest_of_game(game.instance.pid, stop);
    return end;
}

std::shared_ptr<Hooks::Hook> GameWatch::announce_post_exit_hook(const StartedGame& game) {
    return hooks_.announce_post_exit_hook(game.post_exit_hook, game.instance.profileId, game.game_dir,
                                          game.hook_process);
}

/// What is done after a game. `hook` is held until its post-exit hook has ended.
void GameWatch::finish(const StartedGame& game, const End& end, std::shared_ptr<Hooks::Hook> hook,
                       std::stop_token stop) {
    // Booked before the hook runs. If the launcher ends during the hook, the next one finds the
    // hook's process in the note and adds 0 seconds, so the time isn't counted twice.
    pass_over_errors([&] {
        profiles_.add_profile_playtime(game.instance.profileId,
                                       static_cast<std::uint64_t>(end.played.count()));
    });
    std::error_code ignored;
    std::filesystem::remove(game.argument_file, ignored);
    // Called with the hook's identity as soon as it runs, so that a next launcher waits for this
    // process instead of starting the hook a second time.
    const auto note = [&](const std::string& process) {
        pass_over_errors([&] {
            left_.change([&](std::vector<LeftGame>& games) {
                for (LeftGame& left : games) {
                    if (left.process == game.identity) left.hookProcess = process;
                }
            });
        });
    };
    try {
        if (hook) hooks_.run_post_exit_hook(*hook, stop, note);
    } catch (const Error& error) {
        std::cerr << "Post-Exit-Hook failed: " + std::string(error.what()) + "\n";
    }
    // The note goes first, then the hook is released, which lets waiting launches in this
    // directory go on. The page hears of the end only after that.
    forget_left_game(game);
    hook.reset();
    // The backend may take its time, which the page doesn't wait for.
    const auto presence = run_apart(base_.tasks, [this](std::stop_token quitting) {
        update_presence_after_exit(quitting);
        return true;
    });
    tell(game, end.has_crashed ? "crashed" : "exited", end.message, end.exit_code);
    // Keeps this task open until the presence is updated, so that wait_for_all() covers it too.
    presence->wait(stop);
}

/// Friends see the game that was started last.
void GameWatch::update_presence_after_exit(std::stop_token stop) {
    if (!activity_.tell_latest_game()) social_.clear_playing_activity(stop);
}
