#include "platform/desktop.h"

#include "core/error.h"
#include "core/process.h"

void Desktop::open_with_system(const std::filesystem::path& path) const {
    if (path.empty()) throw SystemError(ENOENT);
    Process::Options options;
    // An absolute path is never taken for an option.
    options.arguments = {"xdg-open", std::filesystem::absolute(path)};
    options.variables = environment_.variables;
    // The program that opens the path inherits the streams and outlives us, so none of them is a pipe.
    options.errors = Process::Stream::nothing;
    Process opener(options);

    // On some desktops the opener stays as long as the program it started.
    std::optional<Process::Exit> exit = opener.wait({}, std::chrono::seconds(5));
    if (!exit || exit->code == 0) return;
    constexpr int no_such_file = 2;
    if (exit->code == no_such_file) throw SystemError(ENOENT);
    throw Error("Kein Programm konnte den Pfad öffnen");
}
