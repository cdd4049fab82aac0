/*
 * Builds the paths of the game's files and throws for names that would lead elsewhere. Single
 * names go through child_of, library paths through path_inside, and digests are checked digit by
 * digit.
 */
#include "versions/game_folders.h"

#include "core/crypto/crypto.h"
#include "core/error.h"
#include "core/files/names.h"

namespace fs = std::filesystem;

namespace {

[[noreturn]] void refuse(std::string_view name) {
    throw Error("Ungültiger Pfad in den Spieldaten: " + std::string(name));
}

} // namespace

fs::path child_of(const fs::path& folder, std::string_view name) {
    const std::optional<fs::path> path = child_inside(folder, name);
    if (!path) refuse(name);
    return *path;
}

fs::path GameFolders::version(std::string_view id) const { return child_of(shared_ / "versions", id); }

fs::path GameFolders::version_record(std::string_view id) const {
    // version() has checked the id before it is used again as a file name: "1.20.1" gives
    // "versions/1.20.1/1.20.1.json".
    return version(id) / (std::string(id) + ".json");
}

fs::path GameFolders::client_jar(std::string_view id) const {
    return version(id) / (std::string(id) + ".jar");
}

fs::path GameFolders::natives(std::string_view id) const { return version(id) / "natives"; }

// Takes a path of several parts, which child_of would refuse.
fs::path GameFolders::library(std::string_view path) const {
    std::optional<fs::path> inside = path_inside(libraries(), path);
    if (!inside) refuse(path);
    return *inside;
}

fs::path GameFolders::asset_index(std::string_view id) const {
    // The name is checked together with its ending, as it will stand on the disk.
    return child_of(assets() / "indexes", std::string(id) + ".json");
}

fs::path GameFolders::logging_file(std::string_view id) const {
    return child_of(assets() / "log_configs", id);
}

fs::path GameFolders::asset_object(std::string_view hash) const {
    // Checked before the digest is cut into folder and file name.
    if (hash.size() != 40 || !from_hex(hash)) refuse(hash);
    return assets() / "objects" / hash.substr(0, 2) / hash;
}
