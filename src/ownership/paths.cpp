/*
 * Sorts paths relative to a game directory by their text, without touching the disk.
 * project_folder() decides what counts as content; name_of() and switched_off() build on that
 * through is_content() and return any other path unchanged.
 */
#include "ownership/paths.h"

#include "core/text/text.h"

namespace ownership {

std::string_view without_disabled(std::string_view filename) {
    while (filename.ends_with(disabled_ending)) filename.remove_suffix(disabled_ending.size());
    return filename;
}

std::string project_folder(std::string_view path) {
    // Exactly one slash is allowed: "mods/a.jar" passes, while "a.jar" and "mods/old/a.jar" yield
    // an empty text.
    const std::size_t end = path.find('/');
    if (end == path.npos || path.find('/', end + 1) != path.npos) return {};
    const std::string_view folder = path.substr(0, end);
    if (!is_one_of(folder, "mods", "resourcepacks", "shaderpacks")) return {};
    const std::string name = to_lower_ascii(without_disabled(path));
    return std::string(name.ends_with(".jar") || name.ends_with(".zip") ? folder : "");
}

std::string name_of(std::string_view path) {
    return std::string(is_content(path) ? without_disabled(path) : path);
}

std::string switched_off(std::string_view path) {
    return is_content(path) ? name_of(path) + std::string(disabled_ending) : std::string(path);
}

std::string world_of(std::string_view path) {
    constexpr std::string_view worlds = "saves/";
    const std::size_t end = path.starts_with(worlds) ? path.find('/', worlds.size()) : path.npos;
    // The slash after the world's name is required, so "saves/Insel" itself belongs to no world.
    return std::string(end == path.npos ? "" : path.substr(0, end + 1));
}

bool is_a_record(std::string_view path) {
    // Has to come before the loop, where the folder's own name would already make this file a
    // record.
    if (path == ".torvane/cosmetic-outfits.json") return false;
    bool is_first = true;
    for (const std::string_view part : split(path, '/')) {
        // Some disks take these for one name: other cases, the long s, and dots or blanks at the end.
        const std::string name =
            replace_all(to_lower(part.substr(0, part.find_last_not_of(". ") + 1)), "ſ", "s");
        // These two count only as the first part: "config/modpack_source.json" is no record.
        if (is_first && is_one_of(name, "torvane_pack.json", "modpack_source.json")) return true;
        if (name.starts_with(".torvane") || name.ends_with(".torvane-tmp") || name.ends_with(".torvane-old"))
            return true;
        is_first = false;
    }
    return false;
}

} // namespace ownership
