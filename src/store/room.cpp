#include "store/room.h"

#include "social/room.h"
#include "store/store_commands.h"

namespace store {

Room::Room(Foundation& base, SocialRoom& social) {
    add_store_commands(base.commands, social.api);
    add_season_pass_commands(base.commands, social.api);
}

} // namespace store
