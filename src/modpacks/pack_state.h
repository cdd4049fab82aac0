// torvane_pack.json: which of the maker's modpacks a game directory holds, and what the pack has put there.
#pragma once

#include "content/torvane_records.h"
#include "core/files/json_store.h"

namespace ownership {
class GameFiles;
}

namespace modpacks {

struct TorvanePackState {
    std::string packId;
    std::optional<std::string> packVersion;
    /// Of the pack as it was installed; none as long as something that it requires is missing.
    std::optional<std::string> packCatalogHash;
    /// These files in "mods" are the pack's, all others the user's.
    std::vector<content::TorvaneModpackMod> mods;
    std::vector<content::TorvaneModpackFile> files;
    /// What the mods are for: "1.21.1 fabric", or "between two" while others are coming and they fit none.
    /// Empty for the profile's game, as long as the pack hasn't changed it.
    std::string game = {};
};

/// The id of a mod that the launcher has added, since another needs it, begins with this.
inline constexpr std::string_view added_dependency = "modrinth-dependency-";
inline bool was_added(const content::TorvaneModpackMod& mod) { return mod.id.starts_with(added_dependency); }

inline constexpr std::string_view torvane_pack_state_name = "torvane_pack.json"; // directly in the directory

/// Nothing when the file is missing or can't be read: such a directory holds no pack.
std::optional<TorvanePackState> load_torvane_pack_state(const std::filesystem::path& game_dir);
/// Hold the directory's turn.
void save_torvane_pack_state(const std::filesystem::path& game_dir, const TorvanePackState& state,
                             const Clock& clock, DiagnosticLog& log);

/// The state of a directory that holds all of this pack.
TorvanePackState build_torvane_pack_state(const content::TorvaneModpackDetail& detail);
/// The file's text when only what the pack requires is brought into this directory. Optional mods aren't
/// brought, and a file that lies there already is the user's: both are the pack's only when the state so far
/// records them.
std::string build_torvane_pack_state_json(const content::TorvaneModpackDetail& detail,
                                          const std::filesystem::path& game_dir);

/// Changes with every mod and file of the pack, but not with their order.
std::string compute_pack_catalog_hash(const content::TorvaneModpackDetail& detail);
/// Whether the site has another version of the pack than the installed one, or other content.
bool pack_has_changed(const TorvanePackState& installed, const content::TorvaneModpackDetail& published);

/// Throws when the pack names no game version or no loader.
void check_modpack_has_version_and_loader(const content::TorvaneModpack& pack);

/// Where the mods, resource packs and shader packs lie that a pack lists.
std::vector<std::string> content_paths(const std::vector<content::TorvaneModpackMod>& mods,
                                       const std::vector<content::TorvaneModpackFile>& files);

/// Tells that these are one list, in which the pack's own come as they are.
void list_together(ownership::GameFiles& game, const std::vector<content::TorvaneModpackMod>& mods,
                   const std::vector<content::TorvaneModpackFile>& files);

/// Whether it has the name of one of the launcher's own records, and so is no part of the pack.
bool names_a_record(const content::TorvaneModpackFile& file);
/// Its path in the game directory, as the pack spells it.
const std::string& display_name(const content::TorvaneModpackFile& file);
/// The same as it is used; empty when it leads out of the directory.
std::string path_of(const content::TorvaneModpackFile& file);

} // namespace modpacks

template <>
struct json::Describe<modpacks::TorvanePackState> {
    using R = modpacks::TorvanePackState;
    static constexpr Field fields[] = {field<&R::packId>(),
                                       field<&R::packVersion>(),
                                       field<&R::packCatalogHash>(),
                                       field<&R::mods>(),
                                       field<&R::files>().defaulted(),
                                       field<&R::game>().defaulted().left_out_when_empty()};
    static constexpr Info info{"TorvanePackState", fields};
};
