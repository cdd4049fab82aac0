// A new profile that gets its files before anybody sees it.
// Dropped before it is stored, it leaves nothing behind.
#pragma once

#include "core/files/folders.h"
#include "profiles/profiles.h"

class ProfileInMaking {
public:
    /// Takes over all but what is a profile's own: its id, its game directory and its history.
    ProfileInMaking(Profiles& profiles, Profile content);

    /// Where its files go until it is stored. Doesn't exist yet.
    std::filesystem::path game_dir() const;
    /// Moves the files into the profile's game directory and puts it at the end of the list.
    const Profile& store(std::stop_token stop = {});

private:
    Profiles& profiles_;
    Profile profile_;
    const std::filesystem::path final_game_dir_; // <all profiles>/<id>/.minecraft
    FolderInMaking folder_;                      // becomes <all profiles>/<id>
};

/// Removes the profiles and worlds that killed launchers were filling.
void remove_left_profiles_and_worlds(Profiles& profiles, std::stop_token stop);
