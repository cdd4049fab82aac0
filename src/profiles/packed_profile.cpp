#include "profiles/packed_profile.h"

#include "core/crypto/crypto.h"
#include "core/tasks/tasks.h"
#include "profiles/folders.h"

#include <algorithm>
#include <atomic>
#include <unordered_set>

namespace {

constexpr std::size_t longest_manifest = 256 << 20; // a million checksums
constexpr std::size_t readers_at_once = 8;

ExportManifest read_export_manifest(ArchiveReader& reader) {
    if (!reader.find(ExportManifest::entry_name)) throw Error("specified file not found in archive");
    auto manifest = json::read_record_text<ExportManifest>(reader.read_all(longest_manifest));
    if (!manifest.format.starts_with(ExportManifest::known_formats)) {
        throw Error("Keine gültige Torvane-Pack-Datei (Format-ID fehlt).");
    }
    return manifest;
}

/// What is to be done with an entry.
struct Work {
    const std::string* target = nullptr;
    const std::string* checksum = nullptr;
    std::atomic<bool> taken = false;
    bool differs = false;
};

/// Of several entries with one name, or with one target, the last counts.
std::vector<Work> divide(const std::vector<PackedEntry>& entries, const Checksums& checksums,
                         std::vector<std::string>& missing) {
    std::vector<Work> work(entries.size());
    std::unordered_set<std::string_view> names, targets;
    for (std::size_t at = entries.size(); at-- > 0;) {
        const PackedEntry& entry = entries[at];
        if (entry.kind == ArchiveEntry::Kind::folder || !names.insert(entry.name).second) continue;
        if (!entry.target.empty() && targets.insert(entry.target).second) work[at].target = &entry.target;
        const auto listed = checksums.find(entry.name);
        if (listed != checksums.end()) work[at].checksum = &listed->second;
    }
    for (const auto& [name, checksum] : checksums) {
        if (!names.contains(name)) missing.push_back(name);
    }
    return work;
}

} // namespace

PackedProfile::PackedProfile(const std::filesystem::path& archive) : archive_(archive) {
    ArchiveReader reader(archive);
    while (std::optional<ArchiveEntry> entry = reader.next()) {
        entries_.push_back({std::move(entry->name), entry->kind, entry->size.value_or(0), {}});
    }
    manifest_ = read_export_manifest(reader);
}

std::vector<std::string> PackedProfile::unpack_and_verify(const std::filesystem::path& folder,
                                                          std::stop_token stop) const {
    std::uint64_t size = 0;
    for (const PackedEntry& entry : entries_) {
        if (!entry.target.empty()) size = add_sizes(size, entry.size);
    }
    if (size > 0) ensure_free_space(folder, size);
    for (const PackedEntry& entry : entries_) {
        const bool is_folder = entry.kind == ArchiveEntry::Kind::folder;
        if (is_folder && !entry.target.empty()) create_folders(folder / entry.target);
    }

    std::vector<std::string> mismatches;
    std::vector<Work> all_work = divide(entries_, manifest_.checksums, mismatches);

    // Each reader goes through all entries and does those that no other has taken.
    const std::size_t readers = std::min(entries_.size(), readers_at_once);
    run_parallel(readers, readers, stop, [&](std::size_t, const std::stop_token& inner) {
        ArchiveReader reader(archive_);
        std::vector<char> buffer(128 * 1024);
        for (std::size_t at = 0; at < entries_.size() && reader.next(); ++at) {
            Work& work = all_work[at];
            if ((!work.target && !work.checksum) || work.taken.exchange(true)) continue;
            Digest digest(DigestKind::sha256);
            if (work.target) {
                const std::filesystem::path target = folder / *work.target;
                create_folders(target.parent_path());
                reader.extract_to(target, entries_[at].size, inner,
                                  [&](std::string_view piece) { digest.add(piece); });
            } else {
                while (const std::size_t count = reader.read(buffer.data(), buffer.size())) {
                    if (inner.stop_requested()) throw Stopped();
                    digest.add({buffer.data(), count});
                }
            }
            work.differs = work.checksum && digest.hex() != *work.checksum;
        }
    });
    for (std::size_t at = 0; at < entries_.size(); ++at) {
        if (all_work[at].differs) mismatches.push_back(entries_[at].name);
    }
    std::sort(mismatches.begin(), mismatches.end());
    return mismatches;
}
