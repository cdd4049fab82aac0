// Files on their way into a pack: from a profile, from a folder of the user's choice, or one by one.
#pragma once

#include "packs/context.h"
#include "packs/data/data_manifest.h"

#include <stop_token>

namespace packs {

/// A game directory, with the game that is played in it as far as that is known.
struct PackSource {
    std::filesystem::path game_dir;
    std::string game_version;
    std::string loader;
};

/// Of a profile whose game doesn't run. "@launcher-outfits" stands for the main game directory.
PackSource resolve_pack_source(const Context& context, const std::string& profile_id);

/// What the page has chosen. Beside a profile the rest doesn't count.
struct SourceChoice {
    std::optional<std::string> profile_id;
    std::optional<std::string> directory;
    std::optional<std::string> game_version = {};
    std::optional<std::string> loader = {};
};

/// The files that could be added, sorted by path and without their hashes.
std::vector<DataEntry> scan_pack_source(const Context& context, const SourceChoice& choice);

/// A file that the profile has from a catalogue becomes an entry of pack.json; the pack stores every other,
/// and a resource pack or shader pack that was edited since.
DataManifest add_pack_data(const Context& context, const std::string& pack_id, const SourceChoice& choice,
                           const std::vector<std::string>& paths, std::stop_token stop);

/// `file` is to lie at `target` in the profiles.
DataManifest add_pack_file(const Context& context, const std::string& pack_id,
                           const std::filesystem::path& file, const std::string& target,
                           const std::string& game_version, const std::string& loader, std::stop_token stop);

} // namespace packs
