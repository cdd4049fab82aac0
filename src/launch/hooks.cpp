/*
 * Runs the player's commands before and after a game in a shell and lets launches wait for them.
 * Each hook is announced in a shared list first; the handle that announce() returns stands for its
 * running, and releasing it marks the hook as ended and wakes those who wait. A launch waits for
 * post-exit hooks in its directory, and the player can end the hook that holds it up, which also
 * fails that launch. The mutex guards the list and the two flags, and is not held while waiting
 * for a process or an outcome.
 */
#include "launch/hooks.h"

#include "core/files/folders.h"
#include "core/process.h"
#include "core/tasks/outcome.h"
#include "core/text/text.h"
#include "platform/system_values.h"
#include "versions/download_progress.h"

#include <algorithm>
#include <iostream>

// Shared between the task that runs the hook and those that wait for it or end it. The flags are
// read and changed under the mutex once the hook is in the list; the two outcomes are what other
// threads wait on.
struct Hooks::Hook {
    enum class Time { pre_launch, post_exit } time;
    std::string command;
    std::filesystem::path game_dir;
    std::shared_ptr<void> refuses_work = {};

    bool is_awaited = false;           // by a launch
    bool was_ended = false;            // by the player
    Outcome<std::string> process = {}; // its identity, once it runs; empty when it couldn't be started
    Outcome<bool> ending = {};

    std::string name() const { return time == Time::pre_launch ? "Pre-Launch-Hook" : "Post-Exit-Hook"; }
    Error ended_by_player() const { return Error("Start abgebrochen: Der " + name() + " wurde beendet."); }
};

namespace {

/// When the player ends it.
constexpr std::chrono::seconds time_to_end(5);

} // namespace

// Running them ----------------------------------------------------------------------------------------------

void Hooks::run(Hook& hook, std::stop_token stop,
                const std::function<void(const std::string& process)>& has_started) {
    // The player's own shell if the environment names one, otherwise the system's. The command is
    // passed as one argument, so the shell does the splitting and quoting.
    const std::string shell = environment_.get("SHELL");
    Process::Options options;
    options.arguments = {shell.empty() ? std::string(this_system.shell) : shell,
                         std::string(this_system.shell_option), hook.command};
    options.folder = hook.game_dir;
    options.variables = environment_.variables;
    options.output = Process::Stream::pipe;
    options.errors = Process::Stream::output;
    options.is_read_on = true;
    Process process(options);
    // Published before the output is read, because end_awaited_hook() may already be waiting for
    // the identity.
    hook.process.set(process.identity());
    if (has_started) has_started(process.identity());

    std::optional<Process::Exit> exit;
    try {
        exit = process.wait_and_read([](std::string_view text) { std::cerr << text; }, {}, stop);
    } catch (const Stopped&) {
        // Only a pre-launch hook ends with the launcher. A post-exit hook goes on, and its noted
        // identity lets the next launcher wait for it.
        if (hook.time == Hook::Time::pre_launch) process.terminate();
        throw;
    }
    if (exit->code != 0)
        throw Error(hook.name() + " fehlgeschlagen: exit code: " + std::to_string(exit->code));
}

void Hooks::run_pre_launch_hook(const std::string& command, const std::filesystem::path& game_dir,
                                std::stop_token stop) {
    if (trim(command).empty()) return;
    const auto hook = std::make_shared<Hook>(Hook::Time::pre_launch, std::string(trim(command)), game_dir);
    hook->is_awaited = true;
    // Held until this function is left, also by an exception; its release is what marks the hook
    // as ended.
    const std::shared_ptr<Hook> announced = announce(hook);
    const auto ensure_not_ended = [&] {
        std::lock_guard lock(mutex_);
        if (hook->was_ended) throw hook->ended_by_player();
    };
    try {
        run(*hook, stop);
    } catch (const Error&) {
        // A hook that the player ended usually fails with some exit code. The message that he
        // ended it takes the place of that one.
        ensure_not_ended();
        throw;
    }
    ensure_not_ended(); // it may have ended well all the same
}

