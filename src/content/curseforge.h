// The client of CurseForge. Every request needs the key and throws without it. Lookups wait for their turn at
// the request guard, unless a command that is this one request says otherwise. The records are in
// curseforge_records.h, the way to a file's bytes in curseforge_files.h.
#pragma once

#include "content/platform_access.h"

namespace content {

struct CurseForgeFile;
struct CurseForgeMod;

/// CurseForge tells no address for a file, whatever the reason: it may have to be fetched by hand.
class NoDownloadUrl : public Error {
public:
    using Error::Error;
};

class CurseForge {
public:
    using enum http::Admission;

    explicit CurseForge(const PlatformAccess& access);

    CurseForgeMod fetch_curseforge_mod(std::uint64_t mod_id, std::stop_token stop,
                                       http::Admission admission = awaited) const;
    /// Those that it knows, in any order, by one request for 200 of them.
    std::vector<CurseForgeMod> fetch_curseforge_mods(const std::vector<std::uint64_t>& mod_ids,
                                                     std::stop_token stop) const;
    /// Those that it knows, in its own order, by one request.
    std::vector<CurseForgeFile> fetch_curseforge_files(const std::vector<std::uint64_t>& file_ids,
                                                       std::stop_token stop,
                                                       http::Admission admission = awaited) const;
    CurseForgeFile
    fetch_curseforge_file(std::uint64_t file_id, std::stop_token stop,
                          std::string_view when_unknown = "CurseForge-Datei nicht gefunden") const;
    /// Those of the project's 50 newest files that fit.
    std::vector<CurseForgeFile> fetch_curseforge_mod_files(std::uint64_t mod_id, const GameFilter& filter,
                                                           std::stop_token stop,
                                                           http::Admission admission = awaited) const;
    std::vector<CurseForgeMod> query_curseforge_search(const Search& search, std::stop_token stop,
                                                       http::Admission admission = awaited) const;

    /// The files that have one of these fingerprints. Throws NoAnswer.
    std::vector<CurseForgeFile> find_files_by_fingerprint(const std::vector<std::uint32_t>& fingerprints,
                                                          std::stop_token stop) const;

    /// The file's own address; only when it has none is CurseForge asked. Throws NoDownloadUrl.
    std::string fetch_curseforge_download_url(const CurseForgeFile& file, std::stop_token stop) const;

private:
    template <class T>
    T ask(const http::Request& request, std::stop_token stop, http::Admission admission) const;

    const PlatformAccess& access_;
    const std::string api_;
};

/// 0 for a loader that CurseForge doesn't know.
std::uint32_t curseforge_mod_loader_type(std::string_view loader);
/// By its labels, and by its name: authors label a file with more loaders than it is for.
bool curseforge_file_fits(const CurseForgeFile& file, const GameFilter& filter);

} // namespace content
