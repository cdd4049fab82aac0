// logs/latest.log of a profile: what the launcher does for a launch, and what the game prints.
#pragma once

#include "core/files/descriptor.h"
#include "profiles/profile.h"

#include <filesystem>
#include <mutex>
#include <string_view>

class GameLogFile {
public:
    /// Starts the log afresh. Throws SystemError.
    GameLogFile(const std::filesystem::path& game_dir, const Profile& profile, std::string_view version_id);

    /// Adds the line "[Torvane][source] text"; a failure is passed over.
    void write_game_log_line(std::string_view source, std::string_view text);

private:
    std::mutex mutex_; // one line at a time
    Descriptor file_;
};
