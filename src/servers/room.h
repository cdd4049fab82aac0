// The partner servers and the way onto them: the page's commands, and the requests of a running game.
#pragma once

#include "servers/game_requests.h"
#include "servers/server_join.h"

namespace servers {

struct Room {
    Room(Foundation& base, ProfilesRoom& profiles, BridgeRoom& bridge, AccountsRoom& accounts,
         SocialRoom& social, content::Room& content, LaunchRoom& launch, DownloadsRoom& downloads);

    ServerJoin join;
    GameRequests game_requests;
};

} // namespace servers
