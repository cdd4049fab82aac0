/*
 * Builds an uncompressed ZIP archive in memory: each entry's header and content, then the
 * directory, then the end record. The same entries give the same bytes, since the date is fixed.
 */
#include "stand_ins/pretended_jar.h"

#include <isa-l/crc.h>

namespace {

std::string little_endian(std::uint64_t number, int bytes) {
    std::string text;
    // The cast keeps the lowest byte of each shift, so 0x800 in two bytes becomes 00 08.
    for (int i = 0; i < bytes; ++i) text += static_cast<char>(number >> 8 * i);
    return text;
}

} // namespace

// By hand: so it takes any name, and needs no disk.
std::string zip_of(const std::vector<std::pair<std::string, std::string>>& entries) {
    const auto two = [](std::uint64_t number) { return little_endian(number, 2); };
    const auto four = [](std::uint64_t number) { return little_endian(number, 4); };
    std::string files, directory;
    for (const auto& [name, content] : entries) {
        const std::uint32_t checksum =
            crc32_gzip_refl(0, reinterpret_cast<const unsigned char*>(content.data()), content.size());
        // Version, "names are UTF-8", stored, 1 January 1980, checksum, sizes, no extra field.
        const std::string common = two(20) + two(0x800) + two(0) + two(0) + two(0x21) + four(checksum) +
                                   four(content.size()) + four(content.size()) + two(name.size()) + two(0);
        // Must come before `files` grows: its size at this moment is the offset of this entry's
        // header.
        directory +=
            "PK\1\2" + two(20) + common + two(0) + two(0) + two(0) + four(0) + four(files.size()) + name;
        files += "PK\3\4" + common + name + content;
    }
    // Counts have 16 bits and sizes 32, so an archive holds at most 65,535 entries and stays below
    // 4 GiB.
    return files + directory + "PK\5\6" + four(0) + two(entries.size()) + two(entries.size()) +
           four(directory.size()) + four(files.size()) + two(0);
}

std::string jar_of(const std::string& text) { return zip_of({{"about.txt", text}}); }
