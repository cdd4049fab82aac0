// The paths that a pack names, and what lies there.
#pragma once

#include "core/files/folders.h"
#include "core/files/names.h"

#include <filesystem>
#include <map>
#include <optional>
#include <stop_token>
#include <string>

namespace modpacks {

/// The name of a mod of the maker's packs without the white space around it;
/// nothing unless it is a plain one.
std::optional<std::string> modpack_file_name(std::string_view name);

/// Tells what lies in a folder that the player keeps elsewhere, behind a link, and perhaps uses for several
/// profiles. A pack's record may be a stranger's, and doesn't speak for that. Mods are another matter:
/// without its old ones the pack's next version starts, with them it may not.
class FoldersElsewhere {
public:
    explicit FoldersElsewhere(std::filesystem::path game_dir);
    bool hold(const std::string& plain_path);

private:
    const std::filesystem::path game_dir_, resolved_;
    std::map<std::filesystem::path, bool> known_; // by folder
};

} // namespace modpacks
