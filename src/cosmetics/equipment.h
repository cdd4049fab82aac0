// What each player wears. Two small files for each keep it, so that the page can show it at once: the id of
// his cape, and all his slots. Free capes and starter items are known only there; what the content service
// says replaces the slots as a whole.
#pragma once

#include "cosmetics/asset_server.h"
#include "cosmetics/equipment_records.h"
#include "platform/foundation.h"

namespace cosmetics {

class Equipment {
public:
    explicit Equipment(Foundation& base) : base_(base), assets_(base.tasks) {}

    // Without a file that can be read, nothing is worn.

    std::optional<std::string> read_equipped_cape(const std::string& uuid) const;
    /// Of the slots "cape", "hat", "wings" and "back".
    ItemIds cached_equipped_item_ids(const std::string& uuid) const;

    // Without an id the slot is emptied. Both throw when it couldn't be stored.

    EquipResult equip_free_cape(const std::string& uuid, const std::optional<std::string>& cape_id);
    EquipItemResult equip_free_item(const std::string& uuid, const std::string& slot,
                                    const std::optional<std::string>& item_id);

    /// Asks the content service and keeps its answer.
    PlayerEquipped get_player_equipped(const std::string& uuid, std::stop_token stop);

    /// Waits for the service's answer and keeps it. When it has failed, or has had its two seconds, nothing
    /// is worn and the cache stays as it is. Throws only Stopped.
    using Refresh = std::function<PlayerEquipped(std::stop_token)>;
    /// For a launch: the service is asked from now on, beside whatever else the launch waits for.
    Refresh refresh_equipped_cosmetics_cache(const std::string& uuid);

private:
    /// The slots of a player, changed by his own hand.
    PlayerEquipped change_slots(const std::string& uuid, const std::function<void(PlayerEquipped&)>& change);
    void refresh_builtin_image_urls(PlayerEquipped& equipped);
    std::uint64_t changes_of(const std::string& uuid) const;
    void keep_answer(const std::string& uuid, const PlayerEquipped& answer, std::uint64_t changes_when_asked);

    Foundation& base_;
    AssetServer assets_;
    /// How often each player has changed his slots, so that a slow answer of the service doesn't undo what he
    /// has put on since it was asked for. Guarded, like the files, by the StoreLock of their folder.
    std::map<std::string, std::uint64_t> changes_;
};

} // namespace cosmetics
