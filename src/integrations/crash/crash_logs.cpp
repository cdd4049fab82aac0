#include "integrations/crash/crash_logs.h"

#include "core/files/folders.h"
#include "core/text/text.h"
#include "profiles/log_upload.h"
#include "profiles/token_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace integrations {
namespace {

constexpr off_t longest_text = 8 << 20;

std::optional<std::string> read_last_lines(const fs::path& path, const TokenFiles& secrets) try {
    if (secrets.contains(path)) return std::nullopt;
    // A pipe must not make it wait.
    const Descriptor file = open_file(path, O_RDONLY | O_NONBLOCK);
    struct stat status {};
    if (fstat(file.number(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
    // One byte more is read, to see whether the last 8 MiB begin at the start of a line.
    const bool is_cut = status.st_size > longest_text;
    const off_t start = is_cut ? status.st_size - longest_text - 1 : 0;
    if (lseek(file.number(), start, SEEK_SET) < 0) return std::nullopt;

    std::string bytes(static_cast<std::size_t>(status.st_size - start), '\0');
    std::size_t filled = 0;
    while (const std::size_t count = read_some(file.number(), bytes.data() + filled, bytes.size() - filled))
        filled += count;
    std::string_view text(bytes.data(), filled);
    if (is_cut) {
        const std::size_t line_end = text.find('\n');
        text.remove_prefix(line_end == text.npos ? text.size() : line_end + 1);
    }
    return to_valid_utf8(text);
} catch (const SystemError&) {
    return std::nullopt;
}

std::string read_game_logs(const fs::path& game_dir, const TokenFiles& secrets) {
    std::vector<std::string> texts;
    for (const char* name : {"android-runtime.log", "latest.log"}) {
        if (std::optional<std::string> text = read_last_lines(game_dir / "logs" / name, secrets))
            texts.push_back(*std::move(text));
    }
    return join(texts, "\n");
}

std::optional<std::string> read_newest_crash_report(const fs::path& game_dir, std::uint64_t not_before,
                                                    const TokenFiles& secrets) {
    const fs::path folder = game_dir / "crash-reports";
    std::vector<FolderEntry> entries;
    pass_over_errors([&] { entries = list_folder(folder); });
    fs::path newest;
    auto newest_time = fs::file_time_type::min();
    for (const FolderEntry& entry : entries) {
        const fs::path file = folder / entry.name;
        if (file.extension() != ".txt" || entry.modified_at < not_before) continue;
        std::error_code gone;
        const auto time = fs::last_write_time(file, gone); // finer than the listing's seconds
        if (time <= newest_time) continue;
        newest = file;
        newest_time = time;
    }
    return newest.empty() ? std::nullopt : read_last_lines(newest, secrets);
}

} // namespace

CrashLogs read_crash_logs(Profiles& profiles, const std::string& profile_id) {
    const Profile profile = profiles.find_profile(profile_id);
    const fs::path game_dir = profiles.resolve_profile_game_dir(profile);
    const TokenFiles secrets(profiles);
    const std::uint64_t last_played = parse_number(profile.lastPlayed.value_or("")).value_or(0);
    return {read_game_logs(game_dir, secrets), read_newest_crash_report(game_dir, last_played, secrets)};
}

std::optional<std::string> build_upload_log_text(const CrashLogs& logs) {
    std::vector<std::string> sections;
    if (!logs.log.empty()) {
        // Without its last line end, so that an empty last line doesn't widen the gap before the report.
        std::string_view log = logs.log;
        if (log.ends_with('\n')) log.remove_suffix(log.ends_with("\r\n") ? 2 : 1);
        sections.push_back("----- latest.log -----\n" + normalize_line_endings(log));
    }
    if (logs.report) sections.push_back("----- crash-report -----\n" + normalize_line_endings(*logs.report));
    if (sections.empty()) return std::nullopt;
    return join(sections, "\n\n");
}

} // namespace integrations
