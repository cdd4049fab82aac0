// Folders on the disk, listed and walked: one open folder and one look at each entry, however deep they lie.
// Walks that follow links to folders end where a link leads back to a folder that they are in.
#pragma once

#include "core/archive/archive.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

struct FolderEntry {
    enum class Kind { file, folder, other };
    std::string name;        // as the disk has it; to_valid_utf8 makes it text
    Kind kind = Kind::other; // of what a link leads to, when it is one
    bool is_link = false;
    std::uint64_t size = 0;        // the entry's own: a link's size is that of the link
    std::uint64_t modified_at = 0; // the entry's own, in Unix seconds; 0 before 1970
};

/// The entries in the disk's order; those that can't be looked at are left out. Throws SystemError when the
/// folder can't be listed.
std::vector<FolderEntry> list_folder(const std::filesystem::path& folder);

/// The bytes of all files below the folder. What can't be listed counts 0.
std::uint64_t folder_size(const std::filesystem::path& folder, std::stop_token stop = {});

/// Copies a folder with everything below it.
void copy_folder_recursive(const std::filesystem::path& source, const std::filesystem::path& target,
                           std::stop_token stop = {});

/// Copies one file's content to a name that is free; throws SystemError (EEXIST) when it isn't. The file
/// stands there whole or not at all.
void copy_file_to_free_name(const std::filesystem::path& source, const std::filesystem::path& target,
                            std::stop_token stop = {});

/// The name itself when nothing is called so in the folder, else "<name> (2)", "<name> (3)", ...
std::string unique_folder_name(const std::filesystem::path& folder, const std::string& name);

/// SHA-256 digests by entry name.
using Checksums = std::map<std::string, std::string>;

/// Adds every file below the folder as "<prefix>/<path inside it>" and notes its digest. Left out are names
/// that begin with "." or hold "..", and those that `leaves_out` names. A missing folder adds nothing.
void add_folder_to_archive(ZipWriter& archive, const std::filesystem::path& folder, const std::string& prefix,
                           Checksums& checksums, std::stop_token stop = {},
                           const std::function<bool(std::string_view name)>& leaves_out = {});
