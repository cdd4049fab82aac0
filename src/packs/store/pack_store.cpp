/*
 * Keeps the list of packs in sync-packs.json and leads to their folders under "prepared-packs".
 * The list isn't cached here: each call goes through a JsonStore for the same file, and edits are
 * callbacks that its change() runs on the loaded list. Opening a pack takes its lock first and
 * reads the list afterwards, then hands out lock, record and folder together.
 */
#include "packs/store/pack_store.h"

#include "core/files/entry_by_entry.h"
#include "core/files/folders.h"
#include "core/files/json_store.h"
#include "core/text/text.h"
#include "platform/foundation.h"

namespace {

struct SyncPackStore {
    std::uint32_t schema_version = 1;
    std::vector<packs::SyncPack> packs;
    UnreadEntries unread_packs;
};

// Only the number is set; the entries are taken as they were read.
void take_as_current(SyncPackStore& store) { store.schema_version = 1; }

} // namespace

template <>
struct json::Describe<SyncPackStore> {
    using R = SyncPackStore;
    // Both may be absent, which leaves version 1 and no packs.
    static constexpr Field fields[] = {field<&R::schema_version>().defaulted(),
                                       entry_by_entry<&R::packs, &R::unread_packs>().defaulted()};
    static constexpr Info info = Info{"SyncPackStore", fields}.converted_by<take_as_current>();
};

namespace packs {
namespace {

JsonStore<SyncPackStore> list_file(Foundation& base) {
    return {base.data_dir / "sync-packs.json", base.clock, base.log};
}

// The iterator points into the caller's vector, so adding or erasing there ends its use.
std::vector<SyncPack>::iterator find_in(std::vector<SyncPack>& packs, const std::string& id) {
    const auto found = std::ranges::find(packs, id, &SyncPack::id);
    if (found == packs.end()) throw Error("Sync-Pack '" + id + "' nicht gefunden");
    return found;
}

// The id becomes a folder name, so it is checked before a path is built from it: "../x" throws.
void check_id(const std::string& id) {
    if (!is_uuid(id)) throw Error("Ungültige Pack-ID");
}

} // namespace

std::string checked_pack_name(std::string_view name) {
    if (trim(name).empty()) throw Error("Bitte einen Namen für das Sync-Pack angeben.");
    return std::string(trim(name));
}

std::vector<SyncPack> PackStore::list() const { return list_file(base_).load().packs; }

SyncPack PackStore::find(const std::string& id) const {
    std::vector<SyncPack> packs = list();
    return *find_in(packs, id);
}

SyncPack PackStore::change(const std::string& id, const std::function<void(SyncPack&)>& body) {
    // The body must leave the id alone. The pack is looked up by it again in the list that
    // change() returns, and with a new id that lookup would throw after the change.
    SyncPackStore stored =
        list_file(base_).change([&](SyncPackStore& store) { body(*find_in(store.packs, id)); });
    return *find_in(stored.packs, id);
}

void PackStore::delete_sync_pack_record(const std::string& id) {
    list_file(base_).change([&](SyncPackStore& store) { store.packs.erase(find_in(store.packs, id)); });
}

SyncPack PackStore::new_sync_pack(std::string_view name) const {
    SyncPack pack;
    pack.id = random_uuid();
    pack.name = checked_pack_name(name);
    pack.createdAt = std::to_string(base_.clock.unix_seconds());
    return pack;
}

void PackStore::ensure_sync_pack_record(const SyncPack& pack) {
    list_file(base_).change([&](SyncPackStore& store) {
        // Checked within the same change that appends, so a repeated call adds nothing and the
        // stored record stays as it is.
        if (std::ranges::count(store.packs, pack.id, &SyncPack::id) == 0) store.packs.push_back(pack);
    });
}

void PackStore::remove_profile_from_sync_packs(const std::string& profile_id) {
    list_file(base_).change([&](SyncPackStore& store) {
        for (SyncPack& pack : store.packs) std::erase(pack.profileIds, profile_id);
    });
}

OpenPack PackStore::open(const std::string& id, std::stop_token stop) {
    std::optional<OpenPack> pack = open_if_listed(id, std::move(stop));
    if (!pack) throw Error("Pack nicht gefunden");
    return std::move(*pack);
}

std::optional<OpenPack> PackStore::open_if_listed(const std::string& id, std::stop_token stop) {
    check_id(id);
    PackStoreLock held = lock(id, std::move(stop));
    // Read only once the lock is held, so a pack deleted during the wait isn't opened.
    for (const SyncPack& pack : list()) {
        if (pack.id == id) return OpenPack{std::move(held), pack, folder_of(pack)};
    }
    return std::nullopt;
}

OpenPack PackStore::open_even_deleted(const std::string& id, std::stop_token stop) {
    if (std::optional<OpenPack> pack = open_if_listed(id, stop)) return std::move(*pack);
    // The first attempt has let go of its lock when it gives nothing, so this doesn't wait for
    // itself. The token was copied there because it is needed again here.
    PackStoreLock held = lock(id, std::move(stop));
    SyncPack deleted;
    deleted.id = id;
    PackFolder folder = folder_of(deleted);
    // folder_of() only builds the path, so an id with neither record nor folder ends here. For a
    // deleted pack the record holds just the id, and its name is empty.
    if (!is_folder(folder.path)) throw Error("Pack nicht gefunden");
    return {std::move(held), std::move(deleted), std::move(folder)};
}

PackFolder PackStore::folder_of(const SyncPack& pack) const {
    check_id(pack.id);
    return {pack.name, prepared_packs_dir() / pack.id, base_.digests};
}

std::filesystem::path PackStore::prepared_packs_dir() const { return base_.data_dir / "prepared-packs"; }

} // namespace packs
