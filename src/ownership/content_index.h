// .torvane/content-index.json in a game directory: which project each content file came from, with its title
// and icon. It is changed under the directory's StoreLock. An entry outlives its file, and holds for it
// whether it is switched on or off.
#pragma once

#include "core/files/file_digests.h"
#include "core/files/json_store.h"
#include "ownership/paths.h"

#include <map>

namespace ownership {

/// Where a file came from.
struct ContentIndexEntry {
    std::string filename;
    std::string folder; // "mods", "resourcepacks", "shaderpacks"
    std::string source; // "modrinth", "curseforge", "torvane"
    std::string projectId;
    std::string title;
    std::optional<std::string> summary;
    std::optional<std::string> iconUrl;
    std::string contentType;
    // Of the content that it was made for, as far as it is known.
    std::uint64_t size = 0;
    std::string digest = {}; // as a service publishes it
    bool operator==(const ContentIndexEntry&) const = default;

    /// As far as both tell.
    bool is_made_for(const DigestedFile& file) const;
};

/// By index_key.
using IndexEntries = std::map<std::string, ContentIndexEntry>;

inline std::string index_key(std::string_view folder, std::string_view filename) {
    return std::string(folder) + "/" + std::string(without_disabled(filename));
}

/// Made where it is needed.
class ContentIndex {
public:
    ContentIndex(const std::filesystem::path& game_dir, const Clock& clock, DiagnosticLog& log);

    /// Empty when the file is missing or damaged.
    IndexEntries load_content_index() const;
    /// Each takes the place of the entry with its folder and name; a title, a summary and an icon that are
    /// known stay where the new entry of that project has none. The file is written once.
    void record_content_index_entries(const std::vector<ContentIndexEntry>& entries) const;

private:
    JsonStore<std::vector<ContentIndexEntry>> store_;
};

} // namespace ownership

template <>
struct json::Describe<ownership::ContentIndexEntry> {
    using R = ownership::ContentIndexEntry;
    static constexpr Field fields[] = {
        field<&R::filename>(),
        field<&R::folder>(),
        field<&R::source>(),
        field<&R::projectId>(),
        field<&R::title>(),
        field<&R::summary>(),
        field<&R::iconUrl>(),
        field<&R::contentType>(),
        field<&R::size>().defaulted().left_out_when_empty(),
        field<&R::digest>().defaulted().left_out_when_empty(),
    };
    static constexpr Info info{"ContentIndexEntry", fields};
};
