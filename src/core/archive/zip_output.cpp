/*
 * Writes a ZIP file from content that is already packed, with ZIP64 records where numbers don't
 * fit. write() takes an entry in one or more pieces, puts its local header before the first and,
 * after the last, adds its line to a directory kept in memory. Small pieces are gathered in a
 * buffer, while position_ counts them as if written, so stated positions are right before the
 * bytes reach the file. finish() comes last: it appends the directory and the end records, and
 * only then replaces the target.
 */
#include "core/archive/zip_output.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <vector>

namespace {

constexpr std::uint16_t plain_version = 20, wide_version = 45;

/// What the header of an entry and its line in the directory share.
void put_common(std::string& record, const ZipOutput::Entry& entry, std::uint64_t packed_size,
                std::size_t extra_size) {
    using namespace std::chrono;
    // The format knows the years from 1980 to 2107.
    const sys_seconds earliest = sys_days(year(1980) / 1 / 1), latest = sys_days(year(2107) / 12 / 31);
    // Times outside the range become its nearest end, since the year's seven bits would otherwise
    // overflow. The upper limit is midnight at the start of the last day.
    const sys_seconds moment = std::clamp(sys_seconds(seconds(entry.modified_at)), earliest, latest);
    const auto day = floor<days>(moment);
    const year_month_day date(day);
    const hh_mm_ss time(moment - day);

    zip::put<std::uint16_t>(record, entry.wide ? wide_version : plain_version);
    zip::put<std::uint16_t>(record, zip::utf8_name);
    zip::put<std::uint16_t>(record, entry.method);
    // Hours, minutes and half the seconds in 5, 6 and 5 bits: 13:45:30 becomes 13 << 11 | 45 << 5
    // | 15, which is 28079. An odd second is rounded down.
    zip::put<std::uint16_t>(record, time.hours().count() << 11 | time.minutes().count() << 5 |
                                        time.seconds().count() / 2);
    zip::put<std::uint16_t>(record, (int(date.year()) - 1980) << 9 | unsigned(date.month()) << 5 |
                                        unsigned(date.day()));
    zip::put<std::uint32_t>(record, entry.checksum);
    // For a wide entry both sizes are only marks here, and the real ones stand in the extra field.
    // Without `wide`, put() would cut off what exceeds 32 bits, so the caller has to set it for
    // large entries.
    zip::put<std::uint32_t>(record, entry.wide ? zip::see_extra : packed_size);
    zip::put<std::uint32_t>(record, entry.wide ? zip::see_extra : entry.size);
    zip::put<std::uint16_t>(record, entry.name.size());
    zip::put<std::uint16_t>(record, extra_size);
}

/// The time again, to the second and sure to be UTC; not for times past its 32 bits.
std::string timestamp_field(std::time_t modified_at) {
    std::string field;
    // An empty string means no field at all, so callers can append the result without asking.
    if (modified_at != static_cast<std::int32_t>(modified_at)) return field;
    zip::put<std::uint16_t>(field, zip::timestamps);
    // The size of the value alone: one byte of flags and four of time.
    zip::put<std::uint16_t>(field, 5);
    zip::put<std::uint8_t>(field, 1); // the time of modification alone
    zip::put<std::uint32_t>(field, modified_at);
    return field;
}

// The numbers carry no labels; a reader knows them by their order, so callers pass the size, the
// packed size and then the position.
std::string wide_field(const std::vector<std::uint64_t>& numbers) {
    std::string field;
    if (numbers.empty()) return field;
    zip::put<std::uint16_t>(field, zip::wide_numbers);
    zip::put<std::uint16_t>(field, numbers.size() * sizeof(std::uint64_t));
    for (const std::uint64_t number : numbers) zip::put<std::uint64_t>(field, number);
    return field;
}

} // namespace

// An entry's pieces must come in order, with no other entry between them. The checksum and sizes
// in `entry` have to be final at the last call. The name, `wide` and the presence of the timestamp
// must be the same at the first and last call, because the final header is written over the first
// one and has to be just as long.
void ZipOutput::write(const Entry& entry, std::string_view packed, bool first, bool last) {
    if (first) {
        entry_start_ = position_;
        packed_size_ = packed.size();
        append(header_of(entry));
    } else {
        packed_size_ += packed.size();
    }
    append(packed);
    if (!last) return;

    // An entry in a single piece had its final numbers from the beginning. For several pieces, the
    // first header was made when only the first piece's packed size was known.
    if (!first) {
        // The first header may still be in the buffer; written out later, it would not be where
        // pwrite() has put the new one. pwrite() leaves the file's offset alone, so further output
        // goes on at the end.
        write_waiting();
        const std::string header = header_of(entry);
        const ssize_t count =
            pwrite(file_.descriptor(), header.data(), header.size(), static_cast<off_t>(entry_start_));
        // A short write sets no errno, so it is reported as EIO.
        if (count != static_cast<ssize_t>(header.size())) throw SystemError(count < 0 ? errno : EIO);
    }
    add_to_directory(entry);
}

