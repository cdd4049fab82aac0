/*
 * Keeps the record of where content files came from, as a sorted list on disk and as a map by
 * folder and name in memory. Recording reads the list under the store's lock, merges the new
 * entries into the map and writes it back only if something differs. The key leaves out the mark
 * of a switched-off file, so a file has one entry in either state.
 */
#include "ownership/content_index.h"

#include "core/text/text.h"
#include "ownership/replacements.h"

namespace ownership {
namespace {

using Stored = std::vector<ContentIndexEntry>;

// Of two stored entries with the same key, the later one stays.
IndexEntries by_key(Stored stored) {
    IndexEntries entries;
    for (ContentIndexEntry& entry : stored) {
        // The key has to be built before the entry is moved from.
        std::string key = index_key(entry.folder, entry.filename);
        entries[std::move(key)] = std::move(entry);
    }
    return entries;
}

Stored sorted_ignoring_case(IndexEntries entries) {
    // A multimap, since names that differ only in case, such as A.jar and a.jar, have separate
    // keys in the index but the same place here. The pointers lead into the parameter, which lives
    // until the return.
    std::multimap<std::pair<std::string, std::string>, ContentIndexEntry*> in_order;
    for (auto& [key, entry] : entries)
        in_order.emplace(std::pair(entry.folder, to_lower(entry.filename)), &entry);
    Stored stored;
    for (const auto& [place, entry] : in_order) stored.push_back(std::move(*entry));
    return stored;
}

} // namespace

bool ContentIndexEntry::is_made_for(const DigestedFile& file) const {
    // A size of 0 means unknown and fits any file. Where the digests can't be compared, the sizes
    // alone decide.
    return (size == 0 || size == file.state.size) && are_equal(published_digest(digest), file).value_or(true);
}

ContentIndex::ContentIndex(const std::filesystem::path& game_dir, const Clock& clock, DiagnosticLog& log)
    : store_(game_dir / ".torvane" / "content-index.json", clock, log,
             {.locked_with = game_dir, .limits = in_game_dir}) {}

IndexEntries ContentIndex::load_content_index() const { return by_key(store_.load()); }

void ContentIndex::record_content_index_entries(const std::vector<ContentIndexEntry>& entries) const {
    if (entries.empty()) return;
    const StoreLock held = store_.lock();
    // Read only once the lock is held, so that entries recorded by others just before aren't lost
    // in the overwrite.
    IndexEntries known = by_key(store_.read_or_set_aside().value_or(Stored()));
    bool is_changed = false;
    for (const ContentIndexEntry& fresh : entries) {
        // For an unknown key this creates an empty entry, which the exchange below then fills.
        ContentIndexEntry& entry = known[index_key(fresh.folder, fresh.filename)];
        const bool is_the_same = entry.source == fresh.source && entry.projectId == fresh.projectId;
        const ContentIndexEntry before = std::exchange(entry, fresh);
        entry.filename = without_disabled(fresh.filename);
        // For a different project the old title would be wrong, so the file's name stands in:
        // sodium-0.5.jar.disabled becomes sodium-0.5.
        if (entry.title.empty())
            entry.title = is_the_same ? before.title : std::filesystem::path(entry.filename).stem().native();
        if (is_the_same) {
            if (!entry.summary) entry.summary = before.summary;
            if (!entry.iconUrl) entry.iconUrl = before.iconUrl;
        }
        // Compared after the gaps are filled, so recording the same facts again doesn't write the
        // file.
        is_changed |= entry != before;
    }
    if (is_changed) store_.overwrite(sorted_ignoring_case(std::move(known)));
}

} // namespace ownership
