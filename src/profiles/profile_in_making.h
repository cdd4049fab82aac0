// A new profile that gets its files before anybody sees it. Dropped before it is stored, it leaves nothing
// behind.
#pragma once

#include "profiles/profiles.h"

class ProfileInMaking {
public:
    /// Takes over all but what is a profile's own: its id, its game directory and its history.
    ProfileInMaking(Profiles& profiles, Profile content);
    ProfileInMaking(const ProfileInMaking&) = delete;
    ~ProfileInMaking();

    /// Doesn't exist yet.
    const std::filesystem::path& game_dir() const { return game_dir_; }
    /// Puts the profile at the end of the list.
    const Profile& store();

private:
    Profiles& profiles_;
    Profile profile_;
    std::filesystem::path game_dir_;
    bool stored_ = false;
};
