/*
 * Lists, walks, copies, flushes and removes folders, and builds new ones out of sight until they
 * are complete. for_each_name reads the names, list_folder makes entries of them, and walk_into
 * goes down through those entries with callbacks; measuring, copying and flushing a tree rest on
 * that walk. A folder in making is an inner folder within a hidden, locked one: appear_as flushes
 * it and renames it to a free name, while remove_large_folder moves a folder into such a place
 * before deleting it. The lock has to be held before the inner folder exists, since
 * remove_left_in_making takes an unlocked one with an inner folder for abandoned.
 */
#include "core/files/folders.h"

#include "core/crypto/crypto.h"
#include "core/error.h"
#include "core/files/files.h"
#include "core/files/flush_count.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"

#include <algorithm>
#include <dirent.h>
#include <fcntl.h>
#include <linux/fs.h>
#include <memory>
#include <set>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

FolderEntry::Kind kind_of(const struct stat& status) {
    if (S_ISREG(status.st_mode)) return FolderEntry::Kind::file;
    if (S_ISDIR(status.st_mode)) return FolderEntry::Kind::folder;
    return FolderEntry::Kind::other;
}

/// What a name leads to: device and number on it.
using Place = std::pair<std::uint64_t, std::uint64_t>;
/// The folders that a walk is in.
using Trail = std::vector<Place>;

void walk_into(const std::filesystem::path& folder, const std::string& prefix, Trail& trail,
               const FolderWalk& walk, const std::stop_token& stop) {
    if (stop.stop_requested()) throw Stopped();
    std::vector<FolderEntry> entries;
    try {
        // The list is complete and the folder closed again before any callback runs, so a deep
        // tree doesn't hold one open descriptor per level.
        entries = list_folder(folder);
    } catch (const SystemError&) {
        // This holds for the folder where the walk starts as well: if it is missing, the walk ends
        // quietly without a callback.
        if (walk.passes_over_unreadable) return;
        throw;
    }
    for (const FolderEntry& entry : entries) {
        const std::string path = prefix + entry.name;
        if (entry.kind == FolderEntry::Kind::file) {
            if (walk.file) walk.file(entry, path);
        } else if (entry.kind == FolderEntry::Kind::folder) {
            const Place place(entry.device, entry.inode);
            // The trail holds only the folders from the start down to here. In a/b a link to a is
            // passed over, as a is in the trail; without this the walk would never end. Two links
            // side by side to one folder are both followed, because the place is taken off again
            // after each.
            if (std::find(trail.begin(), trail.end(), place) != trail.end()) continue;
            if (walk.enter && !walk.enter(entry, path)) continue;
            trail.push_back(place);
            walk_into(folder / entry.name, path + "/", trail, walk, stop);
            trail.pop_back();
        } else if (entry.link_error != 0 && walk.broken_link) {
            // Sockets, devices and the like have no link_error and are passed over without a word.
            walk.broken_link(entry, path);
        }
    }
}

Place place_of(const std::filesystem::path& folder) {
    struct stat status {};
    stat(folder.c_str(), &status);
    return {status.st_dev, status.st_ino};
}

constexpr const char* in_making = ".torvane-in-making-"; // and an id
constexpr const char* inner_folder = "folder";

void for_each_name(const std::filesystem::path& folder,
                   const std::function<void(int descriptor, const dirent& found)>& work) {
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(opendir(folder.c_str()), closedir);
    if (listing == nullptr) throw SystemError(errno);
    // readdir gives null both at the end and on failure, and only errno tells them apart. It is
    // set to 0 before each call because the work in between may have left a value there.
    for (errno = 0; const dirent* found = readdir(listing.get()); errno = 0) {
        const std::string_view name = found->d_name;
        // Folders in making are hidden here, so neither a list nor a walk nor a copy ever meets
        // one that is half done.
        if (name != "." && name != ".." && !name.starts_with(in_making)) work(dirfd(listing.get()), *found);
    }
    if (errno != 0) throw SystemError(errno);
}

/// Whoever sees a copy may delete the original at once. Some disks tell only now that they are full.
void flush_all_below(const std::filesystem::path& folder, const std::stop_token& stop) {
    std::vector<std::filesystem::path> paths = {folder};
    FolderWalk walk;
    walk.file = [&](const FolderEntry& entry, const std::string& path) {
        if (!entry.is_link) paths.push_back(folder / path);
    };
    // Folders are flushed too, since the names of the new files are stored in them. Links are left
    // out and not entered: opening one would flush what it leads to, which is no part of the copy.
    walk.enter = [&](const FolderEntry& entry, const std::string& path) {
        walk.file(entry, path);
        return !entry.is_link;
    };
    walk_folder(folder, walk, stop);
    flush_together(paths, stop);
}

} // namespace

