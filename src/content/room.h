// Mods, resource packs and shader packs: where they come from, and what lies in a profile. InstalledContent
// and ContentIndex are made where they are needed.
#pragma once

#include "content/pack_mod_download.h"
#include "content/torvane_catalog.h"
#include "profiles/room.h"

namespace content {

struct Room {
    Room(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles);

    PlatformAccess access;
    Modrinth modrinth;
    CurseForge curseforge;
    CurseForgeFiles curseforge_files;
    TorvaneCatalog catalog;
    PackModResolver pack_mods;
};

} // namespace content
