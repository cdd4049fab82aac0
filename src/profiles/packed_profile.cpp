/*
 * Reads the archive of a profile, unpacks the chosen entries and compares contents with the
 * manifest's checksums. The constructor lists the entries and reads the manifest; then the caller
 * sets targets through entries(), and unpack_and_verify does the rest. It plans the work for each
 * entry, cuts the list into shares and lets several readers take them in turn, each with an
 * ArchiveReader of its own. The position in entries_ ties it together: plan, shares and readers
 * all count entries in the archive's order, so entries must not be added, removed or moved.
 */
#include "profiles/packed_profile.h"

#include "core/crypto/crypto.h"
#include "core/files/folders.h"
#include "core/tasks/tasks.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <unordered_set>

namespace {

constexpr std::size_t longest_manifest = 256 << 20; // a million checksums
constexpr std::size_t readers_at_once = 8;

ExportManifest read_export_manifest(ArchiveReader& reader) {
    if (!reader.find(ExportManifest::entry_name)) throw Error("specified file not found in archive");
    auto manifest =
        json::read_record_text<ExportManifest>(reader.read_all(longest_manifest), json::from_a_stranger);
    if (!manifest.format.starts_with(ExportManifest::known_formats)) {
        throw Error("Keine gültige Torvane-Pack-Datei (Format-ID fehlt).");
    }
    // All but the checksums goes into the list of profiles.
    Checksums checksums = std::exchange(manifest.checksums, {});
    // Measured while the checksums are moved out, since their number grows with the files and
    // would use up the limit. They are put back afterwards.
    if (json::write_compact_json(manifest).size() > longest_profile_of_a_stranger)
        throw Error("Keine gültige Torvane-Pack-Datei (die Angaben zum Profil sind zu groß).");
    manifest.checksums = std::move(checksums);
    return manifest;
}

/// What is to be done with an entry.
struct Work {
    // Null: the content isn't written anywhere. Both pointers lead into the entries and the
    // manifest, which must stay unchanged while the work is done.
    const std::string* target = nullptr;
    const std::string* checksum = nullptr;
    // Set by the one reader whose share holds the entry, and read after all have ended, so it
    // needs no lock.
    bool differs = false;
};

/// Of several entries with one name, or with one target, the last counts.
std::vector<Work> plan(const std::vector<PackedEntry>& entries, const Checksums& checksums,
                       std::vector<std::string>& missing) {
    std::vector<Work> work(entries.size());
    std::unordered_set<std::string_view> names, targets;
    // Goes backwards, so that the first one met is the last in the archive. With "a.txt" at 0 and
    // 3, entry 3 gets the work and entry 0 stays without any.
    for (std::size_t at = entries.size(); at-- > 0;) {
        const PackedEntry& entry = entries[at];
        if (entry.kind == ArchiveEntry::Kind::folder || !names.insert(entry.name).second) continue;
        // An entry that loses its target to a later one is still checked if it has a checksum; it
        // is then read but not written.
        if (!entry.target.empty() && targets.insert(entry.target).second) work[at].target = &entry.target;
        const auto listed = checksums.find(entry.name);
        if (listed != checksums.end()) work[at].checksum = &listed->second;
    }
    // Folders never get into names, so a checksum listed for a folder counts as missing.
    for (const auto& [name, checksum] : checksums) {
        if (!names.contains(name)) missing.push_back(name);
    }
    return work;
}

/// Where the shares of the readers end: each is one large file or many small ones. Those mostly lie in one
/// folder, and several threads that make files in it would wait for each other.
std::vector<std::size_t> share_out(const std::vector<PackedEntry>& entries) {
    constexpr std::uint64_t share_size = 1 << 20;
    constexpr std::size_t most_files = 256;
    std::vector<std::size_t> ends;
    std::uint64_t size = 0;
    for (std::size_t begin = 0, at = 0; at < entries.size();) {
        size = add_sizes(size, entries[at++].size);
        // Entries of 600, 600 and 10 KiB give the ends 2 and 3: the second passes 1 MiB, and the
        // third closes its share as the last entry.
        if (size < share_size && at - begin < most_files && at < entries.size()) continue;
        ends.push_back(begin = at);
        size = 0;
    }
    return ends;
}

/// Gives false when the entry's content isn't what its checksum tells.
bool read_entry(ArchiveReader& reader, const PackedEntry& entry, const Work& work,
                const std::filesystem::path& folder, const std::stop_token& stop) try {
    Digest digest(DigestKind::sha256);
    if (work.target) {
        const std::filesystem::path target = folder / *work.target;
        create_folders(target.parent_path());
        // The digest takes the pieces as they are written, so the file needn't be read again.
        reader.extract_to(target, entry.size, stop, [&](std::string_view piece) { digest.add(piece); });
    } else {
        std::array<char, 128 * 1024> buffer;
        while (const std::size_t count = reader.read(buffer.data(), buffer.size())) {
            if (stop.stop_requested()) throw Stopped();
            digest.add({buffer.data(), count});
        }
    }
    // Without a checksum anything passes. The comparison is one of text, so upper and lower case
    // differ.
    return !work.checksum || digest.hex() == *work.checksum;
} catch (const Error& error) {
    throw Error(entry.name + ": " + error.what());
}

} // namespace

PackedProfile::PackedProfile(const std::filesystem::path& archive, std::stop_token stop)
    : reader_(archive, stop) {
    while (std::optional<ArchiveEntry> entry = reader_.next()) {
        entries_.push_back({std::move(entry->name), entry->kind, entry->size.value_or(0), {}});
    }
    manifest_ = read_export_manifest(reader_);
}

std::vector<std::string> PackedProfile::unpack_and_verify(const std::filesystem::path& folder,
                                                          std::stop_token stop) const {
    std::uint64_t size = 0;
    for (const PackedEntry& entry : entries_) {
        if (entry.target.empty()) continue;
        size = add_sizes(size, entry.size);
        // Folders are made here because plan gives them no work; empty ones would be lost
        // otherwise.
        if (entry.kind == ArchiveEntry::Kind::folder) create_folders(folder / entry.target);
    }
    if (size > 0) ensure_free_space(folder, size);

    std::vector<std::string> mismatches;
    std::vector<Work> work = plan(entries_, manifest_.checksums, mismatches);
    const std::vector<std::size_t> ends = share_out(entries_);
    std::atomic<std::size_t> next_share = 0;
    // Three shares get three readers, not eight; an archive without entries gets none.
    const std::size_t readers = std::min(ends.size(), readers_at_once);
    run_parallel(readers, readers, stop, [&](std::size_t, const std::stop_token& inner) {
        ArchiveReader reader = reader_.another();
        // Kept from share to share: the numbers drawn only rise, so a reader never has to go back.
        // After share 0 it may draw share 3, and steps over the entries between without reading
        // them.
        std::size_t at = 0;
        for (std::size_t share = next_share++; share < ends.size(); share = next_share++) {
            const std::size_t begin = share == 0 ? 0 : ends[share - 1];
            // The position is compared first. Were next() called first, it would swallow an entry
            // at the end of each share, and all later work would fall on the wrong entries.
            for (; at < ends[share] && reader.next(); ++at) {
                if (at < begin || (!work[at].target && !work[at].checksum)) continue;
                work[at].differs = !read_entry(reader, entries_[at], work[at], folder, inner);
            }
        }
    });
    for (std::size_t at = 0; at < entries_.size(); ++at) {
        if (work[at].differs) mismatches.push_back(entries_[at].name);
    }
    // The missing names came first, from plan; sorting mixes them with those that differ.
    std::sort(mismatches.begin(), mismatches.end());
    return mismatches;
}
