/*
 * Builds a flat list of what lies below a folder, with the export rule's verdict on what isn't a
 * link. The walk goes breadth-first: the folders of a level are listed in parallel, where a worker
 * fills the Folder it was given and so needs no lock, and then one thread gathers the entries and
 * the next level from them. Refused folders and links appear in the list but aren't descended
 * into. The finished list is sorted by path.
 */
#include "profiles/file_tree.h"

#include "core/files/folders.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"
#include "profiles/file_rules.h"

#include <algorithm>

namespace {

constexpr int deepest_folder = 32;
constexpr std::size_t most_entries = 100'000;
constexpr std::size_t folders_at_once = 8;

struct Folder {
    std::filesystem::path path;
    std::string prefix; // of what lies in it, as the tree has it
    std::vector<ProfileTreeEntry> entries;
    std::vector<Folder> inner; // those to look into
};

void look_into(Folder& folder) {
    for (const FolderEntry& found : list_folder(folder.path)) {
        ProfileTreeEntry& entry = folder.entries.emplace_back();
        entry.path = folder.prefix + replace_all(to_valid_utf8(found.name), "\\", "/");
        // The entry's defaults already say the rest about a link: not selectable, not a directory,
        // size 0.
        if (found.is_link) {
            entry.reason = "Verknüpfungen werden nicht übertragen";
            continue;
        }
        // By the name on the disk: one that can't be written in a path can't be picked.
        entry.reason = export_exclusion_reason(folder.prefix + found.name);
        entry.selectable = !entry.reason;
        entry.directory = found.kind == FolderEntry::Kind::folder;
        if (!entry.directory)
            entry.size = found.size;
        else if (entry.selectable)
            folder.inner.push_back({folder.path / found.name, entry.path + "/", {}, {}});
    }
}

/// Level by level, with many folders of a level at once: what takes time is the disk's answer for each file.
std::vector<ProfileTreeEntry> walk_profile_tree(const std::filesystem::path& root) {
    std::vector<ProfileTreeEntry> entries;
    std::vector<Folder> level;
    level.push_back({root, "", {}, {}});
    for (int depth = 0; !level.empty(); ++depth) {
        // The root is depth 0, so folders 32 levels down are still listed, and one at level 33
        // ends the walk even when it is empty.
        if (depth > deepest_folder) throw Error("Ordnerstruktur ist zu tief");
        for_each_parallel(level, folders_at_once, {},
                          [](Folder& folder, const std::stop_token&) { look_into(folder); });
        std::vector<Folder> next;
        for (Folder& folder : level) {
            std::move(folder.entries.begin(), folder.entries.end(), std::back_inserter(entries));
            std::move(folder.inner.begin(), folder.inner.end(), std::back_inserter(next));
        }
        // Counted after a whole level, so the list can grow past the limit before this stops it;
        // exactly 100,000 entries are accepted.
        if (entries.size() > most_entries) {
            throw Error("Mehr als 100.000 Einträge; bitte Quellordner eingrenzen");
        }
        level = std::move(next);
    }
    return entries;
}

} // namespace

std::vector<ProfileTreeEntry> build_profile_tree_root(const std::filesystem::path& root) {
    if (!is_folder(root)) throw Error("Spielordner nicht gefunden");
    std::vector<ProfileTreeEntry> entries = walk_profile_tree(root);
    // Plain string order puts "-" before "/", so "mods-old" lands between "mods" and "mods/a.jar".
    std::stable_sort(entries.begin(), entries.end(),
                     [](const auto& left, const auto& right) { return left.path < right.path; });
    return entries;
}

std::vector<ProfileTreeEntry> build_profile_file_tree(Profiles& profiles,
                                                      const std::optional<std::string>& profile_id,
                                                      const std::optional<std::string>& directory) {
    // When both are given, the profile wins and the directory is ignored.
    if (profile_id) {
        const Profile profile = profiles.find_profile(*profile_id);
        return build_profile_tree_root(profiles.resolve_profile_game_dir(profile));
    }
    if (!directory) throw Error("Spielordner auswählen");
    profiles.user_folders().ensure_path_not_linked(*directory);
    return build_profile_tree_root(*directory);
}
