/*
 * Turns the mod lists of the old store into packs, once. The whole store is read and copied to a
 * backup, then each list gets its entries, the jars it had put into linked profiles, and last its
 * record. The marker is written when all lists are through. A run that broke off is taken up by
 * the next call, which skips the lists that have a record.
 */
#include "packs/store/migration.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "packs/apply/plan.h"
#include "packs/data/data_paths.h"
#include "packs/store/pack_store.h"
#include "platform/foundation.h"
#include "profiles/profiles.h"

namespace fs = std::filesystem;

namespace {

struct LegacyModList {
    std::string id;
    std::string name;
    std::vector<packs::LegacyPackMod> mods;
    std::vector<std::string> profileIds;
};

} // namespace

template <>
struct json::Describe<LegacyModList> {
    using R = LegacyModList;
    // A list must have an id and a name; without mods or profiles it still counts, with none.
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::name>(),
        field<&R::mods>().defaulted(),
        field<&R::profileIds>().defaulted(),
    };
    static constexpr Info info{"Pack", fields};
};

namespace packs {
namespace {

// Takes the project's id from the old record or, failing that, from its key; with neither, the
// error ends the migration before the marker is written.
PackMod upgrade_legacy_pack_mod(const LegacyPackMod& old) {
    const std::string source = old.source == "modrinth-project" ? "modrinth" : old.source;
    const std::optional<std::string> project_id = old.sourceId ? old.sourceId : project_id_in(old.key);
    if (!project_id) throw Error("Modreferenz fehlt");
    PackMod entry = PackMod::of_project(source, *project_id, old.name, "mod");
    entry.required = old.required;
    entry.enabled = old.enabled;
    // What can't be asked for as a project keeps its old key and its whole old record.
    if (!is_valid_content_ref(source, *project_id)) {
        entry.key = old.key;
        entry.source = "legacy";
        entry.legacy = old;
    }
    return entry;
}

/// The jars that the list has put into a game directory become the pack's.
void take_over_files(const Context& context, const std::string& list_id, const fs::path& game_dir,
                     const std::stop_token& stop) {
    // A directory without this marker, or with that of another list, is left alone.
    const fs::path marker_file = game_dir / "mods/.torvane-pack.json";
    if (!path_exists(marker_file, Links::followed)) return;
    const json::Value marker = json::parse(read_file(marker_file));
    if (marker.text_at("packId") != list_id) return;

    PackFileHashes owned;
    if (const json::Array* names = marker.find<json::Array>("files")) {
        for (const json::Value& listed : *names) {
            const std::string* name = listed.get<std::string>();
            // Only plain file names are taken, so the path stays inside "mods": "a.jar" becomes
            // "mods/a.jar".
            if (!name || !name->ends_with(".jar") || name->find_first_of("/\\") != name->npos) continue;
            const fs::path jar = game_dir / "mods" / *name;
            // With an error code a jar that is gone gives false instead of an exception, and is
            // passed over.
            if (std::error_code missing; fs::is_regular_file(jar, missing))
                owned["mods/" + *name] = digest_capped(context.base.digests, jar, stop).sha256;
        }
    }
    const fs::path ownership = ownership_file(game_dir, list_id);
    // A record that exists is kept, as it may stem from a run that broke off later on.
    if (!path_exists(ownership, Links::followed)) write_json_atomic(ownership, owned);
}

void migrate_list(const Context& context, const LegacyModList& list, const std::stop_token& stop) {
    if (!is_uuid(list.id)) throw Error("Ungueltige Modlisten-ID");
    if (std::ranges::count(context.store.list(), list.id, &SyncPack::id) > 0) return;

    PreparedPack prepared;
    prepared.applyOnLaunch = true;
    for (const LegacyPackMod& old : list.mods) prepared.mods.push_back(upgrade_legacy_pack_mod(old));

    SyncPack pack;
    pack.id = list.id;
    pack.name = list.name;
    // Entries come before the record, since a list with a record is not looked at again.
    context.store.folder_of(pack).save_prepared_pack(prepared);

    pack.profileIds = list.profileIds;
    pack.createdAt = context.profiles.unix_now_secs_text();
    for (const Profile& profile : context.profiles.load_profile_store().profiles) {
        if (pack.links(profile.id))
            take_over_files(context, list.id, context.profiles.resolve_profile_game_dir(profile), stop);
    }
    // Last of all: a list whose pack is there counts as done.
    context.store.ensure_sync_pack_record(pack);
}

} // namespace

void migrate_legacy_mod_lists(const Context& context, std::stop_token stop) {
    const fs::path& data_dir = context.base.data_dir;
    const fs::path old_store = data_dir / "packs.json", marker = data_dir / "modlists-migrated-v1.json",
                   backup = data_dir / "packs-before-sync-migration.json";
    const auto is_due = [&] {
        return path_exists(old_store, Links::followed) && !path_exists(marker, Links::followed);
    };
    if (!is_due()) return;
    const PackStoreLock lock = context.store.lock_migration(stop);
    // Asked again under the lock: another run may have finished while this one waited. The first
    // check spares the lock when nothing is due.
    if (!is_due()) return;

    const std::string text = read_file(old_store);
    const json::Value document =
        with_prefix("Modlisten konnten nicht migriert werden: ", [&] { return json::parse(text); });
    const json::Value* listed = document.find("packs");
    if (!listed) throw Error("Modlisten-Speicher ist ungueltig");
    // All lists are read before anything is written, so a malformed one stops the migration with
    // no pack made.
    const auto lists = json::read_record_value<std::vector<LegacyModList>>(*listed);

    // A backup from an earlier run is not overwritten.
    if (!path_exists(backup, Links::followed)) write_file_atomic(backup, text);
    for (const LegacyModList& list : lists) migrate_list(context, list, stop);
    write_json_atomic(marker, json::Object{{"version", 1}});
}

} // namespace packs
