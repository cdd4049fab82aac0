/*
 * Recognises files that hold tokens by their place on the disk and by their name. The constructor
 * notes device and inode of the launcher's own secret files and of matching files in each
 * profile's game directory and its ".torvane" folder. The checks then compare a file with that
 * set, so a renamed hard link is still found.
 */
#include "profiles/token_files.h"

#include "core/files/folders.h"
#include "profiles/file_rules.h"

#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

bool is_named_as_one(const fs::path& file) {
    const std::string name = file.filename();
    return name.starts_with(argument_file_prefix) ||
           (file.parent_path().filename() == ".torvane" && name.find("session") != std::string::npos);
}

// stat follows links, so a symbolic link gives the place of its target. Nothing when the file
// can't be reached.
std::optional<std::pair<std::uint64_t, std::uint64_t>> place_of(const fs::path& file) {
    struct stat status {};
    if (stat(file.c_str(), &status) != 0) return std::nullopt;
    return std::pair(status.st_dev, status.st_ino);
}

} // namespace

TokenFiles::TokenFiles(Profiles& profiles) {
    const UserFolders& folders = profiles.user_folders();
    std::vector<fs::path> files = {folders.launcher_data_dir() / "vault.dat",
                                   folders.launcher_data_dir() / "vault.key", folders.secret_file()};
    for (const Profile& profile : profiles.load_profile_store().profiles) {
        const fs::path game_dir = profiles.resolve_profile_game_dir(profile);
        for (const fs::path& folder : {game_dir, game_dir / ".torvane"}) {
            std::error_code error;
            // A folder that is missing or can't be read sets the error and is passed over.
            for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
                 entry.increment(error)) {
                if (is_named_as_one(entry->path())) files.push_back(entry->path());
            }
        }
    }
    for (const fs::path& file : files) {
        // Not all of the listed files need exist; those without a place are left out.
        if (const auto place = place_of(file)) places_.insert(*place);
    }
}

bool TokenFiles::contains(const fs::path& file) const {
    const auto place = place_of(file);
    // By its name too: a renewal or a launch may have written one since they were noted.
    return place && (places_.contains(*place) || is_named_as_one(resolve_links(file)));
}

void TokenFiles::refuse(const fs::path& file) const {
    if (contains(file)) throw Error(std::string(secrets_stay_here));
}

void TokenFiles::refuse_to_pack(const fs::path& file) const {
    // Tokens are refused first, then files whose bare name marks them as the user's own.
    refuse(file);
    if (is_for_the_user_alone(file.filename().native())) throw Error(std::string(secrets_stay_here));
}
