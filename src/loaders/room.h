// The mod loaders and their commands.
#pragma once

#include "loaders/loader_installation.h"
#include "versions/room.h"

struct LoadersRoom {
    LoadersRoom(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, VersionsRoom& versions);

    LoaderInstallation installation;
};
