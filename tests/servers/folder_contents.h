// For tests that say what a sync has changed, and what it hasn't.
#pragma once

#include "core/files/files.h"
#include "stand_ins/launcher_fixture.h"

using Contents = std::map<std::string, std::string>;

/// From the path of each file below the folder to its bytes.
inline Contents contents_of(const std::filesystem::path& folder) {
    Contents contents;
    for (const std::string& path : files_below(folder)) contents[path] = read_file(folder / path);
    return contents;
}

inline std::vector<std::filesystem::path> staging_folders(const std::filesystem::path& game_dir) {
    std::vector<std::filesystem::path> folders;
    std::error_code missing;
    for (const auto& entry : std::filesystem::directory_iterator(game_dir / ".torvane", missing)) {
        if (entry.path().filename().native().starts_with("server-sync-")) folders.push_back(entry);
    }
    return folders;
}
