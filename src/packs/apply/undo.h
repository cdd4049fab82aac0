// Undoing an application: each file that is still as the application left it gets its earlier state back, and
// each that is gone. What the player has used since stays, until he undoes it again.
#pragma once

#include "packs/context.h"

#include <stop_token>
#include <string>

namespace packs {

/// Gives the answer for the player, which names what has changed since and stays. A world stays whole then.
/// Another undo of the same application concerns that alone, and brings what is out of the way by then.
/// Refuses while a newer application is in effect in one of the directories.
std::string restore_prepared_backup(const Context& context, const std::string& pack_id,
                                    const std::string& backup_id, std::stop_token stop);

} // namespace packs
