// launcher.log: one line for each event of background work that has no caller to report to. Writing never
// fails towards its caller.
#pragma once

#include "core/clock.h"

#include <filesystem>
#include <mutex>
#include <string_view>

class DiagnosticLog {
public:
    /// The log lies in the folder "logs" of the launcher's data directory.
    DiagnosticLog(const std::filesystem::path& data_dir, const Clock& clock);

    /// Appends "[2026-03-05 07:04:09 UTC] [category] message".
    void write_diagnostic_log(std::string_view category, std::string_view message);

private:
    std::filesystem::path folder_;
    const Clock& clock_;
    std::mutex mutex_; // one line at a time, so that only one caller rotates the file
};
