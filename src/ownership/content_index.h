// .torvane/content-index.json in a game directory: which project each content file came from, with its title
// and icon. It is changed under the directory's StoreLock. An entry outlives its file, and holds for it
// whether it is switched on or off.
#pragma once

#include "core/files/json_store.h"

#include <map>
#include <set>

namespace ownership {

/// What a file's name ends with while it is switched off.
inline constexpr std::string_view disabled_ending = ".disabled";
/// "a.jar" for "a.jar", "a.jar.disabled" and "a.jar.disabled.disabled".
std::string_view without_disabled(std::string_view filename);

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

    const std::filesystem::path& content_index_path() const { return store_.file(); }

    /// Empty when the file is missing or damaged.
    IndexEntries load_content_index() const;
    /// Each takes the place of the entry with its folder and name; a title, a summary and an icon that are
    /// known stay where the new entry of that project has none. The file is written once.
    void record_content_index_entries(const std::vector<ContentIndexEntry>& entries) const;
    /// By their keys.
    void forget(const std::set<std::string>& keys) const;

private:
    JsonStore<std::vector<ContentIndexEntry>> store_;
};

} // namespace ownership

template <>
struct json::Describe<ownership::ContentIndexEntry> {
    using R = ownership::ContentIndexEntry;
    static constexpr Field fields[] = {
        field<&R::filename>(), field<&R::folder>(),  field<&R::source>(),  field<&R::projectId>(),
        field<&R::title>(),    field<&R::summary>(), field<&R::iconUrl>(), field<&R::contentType>(),
    };
    static constexpr Info info{"ContentIndexEntry", fields};
};
