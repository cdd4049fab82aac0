#include "platform/sign_in_window.h"

#include "core/error.h"
#include "core/process.h"

#include <iostream>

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
    std::optional<Navigation> answer;
    std::string question;
    const auto answer_question = [&](std::string_view piece) {
        question += piece;
        if (answer == Navigation::last || !question.ends_with('\n')) return;
        question.pop_back();
        answer = check(question);
        question.clear();
        if (answer == Navigation::last) return window.process.kill();
        window.process.write_input(answer == Navigation::allowed ? "yes\n" : "no\n");
    };
    const auto pass_on_errors = [](std::string_view piece) { std::cerr << piece; };
    const Process::Exit exit = *window.process.wait_and_read(answer_question, pass_on_errors, stop);
    if (answer == Navigation::last) return;
    if (exit.code == 0) throw Error("Microsoft-Anmeldung abgebrochen.");
    throw Error(answer ? "Microsoft-Anmeldefenster wurde beendet." : not_opened);
}

} // namespace

SignInWindow sign_in_window(const Environment& environment, const std::filesystem::path& launcher_program) {
    Process::Options options;
    options.arguments = {launcher_program.parent_path() / "torvane-sign-in-window"};
    options.variables = environment.variables;
    // Nobody may be reading our own standard error. Written to directly, it would hold up the window.
    options.input = options.output = options.errors = Process::Stream::pipe;
    return [options](const std::string& address, const NavigationCheck& check, std::stop_token stop) {
        show(options, address, check, std::move(stop));
    };
}
