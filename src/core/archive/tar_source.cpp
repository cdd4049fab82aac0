/*
 * Reads tar archives, plain or compressed, one entry after another. The first bytes of the file
 * choose a function that wraps the file's bytes in an unpacking stream, and a LibraryArchive
 * parses the tar format from that stream. The stream only runs forward, so going back means
 * building the whole chain anew over the same descriptor. After next() or find() has returned an
 * entry, read() gives the content of that entry until the following call of either.
 */
#include "core/archive/archive_source.h"
#include "core/archive/library_archive.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace {

using Unpack = std::unique_ptr<ByteStream> (*)(std::unique_ptr<ByteStream>);

/// How to unpack the tar archive that begins with these bytes; nothing when they don't begin one.
Unpack unpacking_of(std::string_view start) {
    if (start.starts_with("PK\3\4")) return nullptr; // a ZIP, whatever it holds further on
    if (start.starts_with("\x1f\x8b")) return unpack_gzip;
    if (start.starts_with("BZh")) {
        // Without captures, the lambda turns into the plain function pointer that Unpack is.
        return [](auto packed) { return unpack_by_filter(std::move(packed), ARCHIVE_FILTER_BZIP2); };
    }
    if (start.starts_with("\xfd\x37zXZ")) {
        return [](auto packed) { return unpack_by_filter(std::move(packed), ARCHIVE_FILTER_XZ); };
    }
    if (start.starts_with("\x28\xb5\x2f\xfd")) {
        return [](auto packed) { return unpack_by_filter(std::move(packed), ARCHIVE_FILTER_ZSTD); };
    }
    constexpr std::size_t magic_position = 257;
    // The size is tested first because substr() throws when its position lies past the end, as it
    // would in a file of 100 bytes.
    if (start.size() > magic_position && start.substr(magic_position).starts_with("ustar")) {
        return [](auto plain) { return plain; };
    }
    return nullptr;
}

class TarSource : public ArchiveSource {
public:
    TarSource(std::shared_ptr<const Descriptor> file, Unpack unpack, std::stop_token stop)
        : file_(std::move(file)), unpack_(unpack), stop_(std::move(stop)) {
        // Needs file_, unpack_ and stop_, so it can't come before they are set.
        rewind();
    }

    std::optional<ArchiveEntry> next() override {
        left_ = 0;
        in_last_hole_ = false;
        while (archive_entry* const found = archive_->next()) {
            ArchiveEntry entry = describe(found);
            // Entries without a size, such as links and folders, count as 0, so read() adds no
            // zeros for them.
            left_ = entry.size.value_or(0);
            // The folder that was packed stands in some archives itself.
            if (entry.name != ".") return entry;
        }
        archive_->read_to_end();
        return std::nullopt;
    }

    // Searches from the start each time, wherever the source stood, and stops at the first entry
    // of that name. On success read() gives its content; on failure the source has been read to
    // its end.
    std::optional<ArchiveEntry> find(std::string_view name) override {
        rewind();
        std::optional<ArchiveEntry> entry = next();
        while (entry && entry->name != name) entry = next();
        return entry;
    }

    std::size_t read(char* into, std::size_t size) override {
        // Once the library has reported the end of the data it isn't asked again, and the rest of
        // the entry is zeros. With a size of 10000, of which the library gives 4096 bytes, calls
        // with room for 4096 return 4096 bytes of data, then 4096 and 1808 zeros, then 0.
        std::size_t count = in_last_hole_ ? 0 : archive_->read(into, size);
        in_last_hole_ = count == 0;
        if (in_last_hole_) {
            // The library doesn't fill the hole that a sparse file ends with.
            count = static_cast<std::size_t>(std::min<std::uint64_t>(size, left_));
            std::fill_n(into, count, '\0');
        }
        // Limited to left_ because the number is unsigned: an entry whose size isn't set starts at
        // 0 and would wrap around.
        left_ -= std::min<std::uint64_t>(count, left_);
        return count;
    }

    // Starts at the first entry with an unpacking chain of its own; only the descriptor is shared.
    std::unique_ptr<ArchiveSource> another() const override {
        return std::make_unique<TarSource>(file_, unpack_, stop_);
    }

private:
    void rewind() {
        const int file = file_->number();
        archive_ = std::make_unique<LibraryArchive>(
            unpack_(std::make_unique<FileStretch>(file, 0, file_length(file), stop_)));
        // The format has to be known before the first next(), which opens the archive.
        archive_read_support_format_tar(archive_->handle());
    }

    static ArchiveEntry describe(archive_entry* found) {
        const auto text = [](const char* bytes) { return archive_name(bytes != nullptr ? bytes : ""); };
        ArchiveEntry entry;
        entry.name = text(archive_entry_pathname(found));
        if (entry.name.ends_with('/')) entry.name.pop_back();
        entry.modified_at = archive_entry_mtime(found);

        const auto type = archive_entry_filetype(found);
        // Asked before the type, since a hard link can also carry the type of a regular file.
        if (const char* const same_file = archive_entry_hardlink(found)) {
            // Named from the archive's root; links are named from where they stand.
            entry.kind = ArchiveEntry::Kind::link;
            // With "a/b/file" as the target and "a/c/link" as the entry, this gives "../b/file".
            entry.link_target =
                fs::path(text(same_file)).lexically_relative(fs::path(entry.name).parent_path());
        } else if (type == AE_IFLNK) {
            entry.kind = ArchiveEntry::Kind::link;
            entry.link_target = text(archive_entry_symlink(found));
        } else if (type == AE_IFDIR) {
            entry.kind = ArchiveEntry::Kind::folder;
        } else if (type == AE_IFREG) {
            entry.executable = (archive_entry_perm(found) & 0111) != 0;
            if (archive_entry_size_is_set(found)) entry.size = archive_entry_size(found);
        } else {
            entry.kind = ArchiveEntry::Kind::other;
        }
        return entry;
    }

    std::shared_ptr<const Descriptor> file_; // read by position alone
    Unpack unpack_;
    std::stop_token stop_;
    std::uint64_t left_ = 0; // of the entry
    bool in_last_hole_ = false;
    std::unique_ptr<LibraryArchive> archive_;
};

} // namespace

// Takes the descriptor over only when the start is recognized; otherwise the caller's file is left
// as it was, for another format to try. For a compressed file the compression's signature is
// enough: no tar header is looked for inside.
std::unique_ptr<ArchiveSource> open_if_tar(Descriptor& file, std::stop_token stop) {
    constexpr std::uint64_t header = 512;
    const std::string start = read_stretch(file.number(), 0, std::min(header, file_length(file.number())));
    const Unpack unpack = unpacking_of(start);
    if (unpack == nullptr) return nullptr;
    return std::make_unique<TarSource>(std::make_shared<Descriptor>(std::move(file)), unpack, stop);
}
