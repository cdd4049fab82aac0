// The file that tells the game how to write its log. In old versions it also closes a hole: their logging
// library runs code that a chat line names.
#pragma once

#include "versions/game_downloads.h"
#include "versions/game_folders.h"
#include "versions/libraries.h"

#include <string>
#include <vector>

/// Whether the game's logging library is one without the hole (2.17 and later). Such a game needs no file,
/// and its lines are better to read without.
bool has_safe_logging(const std::vector<GameLibrary>& libraries);

/// Fetches the file and gives the argument by which Java uses it.
std::string ensure_logging_file(GameDownloads& downloads, const ClientLogging& logging,
                                const GameFolders& folders, FileCheck check, std::stop_token stop);
