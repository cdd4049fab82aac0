// A pack as one file.
#include "packs/commands.h"

#include "packs/archive/sync_archive.h"

namespace packs {

// The handlers for export and import keep a reference to `context`, so it has to outlive
// `commands`.
void add_archive_commands(Commands& commands, const Context& context) {
    using Text = const std::string&;

    // Added through add_pack_command, so an export waits in line with the other calls for the same
    // packId. Preview and import start from a path alone and need no such order.
    add_pack_command(commands, "export_sync_archive", {"packId", "path", "allowBundledFiles"},
                     [&](std::stop_token stop, Text packId, Text path, bool allowBundledFiles) {
                         export_sync_archive(context, packId, path, allowBundledFiles, stop);
                         return path;
                     });

    commands.add("preview_sync_archive", {"path"},
                 [](std::stop_token stop, Text path) { return preview_sync_archive(path, stop); });

    commands.add("import_sync_archive", {"path", "name"}, [&](std::stop_token stop, Text path, Text name) {
        return import_sync_archive(context, path, name, stop);
    });
}

} // namespace packs
