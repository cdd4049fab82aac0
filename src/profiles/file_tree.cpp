#include "profiles/file_tree.h"

#include "core/text/text.h"
#include "profiles/file_rules.h"
#include "profiles/folders.h"

#include <algorithm>

namespace {

constexpr int deepest_folder = 32;
constexpr std::size_t most_entries = 100'000;

void walk_profile_tree(const std::filesystem::path& folder, const std::string& prefix,
                       std::vector<ProfileTreeEntry>& entries, int depth) {
    if (depth > deepest_folder) throw Error("Ordnerstruktur ist zu tief");
    for (const FolderEntry& found : list_folder(folder)) {
        if (entries.size() == most_entries) {
            throw Error("Mehr als 100.000 Einträge; bitte Quellordner eingrenzen");
        }
        ProfileTreeEntry entry;
        entry.path = prefix + replace_all(to_valid_utf8(found.name), "\\", "/");
        if (found.is_link) {
            entry.reason = "Verknüpfungen werden nicht übertragen";
        } else {
            entry.reason = export_exclusion_reason(entry.path);
            entry.directory = found.kind == FolderEntry::Kind::folder;
            entry.size = entry.directory ? 0 : found.size;
        }
        entry.selectable = !entry.reason;
        const bool entered = entry.directory && entry.selectable;
        const std::string inner_prefix = entry.path + "/";
        entries.push_back(std::move(entry));
        if (entered) walk_profile_tree(folder / found.name, inner_prefix, entries, depth + 1);
    }
}

} // namespace

std::vector<ProfileTreeEntry> build_profile_tree_root(const Profiles& profiles,
                                                      const std::filesystem::path& root) {
    profiles.ensure_path_not_linked(root);
    std::error_code missing;
    if (!std::filesystem::is_directory(root, missing)) throw Error("Spielordner nicht gefunden");
    std::vector<ProfileTreeEntry> entries;
    walk_profile_tree(root, "", entries, 0);
    std::stable_sort(entries.begin(), entries.end(),
                     [](const auto& left, const auto& right) { return left.path < right.path; });
    return entries;
}

std::vector<ProfileTreeEntry> build_profile_file_tree(Profiles& profiles,
                                                      const std::optional<std::string>& profile_id,
                                                      const std::optional<std::string>& directory) {
    if (profile_id) {
        const ProfileStore store = profiles.load_profile_store();
        const Profile* profile = store.find(*profile_id);
        if (profile == nullptr) throw Error("Profil nicht gefunden");
        return build_profile_tree_root(profiles, profiles.resolve_profile_game_dir(*profile));
    }
    if (!directory) throw Error("Spielordner auswählen");
    return build_profile_tree_root(profiles, *directory);
}
