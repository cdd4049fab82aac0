/*
 * Lists the logs and screenshots of a profile's game directory, deletes a screenshot, and reads a
 * log either as filtered lines or as one text. Both listings share one helper and differ in folder
 * and name rule. Both readers go through for_each_log_line, which opens and unpacks the log and
 * hands whole lines to a callback that decides what to keep. A packed log may prove invalid after
 * some lines were handed over, so a reader must drop what it has collected when that function
 * gives false.
 */
#include "profiles/logs_and_screenshots.h"

#include "core/archive/byte_stream.h"
#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "profiles/token_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

namespace {

constexpr std::size_t most_lines = 5000;

template <class Rule>
std::vector<ProfileFileEntry> list_files(const std::filesystem::path& folder, Rule belongs) {
    // A game directory without this folder gives an empty list, not an error.
    if (!is_folder(folder)) return {};
    std::vector<ProfileFileEntry> files;
    for (const FolderEntry& found : list_folder(folder)) {
        if (found.kind != FolderEntry::Kind::file || !belongs(found.name)) continue;
        files.push_back({to_valid_utf8(found.name), to_valid_utf8((folder / found.name).native()), found.size,
                         found.modified_at});
    }
    // Files with the same time keep the order in which list_folder gave them.
    std::stable_sort(files.begin(), files.end(),
                     [](const auto& left, const auto& right) { return left.modifiedAt > right.modifiedAt; });
    return files;
}

/// Hands over each line with its end, holding no more than one.
/// False for a packed log that isn't UTF-8: it counts as empty.
bool for_each_log_line(Profiles& profiles, const std::filesystem::path& path, std::stop_token stop,
                       const std::function<void(std::string_view)>& take) {
    TokenFiles(profiles).refuse(path);
    const bool is_packed = path.native().ends_with(".gz");
    const Descriptor file = open_file(path, O_RDONLY | O_NONBLOCK); // a pipe must not make it wait
    std::unique_ptr<ByteStream> unpacked;
    if (is_packed)
        unpacked = unpack_gzip(std::make_unique<FileStretch>(file.number(), 0, file_length(file.number())));

    std::vector<char> buffer(64 * 1024);
    std::string unread;
    for (bool at_end = false; !at_end;) {
        if (stop.stop_requested()) throw Stopped();
        std::size_t count = 0;
        // The beginning of a damaged archive is worth reading, too.
        if (is_packed)
            pass_over_errors([&] { count = unpacked->read(buffer.data(), buffer.size()); });
        else
            count = read_some(file.number(), buffer.data(), buffer.size());
        // An error passed over leaves the count at 0, so a damaged archive ends here like a
        // complete one, and what was unpacked before it still goes out.
        at_end = count == 0;
        const std::string_view piece(buffer.data(), count);
        unread += piece;
        // No "\n" is left in unread from earlier rounds, so a look through the new piece is
        // enough. A long line isn't searched again with each piece.
        if (!at_end && piece.find('\n') == piece.npos) continue;

        // With "ab\ncd" in unread, "ab\n" goes out and "cd" waits for the next piece. At the end
        // the rest goes out even without "\n".
        const std::size_t whole = at_end ? unread.size() : unread.rfind('\n') + 1;
        std::string_view lines(unread.data(), whole);
        // Checked in whole lines, because a piece may end in the middle of a character. The byte
        // of "\n" is never part of a longer one.
        if (!is_valid_utf8(lines)) {
            if (is_packed) return false;
            throw Error("stream did not contain valid UTF-8");
        }
        while (!lines.empty()) {
            // For a last line "abc" without "\n", find gives npos, and min(npos, 2) + 1 takes all
            // 3 bytes.
            const std::size_t length = std::min(lines.find('\n'), lines.size() - 1) + 1;
            take(lines.substr(0, length));
            lines.remove_prefix(length);
        }
        // The lines handed over were views into this string, so a callback has to copy what it
        // keeps.
        unread.erase(0, whole);
    }
    return true;
}

} // namespace

std::vector<ProfileFileEntry> list_profile_logs(Profiles& profiles, const std::string& profile_id) {
    return list_files(
        profiles.find_profile_with_game_dir(profile_id).game_dir / "logs",
        [](const std::string& name) { return name.ends_with(".log") || name.ends_with(".log.gz"); });
}

std::vector<ProfileFileEntry> list_profile_screenshots(Profiles& profiles, const std::string& profile_id) {
    return list_files(profiles.find_profile_with_game_dir(profile_id).game_dir / "screenshots",
                      [](const std::string& name) {
                          const std::string ending =
                              to_lower_ascii(std::filesystem::path(name).extension().native());
                          return ending == ".png" || ending == ".jpg" || ending == ".jpeg";
                      });
}

void delete_screenshot_file(Profiles& profiles, const std::string& profile_id, const std::string& filename) {
    check_file_name(filename);
    const std::filesystem::path game_dir = profiles.find_profile_with_game_dir(profile_id).game_dir;
    // A link is removed itself; the file it points to stays.
    if (unlink((game_dir / "screenshots" / filename).c_str()) != 0) throw SystemError(errno);
}

std::vector<std::string> read_profile_log_lines(Profiles& profiles, const std::string& profile_id,
                                                const std::string& filename,
                                                const std::optional<std::string>& text_filter,
                                                const std::optional<std::string>& level_filter,
                                                std::stop_token stop) {
    check_file_name(filename);
    const std::filesystem::path game_dir = profiles.find_profile_with_game_dir(profile_id).game_dir;
    const std::string wanted_text = to_lower(text_filter.value_or(""));
    const std::string wanted_level = to_lower(level_filter.value_or(""));

    std::vector<std::string> lines;
    auto take = [&](std::string_view line_and_end) {
        // Further lines are dropped, but the log is still read to its end, so invalid UTF-8 after
        // the 5000th line still decides the outcome.
        if (lines.size() == most_lines) return;
        const std::string_view line = split_lines(line_and_end).front();
        if (!wanted_text.empty() || !wanted_level.empty()) {
            const std::string lower = to_lower(line);
            // An empty text is found at position 0 of any line, so a filter that isn't set never
            // rejects one. The level is sought anywhere in the line, not just in a certain column.
            if (lower.find(wanted_text) == lower.npos || lower.find(wanted_level) == lower.npos) return;
        }
        lines.emplace_back(line);
    };
    if (!for_each_log_line(profiles, game_dir / "logs" / filename, stop, take)) return {};
    return lines;
}

std::string read_log_text(Profiles& profiles, const std::filesystem::path& path, std::stop_token stop) {
    constexpr std::size_t least_kept = 16 << 20;
    std::string text;
    const auto take = [&](std::string_view line) {
        text += line;
        // Cutting only at twice the size spares moving the text for each line. With lines of 100
        // bytes, the cut comes at 33,554,500 bytes: the search starts at 16,777,283, finds the
        // "\n" at 16,777,299, and 16,777,200 bytes stay, beginning with a whole line.
        if (text.size() > 2 * least_kept) text.erase(0, text.find('\n', text.size() - least_kept - 1) + 1);
    };
    return for_each_log_line(profiles, path, stop, take) ? text : "";
}
