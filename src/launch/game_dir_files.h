// What the launcher writes into a profile's game directory for a start: the game's own options, and the file
// from which Java reads its arguments.
#pragma once

#include "launch/game_choices.h"

#include <filesystem>
#include <string>
#include <vector>

/// Sets the window and the narrator in options.txt; all other lines stay. A missing one isn't made where a
/// modpack's mod will. Throws, too, when the file can't be read: it is the user's.
void write_options_txt(const std::filesystem::path& game_dir, const GameChoices& choices);

/// Writes the arguments into a new file that only its owner reads: they hold the player's access token.
std::filesystem::path write_argument_file(const std::filesystem::path& game_dir,
                                          const std::vector<std::string>& arguments);

/// Removes the argument files of games that the launcher didn't see end, as far as they were written before
/// this time.
void remove_left_argument_files(const std::filesystem::path& game_dir,
                                std::filesystem::file_time_type written_before);
