// A ZIP file as it is written, front to back: what stands around the packed content of its entries.
#pragma once

#include "core/archive/zip_format.h"
#include "core/files/files.h"

#include <ctime>

class ZipOutput {
public:
    struct Entry {
        std::string name;
        zip::Method method = zip::stored;
        std::time_t modified_at = 0;
        bool wide = false; // its sizes may need ZIP64
        std::uint64_t size = 0;
        std::uint32_t checksum = 0;
    };

    explicit ZipOutput(const std::filesystem::path& target) : file_(target) {}

    /// A piece of an entry's packed content. Size and checksum must be right with the last piece.
    void write(const Entry& entry, std::string_view packed, bool first, bool last);
    /// Writes the directory and puts the file into its place.
    void finish();

private:
    void append(std::string_view bytes);
    void write_waiting();
    std::string header_of(const Entry& entry) const;
    void add_to_directory(const Entry& entry);

    static constexpr std::size_t most_waiting = 64 * 1024;

    TemporaryFile file_;
    std::string waiting_;                             // small pieces go into the file together
    std::uint64_t position_ = 0;                      // behind all of them
    std::uint64_t entry_start_ = 0, packed_size_ = 0; // of the entry that is being written
    std::string directory_;
    std::uint64_t entry_count_ = 0;
};
