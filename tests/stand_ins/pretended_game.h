// A game that a real Java runs; PretendedGame.java tells what it does. Its kin lie beside it.
#pragma once

#include "stand_ins/pretended_minecraft.h"

/// Where a pretended Java program was built: "game", "loader" or "installer".
std::filesystem::path pretended_jar(const std::string& name);

/// Puts the game into the client jar of this version.
void make_playable(PretendedMinecraft& minecraft);

/// Has the game that runs in this folder send a request over its bridge, and gives the line that it gets back
/// ("no bridge" without one). "token", "address" and "port" are filled in unless they are given. The game may
/// still be starting; several threads may ask at once.
std::string game_sends(const std::filesystem::path& game_dir, json::Object request);
/// The same; gives the answer's "data", or the text of its "error".
json::Value game_asks(const std::filesystem::path& game_dir, json::Object request);
/// The same without waiting. Gives the path of the files that carry request and answer, without their ending.
std::string game_begins_to_send(const std::filesystem::path& game_dir, json::Object request);

/// The player closes the game; another one in this folder will run again. Doesn't wait.
void leave_game(const std::filesystem::path& game_dir);

/// Whether a game runs in this folder, or any other program: also one that no launcher knows of.
bool somebody_works_in(const std::filesystem::path& folder);
