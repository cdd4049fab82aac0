// The records of a ZIP file, as its reader and its writer need them. All numbers are little-endian.
#pragma once

#include "core/error.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace zip {

enum Signature : std::uint32_t {
    local_header = 0x04034b50,
    directory_entry = 0x02014b50,
    directory_end = 0x06054b50,
    wide_directory_end = 0x06064b50, // ZIP64's
    wide_end_locator = 0x07064b50,
};

enum Method : std::uint16_t {
    stored = 0,
    deflated = 8,
    deflated64 = 9,
    bzip2 = 12,
    lzma = 14,
    zstd = 93,
    xz = 95,
};

enum Flag : std::uint16_t { encrypted = 1 << 0, lzma_end_mark = 1 << 1, utf8_name = 1 << 11 };

enum ExtraField : std::uint16_t { wide_numbers = 0x0001, timestamps = 0x5455, unicode_name = 0x7075 };

/// In place of a number that stands among the extra fields, because it doesn't fit.
inline constexpr std::uint32_t see_extra = 0xffffffff;
inline constexpr std::uint16_t see_wide_end = 0xffff;

inline constexpr std::uint16_t made_by_unix = 3;

/// Takes a record apart, from its start to its end.
class Fields {
public:
    explicit Fields(std::string_view record) : left_(record) {}

    template <class Number>
    Number number() {
        const std::string_view taken = bytes(sizeof(Number));
        Number value = 0;
        for (std::size_t at = 0; at < sizeof(Number); ++at) {
            value |= static_cast<Number>(Number{static_cast<unsigned char>(taken[at])} << 8 * at);
        }
        return value;
    }
    std::string_view bytes(std::size_t count) {
        if (count > left_.size()) throw Error("invalid Zip archive: a record is cut off");
        const std::string_view taken = left_.substr(0, count);
        left_.remove_prefix(count);
        return taken;
    }
    void skip(std::size_t count) { bytes(count); }
    std::size_t left() const { return left_.size(); }

private:
    std::string_view left_;
};

/// Appends numbers to a record: put<std::uint16_t>(record, 20).
template <class Number>
void put(std::string& record, std::uint64_t value) {
    for (std::size_t at = 0; at < sizeof(Number); ++at) record += static_cast<char>(value >> 8 * at);
}

} // namespace zip
