#include "content/room.h"

namespace content {

Room::Room(Foundation& base, SettingsRoom& settings, ProfilesRoom&)
    : access(base.web, base.environment, settings.store), modrinth(access), curseforge(access),
      curseforge_files(access, curseforge, base.digests, base.data_dir), catalog(access, base.log),
      pack_mods(modrinth, curseforge, curseforge_files) {}

} // namespace content
