// Whether the files that lie in a game directory are sound.
#pragma once

#include "core/files/file_digests.h"
#include "ownership/game_files.h"

#include <set>
#include <vector>

namespace modpacks {

struct TorvanePackState;

enum class Soundness {
    whole,  // it is there, and if it is called a jar or zip, its directory can be read
    broken, // a plain file that is called so and is no archive
    unknown // missing, a folder of such a name, or not to be opened: nothing is proven
};
Soundness soundness_of(const std::filesystem::path& file);

/// By its length. Any other can't be checked.
bool is_known_digest(const std::string& digest);
/// False without such a digest.
bool has_digest(FileDigests& digests, const std::filesystem::path& file, const std::string& expected,
                std::stop_token stop);

struct ModArchives {
    std::set<std::string> broken, whole;
};
/// Among the mods that are switched on. A broken one may have come so from a loss of power, or still be on
/// its way into the folder.
ModArchives find_broken_mod_archives(const std::filesystem::path& game_dir, std::stop_token stop);

/// Whether all that the state requires is in place. What is switched off counts as there, and so does a mod,
/// resource pack or shader pack for which another version stands.
bool check_torvane_pack_files(const ownership::GameFiles& game, const TorvanePackState& state,
                              const std::set<std::string>& mods_known_whole);

} // namespace modpacks
