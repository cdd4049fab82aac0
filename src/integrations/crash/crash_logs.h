// What a game has left behind that tells why it ended. Of each file only the whole lines of its last 8 MiB
// are read, and bytes that are no UTF-8 are replaced. A file that can't be read counts as missing, and so
// does a link to one that holds tokens.
#pragma once

#include "profiles/profiles.h"

#include <optional>
#include <string>

namespace integrations {

struct CrashLogs {
    std::string log;                   // the game's logs since the last start, one after the other
    std::optional<std::string> report; // the newest crash report, unless it is from an earlier game
};

/// Throws "Profil nicht gefunden".
CrashLogs read_crash_logs(Profiles& profiles, const std::string& profile_id, const Clock& clock);

/// Both under their headlines, for a helper to read: the report whole, and of the log the end that the paste
/// service keeps beside it. Nothing when there is neither.
std::optional<std::string> build_upload_log_text(const CrashLogs& logs);

} // namespace integrations
