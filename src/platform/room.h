// What the desktop gives, and its commands.
#pragma once

#include "platform/autostart.h"
#include "platform/desktop.h"
#include "platform/foundation.h"

struct PlatformRoom {
    PlatformRoom(Foundation& base);

    Autostart autostart;
    Desktop desktop;
};
