// Turns a profile into a running game:
// files, loader and Java are put in place, then the game is started and followed.
#pragma once

#include "cosmetics/room.h"
#include "launch/game_choices.h"
#include "launch/game_watch.h"
#include "launch/launch_request.h"
#include "versions/room.h"

#include <stop_token>

class GameLaunch {
public:
    GameLaunch(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, BridgeRoom& bridge,
               VersionsRoom& versions, AccountsRoom& accounts, cosmetics::Room& cosmetics, Hooks& hooks,
               GameWatch& watch);

    /// For a profile that the caller has marked as starting. Returns when the game's process runs. The page
    /// hears of the progress, not of a failure: its text is for the caller to tell.
    LaunchedGame launch_minecraft(LaunchRequest request, std::stop_token stop);

private:
    Process::Options process_options(const PreparedGame& game, const GameChoices& choices,
                                     const std::filesystem::path& game_dir) const;
    LaunchedGame start(const LaunchRequest& request, const std::string& version_id,
                       const Process::Options& options, StartedGame started);

    Foundation& base_;
    SettingsRoom& settings_;
    ProfilesRoom& profiles_;
    BridgeRoom& bridge_;
    VersionsRoom& versions_;
    AccountsRoom& accounts_;
    cosmetics::Room& cosmetics_;
    Hooks& hooks_;
    GameWatch& watch_;
};
