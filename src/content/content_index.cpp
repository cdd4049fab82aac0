/*
 * Keeps the record of which project a content file came from, and builds its entries from what
 * Modrinth and CurseForge tell. The file holds a list; for each change it is turned into a map by
 * folder and name, which removes duplicates, and then sorted back into a list. Both changing
 * methods do this inside the store's change().
 */
#include "content/content_index.h"

#include "content/content_types.h"
#include "content/curseforge_files.h"
#include "content/curseforge_records.h"
#include "content/modrinth_records.h"
#include "core/text/text.h"

namespace content {
namespace {

using Stored = std::vector<ContentIndexEntry>;

// The last entry of a key wins. record_content_index_entries relies on it.
IndexEntries by_key(const Stored& stored) {
    IndexEntries entries;
    for (const ContentIndexEntry& entry : stored) entries[index_key(entry.folder, entry.filename)] = entry;
    return entries;
}

enum class Order { ignoring_case, by_bytes };

// A multimap, because "A.jar" and "a.jar" have the same place when case is ignored, and both must
// stay. The pointers refer into `entries`, which is this function's own copy and isn't changed
// until the last one is moved out.
Stored sorted(IndexEntries entries, Order order) {
    std::multimap<std::pair<std::string, std::string>, ContentIndexEntry*> in_order;
    for (auto& [key, entry] : entries)
        in_order.emplace(
            std::pair(entry.folder, order == Order::by_bytes ? entry.filename : to_lower(entry.filename)),
            &entry);
    Stored stored;
    for (const auto& [place, entry] : in_order) stored.push_back(std::move(*entry));
    return stored;
}

} // namespace

ContentIndexEntry index_entry_for(const std::string& filename, const ModrinthModDetail& project,
                                  const std::string& fallback_type) {
    // The project's own type goes before the fallback, and also decides the folder.
    const std::string& type = project.project_type.empty() ? fallback_type : project.project_type;
    return {filename,      content_kind_folder(type), "modrinth",       project.id,
            project.title, project.description,       project.icon_url, type};
}

ContentIndexEntry index_entry_for(const std::string& filename, const CurseForgeMod& project,
                                  const std::string& fallback_type) {
    const std::string type = curseforge_class_content_type(project.classId, fallback_type);
    std::optional<std::string> icon;
    // The small picture is preferred; without a logo the icon stays unset.
    if (project.logo)
        icon = project.logo->thumbnailUrl.empty() ? project.logo->url : project.logo->thumbnailUrl;
    return {filename,     content_kind_folder(type), "curseforge", std::to_string(project.id),
            project.name, project.summary,           icon,         type};
}

void ProfileContentItem::describe_by(const ContentIndexEntry& entry) {
    displayName = entry.title;
    source = entry.source;
    projectId = entry.projectId;
    title = entry.title;
    summary = entry.summary;
    iconUrl = entry.iconUrl;
}

ContentIndex::ContentIndex(const std::filesystem::path& game_dir, const Clock& clock, DiagnosticLog& log)
    : game_dir_(game_dir),
      store_(game_dir / ".torvane" / "content-index.json", clock, log, {.locked_with = game_dir}) {}

IndexEntries ContentIndex::load_content_index() const { return by_key(store_.load()); }

void ContentIndex::record_content_index_entries(const std::vector<ContentIndexEntry>& entries) const {
    if (entries.empty()) return;
    store_.change([&](Stored& stored) {
        // New entries go behind the stored ones, so that by_key lets them win: a new "mods/a.jar"
        // replaces the old one.
        stored.insert(stored.end(), entries.begin(), entries.end());
        stored = sorted(by_key(stored), Order::ignoring_case);
    });
}

void ContentIndex::index_pack_content(const std::vector<PackFileOrigin>& files) const {
    store_.change([&](Stored& stored) {
        IndexEntries entries = by_key(stored);
        for (const PackFileOrigin& file : files) {
            // Checked before the name becomes part of a path.
            validate_curseforge_file_name(file.filename);
            const std::string folder = content_kind_folder(file.contentType);
            std::error_code missing;
            if (!std::filesystem::is_regular_file(game_dir_ / folder / file.filename, missing)) continue;
            // For an unknown file this creates an empty entry. The new value is built completely
            // before it is assigned, so the old summary and icon can still be read from the entry
            // being replaced.
            ContentIndexEntry& entry = entries[index_key(folder, file.filename)];
            entry = {file.filename, folder,        file.source,   file.projectId,
                     file.title,    entry.summary, entry.iconUrl, file.contentType};
        }
        // By bytes "B.jar" stands before "a.jar"; record_content_index_entries would put them the
        // other way round.
        stored = sorted(std::move(entries), Order::by_bytes);
    });
}

} // namespace content
