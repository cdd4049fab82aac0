// Whether a file is the one that a pack or a platform means.
#pragma once

#include "core/archive/zip_directory.h"
#include "core/files/file_digests.h"
#include "core/http/web.h"

namespace content {

/// What stands after the last "/" or "\"; nothing when that names no file.
std::optional<std::string> last_path_part(std::string_view path);

/// The kind of digest that this one is by its length; none for a length that no kind has.
WantedDigests digest_kind_of(std::string_view expected);
/// True also for a digest of no known kind: it can't be checked.
bool checksum_matches(const Digests& made, std::string_view expected);
/// Without a digest, or with a blank one: whether anything lies there. False when it can't be read.
bool file_matches_checksum(FileDigests& digests, const std::filesystem::path& file,
                           const std::optional<std::string>& expected, std::stop_token stop);

bool is_jar_or_zip(const std::filesystem::path& name);
/// A host has sent something else than the file, and called that a success.
class WrongContent : public http::Failure {
public:
    using Failure::Failure;
};
/// For a file that came without a published digest. Throws WrongContent when it should be an archive by the
/// name that it is to get and isn't a whole one, and for a web page under a name that doesn't say so.
void check_content(const std::filesystem::path& file, const std::filesystem::path& name);

/// The numbers by which CurseForge knows files.
/// Each takes two readings, so it is remembered while the file is unchanged.
class Fingerprints {
public:
    /// Throws SystemError or Stopped.
    std::uint32_t curseforge_fingerprint(const std::filesystem::path& file, std::stop_token stop);

private:
    std::mutex mutex_;                                                 // guards known_; held for moments only
    std::map<std::string, std::pair<FileState, std::uint32_t>> known_; // by path
};

} // namespace content
