// The room's commands; each folder adds its own.
#pragma once

#include "core/commands.h"
#include "packs/context.h"

namespace packs {

void add_sync_pack_commands(Commands& commands, const Context& context);
void add_entry_commands(Commands& commands, const Context& context);
void add_data_commands(Commands& commands, const Context& context);
void add_apply_commands(Commands& commands, const Context& context);
void add_compare_commands(Commands& commands, const Context& context);
void add_archive_commands(Commands& commands, const Context& context);

/// For a command that works in a pack's folder. Such calls wait for each other anyway, so they may as well
/// keep the order in which they were sent: an application sees the entry that was added before it.
template <class Body>
void add_pack_command(Commands& commands, std::string_view name, Commands::Keys keys, Body body) {
    commands.add(name, keys, std::move(body)).in_order("pack folder", {"packId"});
}

} // namespace packs