bool path_exists(const std::filesystem::path& path, Links links) {
    std::error_code missing;
    return std::filesystem::exists(links == Links::followed ? std::filesystem::status(path, missing)
                                                            : std::filesystem::symlink_status(path, missing));
}

bool is_folder(const std::filesystem::path& path) {
    std::error_code missing;
    return std::filesystem::is_directory(path, missing);
}

bool is_same_folder(const std::filesystem::path& left, const std::filesystem::path& right) {
    if (left == right) return true;
    // On some disks two spellings lead to one folder without any link.
    struct stat left_status {};
    struct stat right_status {};
    const bool is_left_there = stat(left.c_str(), &left_status) == 0,
               is_right_there = stat(right.c_str(), &right_status) == 0;
    // Device and number together name a folder, whatever the spelling or the links on the way.
    if (is_left_there && is_right_there)
        return left_status.st_dev == right_status.st_dev && left_status.st_ino == right_status.st_ino;
    // Reached when at least one is missing. If just one is, they differ; if both are, the resolved
    // paths decide. Appending "" gives each a "/" at the end, so that "a" and "a/" are equal.
    return is_left_there == is_right_there && resolve_links(left) / "" == resolve_links(right) / "";
}

// Compares whole parts, not characters: /games/mods/x lies in /games/mods but not in /games/mod. A
// folder lies in itself. Neither links nor ".." are resolved here, so that is for the caller to do
// first.
bool lies_in(const std::filesystem::path& path, const std::filesystem::path& folder) {
    auto part = path.begin();
    for (const std::filesystem::path& expected : folder) {
        if (expected.empty()) break; // a "/" at the end
        if (part == path.end() || *part++ != expected) return false;
    }
    return true;
}

bool is_same_file(const std::filesystem::path& left, const std::filesystem::path& right) {
    std::error_code missing;
    // Asking the disk alone would take two hard links with different names for one file; comparing
    // the names alone would do so for "A.txt" and "a.txt" on a disk that tells them apart. Both
    // have to agree.
    return left == right || (to_lower(left.native()) == to_lower(right.native()) &&
                             std::filesystem::equivalent(left, right, missing));
}

std::filesystem::path resolve_links(const std::filesystem::path& path) {
    std::error_code error;
    const std::filesystem::path absolute = std::filesystem::absolute(path, error);
    // Resolves the part of the path that exists and appends the rest, so it works for a target
    // that is still to be made.
    std::filesystem::path resolved = std::filesystem::weakly_canonical(absolute, error);
    return error ? absolute.lexically_normal() : resolved;
}

void flush_to_disk(const std::filesystem::path& path) {
    ++flush_count;
    // EINVAL means that this kind of file can't be flushed at all, which is no loss of data.
    if (fsync(open_file(path, O_RDONLY).number()) != 0 && errno != EINVAL) throw SystemError(errno);
}

void flush_folder(const std::filesystem::path& folder) {
    pass_over_errors([&] { flush_to_disk(folder); });
}

void flush_whole_disk(const std::filesystem::path& folder) {
    ++flush_count;
    if (syncfs(open_file(folder, O_RDONLY | O_DIRECTORY).number()) != 0) throw SystemError(errno);
}

void flush_together(const std::vector<std::filesystem::path>& paths, std::stop_token stop) {
    constexpr std::size_t few = 48;
    // Up to 48 paths are flushed one by one, all at the same time. From 49 on, each disk is
    // flushed once as a whole: 3000 files on one disk then cost a single wait, though other
    // programs' unwritten data is waited for as well.
    if (paths.size() <= few) {
        // The disk serves those who wait together in one go.
        return for_each_parallel(paths, few, stop, [](const std::filesystem::path& path, std::stop_token) {
            flush_to_disk(path);
        });
    }
    std::set<dev_t> flushed;
    for (const std::filesystem::path& path : paths) {
        struct stat status {};
        if (stat(path.c_str(), &status) != 0) throw SystemError(errno);
        if (!flushed.insert(status.st_dev).second) continue;
        if (stop.stop_requested()) throw Stopped();
        // flush_whole_disk opens its path as a folder, so a file is stood for by the one it lies
        // in.
        flush_whole_disk(S_ISDIR(status.st_mode) ? path : path.parent_path());
    }
}

