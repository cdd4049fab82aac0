// The kinds of content, and what folders and platforms call them. They are compared exactly.
#pragma once

#include "ownership/content_index.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace content {

struct ContentType {
    std::string_view name; // Modrinth's project type, too
    std::string_view folder;
    std::string_view extension;
    std::uint64_t curseforge_class_id;
};

/// What can lie in a profile, in the order in which it is listed. A "modpack" becomes a profile instead.
inline constexpr ContentType content_types[] = {{"mod", "mods", ".jar", 6},
                                                {"resourcepack", "resourcepacks", ".zip", 12},
                                                {"shader", "shaderpacks", ".zip", 6552}};

using ownership::disabled_ending, ownership::without_disabled;

/// nullptr for a modpack and for what is no type.
const ContentType* find_content_type(std::string_view type);
/// Throws "Modpacks werden als eigenes Profil installiert." or "Unbekannter Inhaltstyp: <type>".
const ContentType& content_type(std::string_view type);
/// The type's folder; "mods" for a modpack and for what is no type.
std::string content_kind_folder(std::string_view type);
/// The name of the type that lies in this folder; "mod" for every other.
std::string type_of_folder(std::string_view folder);
/// Whether a file of this name shows in the type's folder, switched on or off.
bool is_listed_as(const ContentType& type, std::string_view filename);

/// These two know modpacks, too. They throw "Unbekannter Inhaltstyp: <type>".
std::string modrinth_project_type(std::string_view type);
std::uint64_t curseforge_class_id(std::string_view type);

std::string curseforge_class_content_type(std::uint64_t class_id, std::string_view fallback);
/// Where a modpack's file of this class belongs; worlds and data packs have a folder too.
/// Throws for the rest.
std::string curseforge_class_folder(std::optional<std::uint64_t> class_id);

} // namespace content
