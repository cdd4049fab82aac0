// Which names may be joined to a folder of a profile, and which files may leave it. The rules look at the
// text alone; UserFolders::ensure_path_not_linked looks at the disk.
#pragma once

#include <optional>
#include <string_view>

/// For one plain name below a folder: no part of a path, and not only dots and blanks. The empty name passes.
/// Throws "Ungültiger Dateiname.".
void check_file_name(std::string_view name);

/// For a path like "saves/Insel/level.dat" from the page, an archive or a share: it stays inside its folder
/// and can be stored on every system.
bool is_safe_relative_path(std::string_view path);
/// Throws "Unsicherer relativer Pfad".
void validate_relative_path(std::string_view path);

/// Why a file of a game directory must not be exported, packed or shared; nothing when it may.
std::optional<std::string_view> export_exclusion_reason(std::string_view path);

/// The two halves of the rule on secrets, for one name, whatever its letters' case: known files of accounts
/// and sessions ("accounts.json", ".env"), and names that hold a telling word ("my_token.txt").
bool is_secret_file_name(std::string_view name);
bool has_secret_word(std::string_view name);
