/*
 * Opens a file as a ZIP or tar archive and passes the calls on to the ArchiveSource chosen then,
 * so the format matters at opening and not after. The source also holds the position: next() and
 * find() go to an entry, and read() takes bytes from it. read_all() and extract_to() are loops
 * over read() that count the bytes really unpacked against the caller's limit, and don't rely on
 * the size that the entry claims.
 */
#include "core/archive/archive.h"

#include "core/archive/archive_source.h"
#include "core/error.h"
#include "core/text/text.h"

#include <fcntl.h>
#include <unicode/unistr.h>
#include <unistd.h>

#include <algorithm>
#include <array>

namespace {

[[noreturn]] void too_long() { throw Error("Archiv überschreitet das Größenlimit"); }

} // namespace

// Bytes that are valid UTF-8 are kept as they are, even if a DOS program wrote them. A lone 0x81
// is not valid and becomes "ü", its meaning in code page 437.
std::string archive_name(std::string_view bytes) {
    if (is_valid_utf8(bytes)) return std::string(bytes);
    std::string name;
    icu::UnicodeString(bytes.data(), static_cast<std::int32_t>(bytes.size()), "ibm-437").toUTF8String(name);
    return name;
}

// Without O_NONBLOCK a pipe would keep us waiting for its writer.
ArchiveReader::ArchiveReader(const std::filesystem::path& path, std::stop_token stop)
    : source_(open_zip(open_file(path, O_RDONLY | O_NONBLOCK), std::move(stop))) {}

ArchiveReader ArchiveReader::zip_or_tar(const std::filesystem::path& path, std::stop_token stop) {
    Descriptor file = open_file(path, O_RDONLY | O_NONBLOCK);
    // The file is still ours when this gives nothing, so the same descriptor can go on to
    // open_zip.
    std::unique_ptr<ArchiveSource> tar = open_if_tar(file, stop);
    return ArchiveReader(tar ? std::move(tar) : open_zip(std::move(file), stop));
}

ArchiveReader::ArchiveReader(std::unique_ptr<ArchiveSource> source) : source_(std::move(source)) {}
ArchiveReader::ArchiveReader(ArchiveReader&&) noexcept = default;
ArchiveReader::~ArchiveReader() = default;

ArchiveReader ArchiveReader::another() const { return ArchiveReader(source_->another()); }

std::optional<ArchiveEntry> ArchiveReader::next() { return source_->next(); }
std::optional<ArchiveEntry> ArchiveReader::find(std::string_view name) { return source_->find(name); }
std::size_t ArchiveReader::read(char* into, std::size_t size) { return source_->read(into, size); }

std::string ArchiveReader::read_all(std::size_t limit) {
    std::string content;
    std::size_t length = 0;
    for (;;) {
        // Grows when full, by doubling from 64 KiB. With a limit of 100 the buffer gets 101 bytes:
        // an entry of 100 ends with one byte free, a longer one fills it and throws. The outer max
        // is for the largest possible limit, where limit + 1 wraps to 0.
        if (length == content.size()) {
            if (length > limit) too_long();
            // One byte past the limit tells whether there is more than that.
            content.resize(
                std::min(std::max<std::size_t>(64 * 1024, 2 * length), std::max(limit, limit + 1)));
        }
        const std::size_t count = read(content.data() + length, content.size() - length);
        if (count == 0) break;
        length += count;
    }
    if (length > limit) too_long();
    content.resize(length);
    content.shrink_to_fit();
    return content;
}

void ArchiveReader::extract_to(const std::filesystem::path& target, std::uint64_t limit, std::stop_token stop,
                               const std::function<void(std::string_view piece)>& seen) {
    // Opened outside the try: with O_EXCL a file that is already there makes this fail, and the
    // handler below must not delete that one.
    Descriptor file = open_file(target, O_WRONLY | O_CREAT | O_EXCL);
    try {
        std::array<char, 128 * 1024> buffer;
        std::uint64_t left = limit;
        while (const std::size_t count = read(buffer.data(), buffer.size())) {
            if (stop.stop_requested()) throw Stopped();
            // Compared before subtracting, as `left` is unsigned and would wrap.
            if (count > left) too_long();
            left -= count;
            const std::string_view piece(buffer.data(), count);
            if (seen) seen(piece);
            write_all(file.number(), piece);
        }
        // A write error may show only on closing. Thrown in here, it removes the file too.
        if (const int error = file.close()) throw SystemError(error);
    } catch (...) {
        unlink(target.c_str());
        throw;
    }
}
