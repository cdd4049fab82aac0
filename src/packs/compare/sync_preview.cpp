/*
 * Works out what a sync would do to a pack's profiles, without changing their files. The pack's
 * profile ids are first reduced to usable ones, each with a game directory of its own. For each
 * enabled category the entries of all profiles are gathered under their keys, and each key ends up
 * as a conflict, as copies to the profiles that lack it, or as nothing. Options are listed for
 * merging instead, and mods are compared separately.
 */
#include "packs/compare/sync_preview.h"

#include "core/text/text.h"
#include "packs/compare/category_scan.h"
#include "packs/compare/mod_drift.h"
#include "packs/data/capped_file.h"
#include "packs/data/data_paths.h"
#include "packs/store/pack_store.h"
#include "platform/foundation.h"
#include "profiles/profiles.h"

namespace fs = std::filesystem;

namespace packs {
namespace {

/// A profile that has an entry.
struct Holder {
    // Points into the list of usable profiles, which must neither change nor be copied while
    // holders exist.
    const UsableProfile* profile;
    ScannedEntry entry;
};
using Holders = std::vector<Holder>;

std::map<std::string, Holders> holders_by_key(const Context& context,
                                              const std::vector<UsableProfile>& profiles,
                                              SyncCategory category, const std::stop_token& stop) {
    std::map<std::string, Holders> holders;
    for (const UsableProfile& profile : profiles) {
        // Screenshots of one name count as the same, so none is read.
        const CategoryScan scan = category == SyncCategory::screenshots
                                      ? list_category(profile.game_dir, category, stop)
                                      : scan_category(context.base.digests, profile.game_dir, category, stop);
        // A key is present here once at least one profile has the entry, so a list of holders is
        // never empty.
        for (const auto& [key, entry] : scan) holders[key].push_back({&profile, entry});
    }
    return holders;
}

bool agree(const Holders& holders) {
    return std::ranges::all_of(holders, [&](const Holder& holder) {
        return holder.entry.fingerprint == holders.front().entry.fingerprint;
    });
}

// Takes the holders by value because it sorts them.
void compare_entry(SyncPreview& preview, const std::vector<UsableProfile>& profiles, SyncCategory category,
                   const std::string& key, Holders holders) {
    // The newest comes first, which orders the candidates of a conflict and decides whose entry is
    // copied.
    std::ranges::stable_sort(holders, std::greater(),
                             [](const Holder& holder) { return holder.entry.modified_at; });
    if (!agree(holders)) {
        SyncConflict conflict{category, key, {}};
        for (const auto& [profile, entry] : holders)
            conflict.candidates.push_back({profile->id, profile->name, entry.modified_at, entry.size});
        preview.conflicts.push_back(std::move(conflict));
        // While the contents differ there is no agreed source, so no copies are proposed.
        return;
    }
    for (const UsableProfile& profile : profiles) {
        // Compares addresses, so profiles must be the very list the holders were built from. If A
        // and B have the same entry and C lacks it, one copy to C results, from the newer of the
        // two.
        if (std::ranges::count(holders, &profile, &Holder::profile) == 0)
            preview.pendingCopies.push_back(
                {category, key, "copy", holders.front().profile->name, profile.name});
    }
}

// Follows links and reads up to a size limit. An error while reading counts as not readable and
// doesn't end the preview.
bool is_readable_text(const Holder& holder) {
    try {
        return is_valid_utf8(
            read_file_capped(resolve_links(holder.profile->game_dir / holder.entry.path), largest_file));
    } catch (const Error&) {
        return false;
    }
}

bool needs_merging(const Holders& holders, std::size_t profile_count) {
    // Nothing to do when every profile has the file with equal content.
    if (holders.size() == profile_count && agree(holders)) return false;
    // Merging takes two readable texts. With three profiles, two equal files still count because
    // the third lacks one, while a single holder doesn't.
    return std::ranges::count_if(holders, is_readable_text) >= 2;
}

} // namespace

// Keeps the order of the pack's ids. Of two profiles with one game directory the first stays, as
// comparing a folder with itself would tell nothing.
std::vector<UsableProfile> resolve_usable_profiles(const Context& context, const SyncPack& pack,
                                                   std::vector<std::string>& warnings) {
    const ProfileStore stored = context.profiles.load_profile_store();
    std::vector<UsableProfile> usable;
    for (const std::string& id : pack.profileIds) {
        const Profile* profile = stored.find(id);
        if (!profile) {
            warnings.push_back("Profil '" + id + "' existiert nicht mehr und wird übersprungen.");
            continue;
        }
        const fs::path game_dir = context.profiles.resolve_profile_game_dir(*profile);
        // Compares the folders and not the ids, since different profiles can point to the same
        // place.
        const auto earlier = std::ranges::find_if(
            usable, [&](const UsableProfile& other) { return is_same_folder(other.game_dir, game_dir); });
        if (earlier == usable.end()) {
            usable.push_back({id, profile->name, game_dir});
        } else {
            warnings.push_back("'" + profile->name + "' teilt sein Spielverzeichnis mit '" + earlier->name +
                               "' und wird übersprungen.");
        }
    }
    return usable;
}

SyncPreview build_sync_preview(const Context& context, const std::string& pack_id, std::stop_token stop) {
    const SyncPack pack = context.store.find(pack_id);
    SyncPreview preview;
    preview.packId = pack.id;
    // Fills the warnings of the preview while it resolves the profiles.
    const std::vector<UsableProfile> profiles = resolve_usable_profiles(context, pack, preview.warnings);
    for (const auto& [id, name, game_dir] : profiles) {
        preview.profiles.push_back({id, name, to_valid_utf8(game_dir.native()), is_folder(game_dir)});
    }
    // Counts the usable profiles, so a pack that links three can still end here.
    if (profiles.size() < 2) {
        preview.warnings.push_back("Ein Sync-Pack braucht mindestens zwei nutzbare Profile.");
        return preview;
    }

    for (const SyncCategory category : pack.categories.enabled()) {
        // A category that is switched off isn't scanned at all.
        for (const auto& [key, holders] : holders_by_key(context, profiles, category, stop)) {
            if (category != SyncCategory::options)
                compare_entry(preview, profiles, category, key, holders);
            else if (needs_merging(holders, profiles.size()))
                preview.optionMerges.push_back(key);
        }
    }
    if (pack.manageMods) preview.modDrift = compute_mod_drift(context, pack.modPolicies, profiles);
    return preview;
}

} // namespace packs
