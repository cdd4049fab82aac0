/*
 * Translates between content type names, profile folders and CurseForge class numbers by scanning
 * the small content_types table. What has a row there is answered from that row. Modpacks, worlds
 * and data packs have none, so the functions that know them treat them by hand. Some functions
 * answer the unknown with a fallback and others throw, and callers have to pick the one that suits
 * them.
 */
#include "content/content_types.h"

#include "core/error.h"
#include "core/text/text.h"

namespace content {
namespace {

// Classes without a row in content_types, so find_class returns nullptr for them.
constexpr std::uint64_t class_of_modpacks = 4471, class_of_worlds = 17, class_of_data_packs = 6945;

const ContentType* find_class(std::uint64_t class_id) {
    for (const ContentType& type : content_types) {
        if (type.curseforge_class_id == class_id) return &type;
    }
    return nullptr;
}

} // namespace

const ContentType* find_content_type(std::string_view type) {
    for (const ContentType& known : content_types) {
        if (known.name == type) return &known;
    }
    return nullptr;
}

// A modpack gets a message of its own, so whoever accepts modpacks must test for them before
// calling this.
const ContentType& content_type(std::string_view type) {
    if (const ContentType* known = find_content_type(type)) return *known;
    if (type == "modpack") throw Error("Modpacks werden als eigenes Profil installiert.");
    throw Error("Unbekannter Inhaltstyp: " + std::string(type));
}

std::string content_kind_folder(std::string_view type) {
    const ContentType* known = find_content_type(type);
    return std::string(known != nullptr ? known->folder : "mods");
}

std::string type_of_folder(std::string_view folder) {
    for (const ContentType& known : content_types) {
        if (known.folder == folder) return std::string(known.name);
    }
    return "mod";
}

// Lower case comes first, so "Example.JAR" counts as a mod. Resource packs and shader packs share
// ".zip": the name alone can't tell these two apart.
bool is_listed_as(const ContentType& type, std::string_view filename) {
    std::string name = to_lower_ascii(filename);
    if (name.ends_with(disabled_ending)) name.resize(name.size() - disabled_ending.size());
    return name.ends_with(type.extension);
}

std::string modrinth_project_type(std::string_view type) {
    return std::string(type == "modpack" ? type : content_type(type).name);
}

std::uint64_t curseforge_class_id(std::string_view type) {
    return type == "modpack" ? class_of_modpacks : content_type(type).curseforge_class_id;
}

// 12 gives "resourcepack"; 17 has no row and gives the fallback.
std::string curseforge_class_content_type(std::uint64_t class_id, std::string_view fallback) {
    if (class_id == class_of_modpacks) return "modpack";
    const ContentType* type = find_class(class_id);
    return std::string(type != nullptr ? type->name : fallback);
}

std::string curseforge_class_folder(std::optional<std::uint64_t> class_id) {
    if (!class_id) throw Error("CurseForge-Projekttyp konnte nicht ermittelt werden");
    if (const ContentType* type = find_class(*class_id)) return std::string(type->folder);
    if (class_id == class_of_worlds) return "saves";
    if (class_id == class_of_data_packs) return "datapacks";
    throw Error("CurseForge-Projekttyp " + std::to_string(*class_id) +
                " hat keinen unterstützten Installationsordner");
}

} // namespace content
