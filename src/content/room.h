// Mods, resource packs and shader packs: where they come from, and what lies in a profile. InstalledContent
// and ContentIndex are made where they are needed.
#pragma once

#include "content/content_installation.h"
#include "content/content_lookup.h"
#include "content/mandatory_mods.h"
#include "content/pack_mod_download.h"
#include "content/torvane_catalog.h"
#include "profiles/room.h"

namespace content {

struct Room {
    Room(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, ImportModpack import_modpack);

    PlatformAccess access;
    Modrinth modrinth;
    CurseForge curseforge;
    CurseForgeFiles curseforge_files;
    TorvaneCatalog catalog;
    ContentLookup lookup;
    ContentInstallation installation;
    MandatoryMods mandatory_mods;
};

} // namespace content
