// The services of the four mod loaders, each with one version for the pretended game. The loader's own main
// class starts the game; Forge and NeoForge come as an installer that a real Java runs.
#pragma once

#include "profiles/profile.h"
#include "stand_ins/pretended_minecraft.h"

#include <string>

/// Serves the version, with its list, its record or its installer, and its libraries. Gives its record.
json::Value publish_loader(PretendedMinecraft& minecraft, ModLoader loader, const std::string& version);
