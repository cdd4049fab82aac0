// How the mods of a pack's profiles have drifted apart.
// A mod is known by its project, else by its file's name.
#pragma once

#include "packs/compare/sync_preview.h"

namespace packs {

/// Those that differ first, then by name.
std::vector<ModDrift> compute_mod_drift(const Context& context, const std::vector<ModPolicy>& policies,
                                        const std::vector<UsableProfile>& profiles);

/// The name without its version and loader: "alpha" for "Alpha-Fabric-0.5.8+mc1.20.1.jar".
std::string derive_mod_key(std::string_view file_name);

} // namespace packs
