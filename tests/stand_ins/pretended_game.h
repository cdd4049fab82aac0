// A game that a real Java runs; PretendedGame.java tells what it does.
#pragma once

#include "stand_ins/pretended_minecraft.h"

/// Puts the game into the client jar of this version.
void make_playable(PretendedMinecraft& minecraft);
