// Brings a server pack into a profile, in two halves: while the game runs its files are gathered in a staging
// folder, and when the game has ended they are put in place, all or none.
#pragma once

#include "bridge/launch_mods.h"
#include "content/content_lookup.h"
#include "core/http/web.h"
#include "ownership/content_index.h"
#include "servers/pack/server_pack_manifest.h"
#include "servers/pack/staging_folder.h"

namespace ownership {
class GameFiles;
}

namespace servers {

struct PackSync {
    Manifest manifest; // has passed its checks
    std::filesystem::path game_dir;
    bridge::LaunchModDigests launch_mods;
    FileDigests& digests;
    std::map<std::string, ownership::ContentIndexEntry> origins = {}; // by target, as far as they are known

    /// Whether the game was started with this very mod.
    bool was_loaded(const PackFile& file) const;

    /// The targets that are missing or differ, and then "Entfernen: <target>" for each older mod.
    /// Reads no mod.
    std::vector<std::string> list_server_pack_changes() const;

    /// The projects of the mods that are to come, by their addresses. Of a resource pack or shader nobody
    /// asks: it comes beside the player's.
    void find_origins(const content::ContentLookup& lookup, std::stop_token stop);

    /// Fetches, side by side, what the profile doesn't hold. Of several failures the first in the manifest's
    /// order is thrown. Nothing changes that the game uses.
    void prepare_server_pack(const StagingFolder& staging, http::Web& web, const http::Client& client,
                             std::stop_token stop) const;

    /// Refuses when the player has changed a file that it would touch since the game's start.
    void apply_prepared_server_pack(const StagingFolder& staging, ownership::GameFiles& files,
                                    std::stop_token stop) const;
};

} // namespace servers
