// The paths that a pack names, and what lies there.
#pragma once

#include "core/files/folders.h"

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

namespace modpacks {

/// The one spelling of a path inside the game directory: "./config\a.toml" is "config/a.toml". Nothing for
/// what path_inside refuses, and for a drive in any place.
std::optional<std::string> plain_relative_path(std::string_view path);
/// The same for a file of the maker's packs, whose path may begin with "/" and have white space around it.
std::optional<std::string> safe_relative_path(std::string_view path);
/// The name of a mod of the maker's packs without the white space around it;
/// nothing unless it is a plain one.
std::optional<std::string> modpack_file_name(std::string_view name);

/// What the file is called while it is switched off.
std::filesystem::path disabled_variant_path(std::filesystem::path file);
/// Whether it lies below "saves/<name>/". A world may have been played in, whoever brought it.
bool lies_in_world(std::string_view plain_path);

} // namespace modpacks
