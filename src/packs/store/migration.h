// The mod lists of older launchers (packs.json) become packs, once. The old files are never changed.
#pragma once

#include "packs/context.h"

#include <stop_token>

namespace packs {

/// Waits for another migration only when there is something to do. After a failure the next call goes on with
/// the list that failed.
void migrate_legacy_mod_lists(const Context& context, std::stop_token stop);

} // namespace packs
