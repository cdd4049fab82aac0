/*
 * Sorts paths by their text into categories and refuses those that don't belong in a pack. The
 * exclusion rules come from import_exclusion_reason; classify_pack_data_path obeys them strictly,
 * while check_content_entry_path lets some excluded paths through if they look like content. The
 * remaining functions translate or test the names used for content.
 */
#include "packs/data/data_paths.h"

#include "core/error.h"
#include "core/text/text.h"
#include "profiles/file_rules.h"

#include <algorithm>

namespace packs {
namespace {

template <class... Endings>
bool ends_with_one_of(std::string_view text, Endings... endings) {
    return (text.ends_with(endings) || ...);
}

// An empty part comes from a slash at either end or from two in a row. The length is given because
// the literal holds a zero character, at which the string_view would end otherwise.
bool is_plain_part(std::string_view part) {
    constexpr std::string_view forbidden(":\\\0", 3);
    return !is_one_of(part, "", ".", "..") && part.find_first_of(forbidden) == std::string_view::npos;
}

// Takes a file at the top or directly in one of four folders: "mods/a.jar" passes, "mods/x/a.jar"
// has three parts and doesn't. Text configurations count in "config" only, so "mods/a.json" is
// refused.
bool is_content_file(std::string_view path) {
    const std::vector<std::string_view> parts = split(path, '/');
    if (parts.size() > 2 || !std::ranges::all_of(parts, is_plain_part)) return false;
    const std::string_view folder = parts.size() == 2 ? parts[0] : "";
    if (!is_one_of(folder, "", "mods", "config", "shaderpacks", "resourcepacks")) return false;
    const std::string lower = to_lower_ascii(path);
    return ends_with_one_of(lower, ".jar", ".zip") ||
           (folder == "config" &&
            ends_with_one_of(lower, ".json", ".toml", ".yaml", ".yml", ".properties", ".txt", ".cfg"));
}

} // namespace

// The first match wins, so exact names and narrow folders must stand before the wide prefixes.
// Further down, "config/torvane_hud-client.toml" would become "configs" and lose the checks that
// validation ties to "hud".
std::string classify_pack_data_path(std::string_view path) {
    if (const auto reason = import_exclusion_reason(path)) throw Error(std::string(*reason));
    // Without a slash rfind gives npos, and npos + 1 is 0: the name is the whole path and the
    // folder is empty. "config/a/b.json" splits into "config/a/" and "b.json".
    const std::string_view name = path.substr(path.rfind('/') + 1);
    const std::string_view folder = path.substr(0, path.size() - name.size());

    // The folder must match exactly and the ending in lower case: "mods/x/a.jar" and "mods/a.JAR"
    // both end up as "files".
    if (folder == "resourcepacks/" && name.ends_with(".zip")) return "resourcepacks";
    if (folder == "shaderpacks/" && name.ends_with(".zip")) return "shaders";
    if (folder == "mods/" && name.ends_with(".jar")) return "mods";
    if (path == "options.txt") return "options";
    if (path == "servers.dat") return "servers";
    if (path == shared_outfits_path) return "outfits";
    if (path == "config/torvane_hud-client.toml") return "hud";
    if (path == "config/torvane_tools-client.toml") return "tools";
    if (path == "config/torvane_tools/waypoints.json") return "waypoints";
    if (path == "config/torvane_core/preferences.json") return "core";
    if (name.ends_with(".json")) {
        // An import.json in these folders falls through to "configs".
        if (is_one_of(folder, "config/torvane_hud/", "config/torvane-hud/") && name != "import.json")
            return "hud";
        if (folder == "config/torvane_core/profiles/") return "core";
    }
    if (path.starts_with("config/")) return "configs";
    if (path.starts_with("saves/")) return "worlds";
    if (path.starts_with("screenshots/")) return "screenshots";
    return "files";
}

void check_content_entry_path(std::string_view path) {
    if (import_exclusion_reason(path) && !is_content_file(path)) throw Error("Ungültiger Inhalts-Dateiname");
}

std::string underscore_hud_config_path(std::string path) {
    constexpr std::string_view old_folder = "config/torvane-hud/";
    // Finds the folder anywhere in the path, so one with something in front, such as
    // "overrides/config/torvane-hud/a.json", is changed too. Only the first occurrence is
    // replaced, and a path in the new form stays as it is.
    if (const std::size_t at = path.find(old_folder); at != std::string::npos)
        path.replace(at, old_folder.size(), "config/torvane_hud/");
    return path;
}

std::string content_type_folder(std::string_view content_type) {
    if (content_type == "mod") return "mods";
    if (content_type == "resourcepack") return "resourcepacks";
    if (content_type == "shader") return "shaderpacks";
    if (content_type == "config") return "config";
    throw Error("Unbekannter Inhaltstyp");
}

bool is_valid_content_ref(std::string_view source, std::string_view project_id) {
    return is_one_of(source, "torvane", "curseforge", "modrinth") && !project_id.empty() &&
           is_plain_word(project_id);
}

bool is_sha256_hex(std::string_view text) {
    return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

} // namespace packs
