/*
 * Hooks the store up once, at construction: its commands and the season pass's for the page, its
 * requests for the game's bridge.
 */
#include "store/room.h"

#include "bridge/room.h"
#include "social/room.h"
#include "store/game_requests.h"
#include "store/store_commands.h"

namespace store {

Room::Room(Foundation& base, BridgeRoom& bridge, AccountsRoom& accounts, SocialRoom& social) {
    add_store_commands(base.commands, social.api);
    add_season_pass_commands(base.commands, social.api);
    add_store_requests(bridge.requests, accounts.vault, social.api, base.web);
}

} // namespace store
