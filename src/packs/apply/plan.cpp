/*
 * Starts plans and keeps their directories free of games and of profile copies while an
 * application or its undoing works there. Games are found through the profile list, by comparing
 * each profile's resolved folder with the given ones. Copies are held off by a turn, which works
 * only as long as the caller holds it.
 */
#include "packs/apply/plan.h"

#include "core/files/folders.h"
#include "packs/data/capped_file.h"
#include "packs/data/data_paths.h"
#include "profiles/profiles.h"
#include "profiles/running_games.h"

namespace fs = std::filesystem;

namespace packs {

fs::path ownership_file(const fs::path& game_dir, const std::string& pack_id) {
    return game_dir / (".torvane-pack-" + pack_id + ".json");
}

ProfileApplyPlan begin_plan(const PackFolder& folder, const fs::path& game_dir, const fs::path& ownership) {
    ProfileApplyPlan plan{game_dir, ownership, {}, {}, {}};
    // With no ownership file the pack owns nothing, so `may_replace` lets only missing files and
    // files with the new content pass.
    if (!path_exists(ownership, Links::followed)) return plan;
    plan.recorded = plan.owned = folder.reading(ownership, [&] {
        return json::read_record_text<PackFileHashes>(read_file_capped(ownership, largest_list),
                                                      json::from_a_stranger);
    });
    return plan;
}

std::optional<std::string> find_playing_in(const Context& context, const std::vector<fs::path>& game_dirs,
                                           const std::optional<std::string>& launched_id) {
    for (const Profile& profile : context.profiles.load_profile_store().profiles) {
        // Without a launched id the comparison matches no profile, so none is left out.
        if (profile.id == launched_id || !context.games.is_in_use(profile.id)) continue;
        const fs::path played_in = context.profiles.resolve_profile_game_dir(profile);
        if (std::ranges::none_of(game_dirs,
                                 [&](const fs::path& dir) { return is_same_folder(dir, played_in); }))
            continue;
        context.games.ensure_no_post_exit_hook(profile.id);
        return profile.name;
    }
    return std::nullopt;
}

void ensure_nobody_plays_in(const Context& context, const std::vector<fs::path>& game_dirs) {
    if (find_playing_in(context, game_dirs)) throw Error("Zielprofil zuerst beenden");
}

OneAtATime::Turn keep_from_copying(const Context& context, const std::vector<fs::path>& game_dirs) {
    Profiles& profiles = context.profiles;
    // One request covers all directories. Only when it fails does the loop ask for each folder
    // alone, to find a name for the message; such a trial turn is dropped at once.
    if (auto no_copies = profiles.keep_from_copying_if_nobody_does(game_dirs)) return std::move(*no_copies);
    std::string copied = "Ein Profil"; // it may have left the list since
    for (const Profile& profile : profiles.load_profile_store().profiles) {
        const fs::path folder = profiles.resolve_profile_game_dir(profile);
        const bool is_meant = std::ranges::any_of(
            game_dirs, [&](const fs::path& game_dir) { return is_same_folder(game_dir, folder); });
        if (is_meant && !profiles.keep_from_copying_if_nobody_does({folder})) copied = profile.name;
    }
    throw Error(copied + " wird gerade kopiert. Bitte danach erneut versuchen.");
}

TurnsBetweenGames take_turns_between_games(const Context& context, const std::vector<fs::path>& game_dirs,
                                           std::stop_token stop) {
    ensure_nobody_plays_in(context, game_dirs);
    // Only a test, so that work is refused before it waits. The turn is dropped at once, so copies
    // may begin during the wait, and both questions are asked again after it.
    static_cast<void>(keep_from_copying(context, game_dirs));
    OneAtATime::Turn turns = context.profiles.take_turns(game_dirs, std::move(stop));
    ensure_nobody_plays_in(context, game_dirs);
    return {std::move(turns), keep_from_copying(context, game_dirs)};
}

} // namespace packs
