// The files of one version: client jar, libraries, natives, assets and the logging file.
#pragma once

#include "versions/download_progress.h"
#include "versions/game_downloads.h"
#include "versions/game_folders.h"
#include "versions/version_record.h"

#include <optional>
#include <string>
#include <vector>

/// A version's record together with the one that it builds on.
struct ResolvedVersion {
    /// Throws when neither record names a client, an asset index or a name of the assets.
    ResolvedVersion(std::string version_id, VersionDetail record, std::optional<VersionDetail> parent_record);

    std::string id; // its folder in "versions"
    VersionDetail version;
    std::optional<VersionDetail> parent;

    // The version's own, else its parent's.
    VersionDownloads downloads;
    AssetIndex asset_index;
    std::string assets_name;
    std::optional<std::uint32_t> java_major;
    std::string jar_id; // the version whose folder holds the client jar
};

struct GameFilesOptions {
    FileCheck check = FileCheck::size;
    std::size_t parallel = 10; // transfers at a time, for the libraries and for the assets
    bool client_in_class_path = true;
};

struct GameFilesResult {
    std::vector<std::string> class_path;
    std::string logging_argument; // for Java; empty: none
};

/// Puts all files in place at once and tells how far each step is.
GameFilesResult ensure_game_files(GameDownloads& downloads, const ResolvedVersion& version,
                                  const GameFolders& folders, const GameFilesOptions& options,
                                  ProgressInTurn& progress, std::stop_token stop);
