// The commands by which the page offers mod loaders and installs them.
#pragma once

#include "core/commands.h"
#include "loaders/loader_installation.h"
#include "profiles/profiles.h"
#include "versions/game_preparation.h"

void add_loader_commands(Commands& commands, http::Web& web, Profiles& profiles, GamePreparation& preparation,
                         JavaRuntimes& java, LoaderInstallation& installation);

/// What the command `install_loader` does: with a Java of this machine that suits the profile. Gives the name
/// of the profile's version in "versions".
std::string install_loader(const Profile& profile, GamePreparation& preparation, JavaRuntimes& java,
                           LoaderInstallation& installation, std::stop_token stop);
