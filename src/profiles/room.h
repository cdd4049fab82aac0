// The profiles, their games and their commands.
#pragma once

#include "profiles/known_tokens.h"
#include "profiles/profile_commands.h"
#include "profiles/profiles.h"
#include "profiles/running_games.h"
#include "settings/room.h"

struct ProfilesRoom {
    ProfilesRoom(Foundation& base, PlatformRoom& platform, SettingsRoom& settings,
                 const ProfileNeighbours& neighbours);

    KnownTokens tokens;
    // Has to stand before the store, whose constructor is given it: members are made in the order
    // of their declaration and destroyed in reverse.
    RunningGames games;
    Profiles store;
};
