// Where a server pack waits for the game's end: ".torvane/server-sync-<uuid>" in the game directory.
//
//   mods/..., config/...   the files that are to be installed, at their targets
//   manifest.json
//   journal.json           from before the first change of the profile until after the last
//   backup/                what the installation has moved out of the profile
//
// Only a backup outlasts the sync, with the manifest that it made way for.
#pragma once

#include "core/files/descriptor.h"
#include "core/files/file_digests.h"

namespace servers {

/// One change of the profile.
struct InstallJournalEntry {
    std::string target;              // a pack target, or one of the two files of the binding
    bool movedExisting = false;      // a file stands there, which goes into the backup
    std::optional<std::string> hash; // of what is written there; none for a removal
};

class StagingFolder {
public:
    /// Makes a new one. Throws the text for the user.
    explicit StagingFolder(const std::filesystem::path& game_dir);
    StagingFolder(const StagingFolder&) = delete;
    ~StagingFolder();

    const std::filesystem::path& path() const { return path_; }
    std::filesystem::path backup_of(std::string_view target) const;

    /// Makes the backup's folder, which works once, and puts the journal on the disk.
    void begin_installation(const std::vector<InstallJournalEntry>& journal) const;
    /// From now on nothing is undone.
    void finish_installation() const;

    /// Takes back what the journal tells, as far as it was done; it may be cut off and repeated. Nothing is
    /// deleted or overwritten but what the pack wrote.
    /// Throws when a file can't be put back: the journal stays then.
    void undo_installation(FileDigests& digests) const;

    /// Undoes and clears away the syncs of a launcher that was killed. For whoever has the directory's turn.
    static void recover_all(const std::filesystem::path& game_dir, FileDigests& digests);

private:
    StagingFolder(std::filesystem::path game_dir, std::filesystem::path path, Descriptor lock);
    void undo(const InstallJournalEntry& entry, FileDigests& digests) const;
    void clear_away() const;

    std::filesystem::path game_dir_, path_;
    Descriptor lock_; // on the folder: one that nobody holds is left over
};

} // namespace servers
