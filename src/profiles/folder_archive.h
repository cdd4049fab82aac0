// Files and folders on their way into the archive of a world or a profile.
#pragma once

#include "core/archive/archive.h"
#include "profiles/token_files.h"

#include <map>

/// SHA-256 in hexadecimal digits, by the entries' names.
using Checksums = std::map<std::string, std::string>;

/// What its import couldn't bring back fails the export, with its name, and so does what goes before its turn
/// comes. Files with the launcher's tokens are left out.
class FolderArchive {
public:
    /// Each file's digest goes into `checksums`, when there are any.
    FolderArchive(ZipWriter& archive, TokenFiles tokens, Checksums* checksums, std::stop_token stop)
        : archive_(archive), tokens_(std::move(tokens)), checksums_(checksums), stop_(std::move(stop)) {}

    void add_file_to_archive(const std::string& entry, const std::filesystem::path& file);

    /// All files below the folder as "<prefix>/<path>". Names that begin with "." or hold ".." are left out,
    /// and so are those that `leaves_out` names. A running game's temporary files may go meanwhile.
    void add_folder_to_archive(const std::filesystem::path& folder, const std::string& prefix,
                               const std::function<bool(std::string_view name)>& leaves_out = {});

private:
    bool add_unless_gone(const std::string& entry, const std::filesystem::path& file);

    ZipWriter& archive_;
    const TokenFiles tokens_;
    Checksums* const checksums_;
    const std::stop_token stop_;
};
