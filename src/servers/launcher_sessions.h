// A server may admit only players who come through this launcher. For each join the launcher registers a
// fresh key with the maker's service, and proves with it that it is there: at once, and every 30 seconds
// while the game is on the server. A game has one such session at most.
#pragma once

#include "bridge/launch_context.h"
#include "bridge/requests.h"
#include "core/http/web.h"
#include "servers/pack/server_pack_manifest.h"
#include "social/social_api.h"

namespace servers {

struct BridgeServerSession;

class LauncherSessions {
public:
    using Game = bridge::BridgeLaunchContext;

    LauncherSessions(http::Web& web, SocialApi& social, const Clock& clock, Tasks& tasks)
        : web_(web), social_(social), clock_(clock), tasks_(tasks) {}

    /// Gives the id of the new session, its lease. Throws the text for the game.
    std::string open(const Game& game, const Manifest& server, std::stop_token stop);
    void forget(const Game& game);

    /// These two do nothing unless server and lease are those of the game's session.
    void joined(const Game& game, const bridge::BridgeRequest& request);
    void leave(const Game& game, const bridge::BridgeRequest& request);

private:
    json::Value post_server_bridge_client(const std::string& path, const json::Object& body,
                                          std::stop_token stop);
    void send_launcher_proof(const BridgeServerSession& session, std::stop_token stop);
    void refresh_launcher_proof_loop(const BridgeServerSession& session, std::stop_token stop);

    http::Web& web_;
    SocialApi& social_;
    const Clock& clock_;
    Tasks& tasks_;
};

} // namespace servers
