/*
 * Reads a ZIP archive entry by entry. The directory tells which entry comes next, and its content
 * is opened only at the first read: a stretch of the file, run through the unpacker for its
 * method. A checksum is added up as the bytes pass and compared at the end of the content. Moving
 * on to another entry drops the open content, so an entry has to be read before that.
 */
#include "core/archive/archive_source.h"
#include "core/archive/library_archive.h"
#include "core/archive/zip_directory.h"

#include <isa-l/crc.h>

#include <array>

namespace {

/// The method "lzma" holds what a .lzma file holds, behind a head of another form.
class LzmaFile : public ByteStream {
public:
    // One read may give fewer than the 9 bytes, hence the loop. The first 4 are dropped and the 5
    // of the properties kept; with the 8 bytes of the size behind them the new head has 13.
    LzmaFile(const ZipEntry& entry, std::unique_ptr<ByteStream> packed) : packed_(std::move(packed)) {
        std::array<char, 9> zip_head; // version, length of the properties, properties
        for (std::size_t done = 0; done < zip_head.size();) {
            const std::size_t count = packed_->read(zip_head.data() + done, zip_head.size() - done);
            if (count == 0) throw Error("i/o error: unexpected end of file");
            done += count;
        }
        head_.assign(zip_head.data() + 4, 5);
        // All bits set stand for an unknown size, so that the decoder goes on to the end mark;
        // otherwise the size of the entry tells it where to stop.
        const bool told_by_mark = entry.flags & zip::lzma_end_mark;
        zip::put<std::uint64_t>(head_, told_by_mark ? ~std::uint64_t{0} : entry.size);
    }

    // Head and packed content never share a call: reads of 8 bytes get 8, then 5, then packed
    // content.
    std::size_t read(char* into, std::size_t size) override {
        if (head_.empty()) return packed_->read(into, size);
        const std::size_t count = head_.copy(into, size);
        head_.erase(0, count);
        return count;
    }

private:
    std::unique_ptr<ByteStream> packed_;
    std::string head_;
};

std::unique_ptr<ByteStream> unpack(const ZipEntry& entry, std::unique_ptr<ByteStream> packed) {
    switch (entry.method) {
    case zip::stored: return packed;
    case zip::deflated: return unpack_deflate(std::move(packed));
    case zip::deflated64: return unpack_deflate64(std::move(packed));
    case zip::bzip2: return unpack_by_filter(std::move(packed), ARCHIVE_FILTER_BZIP2);
    case zip::xz: return unpack_by_filter(std::move(packed), ARCHIVE_FILTER_XZ);
    case zip::zstd: return unpack_by_filter(std::move(packed), ARCHIVE_FILTER_ZSTD);
    case zip::lzma:
        return unpack_by_filter(std::make_unique<LzmaFile>(entry, std::move(packed)), ARCHIVE_FILTER_LZMA);
    }
    throw Error("unsupported Zip archive: Compression method " + std::to_string(entry.method) +
                " not supported");
}

class ZipSource : public ArchiveSource {
public:
    ZipSource(std::shared_ptr<const Descriptor> file, ZipDirectory directory, std::stop_token stop)
        : file_(std::move(file)), directory_(std::move(directory)), stop_(std::move(stop)) {}

    std::optional<ArchiveEntry> next() override {
        if (stop_.stop_requested()) throw Stopped();
        content_.reset();
        entry_ = directory_.next();
        if (!entry_) return std::nullopt;
        ArchiveEntry entry = entry_->describe();
        if (entry.kind == ArchiveEntry::Kind::link) entry.link_target = read_link();
        return entry;
    }

    std::optional<ArchiveEntry> find(std::string_view name) override {
        if (!directory_.go_to(name)) return std::nullopt;
        return next();
    }

    std::size_t read(char* into, std::size_t size) override {
        if (!entry_) return 0;
        if (!content_) {
            content_ = open_content(*entry_);
            checksum_ = 0;
        }
        const std::size_t count = content_->read(into, size);
        checksum_ = crc32_gzip_refl(checksum_, reinterpret_cast<const unsigned char*>(into), count);
        // The sum is complete only at the end, so a caller must read up to the 0 to have the
        // content checked, and has all bytes by then. It must not ask for 0 bytes, which would
        // pass for the end.
        if (count == 0 && checksum_ != entry_->checksum) throw Error("i/o error: Invalid checksum");
        return count;
    }

    std::unique_ptr<ArchiveSource> another() const override {
        return std::make_unique<ZipSource>(file_, directory_.another(), stop_);
    }

private:
    std::unique_ptr<ByteStream> open_content(const ZipEntry& entry) const {
        if (entry.flags & zip::encrypted) {
            throw Error("unsupported Zip archive: Password required to decrypt file");
        }
        constexpr std::size_t fixed_size = 30;
        const std::string header = read_stretch(file_->number(), entry.position, fixed_size);
        zip::Fields fields(header);
        if (fields.number<std::uint32_t>() != zip::local_header) {
            throw Error("invalid Zip archive: Invalid local file header");
        }
        // With the 4 bytes of the signature this makes 26, where the two lengths stand. For an
        // entry at 1000 with a name of 8 bytes and 20 of extra fields, the content starts at 1000
        // + 30 + 8 + 20 = 1058.
        fields.skip(22);
        // The name and the extra fields stand here again, at lengths of their own.
        const auto name_length = fields.number<std::uint16_t>();
        const auto extra_length = fields.number<std::uint16_t>();
        const std::uint64_t start = entry.position + fixed_size + name_length + extra_length;
        // The library's filters take an empty stream for a broken one.
        if (entry.size == 0) return std::make_unique<FileStretch>(file_->number(), start, 0);
        return unpack(entry, std::make_unique<FileStretch>(file_->number(), start, entry.packed_size, stop_));
    }

    std::string read_link() {
        std::array<char, 4096> target; // no path is this long
        std::size_t length = 0;
        while (const std::size_t count = read(target.data() + length, target.size() - length)) {
            length += count;
            // Throwing at a full buffer also keeps the next read from asking for 0 bytes.
            if (length == target.size()) throw Error("invalid Zip archive: Link target is too long");
        }
        // A caller who then reads the link as content gets it from its start, with a new checksum.
        content_.reset();
        return archive_name({target.data(), length});
    }

    std::shared_ptr<const Descriptor> file_; // read by position alone
    ZipDirectory directory_;
    std::stop_token stop_;
    std::optional<ZipEntry> entry_;
    std::unique_ptr<ByteStream> content_; // of entry_, from its first reading on
    std::uint32_t checksum_ = 0;
};

} // namespace

std::unique_ptr<ArchiveSource> open_zip(Descriptor file, std::stop_token stop) {
    ZipDirectory directory(file.number());
    return std::make_unique<ZipSource>(std::make_shared<Descriptor>(std::move(file)), std::move(directory),
                                       stop);
}
