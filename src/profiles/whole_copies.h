// Keeps an export, a duplicate or a share of a profile apart from an update of its modpack and from packs
// that are applied there, so that the copy never holds mods of two versions or parts of two worlds. The copy
// doesn't keep the directory's turn: the game can start while it runs.
#pragma once

#include "profiles/profiles.h"

/// Profiles::keep_while_copying, once the work that is under way in the game directory has ended.
[[nodiscard]] inline Profiles::Kept begin_whole_copy(Profiles& profiles, const std::string& id,
                                                     std::stop_token stop) {
    const std::filesystem::path game_dir = profiles.find_profile_with_game_dir(id).game_dir;
    const OneAtATime::Turn turn = profiles.take_turns({game_dir}, stop);
    return profiles.keep_while_copying(id, stop);
}

/// Waits for the copies that are running. No new one begins as long as `work` holds the turn.
inline void wait_for_copies(Profiles& profiles, const Profiles::AtWork& work, std::stop_token stop) {
    const OneAtATime::Turn ended = profiles.keep_from_copying(work.game_dir, std::move(stop));
}
