#include "platform/user_folders.h"

#include "core/error.h"
#include "core/files/folders.h"
#include "core/text/text.h"

namespace {

/// The convention has relative folders ignored.
std::filesystem::path folder_of(const Environment& environment, std::string_view variable,
                                const std::filesystem::path& otherwise) {
    std::filesystem::path folder = environment.get(variable);
    return folder.is_absolute() ? folder : otherwise;
}

} // namespace

UserFolders UserFolders::of(const Environment& environment) {
    UserFolders folders;
    folders.home = folder_of(environment, "HOME", ".");
    // Without a home the launcher's folder lies directly below the working directory.
    const bool homeless = folders.home == ".";
    folders.data = folder_of(environment, "XDG_DATA_HOME", homeless ? "." : folders.home / ".local/share");
    folders.settings = folder_of(environment, "XDG_CONFIG_HOME", folders.home / ".config");
    return folders;
}

void UserFolders::ensure_path_not_linked(const std::filesystem::path& path,
                                         const std::filesystem::path& folder) const {
    std::error_code missing;
    const std::filesystem::path data_dir = launcher_data_dir(),
                                given = std::filesystem::absolute(folder, missing);
    for (std::filesystem::path at = std::filesystem::absolute(path, missing);; at = at.parent_path()) {
        if (lies_in(home, at) || lies_in(data_dir, at) || lies_in(given, at))
            return; // and so is everything above it
        const bool may_be_link = at.parent_path() == data_dir && is_folder(at);
        if (!may_be_link && std::filesystem::is_symlink(at, missing)) {
            throw Error("Verknüpfter Pfad wird nicht verändert: " + to_valid_utf8(at.native()));
        }
        if (!at.has_relative_path()) return;
    }
}
