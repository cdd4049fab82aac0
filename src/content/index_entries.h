// From a platform's project to the entry that the content index keeps of one of its files.
#pragma once

#include "ownership/content_index.h"

namespace content {

struct CurseForgeMod;
struct ModrinthModDetail;

/// The entry for a file of this project; of `fallback_type` where the project names none.
ownership::ContentIndexEntry index_entry_for(const std::string& filename, const ModrinthModDetail& project,
                                             const std::string& fallback_type);
ownership::ContentIndexEntry index_entry_for(const std::string& filename, const CurseForgeMod& project,
                                             const std::string& fallback_type);

} // namespace content
