// The start of games and their watch, and the commands for both.
#pragma once

#include "bridge/room.h"
#include "cosmetics/room.h"
#include "launch/launch_preparation.h"
#include "modpacks/room.h"
#include "packs/room.h"
#include "social/room.h"
#include "versions/room.h"

// preparation keeps references to hooks, content_before_launch and game beside it, so a copied or
// moved room would still point into the old one.
struct LaunchRoom {
    LaunchRoom(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, BridgeRoom& bridge,
               VersionsRoom& versions, AccountsRoom& accounts, SocialRoom& social, cosmetics::Room& cosmetics,
               content::Room& content, modpacks::Room& modpacks, packs::Room& packs,
               FinishInterruptedWork finish_work);

    // Members are built from top to bottom, so a part may take references to those above it.
    Hooks hooks;
    GameWatch watch;
    GameLaunch game;
    ContentBeforeLaunch content_before_launch;
    LaunchPreparation preparation;
};
