// Game versions, their files and Java, and their commands.
#pragma once

#include "profiles/room.h"
#include "versions/game_preparation.h"

struct VersionsRoom {
    VersionsRoom(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, LoaderInstaller loaders);

    GameDownloads downloads;
    VersionList list;
    JavaRuntimes java;
    GamePreparation preparation;
};
