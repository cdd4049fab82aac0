/*
 * Builds the pack store, joins it with the other rooms' stores in one context, and registers the
 * pack commands on that.
 */
#include "packs/room.h"

#include "packs/commands.h"

namespace packs {

// Commands refer to the context, so the room must outlive them.
Room::Room(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, content::Room& content)
    : store(base), context{base, settings.store, profiles.store, profiles.games, content, store} {
    add_sync_pack_commands(base.commands, context);
    add_entry_commands(base.commands, context);
    add_data_commands(base.commands, context);
    add_apply_commands(base.commands, context);
    add_compare_commands(base.commands, context);
    add_archive_commands(base.commands, context);
}

} // namespace packs
