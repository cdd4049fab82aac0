// Follows started games to their end: passes their output on, books the time they were played, and does what
// is to be done afterwards.
#pragma once

#include "bridge/core_bridge.h"
#include "core/clock.h"
#include "core/environment.h"
#include "core/events.h"
#include "core/process.h"
#include "core/tasks/outcome.h"
#include "launch/game_events.h"
#include "profiles/profiles.h"
#include "profiles/running_games.h"
#include "social/playing_activity.h"
#include "social/social_connection.h"
#include "versions/game_log_file.h"

#include <chrono>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

struct StartedGame {
    GameInstance instance;
    std::shared_ptr<Process> process;
    std::shared_ptr<GameLogFile> log;
    std::filesystem::path game_dir;
    std::filesystem::path argument_file; // removed when the game has ended; empty for none
    std::string post_exit_hook;
    std::shared_ptr<bridge::CoreBridgeHandle> bridge; // null for none
};

class GameWatch {
public:
    GameWatch(RunningGames& running, Profiles& profiles, SocialConnection& social,
              ActivityHeartbeat& activity, Events& events, Tasks& tasks, const Clock& clock,
              const Environment& environment);

    /// Puts the game among the running ones, tells the page, and returns. The game goes on when the launcher
    /// ends. Throws when it can't be followed: it is ended then.
    void follow(StartedGame started);

    /// Until all games have ended, with all that is done afterwards. Throws Stopped.
    void wait_for_all(std::stop_token stop);

    using Ending = std::shared_ptr<Outcome<bool>>; // of a task
    /// wait_for_all waits for this task too: one that will start a game again.
    void wait_also_for(Ending task);
    /// Until all is done that follows the end of this game, or the time is over. Throws Stopped.
    void wait_for_aftermath(std::uint32_t pid, std::chrono::milliseconds limit, std::stop_token stop);

private:
    struct Watch {
        std::uint32_t pid = 0; // 0: of no game
        Ending ending;
    };
    using Output = std::size_t (Process::*)(char* into, std::size_t size, std::stop_token stop);

    void forward_game_output(const StartedGame& game, const std::string& stream, Output output,
                             std::stop_token stop);
    void watch_game_process(const StartedGame& game, std::chrono::steady_clock::time_point started_at,
                            const std::vector<Ending>& outputs, std::stop_token stop);
    void update_presence_after_exit(std::stop_token stop);
    void tell(const StartedGame& game, const std::string& status, const std::string& message,
              std::optional<std::int32_t> exit_code = {});

    RunningGames& running_;
    Profiles& profiles_;
    SocialConnection& social_;
    ActivityHeartbeat& activity_;
    Events& events_;
    Tasks& tasks_;
    const Clock& clock_;
    const Environment& environment_;

    std::mutex mutex_; // guards watches_
    std::vector<Watch> watches_;
};
