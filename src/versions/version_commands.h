// The commands by which the page asks for game versions and Java, and repairs a profile's game files.
#pragma once

#include "core/commands.h"
#include "versions/game_preparation.h"

#include <functional>
#include <memory>

/// `begin_launch` keeps the profile from being started as long as what it gives is held, and throws when its
/// game runs or starts already.
void add_version_commands(Commands& commands, VersionList& versions, JavaRuntimes& java, Profiles& profiles,
                          GamePreparation& preparation,
                          std::function<std::shared_ptr<void>(const std::string& profile_id)> begin_launch);
