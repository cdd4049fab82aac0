// Finds out which Modrinth or CurseForge modpack a profile holds when it has no record of that. The pack must
// be called as the profile is, and some of its files must lie there with its content: only those are named as
// the pack's. Nothing is written.
#pragma once

#include "modpacks/installation.h"
#include "modpacks/modpack_source.h"

namespace modpacks {

/// By the archives that the launcher has downloaded and imported.
std::optional<ExternalPackState> find_imported_pack_source(const Context& context, const Profile& profile,
                                                           std::stop_token stop);

/// By those, else on the platforms: of a pack's newest versions, the one with the most files in the profile.
std::optional<ExternalPackState> relink_modpack_source(const Context& context, const Profile& profile,
                                                       std::stop_token stop);

} // namespace modpacks
