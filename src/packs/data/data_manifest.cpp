/*
 * Keeps the list of a pack's files free of doubles and tests a whole list against the pack's
 * limits. Adding lets the newest entry win, while validating refuses a list that has doubles.
 */
#include "packs/data/data_manifest.h"

#include "core/text/text.h"
#include "packs/data/data_paths.h"

#include <algorithm>
#include <iterator>
#include <set>

namespace packs {

void DataManifest::add(std::vector<DataEntry> added) {
    std::ranges::move(added, std::back_inserter(entries));
    std::set<std::string> newer;
    // Walks from the back, so the last entry of a path is met first and stays. Of "A", "b", "a"
    // the walk keeps "a" and "b", packed at the end in their order; rest.base() is then the first
    // one kept, and what lies before it is erased.
    const auto rest = std::remove_if(entries.rbegin(), entries.rend(), [&](const DataEntry& entry) {
        return !newer.insert(to_lower_ascii(entry.path)).second;
    });
    entries.erase(entries.begin(), rest.base());
}

void DataManifest::remove(std::string_view path) {
    std::erase_if(entries, [&](const DataEntry& entry) { return entry.path == path; });
}

void validate_data_manifest(const DataManifest& manifest) {
    if (manifest.schemaVersion != 1 || manifest.entries.size() > most_data_entries)
        throw Error("Nicht unterstützte Packversion oder zu viele Dateien");
    std::set<std::string> seen;
    std::uint64_t total = 0;
    for (const DataEntry& entry : manifest.entries) {
        if (classify_pack_data_path(entry.path) != entry.category || !is_sha256_hex(entry.hash) ||
            entry.size > largest_file || !is_one_of(entry.strategy, "replace", "merge", "keep") ||
            !seen.insert(to_lower(entry.path)).second) {
            throw Error("Ungültiger oder doppelter Packeintrag");
        }
        if (entry.strategy == "merge" && entry.path != "options.txt" && !entry.path.ends_with(".json"))
            throw Error("Zusammenführen für diesen Dateityp nicht unterstützt");
        // Can't overflow: at most 8192 entries of at most 512 MiB each make 4 TiB.
        total += entry.size;
        if (total > largest_pack) throw Error("Pack überschreitet 4 GiB");
    }
}

} // namespace packs
