#include "launch/hooks.h"

#include "core/error.h"
#include "core/files/descriptor.h"
#include "core/text/text.h"
#include "platform/system_values.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <iostream>

using namespace std::chrono_literals;

namespace {

/// What a hook prints. A hook may outlive the launcher and whoever hears it: a closed pipe would end it
/// midway, with half of the worlds saved. So it writes to this file, which is passed on to our standard
/// error.
class HookOutput {
public:
    HookOutput() : file_(memfd_create("hook-output", MFD_CLOEXEC)) {
        if (file_.number() < 0) throw SystemError(errno);
    }
    int number() const { return file_.number(); }

    /// What is new, as long as somebody reads it.
    void pass_on() {
        char piece[PIPE_BUF]; // there is room for so much when a pipe takes anything
        pollfd room{STDERR_FILENO, POLLOUT, 0};
        for (ssize_t count; (count = pread(file_.number(), piece, sizeof piece, passed_on_)) > 0;) {
            if (poll(&room, 1, 1000) <= 0) return;
            std::cerr.write(piece, count);
            passed_on_ += count;
            // It takes no memory any more.
            fallocate(file_.number(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0, passed_on_);
        }
    }

private:
    const Descriptor file_;
    off_t passed_on_ = 0;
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
    options.output = Process::Stream::standard_error;
    HookOutput output;
    options.standard_error = output.number();
    Process process(options);
    if (has_started) has_started(process);
    std::optional<Process::Exit> exit;
    try {
        while (!exit) {
            exit = process.wait(stop, 100ms);
            output.pass_on();
        }
    } catch (const Stopped&) {
        if (hook == Hook::pre_launch) process.terminate();
        throw;
    }
    if (exit->code != 0) {
        throw Error(std::string(hook == Hook::pre_launch ? "Pre-Launch-Hook" : "Post-Exit-Hook") +
                    " fehlgeschlagen: exit code: " + std::to_string(exit->code));
    }
}
