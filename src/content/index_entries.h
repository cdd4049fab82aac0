// From a platform's project to the entry that the content index keeps of one of its files.
#pragma once

#include "ownership/content_index.h"

namespace content {

/// A platform and what it calls the project: {"modrinth", "AANobbMI"}.
using ProjectKey = std::pair<std::string, std::string>;

struct CurseForgeMod;
struct ModrinthModDetail;

/// The entry for a file of this project; of `fallback_type` where the project names none.
ownership::ContentIndexEntry index_entry_for(const std::string& filename, const ModrinthModDetail& project,
                                             const std::string& fallback_type);
ownership::ContentIndexEntry index_entry_for(const std::string& filename, const CurseForgeMod& project,
                                             const std::string& fallback_type);

/// The same where only the project's id is known, and its title perhaps. `path` is that in the game
/// directory.
ownership::ContentIndexEntry index_entry_for(const std::string& path, const ProjectKey& project,
                                             const std::map<ProjectKey, std::string>& titles);

} // namespace content
