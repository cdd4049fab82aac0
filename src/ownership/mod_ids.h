// The names by which loaders know the mods in a jar. No loader starts with two jars that share one.
#pragma once

#include <filesystem>
#include <set>
#include <string>

class FileDigests;

namespace ownership {

/// So many jars are opened side by side.
inline constexpr std::size_t readings_at_once = 8;

/// None when the jar can't be read or declares none. Only the jar's directory and its descriptions are read,
/// and with `kept` not again while the jar is unchanged.
std::set<std::string> mod_ids_of(const std::filesystem::path& jar, FileDigests* kept = nullptr);

} // namespace ownership
