// The commands by which the page opens folders on the user's desktop.
#pragma once

#include "core/commands.h"
#include "platform/desktop.h"
#include "platform/user_folders.h"

void add_desktop_commands(Commands& commands, const Desktop& desktop, const UserFolders& folders);
