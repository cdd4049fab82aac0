// Whether the files that lie in a game directory are sound.
#pragma once

#include "core/files/file_digests.h"
#include "modpacks/pack_state.h"
#include "ownership/game_files.h"

#include <set>
#include <vector>

namespace modpacks {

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

/// The worlds of one of the maker's packs that aren't as it has made them: the player has been there, or has
/// made his own under the same name. The pack completes only the others, whose installation may have been
/// broken off.
class PlayersWorlds {
public:
    PlayersWorlds(FileDigests& digests, const std::filesystem::path& game_dir,
                  const std::vector<content::TorvaneModpackFile>& pack_files, std::stop_token stop);
    bool hold(const std::string& path) const { return worlds_.contains(ownership::world_of(path)); }

private:
    std::set<std::string> worlds_;
};

/// Whether all that the state requires is in place. What is switched off counts as there, and so does a mod,
/// resource pack or shader pack for which another version stands, and all of a world that is the player's.
bool check_torvane_pack_files(const ownership::GameFiles& game, const TorvanePackState& state,
                              const std::set<std::string>& mods_known_whole, FileDigests& digests,
                              std::stop_token stop);

} // namespace modpacks
