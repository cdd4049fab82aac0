/*
 * Keeps what each player wears in two JSON files, one for the cape's id and one for the slots, and
 * brings them together with the content service. The user's choices go through change_slots(),
 * which reads, changes, writes and counts under one lock. Whoever asks the service notes that
 * count first, and keep_answer() stores the answer only if it is still the same. So an answer that
 * was under way during a choice can't undo it.
 */
#include "cosmetics/equipment.h"

#include "core/call_order.h"
#include "core/files/json_store.h"
#include "core/tasks/outcome.h"
#include "cosmetics/builtin_cosmetics.h"
#include "cosmetics/content_service.h"

namespace {

// Written when a free cape is put on or taken off; keep_answer() leaves it as it is.
struct EquippedCache {
    std::optional<std::string> cape_id;
};

struct EquippedCosmeticsCache {
    cosmetics::PlayerEquipped equipped;
};

} // namespace

template <>
struct json::Describe<EquippedCache> {
    static constexpr Field fields[] = {field<&EquippedCache::cape_id>()};
    static constexpr Info info{"EquippedCache", fields};
};

template <>
struct json::Describe<EquippedCosmeticsCache> {
    static constexpr Field fields[] = {field<&EquippedCosmeticsCache::equipped>()};
    static constexpr Info info{"EquippedCosmeticsCache", fields};
};

