/*
 * Builds the settings store first and then registers the commands that work on it, along with one
 * that lists the backgrounds.
 */
#include "settings/room.h"

#include "settings/backgrounds.h"
#include "settings/settings_commands.h"

SettingsRoom::SettingsRoom(Foundation& base, PlatformRoom& platform,
                           std::function<void(const LauncherSettings&)> saved)
    : store(base.data_dir, base.environment, base.clock, base.log) {
    add_settings_commands(base.commands, store, platform.autostart, std::move(saved));
    // The command keeps a reference to the foundation, which must outlive it; the folder is read
    // anew on each call.
    base.commands.add("list_launcher_backgrounds", {},
                      [&] { return list_launcher_backgrounds(base.data_dir / "backgrounds"); });
}
