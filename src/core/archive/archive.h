// ZIP and tar archives, entry by entry: nothing is held in memory whole. Names come out as the archive has
// them; whoever writes them to the disk passes them through path_inside first.
#pragma once

#include <cstdint>
#include <ctime>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

struct ArchiveEntry {
    enum class Kind { file, folder, link, other };
    std::string name; // "/" separates; without the "/" that ends a folder's name
    Kind kind = Kind::file;
    std::optional<std::uint64_t> size; // as the archive claims it
    std::string link_target;
    bool executable = false;
    std::time_t modified_at = 0;
};

class ArchiveSource;

/// Throws Error when the archive is damaged or none, and Stopped from wherever it reads.
class ArchiveReader {
public:
    /// A ZIP archive, of whatever method.
    explicit ArchiveReader(const std::filesystem::path& path, std::stop_token stop = {});
    /// That or a tar archive, plain or packed, as Java runtimes come.
    static ArchiveReader zip_or_tar(const std::filesystem::path& path, std::stop_token stop = {});
    ArchiveReader(ArchiveReader&&) noexcept;
    ~ArchiveReader();

    /// A second reader of the same file, at its start, for another thread. Costs next to nothing in a ZIP.
    ArchiveReader another() const;

    /// The next entry; nothing at the end. What was not read of the last one is passed over.
    std::optional<ArchiveEntry> next();
    /// Goes to the entry of that name, wherever the reader stands; in a ZIP, to the last of several. Nothing
    /// when there is none. Costs next to nothing in a ZIP; a tar is read from its start.
    std::optional<ArchiveEntry> find(std::string_view name);

    /// Reads on in the entry; 0 at its end. Throws when its checksum is wrong.
    std::size_t read(char* into, std::size_t size);
    /// The entry's whole content; throws when it is longer than `limit`.
    std::string read_all(std::size_t limit);
    /// Writes the entry to a new file, at most `limit` bytes, and hands each piece to `seen` on the way.
    void extract_to(const std::filesystem::path& target, std::uint64_t limit, std::stop_token stop = {},
                    const std::function<void(std::string_view piece)>& seen = {});

private:
    explicit ArchiveReader(std::unique_ptr<ArchiveSource> source);

    std::unique_ptr<ArchiveSource> source_;
};

/// Writes a ZIP archive beside its target and renames it into place when it is finished; dropped before that,
/// it leaves nothing behind. Names are UTF-8.
///
/// Other threads pack while the caller reads on: a call may return before its entry is written, and what goes
/// wrong with it then is thrown by a later call, at the latest by finish().
class ZipWriter {
public:
    enum class Method { stored, deflated };

    /// All entries get the time `modified_at`; without one, files keep theirs.
    explicit ZipWriter(const std::filesystem::path& target, std::optional<std::time_t> modified_at = {});
    ZipWriter(const ZipWriter&) = delete;
    ~ZipWriter();

    void add_bytes(std::string_view name, std::string_view bytes, Method method = Method::deflated);
    /// Streams the file; `seen` gets each piece on the way, for a running digest, on the caller's thread.
    void add_file(std::string_view name, const std::filesystem::path& file, Method method = Method::deflated,
                  std::stop_token stop = {}, const std::function<void(std::string_view piece)>& seen = {});

    /// Writes the directory, flushes the file and renames it over the target.
    void finish();

private:
    struct Target;
    std::unique_ptr<Target> target_;
};
