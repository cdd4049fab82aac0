// The profiles, their games and their commands.
#pragma once

#include "profiles/profile_commands.h"
#include "profiles/profiles.h"
#include "profiles/running_games.h"
#include "settings/room.h"

struct ProfilesRoom {
    ProfilesRoom(Foundation& base, PlatformRoom& platform, SettingsRoom& settings,
                 const ProfileNeighbours& neighbours);

    RunningGames games;
    Profiles store;
};
