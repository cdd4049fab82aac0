#include "platform/desktop_commands.h"

#include "core/error.h"
#include "core/files/folders.h"

namespace {

/// `name` is the folder's in the error texts.
void open_own_folder(const Desktop& desktop, const std::filesystem::path& folder, const std::string& name) {
    with_prefix("Konnte " + name + " nicht erstellen: ", [&] { create_folders(folder); });
    with_prefix("Konnte " + name + " nicht öffnen: ", [&] { desktop.open_with_system(folder); });
}

} // namespace

void add_desktop_commands(Commands& commands, const Desktop& desktop, const UserFolders& folders) {
    commands.add("open_path_in_file_manager", {"path"}, [&](std::filesystem::path path) {
        if (!is_folder(path)) pass_over_errors([&] { create_folders(path.parent_path()); });
        with_prefix("Konnte Pfad nicht öffnen: ", [&] { desktop.open_with_system(path); });
    });
    // What is kept for this machine alone lies in the same folder here.
    commands.add("open_app_cache_dir", {},
                 [&] { open_own_folder(desktop, folders.launcher_data_dir(), "Cache-Verzeichnis"); });
    commands.add("open_app_data_dir", {},
                 [&] { open_own_folder(desktop, folders.launcher_data_dir(), "App-Daten-Verzeichnis"); });
}
