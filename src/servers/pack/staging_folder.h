// Where a server pack waits for the game's end: ".torvane/server-sync-<uuid>" in the game directory.
//
//   mods/..., config/...   the files that are to be installed, at their targets
//   manifest.json
//   backup/                what the installation has moved out of the profile
//
// Only a backup outlasts the sync, with the manifest that it made way for.
#pragma once

#include "core/files/descriptor.h"

#include <filesystem>

namespace servers {

class StagingFolder {
public:
    /// Makes a new one. Throws the text for the user.
    explicit StagingFolder(const std::filesystem::path& game_dir);
    StagingFolder(const StagingFolder&) = delete;
    ~StagingFolder();

    const std::filesystem::path& path() const { return path_; }
    /// Where a file of the game directory is kept when the installation replaces it.
    std::filesystem::path backup_of(const std::filesystem::path& file) const;
    /// Works once. Throws the text for the user.
    void make_backup_folder() const;

    /// Where earlier syncs have kept a file of this path, the game directory's.
    static std::vector<std::filesystem::path> backups_of(const std::filesystem::path& game_dir,
                                                         const std::string& path);
    /// Clears away what a killed launcher has left.
    static void clear_left_behind(const std::filesystem::path& game_dir);

private:
    StagingFolder(std::filesystem::path game_dir, std::filesystem::path path, Descriptor lock);
    void clear_away() const;

    std::filesystem::path game_dir_, path_;
    Descriptor lock_; // on the folder: one that nobody holds is left over
};

} // namespace servers
