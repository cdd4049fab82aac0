/*
 * Compares the mods folders of a pack's profiles and tells for each mod which file every profile
 * has. Each folder is first read into an inventory under mod keys, taken from the content index
 * where it knows the project and from the file name otherwise. The keys of all inventories and of
 * the policies are then joined, and each key becomes one drift record with a presence per profile.
 * Inventories and profiles are matched by position, so both must keep the same order.
 */
#include "packs/compare/mod_drift.h"

#include "core/text/text.h"
#include "ownership/content_index.h"
#include "packs/compare/category_scan.h"
#include "platform/foundation.h"

namespace packs {
namespace {

// One jar in a mods folder. display_name begins as the key derived from the file name and gives
// way to the title in the content index, if there is one.
struct InstalledModFile {
    std::string filename;
    std::string display_name;
    bool enabled = false;
    std::uint64_t modified_at = 0;
};
/// By mod key; of two files of one mod, the newer.
using Inventory = std::map<std::string, InstalledModFile>;

Inventory scan_profile_mods(const Context& context, const std::filesystem::path& game_dir) {
    const ownership::IndexEntries index =
        ownership::ContentIndex(game_dir, context.base.clock, context.base.log).load_content_index();
    std::vector<FolderEntry> files;
    // The list stays empty when the folder can't be read, and the profile then counts as having no
    // mods.
    pass_over_errors([&] { files = list_folder(game_dir / "mods"); });

    Inventory inventory;
    for (const FolderEntry& file : files) {
        // The lowered copy serves the test of the ending. The name keeps its case, because it is
        // reported and looked up in the index.
        const std::string name = to_valid_utf8(file.name), lower = to_lower_ascii(name);
        const bool enabled = lower.ends_with(".jar");
        if (file.kind != FolderEntry::Kind::file || !(enabled || lower.ends_with(".jar.disabled"))) continue;
        std::string key = derive_mod_key(name);
        // Made before the index lookup, so without a title the mod shows its readable derived name
        // and not "source:projectId".
        InstalledModFile mod{name, key, enabled, modification_time(game_dir / "mods" / file.name)};
        if (const auto known = index.find(ownership::index_key("mods", name));
            known != index.end() && !known->second.projectId.empty()) {
            // With the project as key, two files of one mod match across profiles even when their
            // names share nothing.
            key = known->second.source + ":" + known->second.projectId;
            if (!known->second.title.empty()) mod.display_name = known->second.title;
        }
        // emplace leaves an entry that is already there and returns it. The new file replaces it
        // if strictly newer, so on equal times the first one listed stays.
        InstalledModFile& kept = inventory.emplace(key, mod).first->second;
        if (mod.modified_at > kept.modified_at) kept = mod;
    }
    return inventory;
}

void add_presence(ModDrift& drift, const UsableProfile& profile, const Inventory& inventory) {
    // Added before the lookup, so a profile without the mod still gets a presence, with no
    // filename.
    ModPresence& presence = drift.presence.emplace_back(ModPresence{profile.id, profile.name});
    const auto found = inventory.find(drift.key);
    if (found == inventory.end()) return;
    const InstalledModFile& mod = found->second;
    presence = {profile.id, profile.name, mod.filename, mod.enabled, mod.modified_at};
    // A name from the policy comes first, then that of the first profile that has the mod.
    if (drift.displayName.empty()) drift.displayName = mod.display_name;
    if (std::ranges::count(drift.knownFilenames, mod.filename) == 0)
        drift.knownFilenames.push_back(mod.filename);
}

} // namespace

std::vector<ModDrift> compute_mod_drift(const Context& context, const std::vector<ModPolicy>& policies,
                                        const std::vector<UsableProfile>& profiles) {
    // Ordered by key, and the union of what is installed and what has a policy. A mod without a
    // policy gets a default one.
    std::map<std::string, ModPolicy> by_key;
    std::vector<Inventory> inventories;
    for (const UsableProfile& profile : profiles) {
        for (const auto& [key, mod] : inventories.emplace_back(scan_profile_mods(context, profile.game_dir)))
            by_key.try_emplace(key);
    }
    // Runs after the scan so that real policies replace the defaults. A policy whose mod is
    // installed nowhere adds its key here and is still reported.
    for (const ModPolicy& policy : policies) by_key[policy.key] = policy;

    std::vector<ModDrift> drifts;
    for (const auto& [key, policy] : by_key) {
        ModDrift drift{key, policy.displayName, policy.mode, policy.pinnedFilename, {}, {}};
        for (std::size_t index = 0; index < profiles.size(); ++index)
            add_presence(drift, profiles[index], inventories[index]);
        if (drift.displayName.empty()) drift.displayName = key;
        std::ranges::sort(drift.knownFilenames);
        // Whether a mod is switched on shows in its name.
        drift.inSync = std::ranges::all_of(drift.presence, [&](const ModPresence& one) {
            // A missing mod has no filename, which differs from any name: "a.jar" in one profile
            // and nothing in another is out of sync, as is "a.jar" beside "a.jar.disabled". A mod
            // missing everywhere is in sync.
            return one.filename == drift.presence.front().filename;
        });
        drifts.push_back(std::move(drift));
    }
    // false sorts before true, which puts the differing mods first. Equal names keep their order
    // by key.
    std::ranges::stable_sort(drifts, {}, [](const ModDrift& drift) {
        return std::pair(drift.inSync, to_lower(drift.displayName));
    });
    return drifts;
}

// "Better_Lib-2.1-forge.jar" becomes "better_lib-2.1-forge", then the pieces better, lib, 2.1 and
// forge. The last two are dropped, which leaves "better-lib".
std::string derive_mod_key(std::string_view file_name) {
    file_name = trim(file_name);
    // The order matters: "a.jar.disabled" loses ".disabled" first and only then ends in ".jar".
    for (const std::string_view ending : {".disabled", ".jar"}) {
        if (file_name.ends_with(ending)) file_name.remove_suffix(ending.size());
    }
    const std::string name = to_lower_ascii(file_name);
    const std::string hyphenated = replace_all(replace_all(name, "_", "-"), "+", "-");
    std::vector<std::string> pieces;
    for (const std::string_view piece : split(hyphenated, '-')) {
        if (!piece.empty()) pieces.emplace_back(piece);
    }
    // One digit anywhere in a piece makes it a suffix, as in "mc1.20.1". Pieces are dropped from
    // the end only, so "fabric-api-0.9" keeps its leading "fabric", and the first piece stays even
    // if it is a number.
    const auto is_suffix = [](const std::string& piece) {
        return piece.find_first_of("0123456789") != piece.npos ||
               is_one_of(piece, "mc", "all", "forge", "quilt", "fabric", "neoforge", "universal");
    };
    while (pieces.size() > 1 && is_suffix(pieces.back())) pieces.pop_back();
    // A name made of separators alone has no pieces and is returned in lower case as it is.
    return pieces.empty() ? name : join(pieces, "-");
}

} // namespace packs
