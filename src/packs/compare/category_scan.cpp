/*
 * Finds what belongs to a category in a game directory and gives each entry a fingerprint to
 * compare it by. Listing gathers entries from the category's folders or file names with path, time
 * and size; scan_category then adds the fingerprints in parallel and drops entries that got none.
 * The helpers below walk folders under one common rule, which leaves out links and the world's
 * lock. A scan passes over what it can't read, whereas holds_files takes an error as a sign of
 * content.
 */
#include "packs/compare/category_scan.h"

#include "core/text/text.h"
#include "packs/work_ahead.h"

#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace packs {
namespace {

// 33,554,432 bytes. A file of exactly this size is still hashed, as the tests ask for more.
constexpr std::uint64_t largest_hashed = 32 << 20;
/// Held by a running game, and worth nothing elsewhere.
constexpr std::string_view world_lock = "session.lock";

// Keeps a reference to the game directory's path, which must outlive it.
class Listing {
public:
    Listing(const fs::path& game_dir, std::stop_token stop) : game_dir_(game_dir), stop_(std::move(stop)) {}

    void add_file(const std::string& path) {
        const fs::path file = game_dir_ / path;
        pass_over_errors([&] {
            const std::uint64_t size = file_state(file).size;
            // A larger file is known by its size and never opened, so it is listed even without
            // the right to read it. A smaller one would have to be hashed later.
            if (size > largest_hashed || access(file.c_str(), R_OK) == 0)
                add({path, false, {}, modification_time(file), size});
        });
    }

    // Looks at one level only. A folder becomes an entry with size and time still 0, which
    // fingerprint_folder fills in. Each file has its own error handling in add_file, so one bad
    // file doesn't end the list.
    void add_items_in(const std::string& root) {
        pass_over_errors([&] {
            for (const FolderEntry& item : list_folder(game_dir_ / root)) {
                if (item.name == world_lock) continue;
                if (item.kind == FolderEntry::Kind::folder)
                    add({root + "/" + item.name, true, {}});
                else
                    add_file(root + "/" + item.name);
            }
        });
    }

    /// With `within`, only those that have this part in their path, whatever its letters' case.
    void add_files_below(const std::string& root, std::string_view within = {}) {
        for (const FolderEntry& file :
             list_files_recursive(game_dir_ / root, Unreadable::passed_over, stop_).files) {
            // `within` has to be in lower case and match a whole part of the path:
            // "Data/Waypoints/a.json" fits "waypoints", "my_waypoints/a.json" does not. The entry
            // keeps the spelling on the disk.
            const std::string lower = to_lower_ascii(file.name);
            if (within.empty() || std::ranges::count(split(lower, '/'), within) > 0)
                add_file(root + "/" + file.name);
        }
    }

    CategoryScan scan;

private:
    // Only the key is made uniform; `path` stays as the disk has it, because the file is opened by
    // it later. A name like "a\b" gets the key "a/b".
    void add(const ScannedEntry& entry) { scan[replace_all(to_valid_utf8(entry.path), "\\", "/")] = entry; }

    const fs::path& game_dir_;
    const std::stop_token stop_;
};

// Reads no file content. An empty folder gets a fingerprint too, the digest of nothing, and so
// stays in the scan.
void fingerprint_folder(ScannedEntry& entry, const fs::path& folder, const std::stop_token& stop) {
    FolderContents contents = list_files_recursive(folder, Unreadable::passed_over, stop);
    // The digest depends on the order, and a directory gives its entries in no fixed one.
    std::ranges::sort(contents.files, {}, &FolderEntry::name);
    Digest digest(DigestKind::sha256);
    for (const FolderEntry& file : contents.files) {
        // One record for each file, as in "level.dat/500/1700", closed by a zero byte so that it
        // can't run into the next name.
        digest.add(file.name + "/" + std::to_string(file.size) + "/" + std::to_string(file.modified_at) +
                   '\0');
        // The folder's time is that of its newest file; its own time is not used.
        entry.modified_at = std::max(entry.modified_at, file.modified_at);
    }
    entry.size = contents.size();
    entry.fingerprint = "tree:" + digest.hex();
}

} // namespace

