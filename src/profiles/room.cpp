/*
 * Builds the profile store on the shared services and the register of games, then adds four groups
 * of commands that work on this one store.
 */
#include "profiles/room.h"

ProfilesRoom::ProfilesRoom(Foundation& base, PlatformRoom& platform, SettingsRoom& settings,
                           const ProfileNeighbours& neighbours)
    : store(base.folders, settings.store, base.clock, base.log, base.journals, games) {
    add_profile_commands(base.commands, store, neighbours);
    add_profile_file_commands(base.commands, store, base.web, tokens);
    add_profile_transfer_commands(base.commands, store, base.log);
    add_recording_commands(base.commands, store, platform.desktop);
}
