// A program that was started behind wrappers, such as a sandbox, which may give it a session of its own or
// take it along when they end.
#pragma once

#include "core/process.h"

class WrappedProgram {
public:
    /// Finds each process called `name` among those that `wrapper` and its descendants are, or in its group,
    /// and the wrappers around it. What else it has started is left alone. Without one of that name, all that
    /// `wrapper` has started counts as the program, which may be about to begin: that and the whole group are
    /// paused until `terminate`, and the group gets each signal, too.
    WrappedProgram(std::shared_ptr<Process> wrapper, std::string_view name);

    /// Asks the program to end (SIGTERM). Its wrappers end with it.
    void terminate() const;
    /// Ends it and its wrappers (SIGKILL).
    void kill() const;
    /// Until it and `wrapper` have ended. (A sandbox's own process may stay for a browser that was opened in
    /// there.) False when the time was over first; throws Stopped.
    bool wait(std::stop_token stop = {}, std::optional<std::chrono::milliseconds> limit = {}) const;
    /// What the program has written to disks so far; less once a part of it has ended.
    std::uint64_t written_bytes() const;

private:
    bool find(const Process& wrapper, std::string_view name);
    void pause_all_of(std::shared_ptr<Process> wrapper);
    void resume() const;

    std::shared_ptr<Process> group_; // where the program wasn't found by its name
    std::vector<std::string> pids_;  // of the program, to ask the system about it
    // Handles: whoever ends first may take away what the others were found by, and a signal reaches no
    // stranger that has got a number since.
    std::vector<Descriptor> programs_, outermost_, inner_;
};
