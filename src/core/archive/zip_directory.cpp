/*
 * Finds the central directory of a ZIP file from its end, holds it in memory and steps through its
 * entries. The search reads the file's tail, picks an end record, follows the ZIP64 records if
 * there are any, and works out how far the archive is shifted by bytes that stand before it. The
 * constructor parses each entry once, so a damaged record is reported there and not halfway
 * through later use. next() and go_to() share one position, and names and extra fields are views
 * into the held bytes.
 */
#include "core/archive/zip_directory.h"

#include "core/archive/archive_source.h"
#include "core/archive/byte_stream.h"
#include "core/files/descriptor.h"

#include <fcntl.h>
#include <isa-l/crc.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>

namespace {

// The comment's length is a 16-bit number, so the end record begins at most 22 + 65535 bytes
// before the end of the file, unless something else follows the archive.
constexpr std::size_t end_size = 22, longest_comment = 0xffff;
constexpr std::size_t wide_end_size = 56, locator_size = 20;

bool stands_at(std::string_view bytes, std::size_t at, zip::Signature signature) {
    // The length is compared first: a place too near the end gives false instead of the exception
    // that Fields would throw.
    return bytes.size() >= at + 4 && zip::Fields(bytes.substr(at)).number<std::uint32_t>() == signature;
}

/// The value of an extra field. What follows a malformed one is padding.
std::optional<std::string_view> extra_field(std::string_view extra, zip::ExtraField wanted) {
    zip::Fields fields(extra);
    // Each field has a header of 4 bytes, the identifier and the size of its value, so fewer bytes
    // than that can't begin another one.
    while (fields.left() >= 4) {
        const auto id = fields.number<std::uint16_t>();
        const auto size = fields.number<std::uint16_t>();
        if (size > fields.left()) break;
        const std::string_view value = fields.bytes(size);
        if (id == wanted) return value;
    }
    return std::nullopt;
}

// The directory's place in the file. The shift has to be added to positions that the archive
// states, since they count from its own start.
struct Place {
    std::uint64_t start, size;
    std::uint64_t shift; // what stands in the file before the archive
};

/// Where the directory lies by the end record at `at` of the file's tail; nothing when it can't lie there.
std::optional<Place> find_directory(int file, std::string_view tail, std::uint64_t tail_start, std::size_t at,
                                    ZipDirectory::BehindAnother behind_another) {
    // The directory is taken to end where the end record begins, or where the ZIP64 record begins
    // if one is found below. Its start follows from that and its size, not from the stated
    // position, which is wrong when something stands before the archive.
    std::uint64_t directory_end = tail_start + at;
    zip::Fields end(tail.substr(at));
    end.skip(12); // signature, disks and counts
    std::uint64_t size = end.number<std::uint32_t>();
    std::uint64_t start_in_archive = end.number<std::uint32_t>();

    if (at >= locator_size && stands_at(tail, at - locator_size, zip::wide_end_locator)) {
        zip::Fields locator(tail.substr(at - locator_size));
        locator.skip(8);
        // The ZIP64 record can begin no later than 76 bytes before the end record, as its own 56
        // bytes and the locator's 20 must fit between. The std::min keeps the subtraction from
        // wrapping in a very short file.
        const std::uint64_t latest =
            directory_end - std::min(directory_end, std::uint64_t{locator_size + wide_end_size});
        // In a file with something before the archive, the locator's position is too low.
        for (const std::uint64_t position : {locator.number<std::uint64_t>(), latest}) {
            if (position > latest) continue;
            const std::string record = read_stretch(file, position, wide_end_size);
            if (!stands_at(record, 0, zip::wide_directory_end)) continue;
            zip::Fields wide(record);
            // Signature 4, record size 8, two versions 4, two disk numbers 8 and two entry counts
            // 16 make 40 bytes.
            wide.skip(40);
            size = wide.number<std::uint64_t>();
            start_in_archive = wide.number<std::uint64_t>();
            directory_end = position;
            break;
        }
    }

    // The size is compared first, so that the subtraction after it can't wrap below zero.
    if (size > directory_end || start_in_archive > directory_end - size) return std::nullopt;
    // With the directory's end at 1000, a size of 200 and a stated start of 700, it really starts
    // at 800 and the shift is 100.
    const Place place{directory_end - size, size, directory_end - size - start_in_archive};
    // An empty directory has no entry whose signature could be compared.
    if (size > 0 && !stands_at(read_stretch(file, place.start, 4), 0, zip::directory_entry))
        return std::nullopt;
    // Something that is no ZIP, such as a program that unpacks itself, may stand before the
    // archive in either mode. Only a file that also begins with a local header is refused here.
    if (place.shift > 0 && behind_another == ZipDirectory::BehindAnother::refused &&
        stands_at(read_stretch(file, 0, 4), 0, zip::local_header))
        return std::nullopt;
    return place;
}

/// Where the record stands that ends the archive: the one whose comment goes to the end of the file, or else
/// the last, with something else behind it.
std::optional<std::size_t> find_end(std::string_view tail) {
    std::string signature;
    zip::put<std::uint32_t>(signature, zip::directory_end);
    std::optional<std::size_t> last;
    for (std::size_t before = tail.size(); before >= end_size;) {
        // Searches backwards, and only where all 22 bytes of a record still fit. In a tail of 100
        // bytes the first search starts at 78; a hit at 60 sets `before` to 81, so the next starts
        // at 59.
        const std::size_t at = tail.rfind(signature, before - end_size);
        if (at == tail.npos) break;
        const auto comment_length = zip::Fields(tail.substr(at + end_size - 2)).number<std::uint16_t>();
        // The signature may also occur by chance inside a comment, so a hit whose comment doesn't
        // end with the file is only remembered while the search goes on.
        if (at + end_size + comment_length == tail.size()) return at;
        if (!last) last = at;
        before = at + end_size - 1;
    }
    return last;
}

Place find_directory(int file, ZipDirectory::BehindAnother behind_another) {
    const std::uint64_t length = file_length(file);
    // Room for the locator is added, so that it is in the tail even before an end record with the
    // longest comment.
    const std::uint64_t tail_size =
        std::min<std::uint64_t>(length, end_size + longest_comment + locator_size);
    const std::string tail = read_stretch(file, length - tail_size, tail_size);
    const auto end = find_end(tail);
    const auto place =
        end ? find_directory(file, tail, length - tail_size, *end, behind_another) : std::nullopt;
    if (!place) throw Error("invalid Zip archive: Could not find central directory end");
    return *place;
}

/// The name that programs add for readers of UTF-8, unless another program has renamed the entry since.
std::optional<std::string_view> unicode_name(const ZipEntry& entry) {
    const auto value = extra_field(entry.extra, zip::unicode_name);
    // One byte of version and four of checksum come before the name.
    if (!value || value->size() < 5) return std::nullopt;
    zip::Fields fields(*value);
    fields.skip(1);
    const auto name = reinterpret_cast<const unsigned char*>(entry.name.data());
    // The field holds the checksum of the plain name it was made for. If that doesn't match the
    // present name, the field is out of date.
    if (fields.number<std::uint32_t>() != crc32_gzip_refl(0, name, entry.name.size())) return std::nullopt;
    return fields.bytes(fields.left());
}

std::time_t modified_at(const ZipEntry& entry) {
    // Bit 0 of the first byte says that the time of modification is there, in the four bytes that
    // follow. The cast to a signed number keeps times before 1970: 0xffffffff is one second before
    // it.
    if (const auto value = extra_field(entry.extra, zip::timestamps);
        value && value->size() >= 5 && (value->front() & 1)) {
        return static_cast<std::int32_t>(zip::Fields(value->substr(1)).number<std::uint32_t>());
    }
    // The clock of whoever packed it, and nobody tells its zone.
    using namespace std::chrono;
    // Seven bits of years since 1980, four of month and five of day: 0x5821 gives 44, 1 and 1,
    // which is 1 January 2024.
    const auto day = sys_days(year(1980 + (entry.date >> 9)) / (entry.date >> 5 & 15) / (entry.date & 31));
    // Seconds are stored halved to fit into five bits, so they come out even.
    const auto time =
        hours(entry.time >> 11) + minutes(entry.time >> 5 & 63) + seconds((entry.time & 31) * 2);
    return system_clock::to_time_t(day + time);
}

} // namespace

