/*
 * Keeps what a running game prints and settles at its end which text becomes the latest log. Lines
 * wait in memory until begin_game gives them a file named after the process; end_game needs that
 * file, or the one that the constructor with a pid reopens. It then compares the latest log with
 * its state before the start. If the log is unchanged, the kept file takes its place; otherwise
 * the game has written its own, which is completed, and the kept file is deleted.
 */
#include "versions/game_log_file.h"

#include "core/archive/byte_stream.h"
#include "core/files/file_digests.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/last_lines.h"
#include "core/text/text.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>

namespace fs = std::filesystem;

namespace {

std::string line_of(std::string_view source, std::string_view text) {
    std::string line = "[Torvane][";
    return line.append(source).append("] ").append(text).append("\n");
}

/// Empty when there is none.
std::string state_text(const fs::path& log) try {
    const FileState state = file_state(log);
    return std::to_string(state.inode) + " " + std::to_string(state.size) + " " +
           std::to_string(state.modified_at);
} catch (const SystemError&) {
    return {};
}

void append(const fs::path& log, const std::string& lines) {
    // Opened for reading too, because the last byte is looked at: if the log ends in the middle of
    // a line, a line break goes first.
    const Descriptor file = open_file(log, O_RDWR | O_CREAT | O_APPEND);
    const std::uint64_t length = file_length(file.number());
    const bool is_open_line = length > 0 && read_stretch(file.number(), length - 1, 1) != "\n";
    write_all(file.number(), (is_open_line ? "\n" : "") + lines);
}

/// Packs the log into the first free "2026-05-01-1.log.gz" of its last day, as games do it.
void archive(const fs::path& log) {
    std::error_code missing;
    if (!fs::is_regular_file(log, missing) || fs::file_size(log, missing) == 0) return;
    // The time is in nanoseconds. The day is that of the last change in local time, not today's.
    const std::time_t written = static_cast<std::time_t>(file_state(log).modified_at / 1'000'000'000);
    std::tm day{};
    localtime_r(&written, &day);
    char date[16];
    std::strftime(date, sizeof date, "%Y-%m-%d", &day);
    fs::path packed;
    // Starts at 1 and counts on while the name is taken. Links are not followed, so a link that
    // leads nowhere also counts as taken.
    for (int number = 1; packed.empty() || path_exists(packed, Links::not_followed); ++number)
        packed = log.parent_path() / (std::string(date) + "-" + std::to_string(number) + ".log.gz");

    const Descriptor file = open_file(log, O_RDONLY);
    FileStretch whole(file.number(), 0, file_length(file.number()));
    TemporaryFile archived(packed);
    pack_gzip(whole, archived.descriptor());
    archived.flush_to_disk();
    archived.take_free_name();
}

/// Those among the last lines printed that the game's own log lacks.
std::string lines_lacking(const fs::path& printed, const fs::path& log) {
    constexpr std::size_t most_lines = 200, longest_printed = 1 << 20, longest_log = 4 << 20;
    const std::string kept = read_last_lines(printed, longest_printed);
    const std::string there = read_last_lines(log, longest_log);
    std::vector<std::string_view> lines = split_lines(kept);
    // The launcher's own lines go before the cut to 200, so they take no places from the game's.
    // The text must match what line_of writes for "launcher".
    std::erase_if(lines, [](std::string_view line) { return line.starts_with("[Torvane][launcher] "); });
    if (lines.size() > most_lines) lines.erase(lines.begin(), lines.end() - most_lines);

    std::string lacking;
    for (const std::string_view line : lines) {
        // Cuts off what line_of put in front. The first "] " ends that prefix, as its two brackets
        // meet without a blank. A line with no text left is found in any log and so never counts
        // as lacking.
        std::string_view text = trim(line.substr(line.find("] ") + 2));
        // The game may tell time and thread otherwise here than there: "[12:00:00] [main/INFO]: Stopping!"
        if (const std::size_t end = text.find("]: "); end != text.npos) text.remove_prefix(end + 3);
        if (there.find(text) == there.npos) lacking.append(line).append("\n");
    }
    return lacking;
}

} // namespace

GameLogFile::GameLogFile(const fs::path& game_dir)
    : folder_(game_dir / "logs"), log_before_(state_text(latest())) {
    create_folders(folder_);
}

// Takes up a game that is already running, with the state of the log noted before its start. The
// file is opened without O_TRUNC, so that the lines kept so far survive.
GameLogFile::GameLogFile(const fs::path& game_dir, std::uint32_t pid, std::string log_before)
    : folder_(game_dir / "logs"), log_before_(std::move(log_before)), kept_(kept_lines_of(pid)) {
    pass_over_errors([&] { file_ = open_file(kept_, O_WRONLY | O_CREAT | O_APPEND); });
}

GameLogFile::~GameLogFile() {
    // An empty kept_ means that begin_game never came, so the lines have no file yet and go to the
    // latest log.
    if (kept_.empty() && !lines_.empty()) pass_over_errors([&] { append(latest(), lines_); });
}

fs::path GameLogFile::kept_lines_of(std::uint32_t pid) const {
    return folder_ / ("game-" + std::to_string(pid) + ".log");
}

void GameLogFile::write_game_log_line(std::string_view source, std::string_view text) {
    const std::string line = line_of(source, text);
    std::lock_guard lock(mutex_);
    // Once kept_ is set, lines no longer gather in memory; if its file couldn't be opened, they
    // are dropped.
    if (kept_.empty())
        lines_ += line;
    else if (file_.number() >= 0)
        pass_over_errors([&] { write_all(file_.number(), line); }); // a full disk ends no game
}

void GameLogFile::begin_game(std::uint32_t pid) {
    std::lock_guard lock(mutex_);
    kept_ = kept_lines_of(pid);
    pass_over_errors([&] {
        // Process numbers come round again, so O_TRUNC empties what an earlier game may have left
        // under the same name.
        file_ = open_file(kept_, O_WRONLY | O_CREAT | O_TRUNC | O_APPEND);
        write_all(file_.number(), lines_);
    });
    lines_.clear();
}

std::uint64_t GameLogFile::last_written() const {
    std::int64_t latest_time = 0;
    // Each file is asked on its own, so a missing one doesn't hide the other's time. With neither,
    // the result is 0.
    for (const fs::path& file : {latest(), kept_})
        pass_over_errors([&] { latest_time = std::max(latest_time, file_state(file).modified_at); });
    return static_cast<std::uint64_t>(latest_time / 1'000'000'000);
}

void GameLogFile::end_game(std::string_view message, bool has_crashed) {
    const std::string last = line_of("launcher", message);
    std::lock_guard lock(mutex_);
    // What can't be put in its place stays where it is.
    pass_over_errors([&] {
        // The comparison has to come before any write to the latest log, which would change its
        // state.
        if (state_text(latest()) == log_before_) {
            write_all(file_.number(), last);
            file_.close();
            // Must come before the rename, which overwrites the old log. If packing throws, the
            // rename is skipped and both files stay.
            archive(latest());
            if (rename(kept_.c_str(), latest().c_str()) != 0) throw SystemError(errno);
        } else {
            // Deleting comes after this, so a failed append leaves the kept lines on the disk.
            // After a normal end just the last message is added.
            append(latest(), (has_crashed ? lines_lacking(kept_, latest()) : "") + last);
            file_.close();
            if (unlink(kept_.c_str()) != 0) throw SystemError(errno);
        }
    });
    // Closes the file also when an error has cut the steps above short.
    file_.close();
}
