// The directory at the end of a ZIP file: it alone tells names, sizes and links for sure.
#pragma once

#include "core/archive/archive.h"
#include "core/archive/zip_format.h"

#include <utility>
#include <vector>

struct ZipEntry {
    std::string_view name, extra; // in the directory's bytes
    std::uint8_t made_by = 0;
    std::uint16_t flags = 0, method = 0;
    std::uint16_t time = 0, date = 0;
    std::uint32_t checksum = 0;
    std::uint64_t packed_size = 0, size = 0;
    std::uint32_t attributes = 0;
    std::uint64_t position = 0; // of its local header, in the file

    struct Name {
        std::string text; // without what ends a folder's name
        bool is_folder = false;
    };
    Name read_name() const;
    /// All but a link's target, which is the entry's content.
    ArchiveEntry describe() const;
};

class ZipDirectory {
public:
    /// Whether an archive may stand behind another one. Java reads such a jar; but a file that was cut off
    /// may end like that, too, with a jar that it holds.
    enum class BehindAnother { refused, accepted };

    /// Throws when the file has none, or a damaged one.
    explicit ZipDirectory(int file, BehindAnother behind_another = BehindAnother::refused);
    /// A second one, at the first entry, that holds no bytes of its own.
    ZipDirectory another() const;

    /// Goes through the entries; nothing at the end.
    std::optional<ZipEntry> next();
    /// Goes to the entry, or stays.
    bool go_to(std::string_view name);

private:
    ZipDirectory() = default;

    std::shared_ptr<const std::string> held_;
    std::string_view bytes_;  // all that is held
    std::uint64_t shift_ = 0; // what stands before the archive in its file
    std::size_t next_ = 0;
    /// Hashes and places; filled by the first search.
    std::vector<std::pair<std::size_t, std::size_t>> by_name_;
};

/// Whether the whole directory of a ZIP archive can be read; no entry is unpacked. Throws SystemError when
/// the file can't be read at all, which proves nothing.
bool opens_as_zip(const std::filesystem::path& file,
                  ZipDirectory::BehindAnother behind_another = ZipDirectory::BehindAnother::refused);
