// modpack_source.json: which Modrinth or CurseForge modpack a game directory holds, and which files are its.
#pragma once

#include "core/files/json_store.h"
#include "platform/foundation.h"

namespace modpacks {

struct ExternalPackState {
    std::string source; // "modrinth", "curseforge"
    std::string projectId;
    std::string versionId; // on CurseForge, the id of the archive
    std::string packName = {};
    /// An update may replace and delete these files. All others are the user's. Each stands here as the pack
    /// names it, switched on or off, so that the next version tells the player's choice from the author's.
    std::vector<std::string> managedPaths = {};
    /// When that version was published, which nobody tells of a withdrawn one. Empty in older records.
    std::string versionDate = {};

    bool operator==(const ExternalPackState&) const = default;
};

} // namespace modpacks

template <>
struct json::Describe<modpacks::ExternalPackState> {
    using R = modpacks::ExternalPackState;
    static constexpr Field fields[] = {field<&R::source>(),
                                       field<&R::projectId>(),
                                       field<&R::versionId>(),
                                       field<&R::packName>(),
                                       field<&R::managedPaths>().defaulted(),
                                       field<&R::versionDate>().defaulted().left_out_when_empty()};
    static constexpr Info info{"ExternalPackState", fields};
};

namespace modpacks {

inline JsonStore<ExternalPackState> pack_source_store(Foundation& base,
                                                      const std::filesystem::path& game_dir) {
    return {game_dir / "modpack_source.json",
            base.clock,
            base.log,
            {.locked_with = game_dir, .limits = in_game_dir}};
}

/// Nothing when the file is missing or can't be read.
inline std::optional<ExternalPackState> load_external_pack_state(Foundation& base,
                                                                 const std::filesystem::path& game_dir) {
    return read_json_if_whole<ExternalPackState>(pack_source_store(base, game_dir).file(), in_game_dir);
}

} // namespace modpacks
