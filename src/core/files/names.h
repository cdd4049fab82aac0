// Names and paths from outside, before they touch the disk. Which check serves where:
//
//   path_inside            a loosely written path: an entry of an archive, a path in a service's answer
//   plain_relative_path    the same where paths are compared: what a modpack brings
//   is_safe_relative_path  a path that travels between machines and is compared as text: exports, shares
//   stays_inside           a path of our own archives, which comes back as it was, odd names too
//   child_inside           one name from a service's answer: a version's id, a mod's file
//   check_file_name        one name from the page: a world, a log, a screenshot
//
// All look at the text alone; UserFolders::ensure_path_not_linked looks at the disk.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

/// The path of `name` below `folder`, or nothing when it is empty or absolute, or holds "..", a NUL byte or a
/// drive. "\" separates like "/"; "." and empty parts are dropped.
std::optional<std::filesystem::path> path_inside(const std::filesystem::path& folder, std::string_view name);

/// The one spelling of a path: "./config\a.toml" is "config/a.toml". Nothing for what path_inside refuses,
/// and for a drive in any place.
std::optional<std::string> plain_relative_path(std::string_view path);
/// The same for a file of the maker's packs, whose path may begin with "/" and have white space around it.
std::optional<std::string> safe_relative_path(std::string_view path);

/// A path like "saves/Insel/level.dat" that stays inside its folder, has only this one spelling, and can be
/// stored on every system.
bool is_safe_relative_path(std::string_view path);
/// Throws `unsafe_relative_path` for every other.
void validate_relative_path(std::string_view path);
inline constexpr std::string_view unsafe_relative_path = "Unsicherer relativer Pfad";

/// A path with "/" alone, none of whose parts is empty, "." or "..".
/// Whatever else this system can store passes.
bool stays_inside(std::string_view path);

/// The file or folder of this name directly in `folder`, or nothing when the name leads anywhere else.
std::optional<std::filesystem::path> child_inside(const std::filesystem::path& folder, std::string_view name);

/// Throws "Ungültiger Dateiname." for a name with a separator, ":" or "..", or of dots and blanks only.
/// The empty name passes.
void check_file_name(std::string_view name);
