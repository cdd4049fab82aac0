// What stands behind "java" when a game starts.
#pragma once

#include "launch/game_choices.h"
#include "launch/launch_request.h"
#include "versions/game_preparation.h"

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

/// All arguments in their order: those for Java, the main class, those for the game.
std::vector<std::string> build_command_line(const PreparedGame& game, const GameChoices& choices,
                                            const LaunchRequest& request,
                                            const std::filesystem::path& game_dir);

/// Whether the version can be sent straight into a world: from 1.20 and 23w14a on.
bool supports_quick_play(std::string_view version);

/// The arguments as Java reads them from a file: each between quotes on a line of its own.
std::string argument_file_text(const std::vector<std::string>& arguments);
