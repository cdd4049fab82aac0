// Which files may leave a profile. The rules look at the path alone.
#pragma once

#include <optional>
#include <string_view>

/// Why a file of a game directory must not be exported, packed or shared; nothing when it may.
std::optional<std::string_view> export_exclusion_reason(std::string_view path);

/// The two halves of the rule on secrets, for one name, whatever its letters' case: known files of accounts
/// and sessions ("accounts.json", ".env"), and names that hold a telling word ("my_token.txt").
bool is_secret_file_name(std::string_view name);
bool has_secret_word(std::string_view name);
