// The entries and settings of one pack. Each command answers with the whole pack.
#include "packs/commands.h"

#include "core/text/text.h"
#include "packs/data/data_paths.h"
#include "packs/store/pack_store.h"
#include "profiles/token_files.h"

namespace fs = std::filesystem;

namespace packs {
namespace {

using Text = const std::string&;

// Loads the entries, lets `change` work on them and saves them. If `change` throws, nothing is
// saved, so a refused command leaves the stored entries as they were. `open` lives until after the
// save, and what is returned is what was saved.
PreparedPack change_pack(const Context& context, Text pack_id, const std::stop_token& stop,
                         const std::function<void(PreparedPack&)>& change) {
    const OpenPack open = context.store.open(pack_id, stop);
    PreparedPack pack = open.folder.load_prepared_pack();
    change(pack);
    open.folder.save_prepared_pack(pack);
    return pack;
}

// The reference leads into the pack, so use it before entries are added or removed. An unknown key
// is an error, with a text that the caller may choose.
PackMod& entry_of(PreparedPack& pack, Text key, const char* when_missing = "Eintrag fehlt") {
    PackMod* entry = pack.find(key);
    if (!entry) throw Error(when_missing);
    return *entry;
}

// Compares source and id, not the name shown. The result refers to the caller's strings and must
// be used while they live, as both callers do.
auto is_project(Text source, Text project_id) {
    return
        [&](const PackAlternative& other) { return other.source == source && other.projectId == project_id; };
}

// Adds the project as an entry of its own, or, with `alternative_for`, as an alternative of the
// entry with that key. All checks come before the pack is touched.
void add_project(PreparedPack& pack, const PackAlternative& project, Text content_type,
                 const std::optional<std::string>& alternative_for) {
    check_content_type(content_type);
    if (!is_valid_content_ref(project.source, project.projectId)) throw Error("Ungültiges Projekt");
    if (project.source == "torvane" && !is_one_of(content_type, "resourcepack", "shader"))
        throw Error("Torvane-Mods werden unabhängig vom Sync-Pack beim Spielstart bereitgestellt.");
    // For an alternative this entry is never added; it only supplies the key that is compared with
    // the original's.
    const PackMod entry = PackMod::of_project(project.source, project.projectId, project.name, content_type);
    if (!alternative_for) return pack.add(entry);

    PackMod& original = entry_of(pack, *alternative_for, "Originaleintrag fehlt");
    if (original.contentType != content_type) throw Error("Alternative muss denselben Inhaltstyp haben");
    if (original.key == entry.key) throw Error("Das ist bereits das Originalprojekt");
    // Adding a known alternative again changes nothing, and the name it had stays.
    if (std::ranges::none_of(original.alternatives, is_project(project.source, project.projectId)))
        original.alternatives.push_back(project);
}

// Copies a file of the user's into the pack and makes a config entry that refers to it by hash.
// The content is stored and flushed before the entry changes, and change_pack saves the entries
// after that, so no saved entry points to content that was never written.
void add_template(const Context& context, PreparedPack& pack, const ContentStore& files, const fs::path& file,
                  const std::stop_token& stop) {
    const std::string name = file.filename();
    // A path such as "a/b/" has an empty file name, and "a/.." has "..".
    if (is_one_of(name, "", ".", "..")) throw Error("Ungültiger Dateiname");
    PackMod entry = PackMod::of_project("local", name, name, "config");
    entry.filename = name;
    check_content_entry_path(entry.template_path());

    // The user has picked this very file, so it may be a link.
    std::error_code error;
    // Resolves all links and fails if the file is missing. The entry keeps the name that was
    // picked, not that of the target.
    const fs::path real = fs::canonical(file, error);
    if (error) throw SystemError(error.value());
    // Must see the resolved path: a link under any name could lead to a token file.
    TokenFiles(context.profiles).refuse_to_pack(real);
    entry.hash = files.add_file(real, stop).sha256;
    // A local file can't be fetched again, so it has to be on disk before an entry relies on it.
    files.flush({entry.hash}, stop);
    // An entry with the same key gives way, so the file picked last counts.
    pack.remove(entry.key);
    pack.add(entry);
}

} // namespace

// The handlers refer to `context`, which must outlive the commands. All but the first go through
// change_pack, so each loads and saves the pack anew and keeps nothing between calls.
void add_entry_commands(Commands& commands, const Context& context) {
    add_pack_command(commands, "get_prepared_pack", {"packId"}, [&](std::stop_token stop, Text packId) {
        return context.store.open(packId, stop).folder.load_prepared_pack();
    });

    add_pack_command(commands, "configure_prepared_pack", {"packId", "gameVersion", "loader"},
                     [&](std::stop_token stop, Text packId, Text gameVersion, Text loader) {
                         return change_pack(context, packId, stop, [&](PreparedPack& pack) {
                             pack.gameVersion = gameVersion;
                             pack.loader = loader;
                         });
                     });

    add_pack_command(commands, "set_prepared_auto_apply", {"packId", "enabled"},
                     [&](std::stop_token stop, Text packId, bool enabled) {
                         return change_pack(context, packId, stop,
                                            [&](PreparedPack& pack) { pack.applyOnLaunch = enabled; });
                     });

    add_pack_command(commands, "set_prepared_mod_options", {"packId", "key", "enabled", "required"},
                     [&](std::stop_token stop, Text packId, Text key, bool enabled, bool required) {
                         return change_pack(context, packId, stop, [&](PreparedPack& pack) {
                             PackMod& entry = entry_of(pack, key);
                             entry.enabled = enabled;
                             entry.required = required;
                             // An entry from an old list carries its old record, with flags of its
                             // own, and the two must agree. The return only leaves this lambda;
                             // the pack is still saved.
                             if (!entry.legacy) return;
                             entry.legacy->enabled = enabled;
                             entry.legacy->required = required;
                         });
                     });

    add_pack_command(commands, "add_prepared_mod",
                     {"packId", "source", "projectId", "name", "contentType", "alternativeFor"},
                     [&](std::stop_token stop, Text packId, Text source, Text projectId, Text name,
                         Text contentType, const std::optional<std::string>& alternativeFor) {
                         return change_pack(context, packId, stop, [&](PreparedPack& pack) {
                             add_project(pack, {source, projectId, name}, contentType, alternativeFor);
                         });
                     });

    add_pack_command(commands, "add_prepared_config", {"packId", "path"},
                     [&](std::stop_token stop, Text packId, Text path) {
                         return change_pack(context, packId, stop, [&](PreparedPack& pack) {
                             // The change is given the entries alone, so the folder is looked up
                             // again for its files.
                             const PackFolder folder = context.store.folder_of(context.store.find(packId));
                             add_template(context, pack, folder.files, path, stop);
                         });
                     });

    add_pack_command(
        commands, "remove_prepared_mod", {"packId", "key"}, [&](std::stop_token stop, Text packId, Text key) {
            return change_pack(context, packId, stop, [&](PreparedPack& pack) { pack.remove(key); });
        });

    add_pack_command(commands, "remove_prepared_alternative", {"packId", "key", "source", "projectId"},
                     [&](std::stop_token stop, Text packId, Text key, Text source, Text projectId) {
                         return change_pack(context, packId, stop, [&](PreparedPack& pack) {
                             // An unknown key is an error, while an unknown alternative changes
                             // nothing.
                             std::erase_if(entry_of(pack, key).alternatives, is_project(source, projectId));
                         });
                     });
}

} // namespace packs
