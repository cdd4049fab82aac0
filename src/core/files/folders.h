// Folders on the disk, listed and walked: one look at each entry, however deep it lies. Walks go through
// links to folders, too, and pass over one that leads back to where they are.
#pragma once

#include "core/files/descriptor.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>
#include <vector>

/// Whether the path is the folder or lies below it, by its text alone.
bool lies_in(const std::filesystem::path& path, const std::filesystem::path& folder);

enum class Links { followed, not_followed };
/// Whether anything is there. A link to nowhere is, as long as links aren't followed. What can't be looked at
/// counts as missing.
bool path_exists(const std::filesystem::path& path, Links links);
/// Whether a folder is there, or a link to one. What can't be looked at counts as missing.
bool is_folder(const std::filesystem::path& path);
/// Whether both lead to one folder, however they are spelt. They need not exist.
bool is_same_folder(const std::filesystem::path& left, const std::filesystem::path& right);

/// Whether both are the name of one file. On some disks two names that differ in case alone are.
bool is_same_file(const std::filesystem::path& left, const std::filesystem::path& right);

/// The absolute path without links, as far as it exists.
std::filesystem::path resolve_links(const std::filesystem::path& path);

/// Flushes a file, or the names in a folder. Throws SystemError, but not where the file system can't flush
/// folders.
void flush_to_disk(const std::filesystem::path& path);
/// Only with its folder does a new name survive a power cut. It is in place already, so a file system that
/// can't do this is no failure.
void flush_folder(const std::filesystem::path& folder);
/// All that was written to the disk on which the folder lies, at once: for thousands of new files.
/// Throws SystemError.
void flush_whole_disk(const std::filesystem::path& folder);

/// Flushes files and folders: a few of them each alone, more of them with all else on their disks, since a
/// hard disk takes some ten milliseconds for each. Throws SystemError.
void flush_together(const std::vector<std::filesystem::path>& paths, std::stop_token stop = {});

/// With all missing parents. Throws SystemError.
void create_folders(const std::filesystem::path& folder);
/// With all that it holds; of a link only the link. One that doesn't exist is no error. Throws SystemError.
void remove_folder(const std::filesystem::path& folder);

/// The sum of sizes that an archive claims: one that goes past all numbers is the largest.
std::uint64_t add_sizes(std::uint64_t left, std::uint64_t right);
/// Throws "No space left on device" when the disk can't take so many bytes more.
void ensure_free_space(const std::filesystem::path& folder, std::uint64_t bytes);

struct FolderEntry {
    enum class Kind { file, folder, other };
    std::string name;        // as the disk has it; to_valid_utf8 makes it text
    Kind kind = Kind::other; // of what a link leads to, when it is one
    bool is_link = false;
    int link_error = 0;                  // why a link leads nowhere
    std::uint64_t size = 0;              // the entry's own: a link's size is that of the link
    std::uint64_t modified_at = 0;       // the entry's own, in Unix seconds; 0 before 1970
    std::uint64_t device = 0, inode = 0; // the same for two names of one thing
};

/// The entries in the disk's order, without folders in making.
/// Throws SystemError when the folder can't be listed or entered.
std::vector<FolderEntry> list_folder(const std::filesystem::path& folder);
/// Only the names of its files, and of links to files: quicker, without a look at each. Throws the same.
std::vector<std::string> list_files(const std::filesystem::path& folder);

/// What a walk does. Paths are those inside the walked folder, with "/".
struct FolderWalk {
    /// Called for each folder before what lies in it; false passes over it.
    std::function<bool(const FolderEntry& folder, const std::string& path)> enter;
    std::function<void(const FolderEntry& file, const std::string& path)> file;
    /// Called for a link that leads nowhere, as one to an unplugged disk does.
    std::function<void(const FolderEntry& link, const std::string& path)> broken_link;
    /// Folders that can't be listed count as empty; else they end the walk.
    bool passes_over_unreadable = false;
};
void walk_folder(const std::filesystem::path& folder, const FolderWalk& walk, std::stop_token stop = {});

/// The bytes of all files below the folder. What can't be listed counts 0.
std::uint64_t folder_size(const std::filesystem::path& folder, std::stop_token stop = {});

/// Copies a file's content into an open, empty one. The disk shares the blocks of both where it can, else the
/// kernel copies them. Throws SystemError.
void copy_content(const std::filesystem::path& source, int target, const std::stop_token& stop = {});

/// Gives an open copy its original's time, where the file system can.
void copy_modification_time(const std::filesystem::path& source, int target);

/// Copies a folder with everything below it into a new or empty one, but for the entries that are to be left
/// out. Files keep their times. What can't be reached is an error.
void copy_folder_recursive(
    const std::filesystem::path& source, const std::filesystem::path& target, std::stop_token stop = {},
    const std::function<bool(const FolderEntry& entry, const std::string& path)>& leaves_out = {});

/// Copies one file to a place where nothing is yet; throws SystemError (EEXIST) otherwise. The new file
/// appears whole or not at all.
void copy_file_to_free_name(const std::filesystem::path& source, const std::filesystem::path& target,
                            std::stop_token stop = {});

/// A folder that is filled out of sight and then appears whole under its name. Dropped before that, it is
/// gone with all that it holds; what a killed launcher leaves is for remove_left_in_making.
class FolderInMaking {
public:
    /// Missing parents are made.
    explicit FolderInMaking(const std::filesystem::path& parent);
    FolderInMaking(const FolderInMaking&) = delete;
    ~FolderInMaking();

    const std::filesystem::path& path() const { return path_; }
    /// Flushes all that it holds to the disk first. Gives the name that it got: the wanted one, or "<name>
    /// (2)",
    /// "<name> (3)", ... when that is taken.
    std::string appear_as(const std::string& name, std::stop_token stop = {});

private:
    std::filesystem::path parent_, hidden_, path_;
    Descriptor lock_; // on the hidden folder, as long as this lives
};

/// Removes a folder that may be large. It first moves out of sight into `parent`, where what a launcher that
/// quits or is killed leaves of it is for remove_left_in_making. One on another disk is removed where it is,
/// and to its end. Throws SystemError.
void remove_large_folder(const std::filesystem::path& folder, const std::filesystem::path& parent,
                         std::stop_token stop);

/// Removes the folders that killed launchers were filling or removing in this one.
void remove_left_in_making(const std::filesystem::path& parent, std::stop_token stop = {});
