#include "app/launcher.h"
#include "app/page.h"

#include <csignal>
#include <iostream>
#include <unistd.h>

int main(int count, char** arguments) {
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
            run_single_call(
                launcher.commands(), launcher.events(), words[1], words.size() == 3 ? words[2] : "{}",
                [&] { launcher.wait_for_work(); }, STDOUT_FILENO, STDERR_FILENO);
        } else {
            const auto begin_work = [&] { launcher.resume_downloads(); };
            serve_page(launcher.commands(), launcher.events(), launcher.tasks(), begin_work, STDIN_FILENO,
                       STDOUT_FILENO);
        }
        return 0;
    } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return 1;
    }
}
