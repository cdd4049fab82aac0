/*
 * Decides what a share may carry in two stages: first by the path alone, which gives a category or
 * nothing, then by the content of the files that needs_content_check picks. The rules of packs
 * come first in the path stage, and a configuration that they exclude gets a second chance here.
 * Files of the category "configs" have their own size limit and search for sensitive keys; the
 * others go through the checks of packs. The scan of a game directory uses only the path stage, so
 * a file that it offers can still fail on its content.
 */
#include "sharing/share_files.h"

#include "core/error.h"
#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/json/toml.h"
#include "core/text/text.h"
#include "packs/data/data_paths.h"
#include "packs/data/data_validation.h"
#include "profiles/file_rules.h"

#include <algorithm>

namespace sharing {
namespace {

constexpr std::string_view configs = "configs";
constexpr std::uint64_t largest_configuration = 1 << 20;
constexpr std::size_t deepest_level = 12;

// Counts the parts of a path: "config/a/b.json" has two slashes and so lies on level 3.
std::size_t level_of(std::string_view path) {
    return static_cast<std::size_t>(std::ranges::count(path, '/')) + 1;
}

/// A configuration that packs refuse by its name may still be shared, because a share checks its content.
bool is_harmless_configuration(std::string_view path) {
    if (!path.starts_with("config/") || level_of(path) > deepest_level) return false;
    const std::string lower = to_lower_ascii(path);
    for (std::string_view word :
         {"token", "account", "session", "secret", "credential", "password", "physics"}) {
        // Matches anywhere in the lowered path, folders and parts of words included:
        // "config/metaphysics.toml" is refused for "physics".
        if (lower.find(word) != lower.npos) return false;
    }
    // Searches the whole path, not only the file name. For "config/a.b/c" the ending is ".b/c",
    // which isn't listed, so a dot in a folder's name lets nothing through.
    const std::size_t dot = lower.rfind('.');
    return dot != lower.npos && is_one_of(lower.substr(dot), ".json", ".toml", ".properties", ".cfg", ".txt");
}

/// A file of accounts or sessions, wherever it lies.
bool gives_secret_away(std::string_view path) {
    // Looks at each part of the path, so a folder with such a name also rules out what lies below
    // it.
    return std::ranges::any_of(split(path, '/'), is_secret_file_name);
}

/// For lines like `key=value` and `"key": value`, and on the way out also for Forge's old `S:key=value`.
void reject_sensitive_line_keys(std::string_view text, Way way) {
    for (std::string_view line : split_lines(text)) {
        line = trim(line);
        if (line.starts_with('#') || line.starts_with(';')) continue;
        // Otherwise the colon would end the key at `S`: `S:token=abc` has to become `token=abc`
        // for `token` to be looked at.
        if (way == Way::out && line.starts_with("S:")) line.remove_prefix(2);
        // A line without a separator counts as a key in full, because substr takes npos as "up to
        // the end".
        std::string_view key = trim(line.substr(0, line.find_first_of("=:")));
        while (key.starts_with('"')) key.remove_prefix(1);
        while (key.ends_with('"')) key.remove_suffix(1);
        // Wrapped in an object with a null value so that the check for parsed JSON also judges
        // these lines; only the key matters.
        packs::reject_sensitive_json_keys(json::Object{{std::string(key), nullptr}});
    }
}

bool is_scanned_folder(std::string_view path) {
    // The plain names match only directly in the game directory. Below them just "config" is
    // followed deeper: "config/a" is entered, "mods/old" isn't.
    return level_of(path) <= deepest_level &&
           (is_one_of(path, "mods", "config", "shaderpacks", "resourcepacks", ".torvane") ||
            path.starts_with("config/"));
}

} // namespace

std::optional<std::string> share_category(std::string_view path, Way way) {
    if (!is_safe_relative_path(path) || (way == Way::out && gives_secret_away(path))) return std::nullopt;
    // Where packs have no objection, their classification is final, even if it gives no category.
    if (!import_exclusion_reason(path)) return packs::classify_pack_data_path(path);
    if (is_harmless_configuration(path)) return std::string(configs);
    return std::nullopt;
}

std::string share_file_allowed(std::string_view path, Way way) {
    validate_relative_path(path);
    const std::optional<std::string> category = share_category(path, way);
    if (!category) throw Error("Diese Datei ist nicht für die Profilfreigabe zugelassen");
    return *category;
}

bool needs_content_check(const SharedFile& file) {
    if (file.category != configs) return packs::needs_content_validation(file.path, file.sizeBytes);
    // Goes by the recorded size; exactly 1,048,576 bytes still pass.
    if (file.sizeBytes > largest_configuration) throw Error("Konfiguration größer als 1 MiB");
    return true;
}

std::string check_share_file_content(const SharedFile& file, std::string bytes, Way way) {
    if (file.category != configs) return packs::validate_pack_data_file(file.path, std::move(bytes));
    if (!is_valid_utf8(bytes)) throw Error("Konfiguration ist kein UTF-8-Text");
    if (file.path.ends_with(".json")) {
        packs::reject_sensitive_json_keys(json::parse(bytes));
    } else if (file.path.ends_with(".toml")) {
        packs::reject_sensitive_json_keys(json::parse_toml(bytes));
    } else {
        reject_sensitive_line_keys(bytes, way);
    }
    // The parsed values served the check alone. The bytes go back unchanged, so comments and
    // layout survive.
    return bytes;
}

std::vector<SharedFile> scan_shareable_files(const std::filesystem::path& game_dir, std::stop_token stop) {
    if (!is_folder(game_dir)) return {};
    std::vector<SharedFile> files;
    FolderWalk walk;
    walk.enter = [](const FolderEntry& folder, const std::string& path) {
        // A folder refused here is skipped with all that it contains.
        return !folder.is_link && is_scanned_folder(path);
    };
    walk.file = [&](const FolderEntry& file, const std::string& path) {
        const std::optional<std::string> category = share_category(path, Way::out);
        if (file.is_link || !category) return;
        // The 513th file that qualifies ends the scan with an error, so that nobody takes a cut
        // list for the whole.
        if (files.size() == most_shared_files)
            throw Error("Mehr als 512 Dateien; Quellprofil bitte eingrenzen");
        files.push_back({path, *category, file.size});
    };
    walk_folder(game_dir, walk, std::move(stop));
    std::ranges::sort(files, {}, &SharedFile::path);
    return files;
}

} // namespace sharing
