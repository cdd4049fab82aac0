#include "launch/hooks.h"

#include "core/error.h"
#include "core/text/text.h"
#include "platform/system_values.h"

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
    options.output = Process::Stream::standard_error;
    Process process(options);
    if (has_started) has_started(process);
    std::optional<Process::Exit> exit;
    try {
        exit = process.wait(stop);
    } catch (const Stopped&) {
        if (hook == Hook::pre_launch) process.terminate();
        throw;
    }
    if (exit->code != 0) {
        throw Error(std::string(hook == Hook::pre_launch ? "Pre-Launch-Hook" : "Post-Exit-Hook") +
                    " fehlgeschlagen: exit code: " + std::to_string(exit->code));
    }
}
