/*
 * Tells what a pack owns by two things: the record of the installed version, kept as a map from
 * ownership::name_of to the recorded path, and what lies on the disk at the moment of the call.
 * The map doesn't change after the constructor, but the disk may, so an answer holds for that
 * moment.
 */
#include "modpacks/managed_files.h"

#include "core/files/folders.h"
#include "core/text/text.h"
#include "modpacks/pack_paths.h"
#include "ownership/game_files.h"

#include <unistd.h>

namespace fs = std::filesystem;

namespace modpacks {

ManagedFiles::ManagedFiles(fs::path game_dir, const std::vector<std::string>& recorded)
    : game_dir_(std::move(game_dir)) {
    FoldersElsewhere elsewhere(game_dir_);
    for (const std::string& path : recorded) {
        const std::optional<std::string> plain = plain_relative_path(path);
        // What is left out here doesn't pass for the pack's in any later answer. Of two paths with
        // the same name the first stays.
        if (plain && !elsewhere.hold(*plain)) recorded_.emplace(ownership::name_of(*plain), *plain);
    }
}

const std::string* ManagedFiles::recorded(const std::string& path) const {
    const auto found = recorded_.find(ownership::name_of(path));
    return found != recorded_.end() ? &found->second : nullptr;
}

bool ManagedFiles::is_the_packs(const std::string& path) const {
    std::error_code missing;
    // The link itself is looked at, so a link or folder that has taken the file's place isn't the
    // pack's.
    return recorded(path) != nullptr && fs::is_regular_file(fs::symlink_status(game_dir_ / path, missing));
}

bool ManagedFiles::may_write(const std::string& path) const {
    // It may be one that the player has made under the same name.
    if (const std::string world = ownership::world_of(path); !world.empty())
        return !path_exists((game_dir_ / world).parent_path(), Links::not_followed);
    return ownership::is_content(path) || is_the_packs(path) ||
           !path_exists(game_dir_ / path, Links::not_followed);
}

void ManagedFiles::remove_empty_world(const std::string& world) const {
    // The world's name ends in a slash, and parent_path takes that off: "saves/A/" gives
    // "saves/A".
    std::vector<fs::path> folders{(game_dir_ / world).parent_path()};
    std::error_code error;
    if (!fs::is_directory(fs::symlink_status(folders.front(), error))) return;
    for (fs::recursive_directory_iterator entry(folders.front(), error), end; !error && entry != end;
         entry.increment(error)) {
        // One file or link at any depth ends this before anything is removed.
        if (entry->is_symlink(error) || !entry->is_directory(error)) return;
        // Parents stand before their children, so the list is emptied from the back. rmdir refuses
        // a folder that has been filled meanwhile.
        folders.push_back(entry->path());
    }
    // The inner ones first.
    while (!error && !folders.empty() && rmdir(folders.back().c_str()) == 0) folders.pop_back();
}

std::vector<std::string> ManagedFiles::dropped(const std::set<std::string>& kept_names) const {
    std::vector<std::string> paths;
    for (const auto& [name, path] : recorded_) {
        const bool is_the_players =
            !ownership::world_of(name).empty() ||
            is_one_of(name, "options.txt", "optionsof.txt", "optionsshaders.txt", "servers.dat");
        // The names to keep must be in the form of ownership::name_of, as they are compared with
        // the map's keys.
        if (!is_the_players && !kept_names.contains(name)) paths.push_back(name);
    }
    return paths;
}

} // namespace modpacks
