/*
 * Builds the parts that deal with content and connects them. They are made in the order of their
 * declaration in `Room`, and later ones are given earlier ones, so that order can't be changed
 * freely.
 */
#include "content/room.h"

#include "content/content_commands.h"

namespace content {

Room::Room(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, ImportModpack import_modpack)
    : access(base.web, base.environment, settings.store), modrinth(access, base.clock), curseforge(access),
      curseforge_files(access, curseforge, base.digests, base.data_dir), catalog(access, base.log),
      lookup(base, profiles.store, access, modrinth, curseforge),
      installation(base, profiles, lookup, modrinth, curseforge, curseforge_files, catalog,
                   std::move(import_modpack)),
      mandatory_mods(base, profiles.store, access, lookup, modrinth, catalog) {
    // Registered last, when the members that the commands refer to exist.
    add_platform_commands(base.commands, *this);
    add_content_commands(base, profiles.store, *this);
}

} // namespace content
