// The snapshot that a profile leaves behind when it leaves a pack, and that of what a restored one replaces:
//
//     sync-backups/<pack id>/<backup id>/torvane-backup.json
//     sync-backups/<pack id>/<backup id>/<profile id>/<each entry, as in the game directory>
#pragma once

#include "packs/compare/reports.h"
#include "packs/context.h"

#include <stop_token>

namespace packs {

/// The profile's own files stay as they are. When its snapshot fails, it stays linked.
SyncUnlinkResult unlink_profile(const Context& context, const std::string& pack_id,
                                const std::string& profile_id, bool keep_local_copy, std::stop_token stop);

/// The newest first. One without a readable manifest is described by its folder.
std::vector<SyncBackupInfo> list_sync_backups(const Context& context, const std::string& pack_id,
                                              std::stop_token stop);

/// Adds and replaces files, and worlds as a whole. What it replaces becomes a snapshot of its own first. A
/// file that fails is told in the report; the others go on.
SyncRestoreReport restore_sync_backup(const Context& context, const std::string& pack_id,
                                      const std::string& backup_id, std::stop_token stop);

void delete_sync_backup(const Context& context, const std::string& pack_id, const std::string& backup_id);
/// All of the pack's.
void delete_sync_backups(const Context& context, const std::string& pack_id);

} // namespace packs
