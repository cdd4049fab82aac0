// The commands by which the page starts games, and sees and ends those that run.
#pragma once

#include "core/commands.h"
#include "launch/launch_preparation.h"
#include "profiles/running_games.h"

void add_launch_commands(Commands& commands, LaunchPreparation& preparation, Hooks& hooks,
                         RunningGames& running, Profiles& profiles);

/// For Command::when_called: "profileId" is the profile that is selected when the call comes,
/// whichever the next call selects.
std::function<void(json::Object& arguments)> name_selected_profile(Profiles& profiles);
