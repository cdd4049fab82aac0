// A pack on its way to another machine. Files pass in pieces; only their digests are held.
#pragma once

#include "packs/context.h"
#include "packs/store/sync_pack.h"

#include <stop_token>

namespace packs {

/// Never replaces a file, and leaves none when it fails.
void export_sync_archive(const Context& context, const std::string& pack_id,
                         const std::filesystem::path& target, bool allow_bundled_files, std::stop_token stop);

/// Checks all that an import would, and describes it as lines.
std::string preview_sync_archive(const std::filesystem::path& archive, std::stop_token stop);

/// A new pack without profiles. Until the user says so, its data replaces nothing and no launch applies it.
SyncPack import_sync_archive(const Context& context, const std::filesystem::path& archive,
                             const std::string& name, std::stop_token stop);

} // namespace packs
