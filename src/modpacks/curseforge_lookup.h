// What CurseForge knows of a pack's files and projects: asked for fifty at a time, side by side.
#pragma once

#include "content/curseforge.h"
#include "content/curseforge_records.h"

#include <map>

namespace modpacks {

class CurseForgeFileRecords {
public:
    /// A request that fails thrice costs only its own files.
    CurseForgeFileRecords(const content::CurseForge& curseforge, const std::vector<std::uint64_t>& file_ids,
                          std::stop_token stop);

    /// Throws what the file's request threw, or "CurseForge-Datei nicht gefunden".
    const content::CurseForgeFile& at(std::uint64_t file_id) const;

private:
    std::map<std::uint64_t, content::CurseForgeFile> files_;
    std::map<std::uint64_t, std::string> failures_;
};

/// These projects by their ids, as far as they can be had.
std::map<std::uint64_t, content::CurseForgeMod> fetch_projects(const content::CurseForge& curseforge,
                                                               const std::vector<std::uint64_t>& project_ids,
                                                               std::stop_token stop);

} // namespace modpacks
