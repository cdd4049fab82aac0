// The table of rooms: each is made from those above it. Where one has to reach a room further down, it gets a
// callback here. A room's constructor starts no task; what runs from the start on is in Launcher::begin.
#pragma once

#include "accounts/room.h"
#include "bridge/room.h"
#include "content/room.h"
#include "cosmetics/room.h"
#include "downloads/room.h"
#include "integrations/room.h"
#include "launch/room.h"
#include "loaders/room.h"
#include "modpacks/room.h"
#include "packs/room.h"
#include "platform/room.h"
#include "profiles/room.h"
#include "servers/room.h"
#include "settings/room.h"
#include "sharing/room.h"
#include "social/room.h"
#include "store/room.h"
#include "versions/room.h"

struct Rooms {
    explicit Rooms(Foundation& base);

    PlatformRoom platform;
    SettingsRoom settings;
    ProfilesRoom profiles;
    BridgeRoom bridge;
    VersionsRoom versions;
    LoadersRoom loaders;
    AccountsRoom accounts;
    SocialRoom social;
    cosmetics::Room cosmetics;
    store::Room store;
    content::Room content;
    modpacks::Room modpacks;
    packs::Room packs;
    sharing::Room sharing;
    integrations::Room integrations;
    LaunchRoom launch;
    DownloadsRoom downloads;
    servers::Room servers;

private:
    void apply_saved_settings(const LauncherSettings& saved);
    ProfileNeighbours profile_neighbours();
    LoaderInstaller loader_installer();
    content::ImportModpack import_modpack();
    SocialNeighbour social_neighbour();
};
