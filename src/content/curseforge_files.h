// The bytes of a CurseForge file. Some authors give theirs to the visitors of its page only: the player
// fetches such a file by hand,
// and the launcher keeps his copy in "manual-curseforge" for whatever needs it later.
#pragma once

#include "content/curseforge.h"
#include "core/files/file_digests.h"

namespace content {

struct CurseForgeManualDownload; // in manual_download.h

/// The name without the white space around it. Throws unless that is a plain name of a jar, zip or mrpack.
std::string validate_curseforge_file_name(std::string_view name);

/// The error text by which the page learns that a file must be fetched by hand.
std::string curseforge_manual_download_marker(const CurseForgeManualDownload& download);
/// The entry that a failure's text ends with, if it does.
std::optional<CurseForgeManualDownload> manual_download_in(std::string_view failure);
/// "<label>: <failure>"; but a failure that ends with such an entry is told from its marker on.
std::string parse_curseforge_manual_download_marker(std::string_view label, std::string_view failure);

class CurseForgeFiles {
public:
    CurseForgeFiles(const PlatformAccess& access, const CurseForge& curseforge, FileDigests& digests,
                    const std::filesystem::path& data_dir);

    /// A sound copy that was fetched by hand, else a download with three attempts; checked against the
    /// published SHA-1. The caller keeps the file. Throws NoDownloadUrl, http::WrongFile for a wrong digest,
    /// SystemError when it can't be stored, and another Error when it doesn't come.
    http::ReceivedFile download_curseforge_file(const CurseForgeFile& file,
                                                const std::filesystem::path& target, std::stop_token stop,
                                                WantedDigests also = {}) const;

    std::filesystem::path manual_curseforge_file_path(std::uint64_t file_id,
                                                      std::string_view file_name) const;
    /// That path, when a copy of the published size and SHA-1 lies there.
    std::optional<std::filesystem::path> verified_manual_curseforge_file(const CurseForgeFile& file,
                                                                         std::stop_token stop) const;
    /// Throws NoDownloadUrl when there is neither such a copy nor an address. Where an address was needed,
    /// the record has it afterwards.
    void ensure_obtainable(CurseForgeFile& file, std::stop_token stop) const;
    /// Asks for the project's page, and throws unless that is on CurseForge's own site.
    CurseForgeManualDownload build_curseforge_manual_download(const CurseForgeFile& file,
                                                              std::stop_token stop) const;

    /// Nothing when nothing is left to do by hand.
    std::optional<CurseForgeManualDownload> prepare_curseforge_manual_download(std::uint64_t file_id,
                                                                               std::stop_token stop) const;
    void import_curseforge_manual_file(std::uint64_t file_id, const std::filesystem::path& picked,
                                       std::stop_token stop) const;

private:
    const PlatformAccess& access_;
    const CurseForge& curseforge_;
    FileDigests& digests_;
    const std::filesystem::path folder_;
};

} // namespace content
