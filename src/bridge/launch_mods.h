// The mods that a game was started with, for the servers that ask for certain ones. Reading them takes a
// while, so they are only looked at before the start and read afterwards.
#pragma once

#include "core/files/file_digests.h"

namespace bridge {

/// From "mods/<name>" to the digest string: SHA-256, SHA-512 and SHA-1, joined by ":".
using LaunchModDigests = std::map<std::string, std::string, std::less<>>;

struct ListedMod {
    std::filesystem::path path;
    FileState state;
};

/// The jars in the game directory's "mods".
/// Throws when one is a link or no readable file, or there are too many.
std::vector<ListedMod> list_profile_mods(const std::filesystem::path& game_dir);

/// A mod that has changed since it was listed, or can't be read, is left out.
LaunchModDigests read_mod_digests(const std::vector<ListedMod>& mods, FileDigests& digests,
                                  std::stop_token stop);

/// Throws "Verknüpfte Dateien werden nicht verändert." when this very entry is a link.
void reject_linked_path(const std::filesystem::path& path);

/// The digest string of a file that is no link. Throws "Datei kann nicht gelesen werden".
std::string compute_file_digests(const std::filesystem::path& path, FileDigests& digests,
                                 std::stop_token stop);

/// Whether the hash is one of the three.
bool digest_string_matches(std::string_view digest_string, std::string_view hash);

} // namespace bridge
