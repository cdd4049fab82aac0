// What a running game asks about servers and friends' worlds: whether it may join ("preflight"), that the
// missing files be brought in and itself restarted ("sync"), that it has joined or left, and for a restart
// with a fresh session ("renew").
#pragma once

#include "content/room.h"
#include "servers/launcher_sessions.h"
#include "servers/relaunch.h"

namespace servers {

class GameRequests {
public:
    GameRequests(Foundation& base, ProfilesRoom& profiles, AccountsRoom& accounts, SocialRoom& social,
                 content::Room& content, LaunchRoom& launch);

    void add_to(bridge::Requests& requests);

private:
    using Request = bridge::BridgeRequest;
    using Game = bridge::BridgeLaunchContext;

    json::Value check_pack(const Request& request, const Game& game, std::stop_token stop);
    json::Value open_launcher_session(const Game& game, const Manifest& manifest, std::stop_token stop);
    void synchronise(Restart restart, PackSync sync, std::stop_token stop);
    void prepare_in_time(const PackSync& sync, const StagingFolder& staging, const Game& game,
                         std::stop_token stop);

    json::Value renew(const Request& request, const Game& game, std::stop_token stop);
    Account renew_account(const std::string& uuid, std::stop_token stop);

    std::uint32_t pid_of(const Game& game, const char* text_when_ended) const;

    Foundation& base_;
    const RunningGames& games_;
    AccountsRoom& accounts_;
    SocialRoom& social_;
    content::Room& content_;
    LauncherSessions sessions_;
    Relaunch relaunch_;
};

} // namespace servers