CategoryScan list_category(const fs::path& game_dir, SyncCategory category, std::stop_token stop) {
    Listing listing(game_dir, std::move(stop));
    switch (category) {
    case SyncCategory::worlds: listing.add_items_in("saves"); break;
    case SyncCategory::configs: listing.add_files_below("config"); break;
    case SyncCategory::waypoints:
        for (const char* root : {"XaeroWaypoints", "xaero", "voxelmap", "waypoints"})
            listing.add_files_below(root);
        listing.add_files_below("journeymap", "waypoints");
        break;
    case SyncCategory::screenshots: listing.add_files_below("screenshots"); break;
    case SyncCategory::packs:
        for (const char* root : {"resourcepacks", "shaderpacks"}) listing.add_items_in(root);
        break;
    case SyncCategory::options:
        for (const char* name : {"options.txt", "optionsof.txt", "optionsshaders.txt"})
            listing.add_file(name);
        break;
    }
    // `scan` is a member, so a plain return would copy the map.
    return std::move(listing.scan);
}

CategoryScan scan_category(FileDigests& digests, const fs::path& game_dir, SyncCategory category,
                           std::stop_token stop) {
    CategoryScan scan = list_category(game_dir, category, stop);
    std::vector<ScannedEntry*> entries;
    // The pointers stay good because a map doesn't move its elements and none is added or removed
    // while the work runs. Each task writes to its own entry only.
    for (auto& [key, entry] : scan) entries.push_back(&entry);
    for_each_parallel(entries, files_at_once, stop, [&](ScannedEntry* entry, std::stop_token inner) {
        const fs::path path = game_dir / entry->path;
        if (entry->is_folder)
            fingerprint_folder(*entry, path, inner);
        else if (entry->size > largest_hashed)
            entry->fingerprint = "size:" + std::to_string(entry->size);
        else
            pass_over_errors(
                [&] { entry->fingerprint = "sha256:" + digests.of(path, {.sha256 = true}, inner).sha256; });
    });
    // A file that became unreadable after the listing has no fingerprint. Kept, two such files
    // would compare as equal.
    std::erase_if(scan, [](const auto& entry) { return entry.second.fingerprint.empty(); });
    return scan;
}

std::uint64_t FolderContents::size() const {
    std::uint64_t sum = 0;
    for (const FolderEntry& file : files) sum = add_sizes(sum, file.size);
    return sum;
}

FolderContents list_files_recursive(const fs::path& folder, Unreadable unreadable, std::stop_token stop) {
    // Applies at every depth. A link to a folder is neither listed nor entered, so the walk stays
    // inside the folder it was given.
    const auto counts = [](const FolderEntry& entry) { return !entry.is_link && entry.name != world_lock; };
    FolderContents contents;
    FolderWalk walk;
    walk.enter = [&](const FolderEntry& inner, const std::string& path) {
        if (counts(inner)) contents.folders.push_back(path);
        return counts(inner);
    };
    walk.file = [&](const FolderEntry& file, const std::string& path) {
        // The walk's entry carries a bare name; the copy gets the path within the folder instead.
        if (counts(file)) contents.files.emplace_back(file).name = path;
    };
    walk.passes_over_unreadable = unreadable == Unreadable::passed_over;
    walk_folder(folder, walk, std::move(stop));
    return contents;
}

// A missing world holds nothing, and one with just "session.lock" and an empty "region" folder
// doesn't either. Links are not followed, so a link inside counts as a file even when it leads to
// a folder.
bool holds_files(const fs::path& world) {
    if (!path_exists(world, Links::not_followed)) return false;
    std::error_code error;
    fs::recursive_directory_iterator entry(world, error);
    for (const fs::recursive_directory_iterator end; !error && entry != end; entry.increment(error)) {
        if (!fs::is_directory(entry->symlink_status(error)) && entry->path().filename() != world_lock)
            return true;
    }
    // The loop also ends on an error, from opening the world or from a later step. That gives
    // true, so a world that can't be looked through is not taken for empty.
    return bool(error);
}

std::uint64_t modification_time(const fs::path& path) {
    struct stat status {};
    // A time before 1970 is negative and would become a huge number as unsigned: -1 would turn
    // into 18446744073709551615, newer than everything else.
    return stat(path.c_str(), &status) == 0 && status.st_mtime > 0
               ? static_cast<std::uint64_t>(status.st_mtime)
               : 0;
}

} // namespace packs
