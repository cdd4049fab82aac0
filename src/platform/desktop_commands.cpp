#include "platform/desktop_commands.h"

#include "core/error.h"
#include "core/files/folders.h"

namespace {

/// `name` is the folder's in the error texts.
void open_own_folder(const Desktop& desktop, const std::filesystem::path& folder, const std::string& name) {
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    if (error) throw Error("Konnte " + name + " nicht erstellen: " + SystemError(error.value()).what());
    try {
        desktop.open_with_system(folder);
    } catch (const Error& cause) {
        throw Error("Konnte " + name + " nicht öffnen: " + cause.what());
    }
}

} // namespace

void add_desktop_commands(Commands& commands, const Desktop& desktop, const UserFolders& folders) {
    commands.add("open_path_in_file_manager", {"path"}, [&](std::filesystem::path path) {
        if (!is_folder(path)) {
            std::error_code ignored;
            std::filesystem::create_directories(path.parent_path(), ignored);
        }
        try {
            desktop.open_with_system(path);
        } catch (const Error& cause) {
            throw Error(std::string("Konnte Pfad nicht öffnen: ") + cause.what());
        }
    });
    // What is kept for this machine alone lies in the same folder here.
    commands.add("open_app_cache_dir", {},
                 [&] { open_own_folder(desktop, folders.launcher_data_dir(), "Cache-Verzeichnis"); });
    commands.add("open_app_data_dir", {},
                 [&] { open_own_folder(desktop, folders.launcher_data_dir(), "App-Daten-Verzeichnis"); });
}
