/*
 * Tells whether a game folder holds a Forgified Fabric API jar that did not come from the given
 * pack. It looks for a matching jar in the mods folder first and reads the pack's record of placed
 * files only when there is one. A single entry of that kind in the record makes the answer no.
 */
#include "modpacks/forgified_api.h"

#include "core/files/folders.h"
#include "core/files/json_store.h"
#include "core/text/text.h"
#include "ownership/mod_ids.h"

#include <algorithm>
#include <map>

namespace fs = std::filesystem;

namespace modpacks {
namespace {

constexpr std::string_view name_beginning = "forgified-fabric-api-";

// The cheap checks of name and kind come first, so that mod ids are read only from likely jars.
bool is_forgified_api(const fs::path& mods, const FolderEntry& entry) {
    const std::string name = to_lower_ascii(entry.name);
    return name.starts_with(name_beginning) && name.ends_with(".jar") && !entry.is_link &&
           entry.kind == FolderEntry::Kind::file &&
           ownership::mod_ids_of(mods / entry.name).contains("fabric_api");
}

bool pack_placed_one(const fs::path& game_dir, const std::string& pack_id) {
    const auto placed = read_json_if_whole<std::map<std::string, std::string>>(
        game_dir / (".torvane-pack-" + pack_id + ".json"), in_game_dir);
    // The record's keys are paths: of "mods/forgified-fabric-api-1.jar" only the part after the
    // last slash is compared. Without a readable record, nothing counts as placed.
    return placed && std::any_of(placed->begin(), placed->end(), [](const auto& file) {
               return split(file.first, '/').back().starts_with(name_beginning);
           });
}

} // namespace

bool forgified_fabric_api_installed(const fs::path& game_dir, const std::string& pack_id) {
    const fs::path mods = game_dir / "mods";
    std::vector<FolderEntry> entries;
    // An error leaves the list empty, which gives false below.
    pass_over_errors([&] { entries = list_folder(mods); });
    return std::any_of(entries.begin(), entries.end(),
                       [&](const FolderEntry& entry) { return is_forgified_api(mods, entry); }) &&
           !pack_placed_one(game_dir, pack_id);
}

} // namespace modpacks
