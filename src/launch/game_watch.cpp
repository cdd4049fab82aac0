#include "launch/game_watch.h"

#include "core/text/text.h"
#include "launch/hooks.h"

#include <algorithm>
#include <iostream>

using namespace std::chrono_literals;

namespace {

constexpr std::size_t longest_line = 1 << 20; // what is longer comes in parts

/// For the last words of a game that has ended. What it has left running in the background may keep its
/// output open for much longer.
constexpr std::chrono::seconds patience_with_output(1);

} // namespace

GameWatch::GameWatch(RunningGames& running, Profiles& profiles, SocialConnection& social,
                     ActivityHeartbeat& activity, Events& events, Tasks& tasks, const Clock& clock,
                     const Environment& environment)
    : running_(running), profiles_(profiles), social_(social), activity_(activity), events_(events),
      tasks_(tasks), clock_(clock), environment_(environment) {}

void GameWatch::follow(StartedGame started) {
    const auto started_at = clock_.steady_now();
    const auto game = std::make_shared<const StartedGame>(std::move(started));
    const GameInstance& instance = game->instance;
    running_.register_running_game(instance, game->process);
    events_.send(game_instances_event, running_.list_running_games());
    pass_over_errors([&] { profiles_.touch_profile_last_played(instance.profileId); });

    auto forward = [&](const char* stream, Output output) {
        return run_apart(tasks_, [this, game, stream, output](std::stop_token stop) {
            forward_game_output(*game, stream, output, stop);
            return true;
        });
    };
    try {
        activity_.set_playing_activity(instance.profileName, instance.minecraft_version, instance.onServer);
        tell(*game, "started", instance.profileName + " wird gestartet");
        const std::vector<Ending> outputs = {forward("stdout", &Process::read_output),
                                             forward("stderr", &Process::read_errors)};
        std::lock_guard lock(mutex_);
        std::erase_if(watches_, [](const Watch& watch) { return watch.ending->is_set(); });
        Ending ending = run_apart(tasks_, [this, game, started_at, outputs](std::stop_token stop) {
            watch_game_process(*game, started_at, outputs, stop);
            return true;
        });
        watches_.push_back({instance.pid, std::move(ending)});
    } catch (...) {
        game->process->kill();
        running_.unregister_running_game(instance.pid);
        events_.send(game_instances_event, running_.list_running_games());
        throw;
    }
}

void GameWatch::wait_for_all(std::stop_token stop) {
    for (;;) {
        Ending next;
        {
            std::lock_guard lock(mutex_);
            for (const Watch& watch : watches_) {
                if (!watch.ending->is_set()) next = watch.ending;
            }
        }
        if (!next) return;
        next->wait(stop);
    }
}

void GameWatch::wait_also_for(Ending task) {
    std::lock_guard lock(mutex_);
    watches_.push_back({0, std::move(task)});
}

void GameWatch::wait_for_aftermath(std::uint32_t pid, std::chrono::milliseconds limit, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    const auto watch = std::ranges::find(watches_, pid, &Watch::pid);
    if (watch == watches_.end()) return;
    const Ending ending = watch->ending;
    lock.unlock();
    pass_over_errors([&] { ending->wait(stop, limit); });
}

void GameWatch::tell(const StartedGame& game, const std::string& status, const std::string& message,
                     std::optional<std::int32_t> exit_code) {
    const GameInstance& instance = game.instance;
    events_.send(game_status_event, GameStatus{status, instance.pid, exit_code, message, instance.profileId,
                                               instance.profileName});
}

void GameWatch::forward_game_output(const StartedGame& game, const std::string& stream, Output output,
                                    std::stop_token stop) {
    auto pass_on = [&](std::string_view line) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        const GameLogLine told{stream, to_valid_utf8(line)};
        game.log->write_game_log_line(told.stream, told.line);
        events_.send(game_log_line_event, told);
    };
    std::string received;
    std::vector<char> piece(65536);
    while (const std::size_t count = (game.process.get()->*output)(piece.data(), piece.size(), stop)) {
        received.append(piece.data(), count);
        std::size_t begin = 0;
        for (std::size_t end; (end = received.find('\n', begin)) != std::string::npos; begin = end + 1)
            pass_on(std::string_view(received).substr(begin, end - begin));
        received.erase(0, begin);
        if (received.size() >= longest_line) {
            pass_on(received);
            received.clear();
        }
    }
    if (!received.empty()) pass_on(received);
}

void GameWatch::watch_game_process(const StartedGame& game, std::chrono::steady_clock::time_point started_at,
                                   const std::vector<Ending>& outputs, std::stop_token stop) {
    const GameInstance& instance = game.instance;
    tell(game, "running", instance.profileName + " läuft");
    std::optional<std::int32_t> exit_code;
    std::string message;
    try {
        exit_code = game.process->wait(stop)->code;
        message = exit_code == 0 ? "Minecraft wurde beendet"
                                 : "Minecraft ist abgestürzt (Exit-Code " + std::to_string(*exit_code) + ")";
    } catch (const SystemError& error) {
        message = "Prozessstatus konnte nicht gelesen werden: " + std::string(error.what());
    }
    if (game.bridge) game.bridge->stop_core_bridge();
    running_.unregister_running_game(instance.pid);
    events_.send(game_instances_event, running_.list_running_games());

    const auto played = std::chrono::floor<std::chrono::seconds>(clock_.steady_now() - started_at);
    pass_over_errors([&] {
        profiles_.add_profile_playtime(instance.profileId, static_cast<std::uint64_t>(played.count()));
    });
    std::error_code ignored;
    std::filesystem::remove(game.argument_file, ignored);
    for (const Ending& output : outputs) {
        pass_over_errors([&] { output->wait(stop, patience_with_output); });
    }
    try {
        run_hook(Hook::post_exit, game.post_exit_hook, game.game_dir, environment_, stop);
    } catch (const Error& error) {
        std::cerr << "Post-Exit-Hook failed: " + std::string(error.what()) + "\n";
    }
    // The backend may take its time, which the page doesn't wait for.
    const auto presence = run_apart(tasks_, [this](std::stop_token quitting) {
        update_presence_after_exit(quitting);
        return true;
    });

    game.log->write_game_log_line("launcher", message);
    tell(game, exit_code == 0 ? "exited" : "crashed", message, exit_code);
    presence->wait(stop);
}

/// Friends see the game that was started last.
void GameWatch::update_presence_after_exit(std::stop_token stop) {
    if (!activity_.tell_latest_game()) social_.clear_playing_activity(stop);
}
