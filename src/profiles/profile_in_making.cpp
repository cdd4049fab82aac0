#include "profiles/profile_in_making.h"

#include "core/crypto/crypto.h"

namespace {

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

std::filesystem::path ProfileInMaking::game_dir() const {
    return folder_.path() / final_game_dir_.filename();
}

const Profile& ProfileInMaking::store() {
    // The other way round, a launcher killed in between would leave a profile without its files.
    if (!std::filesystem::is_empty(folder_.path())) folder_.appear_as(profile_.id);
    try {
        profiles_.append_profile(profile_);
    } catch (const Error&) {
        std::error_code ignored;
        std::filesystem::remove_all(final_game_dir_.parent_path(), ignored);
        throw;
    }
    return profile_;
}
