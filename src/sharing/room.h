// Sharing a profile by code, and moving in from other launchers.
#pragma once

#include "cosmetics/room.h"
#include "sharing/share_client.h"
#include "sharing/share_drafts.h"
#include "sharing/share_operations.h"
#include "sharing/share_publishing.h"
#include "social/room.h"

namespace sharing {

struct Room {
    Room(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, AccountsRoom& accounts,
         SocialRoom& social, cosmetics::Room& cosmetics);

    const ShareBackend backend;
    ShareOperations operations;
    ShareDrafts drafts;
    SharePublishing publishing;
};

} // namespace sharing
