// What players wear: capes and items, outfits, skins and emotes, and the commands over them.
#pragma once

#include "accounts/room.h"
#include "bridge/room.h"
#include "cosmetics/emotes.h"
#include "cosmetics/equipment.h"
#include "cosmetics/outfits.h"
#include "cosmetics/skins.h"

namespace cosmetics {

struct Room {
    Room(Foundation& base, SettingsRoom& settings, BridgeRoom& bridge, AccountsRoom& accounts);

    Equipment equipment;
    Outfits outfits;
    Skins skins;
    Emotes emotes;
};

} // namespace cosmetics
