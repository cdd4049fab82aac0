// The digests of files on the disk: made in one reading, and not again while the file is unchanged.
// Links are followed. Only plain files are read: a folder is refused with SystemError (EISDIR), a pipe or a
// device with SystemError (EINVAL), and neither makes anybody wait.
#pragma once

#include "core/crypto/running_digests.h"
#include "core/tasks/one_at_a_time.h"

#include <atomic>
#include <functional>
#include <map>
#include <set>

/// What the disk says of a file. While it stays the same, so does the content.
struct FileState {
    std::uint64_t device = 0, inode = 0, size = 0;
    std::int64_t modified_at = 0; // in nanoseconds since 1970; any program can set it
    std::int64_t changed_at = 0;  // no program can; a new name or mode moves it, too
    bool operator==(const FileState&) const = default;
};

/// One look, without opening the file. Throws SystemError.
FileState file_state(const std::filesystem::path& path);

/// Digests, and the state of the file that has them.
struct DigestedFile : Digests {
    FileState state;
};

/// Reads the file whatever is remembered of it: for a repair, which doesn't trust the disk. A file that
/// changes meanwhile is read again; one that keeps changing is refused (EBUSY).
/// Throws SystemError or Stopped.
DigestedFile read_digests(const std::filesystem::path& path, WantedDigests wanted, std::stop_token stop = {});

class FileDigests {
public:
    /// Of more files than these, the ones not asked for longest are forgotten. Each takes some 500 bytes.
    explicit FileDigests(std::size_t most_files = 20'000) : most_files_(most_files) {}

    /// At least the wanted digests. The file is read, as by read_digests, only for those that aren't known;
    /// whoever asks for it meanwhile waits for that reading.
    DigestedFile of(const std::filesystem::path& path, WantedDigests wanted, std::stop_token stop = {});

    /// For whoever has just written this file and put it in its place: spares its first reading. Nothing
    /// happens when the file is gone or has another size.
    void remember(const std::filesystem::path& path, const Digests& digests);

    /// What `find` has told of the file; it isn't asked again while the file is unchanged. There is one kind
    /// of names for each file. Throws SystemError, and what `find` throws.
    using Names = std::set<std::string>;
    Names names_in(const std::filesystem::path& path, const std::function<Names()>& find);
    /// The same where nobody needs to be asked; else nothing.
    std::optional<Names> known_names_in(const std::filesystem::path& path);

    /// How often a file had to be read for its digests, for tests and measurements.
    std::uint64_t readings() const { return readings_; }

private:
    struct Entry {
        DigestedFile file;
        std::uint64_t last_use = 0;
        std::optional<Names> names = {};
    };

    DigestedFile recall(const FileState& state);
    void keep(const DigestedFile& file);
    Entry& entry_of(const FileState& state);

    const std::size_t most_files_;
    std::atomic<std::uint64_t> readings_ = 0;
    OneAtATime being_read_;
    std::mutex mutex_; // guards the members below; held for moments only
    std::map<std::pair<std::uint64_t, std::uint64_t>, Entry> by_device_and_inode_;
    std::uint64_t uses_ = 0;
};