void create_folders(const std::filesystem::path& folder) {
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    if (error) throw SystemError(error.value());
}

void remove_folder(const std::filesystem::path& folder) {
    std::error_code error;
    std::filesystem::remove_all(folder, error);
    if (error) throw SystemError(error.value());
}

std::uint64_t add_sizes(std::uint64_t left, std::uint64_t right) {
    // Stops at the largest number instead of wrapping round: UINT64_MAX - 5 plus 10 gives
    // UINT64_MAX, where a plain sum would give 4 and make a huge size look tiny.
    return left + std::min(right, UINT64_MAX - left);
}

void ensure_free_space(const std::filesystem::path& folder, std::uint64_t bytes) {
    std::error_code unknown;
    // When this fails, for instance because the folder doesn't exist yet, the check passes, and a
    // full disk shows only when writing.
    const std::filesystem::space_info space = std::filesystem::space(folder, unknown);
    // Some file systems tell no sizes.
    if (!unknown && space.capacity != 0 && space.available < bytes) throw SystemError(ENOSPC);
}

std::vector<FolderEntry> list_folder(const std::filesystem::path& folder) {
    std::vector<FolderEntry> entries;
    for_each_name(folder, [&](int descriptor, const dirent& found) {
        struct stat status {};
        if (fstatat(descriptor, found.d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) {
            if (errno != ENOENT) throw SystemError(errno);
            // Gone this very moment. It may have another name now, so whoever wants it has to hear of it.
            status = {};
            status.st_mode = DTTOIF(found.d_type);
        }
        FolderEntry& entry = entries.emplace_back();
        entry.name = found.d_name;
        entry.size = static_cast<std::uint64_t>(status.st_size);
        // A time before 1970 is negative and would turn into a huge number without a sign, so it
        // becomes 0.
        entry.modified_at = static_cast<std::uint64_t>(std::max<std::int64_t>(status.st_mtime, 0));
        entry.is_link = S_ISLNK(status.st_mode);
        // A link that leads nowhere stays one of the kind `other`.
        if (entry.is_link && fstatat(descriptor, found.d_name, &status, 0) != 0) entry.link_error = errno;
        // For a link that leads somewhere, the status is by now that of its goal. Kind, device and
        // inode are therefore the goal's, by which walk_into notices rings, while size and time
        // above are the link's own.
        entry.kind = kind_of(status);
        entry.device = status.st_dev;
        entry.inode = status.st_ino;
    });
    return entries;
}

std::vector<std::string> list_files(const std::filesystem::path& folder) {
    // A folder that can't be entered still tells its names, which would lead nowhere.
    struct stat status {};
    if (stat((folder / ".").c_str(), &status) != 0) throw SystemError(errno);
    std::vector<std::string> names;
    for_each_name(folder, [&](int descriptor, const dirent& found) {
        bool is_file = found.d_type == DT_REG;
        // The listing itself tells a plain file from a folder. Only links, and disks that report
        // no kind, cost a look at the file; a link to a file counts as a file, a broken one is
        // left out.
        if (found.d_type == DT_LNK || found.d_type == DT_UNKNOWN)
            is_file = fstatat(descriptor, found.d_name, &status, 0) == 0 && S_ISREG(status.st_mode);
        if (is_file) names.emplace_back(found.d_name);
    });
    return names;
}

void walk_folder(const std::filesystem::path& folder, const FolderWalk& walk, std::stop_token stop) {
    // The start belongs to the trail too, so that a link straight back to it isn't entered.
    Trail trail = {place_of(folder)};
    walk_into(folder, "", trail, walk, stop);
}

std::uint64_t folder_size(const std::filesystem::path& folder, std::stop_token stop) {
    std::uint64_t sum = 0;
    FolderWalk walk;
    walk.file = [&](const FolderEntry& file, const std::string&) { sum += file.size; };
    walk.passes_over_unreadable = true;
    walk_folder(folder, walk, stop);
    return sum;
}

void copy_content(const std::filesystem::path& source, int target, const std::stop_token& stop) {
    const Descriptor from = open_file(source, O_RDONLY);
    // What only the user may read stays so: mods keep their sign-ins in the game directory.
    if (struct stat status{}; fstat(from.number(), &status) == 0 && (status.st_mode & 0077) == 0)
        fchmod(target, 0600);
    // First choice: where the file system can share blocks between files, this takes over the
    // whole content at once. Where it fails, the content is copied by the kernel, and failing that
    // by the loop at the end.
    if (ioctl(target, FICLONE, from.number()) == 0) return;
    // Pieces of 64 MiB let a stop be noticed within a large file.
    constexpr std::size_t piece = 64 << 20;
    for (;;) {
        if (stop.stop_requested()) throw Stopped();
        // Without offsets the call moves the positions of both files, which is what lets the last
        // loop carry on from there.
        const ssize_t count = copy_file_range(from.number(), nullptr, target, nullptr, piece, 0);
        if (count == 0) return;
        // A lasting error, such as a full disk, isn't thrown here: it shows again in the loop
        // below.
        if (count < 0 && errno != EINTR) break;
    }
    // Some file systems leave the copying to us. Both files stand where the kernel stopped.
    std::vector<char> buffer(1 << 20);
    while (const std::size_t count = read_some(from.number(), buffer.data(), buffer.size())) {
        if (stop.stop_requested()) throw Stopped();
        write_all(target, {buffer.data(), count});
    }
}

void copy_modification_time(const std::filesystem::path& source, int target) {
    struct stat status {};
    if (stat(source.c_str(), &status) != 0) return;
    // Only the time of the last change is set; UTIME_OMIT leaves that of the last access. Content
    // has to be written before, as writing sets a new time.
    const timespec times[] = {{0, UTIME_OMIT}, status.st_mtim};
    futimens(target, times);
}

void copy_folder_recursive(
    const std::filesystem::path& source, const std::filesystem::path& target, std::stop_token stop,
    const std::function<bool(const FolderEntry& entry, const std::string& path)>& leaves_out) {
    create_folders(target);
    // Taken after the target has been made, since a missing folder has no place to compare with.
    const Place own = place_of(target);
    std::vector<std::string> files;
    const auto is_wanted = [&](const FolderEntry& entry, const std::string& path) {
        return !leaves_out || !leaves_out(entry, path);
    };
    FolderWalk walk;
    walk.enter = [&](const FolderEntry& folder, const std::string& path) {
        // A link in the source may lead to where the copy grows.
        if (Place(folder.device, folder.inode) == own || !is_wanted(folder, path)) return false;
        // The walk asks this before it looks into the folder, so parents are made before their
        // children.
        create_folders(target / path);
        return true;
    };
    walk.file = [&](const FolderEntry& file, const std::string& path) {
        if (is_wanted(file, path)) files.push_back(path);
    };
    walk.broken_link = [&](const FolderEntry& link, const std::string& path) {
        if (is_wanted(link, path))
            throw Error(to_valid_utf8(path) + ": " + SystemError(link.link_error).what());
    };
    // The walk makes the folders and only gathers the files. A broken link thus throws before any
    // content has been copied.
    walk_folder(source, walk, stop);

    constexpr std::size_t copies_at_once = 4;
    for_each_parallel(files, copies_at_once, stop, [&](const std::string& path, std::stop_token inner) {
        // O_EXCL refuses a file that is already there instead of writing over it, though the
        // target folder itself may exist.
        Descriptor copy = open_file(target / path, O_WRONLY | O_CREAT | O_EXCL);
        copy_content(source / path, copy.number(), inner);
        copy_modification_time(source / path, copy.number());
        if (const int error = copy.close()) throw SystemError(error);
    });
}

void copy_file_to_free_name(const std::filesystem::path& source, const std::filesystem::path& target,
                            std::stop_token stop) {
    // Known before anything is copied.
    if (path_exists(target, Links::not_followed)) throw SystemError(EEXIST);
    TemporaryFile copy(target);
    copy_content(source, copy.descriptor(), stop);
    // Fails with EEXIST if somebody took the name while the copy was running.
    copy.take_free_name();
}

// The inner folder is what appears later: what lies directly in a folder that players and games look into
// would be taken for one of theirs.
FolderInMaking::FolderInMaking(const std::filesystem::path& parent)
    : parent_(parent), hidden_(parent / (in_making + random_uuid())), path_(hidden_ / inner_folder) {
    create_folders(hidden_);
    try {
        // This also meets the hidden folder just made, but leaves it alone, because it has no
        // inner folder yet.
        remove_left_in_making(parent);
        // Somebody else may just be looking whether this one is left behind.
        lock_ = open_file(hidden_, O_RDONLY | O_DIRECTORY);
        // Waits until another program that is just looking at this folder lets go of it.
        flock(lock_.number(), LOCK_EX);
        create_folders(path_);
    } catch (const SystemError&) {
        rmdir(hidden_.c_str());
        throw;
    }
}

FolderInMaking::~FolderInMaking() {
    // After appear_as only the empty hidden folder is left to go; before that, the unfinished
    // content goes with it.
    std::error_code ignored;
    std::filesystem::remove_all(hidden_, ignored);
}

std::string FolderInMaking::appear_as(const std::string& name, std::stop_token stop) {
    // Has to come before the rename, so that after a loss of power the name doesn't stand for a
    // folder with missing content.
    flush_all_below(path_, stop);
    for (std::uint64_t number = 1;; ++number) {
        const std::string free_name = number == 1 ? name : name + " (" + std::to_string(number) + ")";
        const std::filesystem::path target = parent_ / free_name;
        // rename would replace an empty folder without complaint, so the name is looked up first.
        // "Pack" is followed by "Pack (2)", then "Pack (3)".
        if (path_exists(target, Links::not_followed)) continue;
        if (rename(path_.c_str(), target.c_str()) == 0) {
            flush_folder(parent_);
            return free_name;
        }
        // Somebody may have taken the name this very moment.
        if (errno != EEXIST && errno != ENOTEMPTY && errno != ENOTDIR) throw SystemError(errno);
    }
}

/// Leaves the folders, and whatever can't be removed. Throws Stopped.
static void remove_files_below(const std::filesystem::path& folder, const std::stop_token& stop) {
    std::error_code error;
    for (std::filesystem::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        if (stop.stop_requested()) throw Stopped();
        // unlink refuses folders, so they are walked into, while files and links go. For what has
        // just been deleted the descent is called off, or the next step might look at a name that
        // no longer exists.
        if (unlink(entry->path().c_str()) == 0) entry.disable_recursion_pending();
    }
}

void remove_large_folder(const std::filesystem::path& folder, const std::filesystem::path& parent,
                         std::stop_token stop) {
    const std::filesystem::path hidden = parent / (in_making + random_uuid()), moved = hidden / inner_folder;
    mkdir(hidden.c_str(), 0700);
    const Descriptor lock(open(hidden.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    flock(lock.number(), LOCK_EX);
    // The old name is free at once, however long the deleting takes. It fails when the parent is
    // on another disk or the hidden folder couldn't be made; then the folder is removed where it
    // stands.
    bool is_moved = rename(folder.c_str(), moved.c_str()) == 0;
    if (is_moved) {
        // Files go one by one here because remove_all can't be stopped. After a stop, the remains
        // lie unlocked in the hidden folder, where remove_left_in_making finds them.
        remove_files_below(hidden, stop);
        std::error_code error;
        std::filesystem::remove_all(moved, error);
        // What can't be removed goes back to where the user finds it.
        if (error) is_moved = rename(moved.c_str(), folder.c_str()) != 0;
    }
    // Works only on an empty folder, so remains that couldn't be moved back aren't lost. If they
    // were moved back, is_moved is false, and remove_folder tries once more and throws the reason.
    rmdir(hidden.c_str());
    // Otherwise, what has its name now is a new one.
    if (!is_moved) remove_folder(folder);
}

// Such a folder is a copy of what lies elsewhere or was to go, and is nobody's any more: whoever works in one
// has locked it before the inner one is there.
void remove_left_in_making(const std::filesystem::path& parent, std::stop_token stop) {
    std::error_code error;
    for (std::filesystem::directory_iterator entry(parent, error), end; !error && entry != end;
         entry.increment(error)) {
        const std::filesystem::path& left = entry->path();
        if (!left.filename().native().starts_with(in_making)) continue;
        const Descriptor folder(open(left.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        // A lock that can't be had at once means that somebody is at work there. Ours is held for
        // the rest of this round, which keeps a second cleaner out.
        if (folder.number() < 0 || flock(folder.number(), LOCK_EX | LOCK_NB) != 0) continue;
        // Without an inner folder, its maker may be just about to lock it, so it stays.
        if (!path_exists(left / inner_folder, Links::not_followed)) continue;
        remove_files_below(left, stop);
        std::error_code ignored;
        std::filesystem::remove_all(left, ignored);
    }
}
