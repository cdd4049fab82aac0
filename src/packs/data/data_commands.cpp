// The files that a pack carries beside its mods.
#include "packs/commands.h"

#include "packs/data/pack_source.h"
#include "packs/store/pack_store.h"

namespace packs {

// The handlers hold the context by reference, so it must live as long as they can be called. Those
// added with add_pack_command get a stop token and pass it on; scanning a source concerns no pack
// yet and goes through the plain add.
void add_data_commands(Commands& commands, const Context& context) {
    using Text = const std::string&;
    using OptionalText = const std::optional<std::string>&;

    commands.add("scan_pack_source", {"profileId", "directory"},
                 [&](OptionalText profileId, OptionalText directory) {
                     return scan_pack_source(context, {profileId, directory});
                 });

    add_pack_command(
        commands, "add_pack_data", {"packId", "profileId", "directory", "paths", "gameVersion", "loader"},
        [&](std::stop_token stop, Text packId, OptionalText profileId, OptionalText directory,
            const std::vector<std::string>& paths, OptionalText gameVersion, OptionalText loader) {
            return add_pack_data(context, packId, {profileId, directory, gameVersion, loader}, paths, stop);
        });

    add_pack_command(
        commands, "add_pack_file", {"packId", "file", "target", "gameVersion", "loader"},
        [&](std::stop_token stop, Text packId, Text file, Text target, Text gameVersion, Text loader) {
            return add_pack_file(context, packId, file, target, gameVersion, loader, stop);
        });

    add_pack_command(commands, "get_pack_data", {"packId"}, [&](std::stop_token stop, Text packId) {
        return context.store.open(packId, stop).folder.load_data_manifest();
    });

    // Without a strategy the entry is dropped, and a path that isn't listed is no error then. With
    // one the entry must exist, or the call fails before anything is saved.
    add_pack_command(commands, "update_pack_data", {"packId", "path", "strategy"},
                     [&](std::stop_token stop, Text packId, Text path, OptionalText strategy) {
                         // Kept in a variable, so that the list is read from and written to the
                         // same open pack.
                         const OpenPack open = context.store.open(packId, stop);
                         DataManifest manifest = open.folder.load_data_manifest();
                         // Compares the path letter by letter, unlike DataManifest::add, which
                         // disregards case. The iterator is of no use once remove has run, so only
                         // the branch that keeps the entry touches it.
                         const auto entry = std::ranges::find(manifest.entries, path, &DataEntry::path);
                         if (!strategy)
                             manifest.remove(path);
                         else if (entry != manifest.entries.end())
                             entry->strategy = *strategy;
                         else
                             throw Error("Datei fehlt");
                         open.folder.save_data_manifest(manifest);
                         return manifest;
                     });
}

} // namespace packs
