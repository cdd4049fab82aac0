// Notes of changes that are being made, in a folder that only the launcher writes: one file for each change,
// whatever directories it touches. So a killed launcher has changed all of them or none, once each is
// finished.
#pragma once

#include <cstdint>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

/// By which a file is known again, under any name and on disks that number their files anew.
struct KnownFile {
    std::uint64_t size = 0;
    std::int64_t modifiedAt = 0; // in nanoseconds
    bool operator==(const KnownFile&) const = default;
};

struct NotedChange {
    std::string path;
    std::optional<KnownFile> before, after; // none where no file is
    std::string keepAs;                     // where the earlier one is moved to, if it is kept
};

/// What is finished at once, by whoever works in `folder`.
struct NotedPart {
    std::string folder;
    std::vector<NotedChange> changes;
};

struct NotedChanges {
    bool isWritten = false; // all new content; until then, the changes are only cleared away
    std::vector<NotedPart> parts;
};

class ChangeJournals {
public:
    /// Reads what a killed launcher has left. Paths in `data_dir` are noted as they lie in there, since it
    /// may be moved.
    explicit ChangeJournals(std::filesystem::path data_dir);

    /// The folders in which something is left to finish.
    std::vector<std::filesystem::path> unfinished_folders() const;
    /// Makes the changes that were still to come in this folder, or clears away what had only been written
    /// beside the targets. What somebody has changed since stays as it is. What fails holds up nothing, and
    /// is tried again the next time. For whoever alone works in the folder.
    void finish_in(const std::filesystem::path& folder);

    /// The note of one change; gone with this object.
    class Note {
    public:
        explicit Note(const ChangeJournals& journals);
        Note(const Note&) = delete;
        ~Note();
        /// Takes the place of what was noted before.
        void write(const NotedChanges& changes, bool flush) const;
        /// As paths are noted.
        std::string text_of(const std::filesystem::path& path) const;

    private:
        const std::filesystem::path data_dir_, file_;
    };

private:
    struct Left {
        std::filesystem::path file;
        NotedChanges changes;
    };
    std::filesystem::path path_of(const std::string& text) const;
    bool finish(const NotedChange& change, bool is_written) const;

    const std::filesystem::path data_dir_;
    mutable std::mutex mutex_; // guards what follows
    std::vector<Left> left_;
};

// A change writes the new file beside its target, and keeps the earlier one there until all are made.
std::filesystem::path new_beside(const std::filesystem::path& target);
std::filesystem::path old_beside(const std::filesystem::path& target);
void remove_left_beside(const std::filesystem::path& target);

/// On one disk, in one step. Throws SystemError.
void move_file(const std::filesystem::path& from, const std::filesystem::path& to);

/// Nothing where no file is.
std::optional<KnownFile> look_at(const std::filesystem::path& path);
