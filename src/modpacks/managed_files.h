// Tells the pack's files from the user's while a Modrinth or CurseForge modpack is updated. The pack owns the
// plain files that an earlier version wrote, except those in a world. Everything else is the user's: it is
// neither replaced nor deleted, and never becomes the pack's.
#pragma once

#include <filesystem>
#include <mutex>
#include <set>
#include <string>
#include <vector>

namespace modpacks {

class ManagedFiles {
public:
    ManagedFiles(std::filesystem::path game_dir, const std::vector<std::string>& old_paths);

    /// The new version has a file at this path. False when one of the user's lies there. All paths are
    /// claimed before the first is written.
    bool claim(const std::string& path);
    /// Ask just before writing: the user or the game may have made a file there since the path was claimed,
    /// and that one is kept. From any thread.
    bool may_write(const std::string& path);
    /// From any thread.
    void note_written(const std::string& path);

    /// Removes the old version's files that lie where the new one has a folder.
    void clear_the_way() const;
    /// Removes all that only the old version had, as far as it can. Folders stay.
    void remove_stale_files() const;

    /// What is to be recorded as the pack's: before the writing, when it was broken off, and at its end.
    std::vector<std::string> old_and_claimed() const;
    std::vector<std::string> old_and_written() const;
    std::vector<std::string> new_paths() const;

    std::uint32_t times_written() const { return times_written_; }
    std::uint32_t kept_count() const { return static_cast<std::uint32_t>(kept_.size()); }

private:
    bool is_the_packs(const std::string& path) const;
    void remove_if_stale(const std::string& path) const;

    const std::filesystem::path game_dir_;
    std::set<std::string> old_;
    std::mutex mutex_; // guards what follows while the files come
    std::set<std::string> claimed_, kept_, written_;
    std::uint32_t times_written_ = 0;
};

} // namespace modpacks