ZipEntry::Name ZipEntry::read_name() const {
    Name read{archive_name(unicode_name(*this).value_or(name))};
    // Some programs on Windows end a folder's name with "\\".
    read.is_folder = read.text.ends_with('/') || read.text.ends_with('\\');
    if (read.is_folder) read.text.pop_back();
    return read;
}

ArchiveEntry ZipEntry::describe() const {
    ArchiveEntry entry;
    auto [text, is_folder] = read_name();
    entry.name = std::move(text);
    entry.size = size;
    entry.modified_at = ::modified_at(*this);
    // Programs on Unix keep the file's mode in the upper 16 bits. For other makers the mode is 0,
    // so their entries become neither links nor executable.
    const std::uint32_t mode = made_by == zip::made_by_unix ? attributes >> 16 : 0;
    if (is_folder) {
        entry.kind = ArchiveEntry::Kind::folder;
    } else if (S_ISLNK(mode)) {
        entry.kind = ArchiveEntry::Kind::link;
    } else {
        entry.executable = (mode & 0111) != 0;
    }
    return entry;
}

ZipDirectory::ZipDirectory(int file, BehindAnother behind_another) {
    const Place place = find_directory(file, behind_another);
    // Held behind a shared pointer, so the views in bytes_ and in entries stay valid when this
    // object is moved or a second one outlives it.
    held_ = std::make_shared<std::string>(read_stretch(file, place.start, place.size));
    bytes_ = *held_;
    shift_ = place.shift;
    for (bool more = true; more;) more = next().has_value(); // throws when one is damaged
    next_ = 0;
}

