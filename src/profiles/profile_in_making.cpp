#include "profiles/profile_in_making.h"

#include "core/crypto/crypto.h"

ProfileInMaking::ProfileInMaking(Profiles& profiles, Profile content)
    : profiles_(profiles), profile_(std::move(content)) {
    profile_.id = random_uuid();
    profile_.gameDir.reset();
    profile_.createdAt = profiles.unix_now_secs_text();
    profile_.lastPlayed.reset();
    profile_.totalPlaytimeSecs = 0;
    game_dir_ = profiles.resolve_profile_game_dir(profile_);
}

ProfileInMaking::~ProfileInMaking() {
    if (stored_) return;
    std::error_code ignored;
    std::filesystem::remove_all(game_dir_.parent_path(), ignored);
}

const Profile& ProfileInMaking::store() {
    profiles_.append_profile(profile_);
    stored_ = true;
    return profile_;
}
