#include "platform/user_folders.h"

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
    folders.temporary = folder_of(environment, "TMPDIR", "/tmp");
    return folders;
}
