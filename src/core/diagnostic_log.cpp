/*
 * Appends dated lines to a log file and keeps one earlier file beside it. The mutex is held from
 * the size check to the write, so that threads sharing the object neither rotate twice nor mix
 * their steps.
 */
#include "core/diagnostic_log.h"

#include "core/files/descriptor.h"

#include <fcntl.h>

#include <cstdio>
#include <string>

namespace {

constexpr std::uintmax_t rotated_above = 512 * 1024;

/// "2026-03-05 07:04:09 UTC"
std::string timestamp(std::uint64_t unix_seconds) {
    using namespace std::chrono;
    const sys_seconds now{seconds(unix_seconds)};
    // Midnight gives the date and the rest the time of day: 90061 seconds are 1970-01-02 01:01:01.
    const sys_days day = floor<days>(now);
    const year_month_day date(day);
    const hh_mm_ss time(now - day);
    char text[64];
    std::snprintf(text, sizeof text, "%04d-%02u-%02u %02d:%02d:%02d UTC", static_cast<int>(date.year()),
                  static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                  static_cast<int>(time.hours().count()), static_cast<int>(time.minutes().count()),
                  static_cast<int>(time.seconds().count()));
    return text;
}

} // namespace

DiagnosticLog::DiagnosticLog(const std::filesystem::path& data_dir, const Clock& clock)
    : folder_(data_dir / "logs"), clock_(clock) {}

void DiagnosticLog::write_diagnostic_log(std::string_view category, std::string_view message) try {
    std::lock_guard lock(mutex_);
    std::filesystem::create_directories(folder_);
    const std::filesystem::path file = folder_ / "launcher.log";
    std::error_code ignored;
    const std::uintmax_t size = std::filesystem::file_size(file, ignored);
    // The rename replaces an older launcher.log.1. A log that doesn't exist yet sets the error
    // code and skips this; if renaming fails, the line still goes to the old file.
    if (!ignored && size > rotated_above) std::filesystem::rename(file, folder_ / "launcher.log.1", ignored);

    std::string line = "[" + timestamp(clock_.unix_seconds()) + "] [";
    line.append(category).append("] ").append(message).append("\n");
    // A single write, so that no other program's line comes in between.
    write_all(open_file(file, O_WRONLY | O_APPEND | O_CREAT).number(), line);
} catch (const std::exception&) {
    // There is nobody left to tell.
}
