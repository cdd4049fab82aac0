// The game's pictures, sounds and texts: thousands of small files, named by their digests.
#pragma once

#include "versions/download_progress.h"
#include "versions/game_downloads.h"
#include "versions/game_folders.h"
#include "versions/version_record.h"

#include <functional>

/// Makes sure that all assets of a version are there. `parallel` files are fetched at a time. An index
/// without a list of objects means no assets.
void ensure_assets(GameDownloads& downloads, const AssetIndex& index, const GameFolders& folders,
                   std::size_t parallel, FileCheck check, std::stop_token stop,
                   const std::function<void(const LauncherDownloadProgress&)>& tell);
