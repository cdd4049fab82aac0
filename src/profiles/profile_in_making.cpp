/*
 * Builds a profile under a new id in a folder that stands in for its final one, moves that folder
 * into place and then adds the profile to the list. It also clears away such folders when a
 * launcher was killed while filling them.
 */
#include "profiles/profile_in_making.h"

#include "core/crypto/crypto.h"

namespace {

// Clearing gameDir matters beyond the history: the profile then resolves to the usual
// <id>/.minecraft, and the constructor counts two parents up from there.
Profile with_own_history(Profile profile, const std::string& now) {
    profile.id = random_uuid();
    profile.gameDir.reset();
    profile.createdAt = now;
    profile.lastPlayed.reset();
    profile.totalPlaytimeSecs = 0;
    return profile;
}

} // namespace

ProfileInMaking::ProfileInMaking(Profiles& profiles, Profile content)
    : profiles_(profiles), profile_(with_own_history(std::move(content), profiles.unix_now_secs_text())),
      final_game_dir_(profiles.resolve_profile_game_dir(profile_)),
      folder_(final_game_dir_.parent_path().parent_path()) {}

// Keeps the last part, ".minecraft", so that moving the parent folder is enough to bring the files
// to their final path.
std::filesystem::path ProfileInMaking::game_dir() const {
    return folder_.path() / final_game_dir_.filename();
}

const Profile& ProfileInMaking::store(std::stop_token stop) {
    // The other way round, a launcher killed in between would leave a profile without its files.
    if (!std::filesystem::is_empty(folder_.path())) folder_.appear_as(profile_.id, stop);
    try {
        profiles_.append_profile(profile_);
    } catch (const Error&) {
        std::error_code ignored;
        // The folder has its final name by now and would stay behind without a profile. A failure
        // to remove it must not hide the first error.
        std::filesystem::remove_all(final_game_dir_.parent_path(), ignored);
        throw;
    }
    return profile_;
}

void remove_left_profiles_and_worlds(Profiles& profiles, std::stop_token stop) {
    remove_left_in_making(profiles.user_folders().launcher_data_dir() / "profiles", stop);
    // Whoever needs a profile hears what is wrong with their list.
    pass_over_errors([&] {
        for (const Profile& profile : profiles.load_profile_store().profiles) {
            if (stop.stop_requested()) return;
            remove_left_in_making(profiles.resolve_profile_game_dir(profile) / "saves", stop);
        }
    });
}
