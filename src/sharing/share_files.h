// Which files of a game directory a share may hold, and what they must not contain.
#pragma once

#include "sharing/share_records.h"

#include <filesystem>
#include <stop_token>

namespace sharing {

/// Whether a share is imported or prepared. Files that may hold the user's tokens are never shared, but an
/// imported share may have them.
enum class Way { in, out };

/// "mods", "configs", "options", ...; nothing for a path that a share must not hold.
std::optional<std::string> share_category(std::string_view path, Way way);
/// The same, but throws why not.
std::string share_file_allowed(std::string_view path, Way way);

/// Whether check_share_file_content has to see this file; it has at most 1 MiB then, or this throws. Any
/// other travels as it is.
bool needs_content_check(const SharedFile& file);
/// The content to store, which may be rewritten.
/// Throws when it is malformed or has a key that sounds like a secret.
std::string check_share_file_content(const SharedFile& file, std::string bytes, Way way);

/// The files to offer, sorted by path; none when the folder is missing. Looks into the game directory itself
/// and into the few folders that are usually shared, and follows no link.
std::vector<SharedFile> scan_shareable_files(const std::filesystem::path& game_dir, std::stop_token stop);

} // namespace sharing
