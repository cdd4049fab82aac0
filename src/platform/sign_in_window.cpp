#include "platform/sign_in_window.h"

#include "core/error.h"
#include "core/process.h"

namespace {

constexpr const char* not_opened = "Microsoft-Anmeldefenster konnte nicht geöffnet werden.";

/// The window's program, which ends with this and takes its helpers along.
struct WindowProgram {
    Process process;
    ~WindowProgram() { process.kill(); }
};

Process start(const Process::Options& options) {
    try {
        return Process(options);
    } catch (const SystemError&) {
        throw Error(not_opened);
    }
}

void show(const Process::Options& options, std::string address, const NavigationCheck& check,
          std::stop_token stop) {
    WindowProgram window{start(options)};
    std::erase(address, '\n'); // as browsers do, and a second line would be an answer
    window.process.write_input(address + "\n");

    // It asks one question at a time, a line each.
    bool has_asked = false;
    std::string question;
    char piece[4096];
    while (const std::size_t size = window.process.read_output(piece, sizeof piece, stop)) {
        question.append(piece, size);
        if (!question.ends_with('\n')) continue;
        question.pop_back();
        has_asked = true;
        const Navigation answer = check(question);
        if (answer == Navigation::last) return;
        window.process.write_input(answer == Navigation::allowed ? "yes\n" : "no\n");
        question.clear();
    }
    if (window.process.wait(stop)->code == 0) throw Error("Microsoft-Anmeldung abgebrochen.");
    throw Error(has_asked ? "Microsoft-Anmeldefenster wurde beendet." : not_opened);
}

} // namespace

SignInWindow sign_in_window(const Environment& environment, const std::filesystem::path& launcher_program) {
    Process::Options options;
    options.arguments = {launcher_program.parent_path() / "torvane-sign-in-window"};
    options.variables = environment.variables;
    options.input = options.output = Process::Stream::pipe;
    return [options](const std::string& address, const NavigationCheck& check, std::stop_token stop) {
        show(options, address, check, std::move(stop));
    };
}
