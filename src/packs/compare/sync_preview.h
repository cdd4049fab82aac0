// How the profiles of a pack differ. This only looks: nothing is copied between profiles.
#pragma once

#include "packs/compare/reports.h"
#include "packs/context.h"

#include <stop_token>

namespace packs {

struct UsableProfile {
    std::string id;
    std::string name;
    std::filesystem::path game_dir; // need not exist
};

/// Without those that are gone or share their directory with an earlier one; each of them gets a warning.
std::vector<UsableProfile> resolve_usable_profiles(const Context& context, const SyncPack& pack,
                                                   std::vector<std::string>& warnings);

SyncPreview build_sync_preview(const Context& context, const std::string& pack_id, std::stop_token stop);

} // namespace packs
