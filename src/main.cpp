#include "app/launcher.h"
#include "app/page.h"
#include "core/standard_error.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <iostream>
#include <unistd.h>

namespace {

/// Where we were started without a stream, the first file that we open would take its number, and what is
/// meant for the page would be written into that file.
void fill_missing_streams() {
    int opened;
    do opened = open("/dev/null", O_RDWR);
    while (opened >= 0 && opened <= STDERR_FILENO);
    close(opened);
}

/// Asked to end, we end as if the page had left: what is under way is finished first, such as a renewal of
/// tokens whose old ones are spent. Asked again, we end at once.
void end_like_the_page() {
    struct sigaction action {};
    // Whichever thread gets the signal, the main one has to leave its input, and finds nothing more there.
    action.sa_handler = [](int signal) {
        const int before = errno;
        if (gettid() != getpid()) {
            tgkill(getpid(), getpid(), signal);
        } else {
            std::signal(signal, SIG_DFL);
            const int nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
            if (nothing >= 0) dup2(nothing, STDIN_FILENO);
        }
        errno = before;
    };
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        struct sigaction given {};
        sigaction(signal, nullptr, &given);
        if (given.sa_handler != SIG_IGN) sigaction(signal, &action, nullptr);
    }
}

} // namespace

int main(int count, char** arguments) {
    fill_missing_streams();
    drop_unread_errors();
    // A page that has gone is noticed where it is written to.
    std::signal(SIGPIPE, SIG_IGN);
    // Ended programs must tell their exit codes, whatever we were started with.
    std::signal(SIGCHLD, SIG_DFL);
    const std::vector<std::string> words(arguments + 1, arguments + count);
    const bool single_call = (words.size() == 2 || words.size() == 3) && words[0] == "call";
    if (!words.empty() && !single_call && words != std::vector<std::string>{"--autostart"}) {
        std::cerr << "torvane-launcher                      answers the calls on its standard input\n"
                     "torvane-launcher call COMMAND [ARGS]  runs one command\n";
        return 1;
    }
    try {
        Launcher launcher(Environment::of_process(), std::filesystem::read_symlink("/proc/self/exe"));
        if (single_call) {
            launcher.resume_games();
            run_single_call(
                launcher.commands(), launcher.events(), words[1], words.size() == 3 ? words[2] : "{}",
                [&] { launcher.wait_for_work(); }, STDOUT_FILENO, STDERR_FILENO);
        } else {
            end_like_the_page();
            const auto begin_work = [&] {
                launcher.resume_games();
                launcher.resume_activity();
                launcher.resume_downloads();
            };
            serve_page(launcher.commands(), launcher.events(), launcher.tasks(), begin_work, STDIN_FILENO,
                       STDOUT_FILENO, [&] { return launcher.exit_requested(); });
        }
        return 0;
    } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return 1;
    }
}
