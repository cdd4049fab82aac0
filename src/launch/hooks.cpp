#include "launch/hooks.h"

#include "core/error.h"
#include "core/text/text.h"
#include "platform/system_values.h"

#include <poll.h>
#include <unistd.h>

#include <climits>
#include <iostream>

namespace {

/// Passes on what a hook prints. The hook doesn't wait for whoever hears us: what finds no room for a second
/// is lost, with all that follows until there is room again.
class HookOutput {
public:
    void pass_on(std::string_view text) {
        pollfd room{STDERR_FILENO, POLLOUT, 0};
        while (!text.empty()) {
            const bool has_room = poll(&room, 1, patience_) > 0;
            patience_ = has_room ? 1000 : 0;
            if (!has_room) return;
            const std::string_view piece = text.substr(0, PIPE_BUF); // fits when a pipe takes anything
            std::cerr << piece;
            text.remove_prefix(piece.size());
        }
    }

private:
    int patience_ = 1000; // in milliseconds
};

} // namespace

void run_hook(Hook hook, const std::string& command, const std::filesystem::path& folder,
              const Environment& environment, std::stop_token stop,
              const std::function<void(const Process&)>& has_started) {
    const std::string_view trimmed = trim(command);
    if (trimmed.empty()) return;
    const std::string shell = environment.get("SHELL");
    Process::Options options;
    options.arguments = {shell.empty() ? std::string(this_system.shell) : shell,
                         std::string(this_system.shell_option), std::string(trimmed)};
    options.folder = folder;
    options.variables = environment.variables;
    options.output = Process::Stream::pipe;
    options.errors = Process::Stream::output;
    options.is_read_on = true;
    Process process(options);
    if (has_started) has_started(process);
    HookOutput output;
    std::optional<Process::Exit> exit;
    try {
        exit = process.wait_and_read([&](std::string_view text) { output.pass_on(text); }, {}, stop);
    } catch (const Stopped&) {
        if (hook == Hook::pre_launch) process.terminate();
        throw;
    }
    if (exit->code != 0) {
        throw Error(std::string(hook == Hook::pre_launch ? "Pre-Launch-Hook" : "Post-Exit-Hook") +
                    " fehlgeschlagen: exit code: " + std::to_string(exit->code));
    }
}
