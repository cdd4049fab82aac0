// Which release an entry stands for in a given game: one of its own project, else of an alternative that the
// user has named, else of a substitute that is known or found.
#pragma once

#include "packs/resolve/platforms.h"
#include "packs/store/prepared_pack.h"

namespace packs {

struct PackVersionChoice {
    std::string source; // "modrinth", "curseforge", "torvane", "legacy"
    std::string version_id;
    std::string name; // of the project that was chosen
};
/// Nothing: no release fits.
using Choice = std::optional<PackVersionChoice>;

/// Only asks. A platform that fails is an error, never a reason to try the next project.
Choice resolve_pack_entry(Platforms& platforms, const PackMod& entry, const Game& game, std::stop_token stop);

/// The choices for all entries, found side by side; nothing for templates. Its arguments must outlive it.
WorkAhead<Choice> resolve_pack_entries(const Context& context, Platforms& platforms,
                                       const std::vector<PackMod>& entries, const Game& game);

} // namespace packs
