// How linked profiles differ, and the snapshots of those that have left.
#include "packs/commands.h"

#include "packs/compare/sync_backups.h"
#include "packs/compare/sync_preview.h"

namespace packs {

// The handlers capture context by reference, so it must outlive the commands registered here.
void add_compare_commands(Commands& commands, const Context& context) {
    using Text = const std::string&;

    // Passes the caller's stop token on, so a long comparison of file contents can be cancelled.
    commands.add("preview_sync_pack", {"packId"}, [&](std::stop_token stop, Text packId) {
        return build_sync_preview(context, packId, stop);
    });

    commands.add("list_sync_pack_backups", {"packId"},
                 [&](std::stop_token stop, Text packId) { return list_sync_backups(context, packId, stop); });

    // Restore and delete hand in_order the same name and the same two parameters. Keep the two
    // registrations alike, since both act on one backup folder.
    commands
        .add("restore_sync_pack_backup", {"packId", "backupId"},
             [&](std::stop_token stop, Text packId, Text backupId) {
                 return restore_sync_backup(context, packId, backupId, stop);
             })
        .in_order("sync backup", {"packId", "backupId"});

    // Unlike the other commands, this one takes no stop token and returns nothing.
    commands
        .add("delete_sync_pack_backup", {"packId", "backupId"},
             [&](Text packId, Text backupId) { delete_sync_backup(context, packId, backupId); })
        .in_order("sync backup", {"packId", "backupId"});
}

} // namespace packs
