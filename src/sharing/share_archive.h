// The archive of a share: a ZIP file with "manifest.json" first, then each listed file below "files/", and
// nothing else. Writing and reading stream;
// of the files only the small ones that are looked into pass through memory.
#pragma once

#include "sharing/share_records.h"

#include <filesystem>
#include <functional>
#include <stop_token>

namespace sharing {

/// `content_of` says where a listed file's content lies.
void write_share_archive(const std::filesystem::path& archive, const Manifest& manifest,
                         const std::function<std::filesystem::path(const SharedFile&)>& content_of,
                         std::stop_token stop);

/// Throws unless the archive holds this manifest and exactly its files, each fit to be shared.
void verify_share_archive(const std::filesystem::path& archive, const Manifest& manifest,
                          std::stop_token stop);

/// Verifies the archive and, in the same reading, writes its files into a new folder. After a failure that
/// folder holds unverified files: it is for the caller to remove, and for nobody to see before.
void install_shared_files(const std::filesystem::path& archive, const Manifest& manifest,
                          const std::filesystem::path& game_dir,
                          const std::function<void()>& before_each_file, std::stop_token stop);

} // namespace sharing
