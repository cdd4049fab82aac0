// What a path in a game directory stands for, by its text alone.
#pragma once

#include <string>
#include <string_view>

namespace ownership {

/// What a mod's, resource pack's or shader pack's name ends with while it is switched off. Elsewhere it is
/// part of a file's name.
inline constexpr std::string_view disabled_ending = ".disabled";
/// Of a file name in those folders: "a.jar" for "a.jar", "a.jar.disabled" and "a.jar.disabled.disabled".
std::string_view without_disabled(std::string_view filename);

/// "mods", "resourcepacks" or "shaderpacks", where each project has one file, when the path names a jar or
/// ZIP file directly in there, switched on or off; else empty.
std::string project_folder(std::string_view path);
inline bool is_content(std::string_view path) { return !project_folder(path).empty(); }

/// By which a file is known, switched on or off: "mods/a.jar" for "mods/a.jar.disabled".
std::string name_of(std::string_view path);
/// "mods/a.jar.disabled" for both; any other file can't be switched off.
std::string switched_off(std::string_view path);

/// "saves/Insel/" for what lies in that world; empty for all else. It may have been played in, whoever
/// brought it.
std::string world_of(std::string_view path);

/// Whether only the launcher itself writes there: its records of modpacks and packs, its folder, and what it
/// leaves beside a file for a moment. No modpack, pack or server brings or takes such a file.
bool is_a_record(std::string_view path);

} // namespace ownership
