// The mods that the maker wants in every profile of a game version and loader. Keeping them there is done as
// far as it can be: a service that is down changes nothing, and a mod that can't be had keeps its old file.
//
// torvane_required.json in the profile's own folder names their files, which the user can't remove and which
// go when the list drops them. torvane_required_owners.json beside it says which entry each belongs to, and
// torvane_required_game.json for which game they are, which of them had lain there before, and what came
// though it was only offered.
#pragma once

#include "content/content_lookup.h"
#include "content/modrinth.h"
#include "content/torvane_catalog.h"
#include "core/tasks/outcome.h"
#include "profiles/room.h"

namespace content {

/// An entry of the maker's list, and the file that it stands for.
struct MandatoryMod {
    std::string owner; // what stays when its file gets another name; empty when nothing does
    bool required = true;
    bool has_no_version = false; // Modrinth has said so
    std::string filename = {};   // empty when it couldn't be found out
    std::string url = {};
    http::Expected expected = {};
    std::optional<ProjectKey> project = {};
};

struct MandatoryList {
    GameFilter game;
    std::vector<MandatoryMod> mods;
    bool is_known = true; // else it couldn't be had
};

class MandatoryMods {
public:
    MandatoryMods(Foundation& base, Profiles& profiles, const PlatformAccess& access, ContentLookup& lookup,
                  const Modrinth& modrinth, const TorvaneCatalog& catalog)
        : base_(base), profiles_(profiles), access_(access), lookup_(lookup), modrinth_(modrinth),
          catalog_(catalog) {}

    using Answer = std::shared_ptr<Outcome<MandatoryList>>;
    /// Only asks the web, and doesn't wait. Whoever asks the same meanwhile shares the answer, so that a
    /// silent service costs its time limit once for all.
    Answer ask(const GameFilter& game);
    /// Whether the profile was once brought in line with a list for its game, if only an empty one.
    bool has_had_answer(const Profile& profile) const;
    /// Brings the profile in line with the answer, in its turn. Gives the number of files that were written.
    std::uint32_t apply(const std::string& profile_id, const MandatoryList& list, std::stop_token stop);
    /// Both. A profile without a loader has none. With a limit, a list that comes later changes nothing.
    std::uint32_t sync_mandatory_mods(const Profile& profile, std::stop_token stop,
                                      std::optional<std::chrono::milliseconds> limit = {});

private:
    class Placing;

    MandatoryList fetch_list(const GameFilter& game, std::stop_token stop) const;
    MandatoryMod find_on_modrinth(const std::string& project_id, const GameFilter& game,
                                  std::stop_token stop) const;

    Foundation& base_;
    Profiles& profiles_;
    const PlatformAccess& access_;
    ContentLookup& lookup_;
    const Modrinth& modrinth_;
    const TorvaneCatalog& catalog_;
    mutable ShortPatience patience_{base_.clock}; // with Modrinth and the files' hosts: a launch would wait
    std::mutex mutex_;                            // guards under_way_; held for moments only
    std::map<GameFilter, Answer> under_way_;
};

} // namespace content
