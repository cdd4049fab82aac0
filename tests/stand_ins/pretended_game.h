// A game that a real Java runs; PretendedGame.java tells what it does. Its kin lie beside it.
#pragma once

#include "stand_ins/pretended_minecraft.h"

/// Where a pretended Java program was built: "game", "loader" or "installer".
std::filesystem::path pretended_jar(const std::string& name);

/// Puts the game into the client jar of this version.
void make_playable(PretendedMinecraft& minecraft);
