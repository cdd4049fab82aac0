#include "platform/autostart.h"

#include "core/files/files.h"
#include "core/text/text.h"

namespace {

/// A path as the Exec line takes it: in double quotes, with what is special there escaped.
std::string quoted_for_exec(const std::filesystem::path& program) {
    std::string quoted = "\"";
    for (char c : program.native()) {
        if (c == '"' || c == '`' || c == '$')
            quoted += "\\\\";
        else if (c == '\\')
            quoted += "\\\\\\";
        else if (c == '%')
            quoted += '%';
        quoted += c;
    }
    return quoted + '"';
}

} // namespace

Autostart::Autostart(const UserFolders& folders, std::filesystem::path program)
    : entry_(folders.settings / "autostart/torvane-launcher.desktop"), program_(std::move(program)) {}

bool Autostart::is_enabled() const {
    std::optional<std::string> entry = read_file_if_present(entry_);
    if (!entry) return false;
    // The desktop's own settings switch an entry off by a line in it.
    for (std::string_view line : split_lines(*entry)) {
        if (line == "Hidden=true" || line == "X-GNOME-Autostart-enabled=false") return false;
    }
    return true;
}

void Autostart::enable() const {
    const std::string start = "Exec=" + quoted_for_exec(program_) + " --autostart\n";
    // What the user has added to the entry stays,
    // as long as it starts this program and not one that has moved since.
    if (is_enabled() && read_file(entry_).find(start) != std::string::npos) return;
    write_file_atomic(entry_, "[Desktop Entry]\n"
                              "Type=Application\n"
                              "Name=Torvane Launcher\n" +
                                  start);
}

void Autostart::disable() const {
    std::error_code error;
    std::filesystem::remove(entry_, error);
    if (error) throw SystemError(error.value());
}
