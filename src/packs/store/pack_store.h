// Which packs there are (sync-packs.json), and the way into the folder of each.
//
// Each pack's folder has a PackStoreLock, which is held through downloads; nobody holds two. Who takes data
// into the pack or exports it lets go of it meanwhile, so that no launch waits: the pack's commands run one
// after another, and its files neither change nor go. The list has a lock of its own, always taken second and
// for moments only, so that listing and linking never wait.
#pragma once

#include "packs/store/pack_folder.h"
#include "packs/store/sync_pack.h"

struct Foundation;

namespace packs {

using PackStoreLock = OneAtATime::Turn;
/// As long as it is held, the pack is neither deleted nor unlinked from a profile.
using PackLinksLock = OneAtATime::Turn;

/// A pack together with the lock that allows working in its folder.
struct OpenPack {
    PackStoreLock lock;
    SyncPack record;
    PackFolder folder;
};

class PackStore {
public:
    explicit PackStore(Foundation& base) : base_(base) {}

    /// In the order in which they were added; none when the list is missing or damaged. An entry that can't
    /// be read is left out, and stays in the file.
    std::vector<SyncPack> list() const;
    /// Throws "Sync-Pack '<id>' nicht gefunden", as the next two do.
    SyncPack find(const std::string& id) const;
    /// Gives the pack as it is stored afterwards.
    SyncPack change(const std::string& id, const std::function<void(SyncPack&)>& body);
    /// Its folder stays.
    void delete_sync_pack_record(const std::string& id);

    /// With a fresh id, not stored. Refuses a blank name.
    SyncPack new_sync_pack(std::string_view name) const;
    /// At the end of the list, unless its id is there already.
    void ensure_sync_pack_record(const SyncPack& pack);
    void remove_profile_from_sync_packs(const std::string& profile_id);

    [[nodiscard]] PackStoreLock lock(const std::string& id, std::stop_token stop) {
        return folders_.wait_for(id, std::move(stop));
    }
    /// For the migration of old mod lists, whose packs nobody knows yet.
    [[nodiscard]] PackStoreLock lock_migration(std::stop_token stop) {
        return folders_.wait_for("", std::move(stop));
    }
    /// Taken when a pack's files are about to be written into game directories, and by whoever deletes or
    /// unlinks it: so neither comes in between.
    [[nodiscard]] PackLinksLock lock_links(const std::string& id, std::stop_token stop) {
        return links_.wait_for(id, std::move(stop));
    }
    /// Old entries of all packs keep their files in the folder "mod_cache", where two may have one name.
    [[nodiscard]] OneAtATime::Turn lock_cached_mod(const std::string& file_name, std::stop_token stop) {
        return cached_mods_.wait_for(file_name, std::move(stop));
    }

    /// Waits for the pack's lock. Throws "Ungültige Pack-ID" or "Pack nicht gefunden".
    OpenPack open(const std::string& id, std::stop_token stop);
    /// The same, but gives nothing when the list has no such pack.
    std::optional<OpenPack> open_if_listed(const std::string& id, std::stop_token stop);
    /// The same, but a deleted pack is still found while its folder is there: what it has replaced in game
    /// directories lies in its backups.
    OpenPack open_even_deleted(const std::string& id, std::stop_token stop);
    /// Whether or not the list has such a pack. Throws "Ungültige Pack-ID".
    PackFolder folder_of(const SyncPack& pack) const;
    std::filesystem::path prepared_packs_dir() const;

private:
    Foundation& base_;
    OneAtATime folders_, links_, cached_mods_;
};

/// Without the white space around it; throws when nothing is left.
std::string checked_pack_name(std::string_view name);

} // namespace packs
