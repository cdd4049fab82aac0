// The published versions of a modpack, on Modrinth and on CurseForge alike.
#pragma once

#include "content/modrinth_records.h"
#include "modpacks/installation.h"
#include "modpacks/platform_pack.h"

namespace modpacks {

struct ExternalPackState;

struct PackRelease {
    std::string project_id;
    std::string id;
    std::string label;                                     // for the user
    std::string date;                                      // in ISO 8601; empty when it isn't told
    std::optional<content::ModrinthFile> on_modrinth = {}; // its archive; a version may have none
    std::optional<content::CurseForgeFile> on_curseforge = {};
};

/// The newest first.
std::vector<PackRelease> fetch_pack_releases(const Context& context, Platform platform,
                                             const std::string& project_id, const content::GameFilter& filter,
                                             std::stop_token stop);

/// Those of the installed pack that were published no earlier than the installed one, which is among them
/// unless it was withdrawn; all when that was made for another game or loader. The newest first.
std::vector<PackRelease> fetch_pack_updates(const Context& context, Platform platform,
                                            const ExternalPackState& installed,
                                            const content::GameFilter& filter, std::stop_token stop);

/// A release's archive, checked against its published digest. It lies on the disk as long as this lives.
class DownloadedPack {
public:
    DownloadedPack(const Context& context, const PackRelease& release, std::stop_token stop);

private:
    const FolderInMaking folder_;

public:
    const PlatformPack pack;
};

} // namespace modpacks
