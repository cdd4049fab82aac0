// On Forge and NeoForge, the Forgified Fabric API stands in for the Fabric API that many mods ask for.
#pragma once

#include <filesystem>
#include <string>

namespace modpacks {

/// Whether the directory's mods hold a genuine one that this prepared pack didn't put there. What can't be
/// read counts as not there.
bool forgified_fabric_api_installed(const std::filesystem::path& game_dir, const std::string& pack_id);

} // namespace modpacks
