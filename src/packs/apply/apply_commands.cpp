// Previewing a pack, applying it, and undoing that.
#include "packs/commands.h"

#include "packs/apply/application.h"
#include "packs/apply/backup.h"
#include "packs/apply/data_plan.h"
#include "packs/apply/undo.h"

namespace packs {

// The handlers capture context by reference, so it must stay alive as long as the commands can be
// called. Each one takes the stop token first and then its arguments in the order in which their
// names are listed; a name and its parameter have to be moved together.
void add_apply_commands(Commands& commands, const Context& context) {
    using Text = const std::string&;

    add_pack_command(commands, "preview_prepared_pack", {"packId"}, [&](std::stop_token stop, Text packId) {
        return preview_prepared_pack(context, packId, stop);
    });

    add_pack_command(commands, "preview_pack_data", {"packId"}, [&](std::stop_token stop, Text packId) {
        return preview_pack_data(context, packId, stop);
    });

    add_pack_command(commands, "apply_prepared_pack", {"packId"}, [&](std::stop_token stop, Text packId) {
        return apply_prepared_pack(context, packId, stop);
    });

    add_pack_command(
        commands, "apply_pack_directory", {"packId", "directory", "gameVersion", "loader", "preview"},
        [&](std::stop_token stop, Text packId, Text directory, Text gameVersion, Text loader, bool preview) {
            return apply_pack_directory(context, packId, directory, gameVersion, loader, preview, stop);
        });

    // A deleted pack is opened as well, so its backups can still be listed. Its folder is needed
    // only during the call, because the returned list holds its own strings.
    add_pack_command(commands, "list_prepared_backups", {"packId"}, [&](std::stop_token stop, Text packId) {
        return list_prepared_backups(context.store.open_even_deleted(packId, stop).folder);
    });

    add_pack_command(commands, "restore_prepared_backup", {"packId", "backupId"},
                     [&](std::stop_token stop, Text packId, Text backupId) {
                         return restore_prepared_backup(context, packId, backupId, stop);
                     });
}

} // namespace packs
