// .torvane/content-index.json in a game directory: which project each content file came from, with its title
// and icon. It is changed under the directory's StoreLock. An entry outlives its file.
#pragma once

#include "content/content_records.h"
#include "core/files/json_store.h"

#include <map>

namespace content {

/// By index_key.
using IndexEntries = std::map<std::string, ContentIndexEntry>;

inline std::string index_key(const std::string& folder, const std::string& filename) {
    return folder + "/" + filename;
}

struct CurseForgeMod;
struct ModrinthModDetail;

/// The entry for a file of this project; of `fallback_type` where the project names none.
ContentIndexEntry index_entry_for(const std::string& filename, const ModrinthModDetail& project,
                                  const std::string& fallback_type);
ContentIndexEntry index_entry_for(const std::string& filename, const CurseForgeMod& project,
                                  const std::string& fallback_type);

struct PackFileOrigin {
    std::string source, projectId, title, filename, contentType;
};

/// Made where it is needed.
class ContentIndex {
public:
    ContentIndex(const std::filesystem::path& game_dir, const Clock& clock, DiagnosticLog& log);

    const std::filesystem::path& content_index_path() const { return store_.file(); }

    /// Empty when the file is missing or damaged.
    IndexEntries load_content_index() const;
    /// Each takes the place of the entry with its folder and name. The file is written once.
    void record_content_index_entries(const std::vector<ContentIndexEntry>& entries) const;
    /// Records those of a pack's files that are on the disk; a summary and an icon that are known stay. One
    /// name that isn't that of an archive fails them all.
    void index_pack_content(const std::vector<PackFileOrigin>& files) const;

private:
    std::filesystem::path game_dir_;
    JsonStore<std::vector<ContentIndexEntry>> store_;
};

} // namespace content
