// What an application is to do in one game directory. Plans are made without touching the directories, and
// are then carried out together (transaction.h).
#pragma once

#include "core/tasks/one_at_a_time.h"
#include "ownership/content_index.h"
#include "packs/context.h"
#include "packs/store/pack_folder.h"

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace packs {

/// SHA-256 by path in a game directory. An ownership file holds this of all that its pack has placed.
using PackFileHashes = std::map<std::string, std::string>;

/// Where files came from, by path in a game directory.
using Origins = std::map<std::string, ownership::ContentIndexEntry>;

struct ProfileApplyPlan {
    std::filesystem::path game_dir;
    std::filesystem::path ownership;
    PackFileHashes recorded; // what the ownership file says
    PackFileHashes owned;    // what may be replaced or removed, as long as it still has this content
    PackFileHashes files;    // what is to lie there afterwards; the contents are in the pack's store
    Origins origins = {};    // of those that a platform or the maker offers
};

/// In the main game directory; the pack's id and ".json" follow.
inline constexpr std::string_view outfits_ownership_prefix = ".torvane-outfit-pack-";
std::filesystem::path ownership_file(const std::filesystem::path& game_dir, const std::string& pack_id);

/// A plan without files yet, which owns what the ownership file says.
ProfileApplyPlan begin_plan(const PackFolder& folder, const std::filesystem::path& game_dir,
                            const std::filesystem::path& ownership);

/// The name of a profile whose game runs or starts in one of these directories.
/// The one whose launch this is doesn't count. Throws "Post-Exit-Hook läuft noch…" while the hook after a
/// game still runs there.
std::optional<std::string> find_playing_in(const Context& context,
                                           const std::vector<std::filesystem::path>& game_dirs,
                                           const std::optional<std::string>& launched_id = {});
/// Throws "Zielprofil zuerst beenden" when there is one.
void ensure_nobody_plays_in(const Context& context, const std::vector<std::filesystem::path>& game_dirs);
/// Throws "<Profil> wird gerade kopiert. Bitte danach erneut versuchen." when one of these directories is.
/// As long as what it gives is held, no copy begins there, so that none holds parts of two worlds.
[[nodiscard]] OneAtATime::Turn keep_from_copying(const Context& context,
                                                 const std::vector<std::filesystem::path>& game_dirs);

struct TurnsBetweenGames {
    OneAtATime::Turn turns, no_copies;
};
/// For work by hand. Refuses in both ways, before and after it waits. A launch or a copy that comes later
/// waits for the turns.
[[nodiscard]] TurnsBetweenGames take_turns_between_games(const Context& context,
                                                         const std::vector<std::filesystem::path>& game_dirs,
                                                         std::stop_token stop);

} // namespace packs
