/*
 * Sets up the loaders' installation from the other rooms' parts first, because the commands
 * registered afterwards are handed it.
 */
#include "loaders/room.h"

#include "loaders/loader_commands.h"

LoadersRoom::LoadersRoom(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles,
                         VersionsRoom& versions)
    : installation(settings.store, versions.downloads, versions.java, base.web, base.environment) {
    add_loader_commands(base.commands, base.web, profiles.store, versions.preparation, versions.java,
                        installation);
}
