// A game that has asked for it is closed by its player and started again: with a renewed session, or with a
// server pack installed. The game has had its answer by then, so an event tells the page of a failure.
#pragma once

#include "bridge/launch_context.h"
#include "launch/room.h"
#include "servers/pack/server_pack_sync.h"

namespace servers {

/// What both kinds need.
struct Restart {
    std::shared_ptr<const bridge::BridgeLaunchContext> game;
    std::shared_ptr<void> flag; // that refuses a second restart; dropped when this one is over
    std::uint32_t pid = 0;
    std::optional<ServerAddress> server = {};     // where the next game is to begin,
    std::optional<std::string> hosted_world = {}; // or the id of a friend's world
};

inline constexpr EventOf<std::string> server_sync_error_event{"server-sync-error"};

class Relaunch {
public:
    Relaunch(Foundation& base, ProfilesRoom& profiles, AccountsRoom& accounts, SocialRoom& social,
             LaunchRoom& launch);

    /// Both return at once.
    void start_after_renewal(Restart restart, Account renewed);
    void start_after_sync(Restart restart, PackSync sync, std::shared_ptr<StagingFolder> staging);

private:
    void start(std::function<void(std::stop_token)> flow);

    bool wait_for_game_exit(std::uint32_t pid, std::stop_token stop);
    ProfileStore load_profiles_for_check();
    bool plays_in(const Profile& profile, const std::filesystem::path& game_dir) const;
    void refuse_other_game_in(const std::filesystem::path& game_dir);
    Account fresh_account(const std::string& uuid, std::stop_token stop);
    void write_relay_session_file(const std::filesystem::path& game_dir, const std::string& world_id,
                                  std::stop_token stop);
    void relaunch_game(const Restart& restart, const Profile& profile, const Account& account,
                       std::stop_token stop);

    Foundation& base_;
    ProfilesRoom& profiles_;
    AccountsRoom& accounts_;
    SocialRoom& social_;
    LaunchRoom& launch_;
};

} // namespace servers
