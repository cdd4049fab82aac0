// Follows started games to their end: passes their output on, books the time they were played, and does what
// is to be done afterwards. What a launcher that ends leaves undone, the next one does.
#pragma once

#include "bridge/core_bridge.h"
#include "core/files/json_store.h"
#include "core/process.h"
#include "core/tasks/outcome.h"
#include "launch/game_events.h"
#include "launch/hooks.h"
#include "launch/left_games.h"
#include "platform/foundation.h"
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

    // The watch sets the rest.
    std::string identity; // of the process
    std::chrono::steady_clock::time_point started_at = {};
    bool by_earlier_launcher = false; // nobody hears what it prints or learns its exit code
    std::string hook_process;         // the identity of a hook that an earlier launcher has started
};

class GameWatch {
public:
    GameWatch(Foundation& base, RunningGames& running, Profiles& profiles, SocialConnection& social,
              ActivityHeartbeat& activity, Hooks& hooks);

    /// Puts the game among the running ones, tells the page, and returns. The game goes on when the launcher
    /// ends, also during this call. Throws when it can't be followed: it is ended then.
    void follow(StartedGame started);

    /// Follows the games again that earlier launchers have started, and goes on after those that have ended
    /// since. Before the first command, so that nobody touches a world that is being played.
    void follow_left_games();

    /// Until all games that this launcher has started have ended, with all that is done afterwards. Throws
    /// Stopped.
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
    struct End {
        std::optional<std::int32_t> exit_code = {};
        bool has_crashed = false;
        std::string message;
        std::chrono::seconds played = {};
    };
    using Output = std::size_t (Process::*)(char* into, std::size_t size, std::stop_token stop);

    Ending watch(std::shared_ptr<const StartedGame> game, std::vector<Ending> outputs);
    void leave_for_next_launcher(const StartedGame& game);
    void forget_left_game(const StartedGame& game);
    void follow_left_game(const LeftGame& left);
    void forward_game_output(const StartedGame& game, const std::string& stream, Output output,
                             std::stop_token stop);
    void watch_game_process(const StartedGame& game, const std::vector<Ending>& outputs,
                            std::stop_token stop);
    End wait_for_end(const StartedGame& game, std::stop_token stop);
    std::shared_ptr<Hooks::Hook> announce_post_exit_hook(const StartedGame& game);
    void finish(const StartedGame& game, const End& end, std::shared_ptr<Hooks::Hook> hook,
                std::stop_token stop);
    void update_presence_after_exit(std::stop_token stop);
    void tell(const StartedGame& game, const std::string& status, const std::string& message,
              std::optional<std::int32_t> exit_code = {});

    Foundation& base_;
    RunningGames& running_;
    Profiles& profiles_;
    SocialConnection& social_;
    ActivityHeartbeat& activity_;
    Hooks& hooks_;
    const JsonStore<std::vector<LeftGame>> left_;

    std::mutex mutex_; // guards what follows
    std::vector<Watch> watches_;
};
