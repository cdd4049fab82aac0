/*
 * Checks a path named by a pack, and tells which folders of a game directory lead out of it
 * through links.
 */
#include "modpacks/pack_paths.h"

#include "core/text/text.h"

namespace fs = std::filesystem;

namespace modpacks {

std::optional<std::string> modpack_file_name(std::string_view name) {
    if (name.find_first_of("/\\") != name.npos) return std::nullopt;
    return plain_relative_path(trim(name));
}

FoldersElsewhere::FoldersElsewhere(fs::path game_dir)
    : game_dir_(std::move(game_dir)), resolved_(resolve_links(game_dir_)) {}

bool FoldersElsewhere::hold(const std::string& plain_path) {
    const fs::path folder = fs::path(plain_path).parent_path();
    if (folder == "mods") return false;
    // A pack has many files in one folder, so links are resolved once for each folder and the
    // answer kept.
    const auto [known, is_new] = known_.try_emplace(folder, false);
    if (is_new) known->second = !lies_in(resolve_links(game_dir_ / folder), resolved_);
    return known->second;
}

} // namespace modpacks
