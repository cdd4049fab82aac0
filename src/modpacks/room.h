// Modpacks: the maker's (maker_packs.h), and those of Modrinth and CurseForge (pack_import.h, pack_update.h).
// The room keeps nothing of its own: all that it knows of a profile lies in its game directory.
#pragma once

#include "modpacks/installation.h"

struct ProfilesRoom;

namespace modpacks {

struct Room {
    Room(Foundation& base, ProfilesRoom& profiles, content::Room& content);

    const Context context;
};

} // namespace modpacks
