// From the page's wish to play to the launch of the game: whose account plays, whether its session is still
// good, and where the game is to begin.
#pragma once

#include "cosmetics/room.h"
#include "launch/content_before_launch.h"
#include "launch/game_launch.h"
#include "social/room.h"

#include <optional>
#include <stop_token>
#include <string>

struct LaunchWish {
    // The account as the page shows it.
    std::string reference; // "native-session:" and the id of its session
    std::string username;
    std::string uuid;

    std::optional<std::string> profile_id = {}; // none: the selected one
    std::optional<ServerAddress> server = {};
    std::optional<std::string> world = {};
};

/// Takes back the server syncs in a game directory that a killed launcher has left half done. It is called
/// with the directory's turn; app/rooms.cpp joins it.
using FinishInterruptedWork =
    std::function<void(const std::filesystem::path& game_dir, const OneAtATime::Turn& turn)>;

class LaunchPreparation {
public:
    LaunchPreparation(Foundation& base, ProfilesRoom& profiles, AccountsRoom& accounts, SocialRoom& social,
                      cosmetics::Room& cosmetics, FinishInterruptedWork finish_work, Hooks& hooks,
                      ContentBeforeLaunch& content, GameLaunch& launch);

    /// Throws the text for the user. "game-status" tells it, too, unless what failed was the choice of the
    /// account, the renewal of its session or the update of the profile's content.
    LaunchedGame launch_profile(LaunchWish wish, std::stop_token stop);

private:
    Profile wished_profile(const LaunchWish& wish);
    Account select_launch_account(LaunchWish& wish);
    Account renew_session(const Account& account, std::chrono::steady_clock::time_point end_of_patience,
                          std::stop_token stop);
    void verify(const Account& account, std::stop_token stop);
    std::shared_ptr<void> begin_launch(const LaunchWish& wish, std::stop_token stop);
    cosmetics::Equipment::Refresh ask_what_is_worn(const Account& account);
    void export_social_session(const LaunchWish& wish, const cosmetics::PlayerEquipped& worn,
                               std::stop_token stop);
    LaunchRequest request_for(const LaunchWish& wish, const Account& account);

    Foundation& base_;
    ProfilesRoom& profiles_;
    AccountsRoom& accounts_;
    SocialRoom& social_;
    cosmetics::Room& cosmetics_;
    const FinishInterruptedWork finish_work_;
    Hooks& hooks_;
    ContentBeforeLaunch& content_;
    GameLaunch& launch_;
};
