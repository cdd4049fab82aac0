// Puts a folder with everything below it into a ZIP archive.
#pragma once

#include "core/archive/archive.h"

#include <map>

/// SHA-256 digests of files, by the names of their entries.
using Checksums = std::map<std::string, std::string>;

/// Adds one file; notes its digest when there is a map for it.
void add_file_to_archive(ZipWriter& archive, const std::string& entry, const std::filesystem::path& file,
                         Checksums* checksums, std::stop_token stop = {});

/// Adds every file as "<prefix>/<path inside the folder>". Names that begin with "." or hold ".." are left
/// out, and so are those that `leaves_out` says. A missing folder adds nothing.
void add_folder_to_archive(ZipWriter& archive, const std::filesystem::path& folder, const std::string& prefix,
                           Checksums* checksums, std::stop_token stop = {},
                           const std::function<bool(std::string_view name)>& leaves_out = {});
