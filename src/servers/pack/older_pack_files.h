// The mods that the profile's earlier pack brought and a new one has no place for.
#pragma once

#include "servers/pack/server_pack_manifest.h"

namespace servers {

/// By the manifest that was installed last, and by the state of the maker's modpack in this directory when it
/// is this very pack. Each comes with the hash that it had then. Reads only; for a friend's world it throws
/// when a binding can't be trusted.
std::vector<PackFile> collect_older_pack_files(const std::filesystem::path& game_dir,
                                               const Manifest& manifest);

} // namespace servers