namespace cosmetics {
namespace {

// Limits both the request and the waiting for it, counted from the start of the refresh.
constexpr std::chrono::seconds time_before_launch(2);

std::filesystem::path cosmetics_cache_dir(const Foundation& base) { return base.data_dir / "cosmetics"; }

template <class Cache>
JsonStore<Cache> cache(Foundation& base, const std::string& uuid, const char* ending) {
    // The id becomes part of a file name. Callers that mustn't throw for a bad one test it with
    // is_player_uuid() beforehand.
    check_player_uuid(uuid);
    const std::filesystem::path folder = cosmetics_cache_dir(base);
    // The lock belongs to the folder, not to the file, so it covers both files of all players and
    // changes_ as well. A thread has to be able to take it twice: keep_answer() holds it while
    // changes_of() takes it again.
    return {folder / (uuid + ending), base.clock, base.log, {.locked_with = folder, .compact = true}};
}

JsonStore<EquippedCache> cape_cache(Foundation& base, const std::string& uuid) {
    return cache<EquippedCache>(base, uuid, "_equipped.json");
}

JsonStore<EquippedCosmeticsCache> slots_cache(Foundation& base, const std::string& uuid) {
    return cache<EquippedCosmeticsCache>(base, uuid, "_equipped_cosmetics.json");
}

// An empty slot keeps its key, without a value. Shoulder and hand aren't passed on.
ItemIds equipped_item_ids(const PlayerEquipped& equipped) {
    const auto id = [](const std::optional<EquippedSlot>& slot) {
        return slot ? std::optional(slot->itemId) : std::nullopt;
    };
    return {{"instrument", id(equipped.instrument)},
            {"cape", id(equipped.cape)},
            {"hat", id(equipped.hat)},
            {"wings", id(equipped.wings)},
            {"back", id(equipped.back)}};
}

/// A pack and wings can't be worn together.
void apply_starter_item(PlayerEquipped& equipped, const std::string& slot,
                        const std::optional<EquippedSlot>& item) {
    // With a pack on, putting on wings empties "back"; taking the wings off again empties "wings"
    // alone and doesn't bring the pack back.
    if (slot == "hat") {
        equipped.hat = item;
    } else if (slot == "back") {
        equipped.back = item;
        if (item) equipped.wings.reset();
    } else if (slot == "wings") {
        equipped.wings = item;
        if (item) equipped.back.reset();
    } else {
        // Taking off gets here with any slot name, as equip_free_item() compares the slot only
        // when there is an item. It throws before change_slots() writes, so the file stays as it
        // was.
        throw Error("Starter-Cosmetic-Slot nicht unterstützt: " + slot);
    }
}

} // namespace

std::optional<std::string> Equipment::read_equipped_cape(const std::string& uuid) const {
    return is_player_uuid(uuid) ? cape_cache(base_, uuid).load().cape_id : std::nullopt;
}

ItemIds Equipment::cached_equipped_item_ids(const std::string& uuid) const {
    // A bad id gives the same keys as a good one, from a default record, instead of an exception.
    ItemIds ids =
        equipped_item_ids(is_player_uuid(uuid) ? slots_cache(base_, uuid).load().equipped : PlayerEquipped());
    ids.erase("instrument");
    return ids;
}

// By the player's own hand ----------------------------------------------------------------------------------

EquipResult Equipment::equip_free_cape(const std::string& uuid, const std::optional<std::string>& cape_id) {
    std::optional<EquippedSlot> cape;
    if (cape_id) {
        const BuiltinCosmetic* builtin = find_builtin_cosmetic(*cape_id);
        if (!builtin || !builtin->is_cape()) throw Error("Ungültige free-Cape-ID: " + *cape_id);
        // When the server can't start, the cape is still put on, with an empty address that a
        // later change fills in. equip_free_item() throws in that case.
        cape = {*cape_id, assets_.builtin_asset_url(*cape_id).value_or("")};
    }
    change_slots(uuid, [&](PlayerEquipped& equipped) {
        // Runs under the lock of change_slots() and before the slots are written: if this throws,
        // they and the count stay as they were.
        cape_cache(base_, uuid).write({cape_id});
        equipped.cape = cape;
    });
    return {true, cape_id};
}

EquipItemResult Equipment::equip_free_item(const std::string& uuid, const std::string& slot,
                                           const std::optional<std::string>& item_id) {
    std::optional<EquippedSlot> item;
    if (item_id) {
        const BuiltinCosmetic* builtin = find_builtin_cosmetic(*item_id);
        // Capes are refused here because equip_free_cape() has to write the cape's own file as
        // well.
        if (!builtin || builtin->is_cape()) throw Error("Ungültige Starter-Cosmetic-ID: " + *item_id);
        if (builtin->slot != slot)
            throw Error("Starter-Cosmetic " + *item_id + " gehört nicht in Slot " + slot + ".");
        const std::optional<std::string> url = assets_.builtin_asset_url(*item_id);
        if (!url) throw Error("Keine Built-in-Textur für " + *item_id + " gefunden.");
        item = {*item_id, *url};
    }
    const PlayerEquipped worn =
        change_slots(uuid, [&](PlayerEquipped& equipped) { apply_starter_item(equipped, slot, item); });
    return {true, equipped_item_ids(worn)};
}

PlayerEquipped Equipment::change_slots(const std::string& uuid,
                                       const std::function<void(PlayerEquipped&)>& change) {
    const JsonStore<EquippedCosmeticsCache> slots = slots_cache(base_, uuid);
    // Held until the return, so no other change or answer gets in between the reading and the
    // writing.
    const StoreLock lock = slots.lock();
    PlayerEquipped equipped = slots.read_or_set_aside().value_or(EquippedCosmeticsCache()).equipped;
    refresh_builtin_image_urls(equipped);
    change(equipped);
    slots.overwrite({equipped});
    // Counted only once the file is written, and still under the lock, so keep_answer() sees both
    // or neither. A new entry starts at 0, which is also what changes_of() gives for a player
    // without one.
    ++changes_[uuid];
    return equipped;
}

/// Addresses from an earlier run lead nowhere.
void Equipment::refresh_builtin_image_urls(PlayerEquipped& equipped) {
    // Ids that aren't built in give no address here and keep the one they have.
    for (std::optional<EquippedSlot>* slot : {&equipped.cape, &equipped.hat, &equipped.wings, &equipped.back,
                                              &equipped.shoulder, &equipped.hand}) {
        if (!*slot) continue;
        if (const std::optional<std::string> url = assets_.builtin_asset_url((*slot)->itemId))
            (*slot)->imageUrl = *url;
    }
}

// From the content service ----------------------------------------------------------------------------------

PlayerEquipped Equipment::get_player_equipped(const std::string& uuid, std::stop_token stop) {
    // Has to be read before the request goes out. If it is 3 here and the user changes his cape
    // meanwhile, it is 4 when the answer comes: the answer is returned but not stored.
    const std::uint64_t changes = changes_of(uuid);
    call_has_taken_effect();
    PlayerEquipped answer = fetch_player_equipped(base_.web, uuid, stop);
    keep_answer(uuid, answer, changes);
    return answer;
}

// Starts the request at once and returns a function that collects the answer, so the launch can do
// other work in between. Both lambdas copy the uuid but hold only a pointer to this object, which
// has to outlive them.
Equipment::Refresh Equipment::refresh_equipped_cosmetics_cache(const std::string& uuid) {
    using std::chrono::steady_clock;
    const std::uint64_t changes = changes_of(uuid);
    const steady_clock::time_point end = steady_clock::now() + time_before_launch;
    // The page may be asking the same just now.
    const auto asked = run_apart(base_.tasks, [this, uuid](std::stop_token quitting) {
        return fetch_player_equipped(base_.web, uuid, quitting, http::Admission::awaited, time_before_launch);
    });
    return [=, this](std::stop_token stop) {
        // What is left of the two seconds: collected after 1.5 seconds, the answer is awaited for
        // 500 ms at most. Rounded up, so that a last fraction of a millisecond doesn't become 0.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - steady_clock::now());
        std::optional<PlayerEquipped> answer;
        // A failure leaves `answer` empty: the caller gets a default record, and the file keeps
        // what it had.
        pass_over_errors([&] { answer = asked->wait(stop, left); });
        if (answer) keep_answer(uuid, *answer, changes);
        return answer.value_or(PlayerEquipped());
    };
}

std::uint64_t Equipment::changes_of(const std::string& uuid) const {
    // changes_ has no mutex of its own; the folder's lock guards it. The counts aren't stored and
    // begin anew with each run.
    const StoreLock lock(cosmetics_cache_dir(base_));
    const auto found = changes_.find(uuid);
    return found == changes_.end() ? 0 : found->second;
}

/// The answer holds whether or not it can be kept.
void Equipment::keep_answer(const std::string& uuid, const PlayerEquipped& answer,
                            std::uint64_t changes_when_asked) {
    pass_over_errors([&] {
        const JsonStore<EquippedCosmeticsCache> slots = slots_cache(base_, uuid);
        const StoreLock lock = slots.lock();
        // Compared under the lock that also covers the writing; otherwise a choice made between
        // the two would be overwritten.
        if (changes_of(uuid) != changes_when_asked) return;
        const std::optional<EquippedCosmeticsCache> kept = slots.read_or_set_aside();
        // An answer equal to what is stored causes no writing.
        if (!kept || kept->equipped != answer) slots.overwrite({answer});
    });
}

} // namespace cosmetics
