// The files behind the libraries of a version: jars for the class path, and archives of natives, which are
// system libraries that have to be unpacked before the game can load them.
#pragma once

#include "versions/game_downloads.h"
#include "versions/game_folders.h"
#include "versions/version_record.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct GameLibrary {
    std::string name;
    std::uint64_t size = 0; // as the record tells it
    std::optional<GameFile> jar;
    std::optional<GameFile> natives;
    std::vector<std::string> stay_packed; // how the names of natives begin that aren't unpacked
};

/// What this system needs of the libraries of a version and of the one it builds on, in their order. Where
/// both bring a library, only the version's own counts: a game refuses to start with two of one.
std::vector<GameLibrary> collect_libraries(const VersionDetail& version, const VersionDetail* parent,
                                           const GameFolders& folders);

/// Unpacks natives; files that are there in their size stay.
void unpack_natives(const GameLibrary& library, const std::filesystem::path& folder, FileCheck check,
                    std::stop_token stop);

/// Adds a path unless it is there, whatever its letters' case.
void add_classpath_entry(std::vector<std::string>& class_path, const std::string& path);

/// Where a repository keeps a library called "group:artifact:version" or "group:artifact:version:classifier".
/// Both are empty for a name of fewer parts.
struct MavenPath {
    std::string path; // "org/example/lib/1.2/lib-1.2.jar"
    std::string url;
};
MavenPath maven_path(std::string_view name, std::string_view repository);
