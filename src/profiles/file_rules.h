// Which files may leave a profile. The rules look at the path alone.
#pragma once

#include <optional>
#include <string_view>

/// How the file with the game's arguments begins; it lies directly in the game directory.
inline constexpr std::string_view argument_file_prefix = ".torvane-launch-args";

inline constexpr std::string_view secrets_stay_here = "Sitzungs- oder Zugangsdaten werden nicht übertragen";

/// Why a file of a game directory must not be exported, packed or shared; nothing when it may.
std::optional<std::string_view> export_exclusion_reason(std::string_view path);
/// Why an archive or a stored pack must not hold it. Older ones may have what is for the user alone.
std::optional<std::string_view> import_exclusion_reason(std::string_view path);

/// What the user may look at but not hand on, for the tokens and passwords in it: what Java writes when it
/// crashes itself (its log and its memory), typed commands ("/login"), and the accounts of other programs.
bool is_for_the_user_alone(std::string_view name);

/// The two halves of the rule on secrets, for one name, whatever its letters' case: known files of accounts
/// and sessions ("accounts.json", ".env"), and names that hold a telling word ("my_token.txt").
bool is_secret_file_name(std::string_view name);
bool has_secret_word(std::string_view name);
