// From a mod as one of the maker's packs lists it to the file that is to be fetched. This only asks.
#pragma once

#include "content/curseforge_files.h"
#include "content/modrinth.h"

namespace content {

struct TorvaneModpackMod;

/// With a file id, it stands for the address of a file that the player has fetched by hand; the copy lies at
/// CurseForgeFiles::manual_curseforge_file_path.
inline constexpr std::string_view manual_curseforge_url = "manual-curseforge:";

/// Whether the mod's file is to be found out there.
bool is_asked_of_curseforge(const TorvaneModpackMod& mod);
bool is_asked_of_modrinth(const TorvaneModpackMod& mod);

/// The sourceId of a mod whose source is "modrinth", unless it is blank.
std::optional<std::string> modrinth_source_id(const TorvaneModpackMod& mod);
/// The number that the sourceId of a CurseForge mod ends with: "345", "curseforge:345", "12/345".
std::optional<std::uint64_t> curseforge_file_id(const TorvaneModpackMod& mod);

class PackModResolver {
public:
    PackModResolver(const Modrinth& modrinth, const CurseForge& curseforge,
                    const CurseForgeFiles& curseforge_files)
        : modrinth_(modrinth), curseforge_(curseforge), curseforge_files_(curseforge_files) {}

    /// The mod with its file's name, address and digest. A file that must be fetched by hand fails with
    /// curseforge_manual_download_marker. `version` gets the mod's Modrinth version; when it is there
    /// already, nobody is asked. A Modrinth that is silent is an http::TimedOut.
    TorvaneModpackMod resolve_modpack_mod_download(const TorvaneModpackMod& mod, const GameFilter& game,
                                                   std::string_view channel, std::stop_token stop,
                                                   std::optional<ModrinthVersion>& version) const;
    /// The same for a CurseForge mod whose file's record is at hand.
    TorvaneModpackMod resolve_curseforge_file(TorvaneModpackMod mod, const CurseForgeFile& file,
                                              std::stop_token stop) const;

private:
    ModrinthVersion version_of_project(const TorvaneModpackMod& mod, const GameFilter& game,
                                       std::string_view channel, std::stop_token stop) const;
    ModrinthVersion named_version(const TorvaneModpackMod& mod, const GameFilter& game,
                                  std::string_view channel, std::stop_token stop) const;

    const Modrinth& modrinth_;
    const CurseForge& curseforge_;
    const CurseForgeFiles& curseforge_files_;
};

} // namespace content
