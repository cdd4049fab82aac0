/*
 * Gives a server pack a locked folder of its own to wait in, and clears that folder away when its
 * owner is done. A folder is made and locked under a lock on its parent, and the clearing of
 * leftovers takes the same parent lock, so where the disk knows locks, a folder that can be locked
 * there has lost its owner. Clearing spares a backup that still holds files, and backups_of finds
 * those again by path.
 */
#include "servers/pack/staging_folder.h"

#include "core/crypto/crypto.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "core/with_text.h"
#include "modpacks/pack_state.h"
#include "servers/pack/server_pack_checks.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace servers {
namespace {

const std::string name_begins = "server-sync-";
constexpr std::string_view backup_folder = "backup";

/// Waits unless `how` has LOCK_NB. A disk that knows no locks is no failure.
Descriptor lock_folder(const fs::path& folder, int how = LOCK_EX) {
    Descriptor opened = open_file(folder, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
    if (flock(opened.number(), how) != 0 && errno == EWOULDBLOCK) throw SystemError(errno);
    return opened;
}

// Empty folders don't count. An error during the walk counts as files held, so that a backup in
// doubt is kept.
bool holds_files(const fs::path& folder) {
    std::error_code error;
    if (!fs::is_directory(fs::symlink_status(folder, error))) return false;
    for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        if (!entry->is_directory(error)) return true;
    }
    return error != std::error_code();
}

} // namespace

StagingFolder::StagingFolder(const fs::path& game_dir)
    : game_dir_(game_dir), path_(path_without_links(game_dir, ".torvane") / (name_begins + random_uuid())) {
    with_text("Pack kann nicht vorbereitet werden", [&] {
        create_folders(path_.parent_path());
        // Else it could be taken for left over before it is locked.
        const Descriptor all = lock_folder(path_.parent_path());
        create_folders(path_);
        lock_ = lock_folder(path_);
    });
}

StagingFolder::StagingFolder(fs::path game_dir, fs::path path, Descriptor lock)
    : game_dir_(std::move(game_dir)), path_(std::move(path)), lock_(std::move(lock)) {}

// The lock is a member and goes after this body, so the folder is still locked while it is
// cleared.
StagingFolder::~StagingFolder() {
    // What stays is tried again at the profile's next launch.
    pass_over_errors([&] { clear_away(); });
}

void StagingFolder::clear_away() const {
    path_without_links(game_dir_, ".torvane/" + path_.filename().native());
    if (!holds_files(path_ / backup_folder)) return remove_folder(path_);
    for (const FolderEntry& entry : list_folder(path_)) {
        if (!is_one_of(entry.name, backup_folder, "manifest.json")) remove_folder(path_ / entry.name);
    }
}

fs::path StagingFolder::backup_of(const fs::path& file) const {
    // Purely textual, so the file must be spelled beneath game_dir_ as the constructor got it.
    // mods/a.jar gets backup/mods/a.jar; the two files named below lose their folders and lie
    // directly in backup.
    const fs::path place = file.lexically_relative(game_dir_);
    const bool is_binding =
        is_one_of(place.native(), stored_manifest_file, modpacks::torvane_pack_state_name);
    return path_without_links(path_ / backup_folder, (is_binding ? place.filename() : place).native());
}

void StagingFolder::make_backup_folder() const {
    with_text("Sicherung kann nicht erstellt werden", [&] {
        // mkdir fails with EEXIST on a second call, so a backup isn't mixed with an earlier one.
        if (mkdir((path_ / backup_folder).c_str(), 0777) != 0) throw SystemError(errno);
    });
}

std::vector<fs::path> StagingFolder::backups_of(const fs::path& game_dir, const std::string& path) {
    std::vector<fs::path> backups;
    pass_over_errors([&] {
        const fs::path parent = path_without_links(game_dir, ".torvane");
        for (const FolderEntry& entry : list_folder(parent)) {
            if (!entry.name.starts_with(name_begins)) continue;
            // One folder that can't be read doesn't hide the backups in the others.
            pass_over_errors([&] {
                const fs::path backup = path_without_links(parent / entry.name / backup_folder, path);
                if (path_exists(backup, Links::not_followed)) backups.push_back(backup);
            });
        }
    });
    return backups;
}

void StagingFolder::clear_left_behind(const fs::path& game_dir) {
    pass_over_errors([&] {
        const fs::path parent = path_without_links(game_dir, ".torvane");
        const Descriptor all = lock_folder(parent);
        for (const FolderEntry& entry : list_folder(parent)) {
            if (!entry.name.starts_with(name_begins)) continue;
            // One that is locked belongs to the game of another profile in this directory.
            pass_over_errors([&] {
                // Throws at once when the lock is held, and the loop goes on to the next folder.
                Descriptor lock = lock_folder(parent / entry.name, LOCK_EX | LOCK_NB);
                // A temporary: its destructor runs at the end of this statement and does the
                // clearing. A backup with files outlasts this too.
                StagingFolder(game_dir, parent / entry.name, std::move(lock));
            });
        }
    });
}

} // namespace servers
