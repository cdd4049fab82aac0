// A server pack: the files that a partner server or a friend's world wants in the game directory of everybody
// who joins. The one that was installed last lies there as ".torvane/server-pack.json".
#pragma once

#include "core/json/records.h"

#include <memory>

namespace content {
struct TorvaneModpackDetail;
}
struct Profile;

namespace servers {

/// With the state of the maker's modpack, this is a profile's binding to its pack.
inline constexpr std::string_view stored_manifest_file = ".torvane/server-pack.json";

struct PackFile {
    std::string path; // in the game directory; empty for a mod
    std::string filename;
    std::string hash;       // SHA-1, SHA-256 or SHA-512
    std::uint64_t size = 0; // 0: unknown
    std::string url;
};

struct Manifest {
    std::uint32_t schemaVersion = 1;
    std::string serverId;
    std::string projectId;
    std::string address;
    std::uint16_t port = 0;
    std::string revision;     // the catalog hash of the client pack
    std::string clientPackId; // one of the maker's modpacks
    std::string minecraftVersion;
    std::string loader;
    std::string loaderVersion;     // told, never compared
    bool launcherRequired = false; // nobody joins without a launcher session
    std::vector<PackFile> files;

    // Only in memory.
    std::shared_ptr<const content::TorvaneModpackDetail> clientPack; // what the files were taken from
    bool isServers = false; // not a friend's world's: it removes no mods of other packs
};

inline std::string pack_file_target(const PackFile& file) {
    return file.path.empty() ? "mods/" + file.filename : file.path;
}

/// A pack replaces mods. All its other files are only put where none is yet.
inline bool is_mod(std::string_view target) { return target.starts_with("mods/"); }

/// Whether the game's version and the kind of loader are the pack's.
bool manifest_fits_profile(const Manifest& manifest, const Profile& profile);
/// What the game is told when they aren't.
json::Value incompatible_reply(const Manifest& manifest, const Profile& profile);

} // namespace servers

template <>
struct json::Describe<servers::PackFile> {
    using R = servers::PackFile;
    static constexpr Field fields[] = {field<&R::path>().defaulted(), field<&R::filename>(),
                                       field<&R::hash>(), field<&R::size>(), field<&R::url>()};
    static constexpr Info info = Info{"PackFile", fields}.strict();
};

template <>
struct json::Describe<servers::Manifest> {
    using R = servers::Manifest;
    static constexpr Field fields[] = {
        field<&R::schemaVersion>(),
        field<&R::serverId>(),
        field<&R::projectId>(),
        field<&R::address>(),
        field<&R::port>(),
        field<&R::revision>(),
        field<&R::clientPackId>(),
        field<&R::minecraftVersion>(),
        field<&R::loader>(),
        field<&R::loaderVersion>(),
        field<&R::launcherRequired>(),
        field<&R::files>().defaulted(),
    };
    static constexpr Info info = Info{"Manifest", fields}.strict();
};
