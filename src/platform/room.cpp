#include "platform/room.h"

#include "platform/desktop_commands.h"

PlatformRoom::PlatformRoom(Foundation& base)
    : autostart(base.folders, base.program), desktop(base.environment) {
    add_desktop_commands(base.commands, desktop, base.folders);
}
