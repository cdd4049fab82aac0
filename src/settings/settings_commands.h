// The commands by which the page reads and changes the settings.
#pragma once

#include "core/commands.h"
#include "platform/autostart.h"
#include "settings/settings.h"

#include <functional>

/// `saved` applies settings that the page has saved as a whole to what else depends on them; its error
/// reaches the page. The page's next call waits for it, so what takes long there is a task of its own.
void add_settings_commands(Commands& commands, Settings& settings, const Autostart& autostart,
                           std::function<void(const LauncherSettings&)> saved);
