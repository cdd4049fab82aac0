/*
 * Builds the room's members in the order of their declaration, which matters: `list` takes
 * `downloads`, and `preparation` takes the other three. The commands come last and keep references
 * to them.
 */
#include "versions/room.h"

#include "versions/version_commands.h"

VersionsRoom::VersionsRoom(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles,
                           LoaderInstaller loaders)
    : downloads(base.web), list(base.data_dir, base.clock, base.web, downloads),
      java(base.data_dir, base.environment, base.web, base.events),
      preparation(settings.store, profiles.store, list, java, downloads, base.events, std::move(loaders)) {
    add_version_commands(base.commands, list, java, profiles.store, preparation);
}
