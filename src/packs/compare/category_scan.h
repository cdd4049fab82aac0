// What a category means on the disk, and how its entries are told apart. A world or a resource pack is one
// entry; in the other categories each file is. "session.lock", pipes and the links inside an entry are passed
// over, and so is what can't be read.
#pragma once

#include "core/files/file_digests.h"
#include "core/files/folders.h"
#include "packs/store/sync_pack.h"

namespace packs {

struct ScannedEntry {
    std::string path; // in the game directory, as the disk has it
    bool is_folder = false;
    std::string fingerprint; // equal ones mean equal content, as far as a scan can tell
    std::uint64_t modified_at = 0;
    std::uint64_t size = 0;
};
/// By the path as text, with "/".
using CategoryScan = std::map<std::string, ScannedEntry>;

/// Reads no content and makes no fingerprints.
CategoryScan list_category(const std::filesystem::path& game_dir, SyncCategory category,
                           std::stop_token stop);

/// A file of up to 32 MiB is known by its content, a larger one by its size, a folder by the names, sizes and
/// times of its files.
CategoryScan scan_category(FileDigests& digests, const std::filesystem::path& game_dir, SyncCategory category,
                           std::stop_token stop);

struct FolderContents {
    std::vector<std::string> folders;
    std::vector<FolderEntry> files; // each named by its path in the folder

    std::uint64_t size() const;
};
enum class Unreadable { passed_over, refused };
FolderContents list_files_recursive(const std::filesystem::path& folder, Unreadable unreadable,
                                    std::stop_token stop);

/// Whether there is more of a world than its lock and empty folders. What can't be read counts.
bool holds_files(const std::filesystem::path& world);

/// In Unix seconds, behind links; 0 when it is unknown or earlier.
std::uint64_t modification_time(const std::filesystem::path& path);

} // namespace packs
