// Which pack a server or a friend's world wants. No list of files is taken on trust: it is made from the
// client pack, the modpack that the maker's site publishes for them. What comes back has passed all checks.
#pragma once

#include "content/torvane_catalog.h"
#include "servers/pack/server_pack_manifest.h"

namespace servers {

/// Nothing for a server without a pack.
std::optional<Manifest> resolve_server_pack(http::Web& web, const content::TorvaneCatalog& catalog,
                                            const std::string& address, std::uint16_t port,
                                            std::stop_token stop);

/// `world` is the hosted session as the social backend has it. Nothing for one without a modpack.
std::optional<Manifest> resolve_world_pack(const content::TorvaneCatalog& catalog,
                                           const std::string& world_id, const json::Value& world,
                                           std::stop_token stop);

} // namespace servers
