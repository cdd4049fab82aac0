// The commands by which the page asks for game versions and Java, and repairs a profile's game files.
#pragma once

#include "core/commands.h"
#include "versions/game_preparation.h"

void add_version_commands(Commands& commands, VersionList& versions, JavaRuntimes& java, Profiles& profiles,
                          GamePreparation& preparation);
