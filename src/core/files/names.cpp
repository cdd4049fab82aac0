/*
 * Checks names and paths by their text before they are joined to a folder, in two ways.
 * path_inside rebuilds a loose path part by part, and the functions for plain, trimmed and single
 * names build on its result. The others change nothing: they split the text and accept or refuse
 * it as it stands.
 */
#include "core/files/names.h"

#include "core/error.h"
#include "core/text/text.h"

#include <algorithm>
#include <cctype>

namespace fs = std::filesystem;

namespace {

constexpr std::size_t longest_path = 240;

/// Names that stand for devices on some systems, whatever follows the first dot.
bool is_device_name(std::string_view component) {
    // "nul.tar.gz" is judged as "nul". For a name of three letters name[3] below is the string's
    // closing zero, so "com" alone passes and "com1" doesn't.
    component = component.substr(0, component.find('.'));
    if (component.size() != 3 && component.size() != 4) return false;
    const std::string name = to_lower_ascii(component);
    if (is_one_of(name, "con", "prn", "aux", "nul")) return true;
    return (name.starts_with("com") || name.starts_with("lpt")) && name[3] >= '1' && name[3] <= '9';
}

bool is_safe_component(std::string_view component) {
    // The test for empty comes first, since back() needs a character. Some systems drop a blank or
    // dot at the end, which would give one file two names.
    return !component.empty() && component != "." && component != ".." && component.back() != ' ' &&
           component.back() != '.' && !has_control_character(component) && !is_device_name(component);
}

} // namespace

std::optional<fs::path> path_inside(const fs::path& folder, std::string_view name) {
    constexpr std::string_view separators = "/\\";
    if (name.empty() || separators.find(name.front()) != std::string_view::npos) return std::nullopt;
    if (name.find('\0') != std::string_view::npos) return std::nullopt;

    std::string inside;
    while (!name.empty()) {
        const std::size_t end = std::min(name.find_first_of(separators), name.size());
        const std::string_view part = name.substr(0, end);
        name.remove_prefix(std::min(end + 1, name.size()));
        if (part.empty() || part == ".") continue;
        if (part == "..") return std::nullopt;
        if (!inside.empty()) inside += '/';
        inside += part;
    }
    // Looked for only after the rebuilding, so that "./c:/x", which has become "c:/x", is caught
    // too.
    const bool drive =
        inside.size() >= 2 && inside[1] == ':' && std::isalpha(static_cast<unsigned char>(inside[0]));
    if (inside.empty() || drive) return std::nullopt;
    return folder / inside;
}

std::optional<std::string> plain_relative_path(std::string_view path) {
    const std::optional<fs::path> inside = path_inside({}, path);
    if (!inside) return std::nullopt;
    // path_inside sees a drive only at the front. Each part goes through it again, so "mods/c:x"
    // is refused as well.
    for (const std::string_view part : split(inside->native(), '/')) {
        if (!path_inside({}, part)) return std::nullopt;
    }
    return inside->native();
}

std::optional<std::string> safe_relative_path(std::string_view path) {
    path = trim(path);
    // Of nothing but separators an empty text is left, which path_inside refuses.
    return plain_relative_path(path.substr(std::min(path.find_first_not_of("/\\"), path.size())));
}

bool is_safe_relative_path(std::string_view path) {
    if (path.empty() || path.size() > longest_path || !is_valid_utf8(path)) return false;
    if (path.find_first_of(":\\") != std::string_view::npos) return false;
    const std::vector<std::string_view> components = split(path, '/');
    return std::all_of(components.begin(), components.end(), is_safe_component);
}

void validate_relative_path(std::string_view path) {
    if (!is_safe_relative_path(path)) throw Error(std::string(unsafe_relative_path));
}

bool stays_inside(std::string_view path) {
    // The length is given because the NUL would otherwise end the set of characters.
    if (path.find_first_of(std::string_view("\\\0", 2)) != std::string_view::npos) return false;
    return std::ranges::none_of(split(path, '/'),
                                [](std::string_view part) { return is_one_of(part, "", ".", ".."); });
}

std::optional<fs::path> child_inside(const fs::path& folder, std::string_view name) {
    std::optional<fs::path> path = path_inside(folder, name);
    // The first comparison refuses what path_inside had to tidy, such as "./a" or "a/"; the second
    // refuses "a/b", which lies a level deeper. The folder must come without a slash at its end,
    // or no parent equals it.
    if (!path || *path != folder / name || path->parent_path() != folder) return std::nullopt;
    return path;
}

void check_file_name(std::string_view name) {
    // For an empty name find_first_not_of gives npos too, hence the separate test that lets it
    // pass.
    const bool names_folder = !name.empty() && name.find_first_not_of(". ") == std::string_view::npos;
    if (names_folder || name.find_first_of(std::string_view("/\\:\0", 4)) != std::string_view::npos ||
        name.find("..") != std::string_view::npos) {
        throw Error("Ungültiger Dateiname.");
    }
}
