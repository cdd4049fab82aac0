// What a pack's entries became the last time. Modrinth knows projects by their files, too, and tells the
// newest versions of all of them in one answer.
#pragma once

#include "packs/resolve/entry_files.h"

namespace packs {

/// PackFolder::chosen().
using Chosen = std::map<std::string, std::map<std::string, std::vector<FetchedPackFile>>>;

struct ProjectFile {
    std::string project_id;
    std::string content_type;
};
/// The files from Modrinth, by the SHA-512 that it publishes. Of a pack that has chosen nothing for this game
/// yet, one of each project that it has for others.
std::map<std::string, ProjectFile> last_choices_on_modrinth(const std::vector<PackFolder>& packs,
                                                            const Game& game);

} // namespace packs
