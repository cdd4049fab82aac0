#include "cosmetics/room.h"

#include "core/png.h"
#include "cosmetics/builtin_cosmetics.h"
#include "cosmetics/content_service.h"
#include "cosmetics/game_requests.h"

namespace cosmetics {
namespace {

using std::string;
using Id = std::optional<string>;

void add_equipment_commands(Commands& commands, Equipment& equipment) {
    commands.add_immediate("get_equipped_cape", {"uuid"},
                           [&](string uuid) { return equipment.read_equipped_cape(uuid); });
    commands.add_immediate("get_equipped_slots_cache", {"uuid"},
                           [&](string uuid) { return equipment.cached_equipped_item_ids(uuid); });
    commands
        .add("get_player_equipped", {"uuid"},
             [&](std::stop_token stop, string uuid) { return equipment.get_player_equipped(uuid, stop); })
        .in_order("equipment", {"uuid"});

    // These two ask nobody, so they have no use for the token.
    commands
        .add("equip_free_cape", {"token", "uuid", "capeId"},
             [&](string, string uuid, Id cape_id) { return equipment.equip_free_cape(uuid, cape_id); })
        .in_order("equipment", {"uuid"});
    commands
        .add("equip_free_item", {"token", "uuid", "slot", "itemId"},
             [&](string, string uuid, string slot, Id item_id) {
                 return equipment.equip_free_item(uuid, slot, item_id);
             })
        .in_order("equipment", {"uuid"});

    commands.add("get_cape_image_data_url", {"capeId"}, [](string cape_id) {
        const BuiltinCosmetic* builtin = find_builtin_cosmetic(cape_id);
        if (!builtin || !builtin->is_cape())
            throw Error("Nur für die eingebauten Capes gibt es ein Bild, nicht für: " + cape_id);
        return png_data_url(builtin->png());
    });
}

void add_inventory_command(Commands& commands, http::Web& web, MicrosoftSessions& sessions) {
    commands.add(
        "get_user_cosmetics_v2", {"token", "uuid"}, [&](std::stop_token stop, string token, string uuid) {
            check_player_uuid(uuid); // before a renewal of the session sends anything
            return fetch_user_cosmetics(web, uuid, sessions.resolve_minecraft_session(token, stop), stop);
        });
}

void add_outfit_commands(Commands& commands, Outfits& outfits) {
    commands.add_immediate("cosmetic_outfits_list", {}, [&] { return outfits.list(); });
    commands.add_immediate("cosmetic_outfits_save", {"name", "slots"},
                           [&](string name, std::map<string, string> slots) {
                               return outfits.save({std::move(name), std::move(slots)});
                           });
    commands.add_immediate("cosmetic_outfits_delete", {"name"},
                           [&](string name) { return outfits.remove(name); });
}

void add_skin_commands(Commands& commands, Skins& skins) {
    commands.add("get_skin_library", {}, [&] { return skins.list_skin_library_entries(); });
    commands.add("get_skin_history", {}, [&] { return skins.history(); });
    commands.add("get_current_skin_id", {}, [&] { return skins.library().currentSkinId; });
    commands
        .add("apply_skin", {"token", "skinId"},
             [&](std::stop_token stop, string token, string skin_id) {
                 skins.apply_skin(token, skin_id, stop);
             })
        .in_order("skin");
}

} // namespace

Room::Room(Foundation& base, SettingsRoom& settings, BridgeRoom& bridge, AccountsRoom& accounts)
    : equipment(base), outfits(settings.store, base.clock, base.log),
      skins(base, accounts.microsoft_sessions), emotes(base.data_dir) {
    add_equipment_commands(base.commands, equipment);
    add_inventory_command(base.commands, base.web, accounts.microsoft_sessions);
    add_outfit_commands(base.commands, outfits);
    add_skin_commands(base.commands, skins);
    add_skin_requests(bridge.requests, accounts.vault, skins);
}

} // namespace cosmetics