void ZipOutput::append(std::string_view bytes) {
    position_ += bytes.size();
    // The buffer goes out before a large piece is written directly, or the bytes would change
    // places.
    if (waiting_.size() + bytes.size() > most_waiting) write_waiting();
    if (bytes.size() > most_waiting)
        file_.write(bytes);
    else
        waiting_ += bytes;
}

void ZipOutput::write_waiting() {
    file_.write(waiting_);
    waiting_.clear();
}

std::string ZipOutput::header_of(const Entry& entry) const {
    std::string extra = timestamp_field(entry.modified_at);
    // The local header carries both sizes together, in contrast to the directory, where a far
    // position may be added or stand alone.
    if (entry.wide) extra += wide_field({entry.size, packed_size_});
    std::string header;
    zip::put<std::uint32_t>(header, zip::local_header);
    put_common(header, entry, packed_size_, extra.size());
    return header + entry.name + extra;
}

void ZipOutput::add_to_directory(const Entry& entry) {
    // 0xffffffff itself is the mark for "see the extra field", so a position of exactly that value
    // has to go there too.
    const bool far = entry_start_ >= zip::see_extra;
    std::vector<std::uint64_t> wide_numbers;
    if (entry.wide) wide_numbers = {entry.size, packed_size_};
    if (far) wide_numbers.push_back(entry_start_);
    const std::string extra = timestamp_field(entry.modified_at) + wide_field(wide_numbers);

    zip::put<std::uint32_t>(directory_, zip::directory_entry);
    zip::put<std::uint8_t>(directory_, wide_version);
    zip::put<std::uint8_t>(directory_, zip::made_by_unix);
    put_common(directory_, entry, packed_size_, extra.size());
    directory_.append(6, '\0'); // no comment, first disk, no kind of text
    constexpr std::uint32_t mode = S_IFREG | 0644;
    // The upper half holds the Unix mode, which readers look for there because the maker is given
    // as Unix: a regular file with permissions 0644.
    zip::put<std::uint32_t>(directory_, mode << 16);
    zip::put<std::uint32_t>(directory_, far ? zip::see_extra : entry_start_);
    directory_ += entry.name + extra;
    ++entry_count_;
}

void ZipOutput::finish() {
    // Taken before the directory is appended, which moves position_ on.
    const std::uint64_t start = position_;
    append(directory_);

    std::string end;
    // The limits are themselves the marks that refer to the ZIP64 record, so reaching one is
    // already too much: 65535 entries need it, 65534 don't.
    const bool wide =
        entry_count_ >= zip::see_wide_end || directory_.size() >= zip::see_extra || start >= zip::see_extra;
    if (wide) {
        zip::put<std::uint32_t>(end, zip::wide_directory_end);
        // Two versions 4, two disk numbers 8, two counts 16, and the directory's size and start
        // 16; the signature and this number itself aren't counted.
        zip::put<std::uint64_t>(end, 44); // bytes that follow in this record
        zip::put<std::uint16_t>(end, zip::made_by_unix << 8 | wide_version);
        zip::put<std::uint16_t>(end, wide_version);
        end.append(8, '\0'); // the only disk
        zip::put<std::uint64_t>(end, entry_count_);
        zip::put<std::uint64_t>(end, entry_count_);
        zip::put<std::uint64_t>(end, directory_.size());
        zip::put<std::uint64_t>(end, start);

        zip::put<std::uint32_t>(end, zip::wide_end_locator);
        zip::put<std::uint32_t>(end, 0);
        // `end` hasn't been appended yet, so position_ is still where the ZIP64 record will begin.
        zip::put<std::uint64_t>(end, position_);
        zip::put<std::uint32_t>(end, 1);
    }
    zip::put<std::uint32_t>(end, zip::directory_end);
    end.append(4, '\0');
    // The entries on this disk and those in all, which are the same in an archive of one piece.
    for (int times = 0; times < 2; ++times) {
        zip::put<std::uint16_t>(end, wide ? zip::see_wide_end : entry_count_);
    }
    zip::put<std::uint32_t>(end, wide ? zip::see_extra : directory_.size());
    zip::put<std::uint32_t>(end, wide ? zip::see_extra : start);
    zip::put<std::uint16_t>(end, 0);
    append(end);
    write_waiting();

    // The order matters: the buffer has been written out above, the data is then flushed, and the
    // target is replaced last. An exception at an earlier step leaves the target unreplaced.
    file_.flush_to_disk();
    file_.replace_target();
}