// The index of names isn't passed on; the second directory builds its own at its first search.
ZipDirectory ZipDirectory::another() const {
    ZipDirectory second;
    second.held_ = held_;
    second.bytes_ = bytes_;
    second.shift_ = shift_;
    return second;
}

std::optional<ZipEntry> ZipDirectory::next() {
    // Only the exact end counts as the end. Bytes left over that form no entry make the call
    // throw.
    if (next_ == bytes_.size()) return std::nullopt;
    zip::Fields fields(bytes_.substr(next_));
    if (fields.number<std::uint32_t>() != zip::directory_entry)
        throw Error("invalid Zip archive: Invalid Central Directory header");
    ZipEntry entry;
    fields.skip(1); // version of the maker
    entry.made_by = fields.number<std::uint8_t>();
    fields.skip(2); // version that a reader needs
    entry.flags = fields.number<std::uint16_t>();
    entry.method = fields.number<std::uint16_t>();
    entry.time = fields.number<std::uint16_t>();
    entry.date = fields.number<std::uint16_t>();
    entry.checksum = fields.number<std::uint32_t>();
    entry.packed_size = fields.number<std::uint32_t>();
    entry.size = fields.number<std::uint32_t>();
    const auto name_length = fields.number<std::uint16_t>();
    const auto extra_length = fields.number<std::uint16_t>();
    const auto comment_length = fields.number<std::uint16_t>();
    fields.skip(4); // disk, kind of text
    entry.attributes = fields.number<std::uint32_t>();
    entry.position = fields.number<std::uint32_t>();
    entry.name = fields.bytes(name_length);
    entry.extra = fields.bytes(extra_length);
    fields.skip(comment_length);

    if (const auto wide = extra_field(entry.extra, zip::wide_numbers)) {
        zip::Fields numbers(*wide);
        // The field holds only the numbers that didn't fit, in this order. If only the position is
        // marked with see_extra, the first eight bytes are the position, so the order of this list
        // matters.
        for (std::uint64_t* number : {&entry.size, &entry.packed_size, &entry.position}) {
            if (*number == zip::see_extra) *number = numbers.number<std::uint64_t>();
        }
    }
    entry.position += shift_;
    // Set only after the whole entry has been read, so an exception leaves the position where it
    // was.
    next_ = bytes_.size() - fields.left();
    return entry;
}

bool ZipDirectory::go_to(std::string_view name) {
    const std::size_t here = next_;
    if (by_name_.empty()) {
        next_ = 0;
        // `at` is the place of the entry that next() has just returned, and moves on to the
        // following one only after it has been stored.
        for (std::size_t at = 0; const auto entry = next(); at = next_) {
            by_name_.emplace_back(std::hash<std::string>()(entry->read_name().text), at);
        }
        std::sort(by_name_.begin(), by_name_.end());
    }

    // The standard promises the same hash for a string and a string_view with the same characters,
    // so the name needs no copy.
    const std::size_t wanted = std::hash<std::string_view>()(name);
    // Places are smaller than bytes_.size(), so this lands just behind the last entry with the
    // hash. Walking back from there finds the last of several entries with the same name.
    auto after = std::upper_bound(by_name_.begin(), by_name_.end(), std::pair(wanted, bytes_.size()));
    while (after != by_name_.begin() && (--after)->first == wanted) {
        next_ = after->second;
        // Different names can share a hash, so the name itself decides. Reading it moves the
        // position past the entry, which is why it is set back below.
        if (next()->read_name().text != name) continue;
        next_ = after->second;
        return true;
    }
    next_ = here;
    return false;
}

bool opens_as_zip(const std::filesystem::path& file, ZipDirectory::BehindAnother behind_another) {
    const Descriptor opened = open_file(file, O_RDONLY | O_NONBLOCK); // a pipe must not make anybody wait
    try {
        ZipDirectory(opened.number(), behind_another); // looks at every entry
        // Handlers are tried in order: a SystemError leaves through the first one, before the
        // second can turn it into "not a ZIP".
        return true;
    } catch (const SystemError&) {
        throw;
    } catch (const Error&) {
        return false;
    }
}
