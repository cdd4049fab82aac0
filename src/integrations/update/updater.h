// Fetches the installer of a newer launcher into the folder "updates", and makes way for it.
#pragma once

#include "platform/foundation.h"
#include "settings/settings.h"

#include <atomic>

namespace integrations {

/// Tells each whole percent.
inline constexpr EventOf<std::uint32_t> update_download_event{"update-download-progress"};

class Updater {
public:
    Updater(Foundation& base, const Settings& settings);

    /// Stores the installer with its signature beside it, or neither, and gives its path.
    std::string download_launcher_update(const std::string& url, std::stop_token stop);

    /// Checks the installer, notes its channel (that of the settings when none is given) and has it started
    /// when the launcher has ended. Nothing is started when it throws.
    void install_launcher_update(const std::filesystem::path& installer, std::optional<std::string> channel);
    /// Whether an installer waits for the launcher's end.
    bool has_handed_over() const { return handed_over_; }

    /// Removes the files that are older than a week.
    void purge_stale_update_files();

private:
    Foundation& base_;
    const Settings& settings_;
    const std::filesystem::path folder_;
    std::mutex naming_mutex_; // an installer and its signature get their names together, and go together
    std::atomic<bool> handed_over_ = false;
};

} // namespace integrations
