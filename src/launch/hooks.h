// The user's own commands around a game: one line for his shell each. They run in the game directory, however
// long that takes, and their output goes to our standard error. A blank command is nothing to run.
#pragma once

#include "core/environment.h"
#include "core/events.h"
#include "profiles/running_games.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <vector>

class Hooks {
public:
    Hooks(const Environment& environment, Events& events, RunningGames& games)
        : environment_(environment), events_(events), games_(games) {}

    /// It ends with the launcher: there will be no game. Throws "Pre-Launch-Hook fehlgeschlagen: exit code:
    /// 3", and an error when the player has ended it.
    void run_pre_launch_hook(const std::string& command, const std::filesystem::path& game_dir,
                             std::stop_token stop);

    /// A hook that runs or is about to.
    struct Hook;
    /// As long as the result is held, launches in this directory wait, and other work on the profile is
    /// refused: the hook may be saving the worlds. Null when there is none to run. `process` is that of one
    /// which an earlier launcher has started.
    std::shared_ptr<Hook> announce_post_exit_hook(const std::string& command, const std::string& profile_id,
                                                  const std::filesystem::path& game_dir,
                                                  const std::string& process);
    /// It goes on without the launcher. `has_started` gets its process's identity. Throws as above.
    void run_post_exit_hook(Hook& hook, std::stop_token stop,
                            const std::function<void(const std::string& process)>& has_started);

    /// For a launch. Throws Stopped, and an error when the player has ended the hook.
    void wait_for_post_exit_hook(const std::filesystem::path& game_dir, std::stop_token stop);

    /// Ends a hook that may hang, and the launch that waits for it: the player decides whether to play
    /// without what it would have done. False when no launch waits for one.
    bool end_awaited_hook(const std::filesystem::path& game_dir, std::stop_token stop);

private:
    std::shared_ptr<Hook> announce(std::shared_ptr<Hook> hook);
    void run(Hook& hook, std::stop_token stop,
             const std::function<void(const std::string& process)>& has_started = {});

    const Environment& environment_;
    Events& events_;
    RunningGames& games_;

    std::mutex mutex_; // guards the list, and what changes in its hooks
    std::vector<std::shared_ptr<Hook>> hooks_;
};
