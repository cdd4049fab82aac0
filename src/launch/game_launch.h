// Turns a profile into a running game:
// files, loader and Java are put in place, then the game is started and followed.
#pragma once

#include "accounts/vault.h"
#include "core/environment.h"
#include "core/events.h"
#include "cosmetics/emotes.h"
#include "launch/game_choices.h"
#include "launch/game_watch.h"
#include "launch/launch_request.h"
#include "profiles/known_tokens.h"
#include "profiles/profiles.h"
#include "settings/settings.h"
#include "versions/game_preparation.h"

#include <stop_token>

class GameLaunch {
public:
    GameLaunch(const Settings& settings, Profiles& profiles, GamePreparation& preparation,
               const cosmetics::Emotes& emotes, bridge::CoreBridge& bridge, KnownTokens& tokens,
               const Vault& vault, Hooks& hooks, GameWatch& watch, Events& events, const Clock& clock,
               const Environment& environment);

    /// For a profile that the caller has marked as starting. Returns when the game's process runs. The page
    /// hears of the progress, not of a failure: its text is for the caller to tell.
    LaunchedGame launch_minecraft(LaunchRequest request, std::stop_token stop);

private:
    Process::Options process_options(const PreparedGame& game, const GameChoices& choices,
                                     const std::filesystem::path& game_dir) const;
    LaunchedGame start(const LaunchRequest& request, const std::string& version_id,
                       const Process::Options& options, StartedGame started);

    const Settings& settings_;
    Profiles& profiles_;
    GamePreparation& preparation_;
    const cosmetics::Emotes& emotes_;
    bridge::CoreBridge& bridge_;
    KnownTokens& tokens_;
    const Vault& vault_;
    Hooks& hooks_;
    GameWatch& watch_;
    Events& events_;
    const Clock& clock_;
    const Environment& environment_;
};
