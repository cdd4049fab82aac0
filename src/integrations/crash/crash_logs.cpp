/*
 * Gathers a profile's game logs and its newest crash report, and joins them into one text for
 * upload. read_crash_logs() takes the end of each log, cut down to the last start, and a report no
 * older than the last game. build_upload_log_text() puts them under headlines, the log first. A
 * file that is missing, can't be read or is listed in TokenFiles is treated as absent.
 */
#include "integrations/crash/crash_logs.h"

#include "core/files/folders.h"
#include "core/files/last_lines.h"
#include "core/text/text.h"
#include "profiles/log_upload.h"
#include "profiles/token_files.h"
#include "versions/game_log_file.h"

namespace fs = std::filesystem;

namespace integrations {
namespace {

std::optional<std::string> read_end(const fs::path& path, const TokenFiles& secrets) try {
    // 8 << 20 is 8,388,608 bytes, or 8 MiB, for each file.
    constexpr std::size_t longest_text = 8 << 20;
    if (secrets.contains(path)) return std::nullopt;
    return to_valid_utf8(read_last_lines(path, longest_text));
} catch (const SystemError&) {
    return std::nullopt;
}

/// Starts that failed stand below the log of the game before them.
std::string last_start(std::string text) {
    // The marker counts only at the start of a line. The + 1 removes the line break before it as
    // well, so the text begins with the marker; without a match it stays whole.
    const std::size_t line_before = text.rfind("\n" + std::string(GameLogFile::start_of_start));
    if (line_before != text.npos) text.erase(0, line_before + 1);
    return text;
}

std::string read_game_logs(const fs::path& game_dir, const TokenFiles& secrets) {
    std::vector<std::string> texts;
    for (const char* name : {"android-runtime.log", "latest.log"}) {
        if (std::optional<std::string> text = read_end(game_dir / "logs" / name, secrets))
            texts.push_back(last_start(*std::move(text)));
    }
    return join(texts, "\n");
}

std::optional<std::string> read_newest_crash_report(const fs::path& game_dir, std::uint64_t not_before,
                                                    const TokenFiles& secrets) {
    const fs::path folder = game_dir / "crash-reports";
    std::vector<FolderEntry> entries;
    // A folder that can't be listed leaves entries empty, which ends as no report.
    pass_over_errors([&] { entries = list_folder(folder); });
    fs::path newest;
    auto newest_time = fs::file_time_type::min();
    for (const FolderEntry& entry : entries) {
        const fs::path file = folder / entry.name;
        if (file.extension() != ".txt" || entry.modified_at < not_before) continue;
        std::error_code gone;
        // On an error this returns file_time_type::min(), so the comparison below passes over a
        // file that has vanished since the listing.
        const auto time = fs::last_write_time(file, gone); // finer than the listing's seconds
        if (time <= newest_time) continue;
        newest = file;
        newest_time = time;
    }
    return newest.empty() ? std::nullopt : read_end(newest, secrets);
}

} // namespace

CrashLogs read_crash_logs(Profiles& profiles, const std::string& profile_id, const Clock& clock) {
    const Profile profile = profiles.find_profile(profile_id);
    const fs::path game_dir = profiles.resolve_profile_game_dir(profile);
    const TokenFiles secrets(profiles);
    // Without a readable time this is 0, and reports of any age count. With 1000, one from 999
    // belongs to an earlier game and is left out.
    std::uint64_t last_played = parse_number(profile.lastPlayed.value_or("")).value_or(0);
    if (last_played > clock.unix_seconds()) last_played = 0; // the clock was set back since
    return {read_game_logs(game_dir, secrets), read_newest_crash_report(game_dir, last_played, secrets)};
}

std::optional<std::string> build_upload_log_text(const CrashLogs& logs) {
    std::string report;
    if (logs.report) report = "----- crash-report -----\n" + normalize_line_endings(*logs.report);
    // No log and no report give no text at all; an empty log gives the report alone, without a gap
    // before it.
    if (logs.log.empty()) return logs.report ? std::optional(report) : std::nullopt;

    // Without its last line end, so that an empty last line doesn't widen the gap before the report.
    std::string_view log = logs.log;
    if (log.ends_with('\n')) log.remove_suffix(log.ends_with("\r\n") ? 2 : 1);
    const std::string headline = "----- latest.log -----\n", lines = normalize_line_endings(log);
    // Added before the log is shortened, so that the gap is part of what end_that_is_kept() is
    // given along with the headline. The report itself is never cut here.
    if (logs.report) report.insert(0, "\n\n");
    return headline + std::string(end_that_is_kept(lines, headline + report)) + report;
}

} // namespace integrations
