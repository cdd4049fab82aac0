// What ties the launcher to the world around it: help after a crash, the maker's news, analytics and updates,
// Discord, and Spotify for the running game. The parts hardly know each other.
#pragma once

#include "bridge/room.h"
#include "integrations/analytics.h"
#include "integrations/discord/discord_presence.h"
#include "integrations/spotify/spotify.h"
#include "integrations/update/updater.h"
#include "social/room.h"

namespace integrations {

struct Room {
    Room(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, BridgeRoom& bridge,
         AccountsRoom& accounts, SocialRoom& social);

    Analytics analytics;
    DiscordPresence discord;
    Spotify spotify;
    Updater updater;
};

} // namespace integrations
