// The settings and their commands.
#pragma once

#include "platform/room.h"
#include "settings/settings.h"

struct SettingsRoom {
    SettingsRoom(Foundation& base, PlatformRoom& platform,
                 std::function<void(const LauncherSettings&)> saved);

    Settings store;
};