std::shared_ptr<Hooks::Hook> Hooks::announce_post_exit_hook(const std::string& command,
                                                            const std::string& profile_id,
                                                            const std::filesystem::path& game_dir,
                                                            const std::string& process) {
    if (trim(command).empty()) return nullptr;
    const auto hook = std::make_shared<Hook>(Hook::Time::post_exit, std::string(trim(command)), game_dir);
    hook->refuses_work = games_.begin_post_exit_hook(profile_id);
    // The hook is already running, started by an earlier launcher. With the identity set,
    // run_post_exit_hook() only waits for it.
    if (!process.empty()) hook->process.set(process);
    return announce(hook);
}

void Hooks::run_post_exit_hook(Hook& hook, std::stop_token stop,
                               const std::function<void(const std::string& process)>& has_started) {
    // A process taken over from an earlier launcher is not started again, and its exit code isn't
    // looked at. If it can't be found any more, the hook counts as done.
    if (!hook.process.is_set())
        run(hook, stop, has_started);
    else if (std::optional<Process> process = Process::find(*hook.process.wait(stop)))
        process->wait(stop);
}

// Waiting for them ------------------------------------------------------------------------------------------

/// Gives what is held until the hook has ended.
std::shared_ptr<Hooks::Hook> Hooks::announce(std::shared_ptr<Hook> hook) {
    std::lock_guard lock(mutex_);
    std::erase_if(hooks_, [](const auto& other) { return other->ending.is_set(); });
    hooks_.push_back(hook);
    // The handle owns nothing itself: its deleter holds the real hook and reports the end instead
    // of deleting. The empty identity frees whoever waits for a process that never came to run.
    // The profile is released before the end is reported, so those who wake find it free.
    return {hook.get(), [hook](Hook*) {
                hook->process.set("");
                hook->refuses_work.reset();
                hook->ending.set(true);
            }};
}

void Hooks::wait_for_post_exit_hook(const std::filesystem::path& game_dir, std::stop_token stop) {
    // Looks again after each hook, since another may have been announced for the directory
    // meanwhile.
    for (;;) {
        std::shared_ptr<Hook> running;
        {
            std::lock_guard lock(mutex_);
            for (const auto& hook : hooks_) {
                if (hook->time == Hook::Time::post_exit && !hook->ending.is_set() &&
                    is_same_folder(hook->game_dir, game_dir))
                    running = hook;
            }
            if (!running) return;
            // Set under the same lock that found the hook still open. From here on
            // end_awaited_hook() can find it.
            running->is_awaited = true;
        }
        emit_download_progress(events_, {"launch", post_exit_hook_runs, 0, 0, 100});
        running->ending.wait(stop);
        if (stop.stop_requested()) throw Stopped(); // the hook's watch ends then, not the hook
        std::lock_guard lock(mutex_);
        if (running->was_ended) throw running->ended_by_player();
    }
}

bool Hooks::end_awaited_hook(const std::filesystem::path& game_dir, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    const auto found = std::ranges::find_if(hooks_, [&](const auto& hook) {
        return hook->is_awaited && !hook->ending.is_set() && is_same_folder(hook->game_dir, game_dir);
    });
    if (found == hooks_.end()) return false;
    const std::shared_ptr<Hook> hook = *found;
    // Set before the process is ended, so that the launch which wakes up sees it and fails instead
    // of going on.
    hook->was_ended = true;
    // Released before waiting: the launch needs this mutex to see that its hook was ended, and
    // other hooks need it to be announced.
    lock.unlock();
    if (std::optional<Process> process = Process::find(*hook->process.wait(stop))) {
        process->terminate();
        // Asked to end first, and killed if it still runs after five seconds.
        if (!process->wait(stop, time_to_end)) process->kill();
    }
    hook->ending.wait(stop);
    return true;
}
