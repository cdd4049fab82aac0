// The list of packs: making, changing, linking and deleting them.
#include "packs/commands.h"

#include "core/text/text.h"
#include "packs/compare/sync_backups.h"
#include "packs/store/migration.h"
#include "packs/store/pack_store.h"
#include "profiles/profiles.h"

namespace {

// What run_sync_pack takes as one of its resolutions; all three fields must be given.
struct ConflictResolution {
    packs::SyncCategory category = {};
    std::string path;
    std::string sourceProfileId;
};

} // namespace

template <>
struct json::Describe<ConflictResolution> {
    using R = ConflictResolution;
    static constexpr Field fields[] = {field<&R::category>(), field<&R::path>(),
                                       field<&R::sourceProfileId>()};
    static constexpr Info info{"ConflictResolution", fields};
};

namespace packs {
namespace {

using Text = const std::string&;
using OptionalText = const std::optional<std::string>&;

// Called before a pack is stored or changed, so an unknown profile leaves the list untouched.
void ensure_profile(const ProfileStore& profiles, Text id) {
    if (!profiles.find(id)) throw Error("Profil '" + id + "' nicht gefunden");
}

// Linking again does nothing, and the profile keeps its place in the order.
void link(SyncPack& pack, Text profile_id) {
    if (!pack.links(profile_id)) pack.profileIds.push_back(profile_id);
}

// Replaces the policy with the same key or appends a new one, then sorts without regard to case:
// "Sodium" and "iris" end up as "iris", "Sodium", though a plain comparison puts capitals first.
// Equal names keep their order, and policies without a display name come first.
void set_policy(SyncPack& pack, const ModPolicy& policy) {
    std::vector<ModPolicy>& policies = pack.modPolicies;
    if (const auto old = std::ranges::find(policies, policy.key, &ModPolicy::key); old != policies.end())
        *old = policy;
    else
        policies.push_back(policy);
    std::ranges::stable_sort(policies, {}, [](const ModPolicy& each) { return to_lower(each.displayName); });
}

void add_policy_commands(Commands& commands, PackStore& store) {
    commands
        .add("set_sync_pack_mod_policy", {"packId", "key", "displayName", "mode", "pinnedFilename"},
             [&](Text packId, Text key, OptionalText displayName, ModPolicyMode mode,
                 OptionalText pinnedFilename) {
                 if (trim(key).empty()) throw Error("Ungültige Mod-Kennung.");
                 const bool is_pinned = mode == ModPolicyMode::pinned;
                 if (is_pinned && trim(pinnedFilename.value_or("")).empty())
                     throw Error("Für 'Pinned' muss eine Dateiversion ausgewählt werden.");
                 // A file name sent along with another mode is dropped, so only pinned policies
                 // carry one.
                 const ModPolicy policy{key, displayName.value_or(""), mode,
                                        is_pinned ? pinnedFilename : std::nullopt};
                 return store.change(packId, [&](SyncPack& pack) { set_policy(pack, policy); });
             })
        .in_order("mod policy", {"packId", "key"});

    commands
        .add("remove_sync_pack_mod_policy", {"packId", "key"},
             [&](Text packId, Text key) {
                 // A key without a policy removes nothing and still gives the pack back; an
                 // unknown pack throws.
                 return store.change(packId, [&](SyncPack& pack) {
                     std::erase_if(pack.modPolicies,
                                   [&](const ModPolicy& policy) { return policy.key == key; });
                 });
             })
        .in_order("mod policy", {"packId", "key"});
}

} // namespace

// The commands hold references to the context and its store, so both must outlive them.
void add_sync_pack_commands(Commands& commands, const Context& context) {
    PackStore& store = context.store;

    commands.add("get_sync_packs", {}, [&](std::stop_token stop) {
        // Comes before the listing, so that packs made from old mod lists are already in the
        // answer.
        migrate_legacy_mod_lists(context, stop);
        return store.list();
    });

    commands.add(
        "create_sync_pack", {"name", "profileIds", "categories"},
        [&](Text name, const std::vector<std::string>& profileIds, std::optional<SyncCategories> categories) {
            SyncPack pack = store.new_sync_pack(name);
            // Without categories the defaults of SyncPack stay: configs, waypoints and options are
            // on.
            if (categories) pack.categories = *categories;
            const ProfileStore profiles = context.profiles.load_profile_store();
            // The pack exists only in memory until every profile has been found. One unknown id
            // among three therefore stores nothing, and an id given twice is linked once.
            for (Text id : profileIds) {
                ensure_profile(profiles, id);
                link(pack, id);
            }
            store.ensure_sync_pack_record(pack);
            return pack;
        });

    commands
        .add("update_sync_pack", {"pack"},
             [&](const SyncPack& given) {
                 // Copies only what may be edited here. Links, mod policies and creation time stay
                 // as stored, so a caller with an outdated copy can't undo a link made meanwhile.
                 // A blank name throws inside the change.
                 return store.change(given.id, [&](SyncPack& pack) {
                     pack.name = checked_pack_name(given.name);
                     pack.categories = given.categories;
                     pack.conflictStrategy = given.conflictStrategy;
                     pack.backupBeforeSync = given.backupBeforeSync;
                     pack.manageMods = given.manageMods;
                 });
             })
        .in_order("sync pack");

    commands.add("delete_sync_pack", {"packId", "deleteBackups"},
                 [&](std::stop_token stop, Text packId, std::optional<bool> deleteBackups) {
                     // Held to the end of the command, so the pack can't vanish while its files
                     // are being written into game directories.
                     const PackLinksLock links = store.lock_links(packId, stop);
                     // Goes first because it throws for an unknown id, before any backup is
                     // touched. Once it has succeeded the pack is gone from the list, so trouble
                     // with the backups no longer fails the command.
                     store.delete_sync_pack_record(packId);
                     if (deleteBackups.value_or(false))
                         pass_over_errors([&] { delete_sync_backups(context, packId); });
                 });

    commands
        .add("link_profile_to_sync_pack", {"packId", "profileId"},
             [&](Text packId, Text profileId) {
                 // Looked up before the change, so the list's own lock isn't held while the
                 // profiles are loaded.
                 ensure_profile(context.profiles.load_profile_store(), profileId);
                 return store.change(packId, [&](SyncPack& pack) { link(pack, profileId); });
             })
        .in_order("pack link", {"packId", "profileId"});

    commands
        .add("unlink_profile_from_sync_pack", {"packId", "profileId", "keepLocalCopy"},
             [&](std::stop_token stop, Text packId, Text profileId, std::optional<bool> keepLocalCopy) {
                 // Leaving out keepLocalCopy means true; a caller who doesn't want the copy must
                 // send false.
                 return unlink_profile(context, packId, profileId, keepLocalCopy.value_or(true), stop);
             })
        .in_order("pack link", {"packId", "profileId"});

    // Does no work: whatever pack and resolutions are given, the call ends in an error that points
    // to the prepared pack.
    commands.add("run_sync_pack", {"packId", "resolutions"},
                 [](Text, const std::optional<std::vector<ConflictResolution>>&) {
                     throw Error("Profilabgleich wurde ersetzt: Bitte das vorbereitete Pack im Modbrowser "
                                 "verwalten und auf Profile anwenden.");
                 });

    add_policy_commands(commands, store);
}

} // namespace packs
