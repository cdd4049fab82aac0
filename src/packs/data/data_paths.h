// The paths that a pack may hold, and the names by which it knows content. The rules look at the text alone.
#pragma once

#include "cosmetics/outfits.h"
#include "ownership/paths.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace packs {

inline constexpr std::uint64_t largest_file = 512 << 20;
/// Of a list of files: data.json, an ownership file, an archive's manifest.
inline constexpr std::uint64_t largest_list = 8 << 20;

inline constexpr std::string_view shared_outfits_path = cosmetics::outfits_file_name;
inline constexpr std::size_t most_waypoints = 128;

/// The category of a path in a game directory: "mods", "resourcepacks", "shaders", "options", "servers",
/// "outfits", "hud", "tools", "waypoints", "core", "configs", "worlds", "screenshots" or "files". Throws the
/// reason for a path that a pack must not hold.
std::string classify_pack_data_path(std::string_view path);
/// Throws as that does.
inline void check_pack_data_path(std::string_view path) { classify_pack_data_path(path); }

/// The same paths pass, and also archives and configurations whose names only sound like secrets.
void check_content_entry_path(std::string_view path);

using ownership::world_of;

/// The HUD's folder had a hyphen once.
std::string underscore_hud_config_path(std::string path);

/// "mods" for "mod". Throws "Unbekannter Inhaltstyp".
std::string content_type_folder(std::string_view content_type);
/// Throws as that does.
inline void check_content_type(std::string_view content_type) { content_type_folder(content_type); }

bool is_valid_content_ref(std::string_view source, std::string_view project_id);

/// In lower case only: such a text names a file.
bool is_sha256_hex(std::string_view text);

} // namespace packs
