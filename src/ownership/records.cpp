/*
 * Gathers who lays claim to which file of a game directory, and answers questions about it from
 * memory. The constructor reads the lists of the modpack, the visited server, the packs and the
 * profiles' required mods. Claims go through add() under the switched-on name, and the queries
 * turn their path into that name too, so both states of a file get the same owners. Only the
 * profiles' games are read later, on the first call of game(). Nothing here writes to the disk;
 * servers_pack_without() merely returns the new text.
 */
#include "ownership/records.h"

#include "core/files/json_store.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "ownership/content_index.h"
#include "ownership/game_files.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace ownership {
namespace {

json::Value read_value(const fs::path& file) {
    return read_json_if_whole<json::Value>(file, in_game_dir).value_or(json::Value());
}

/// The elements of the array under this key; none when there is no such array.
const json::Array& list_at(const json::Value& record, std::string_view key) {
    // Static, because a reference to it is returned and has to outlive the call.
    static const json::Array none;
    const json::Array* elements = record.find<json::Array>(key);
    return elements != nullptr ? *elements : none;
}

// The result points into the record. Deleting this overload stops a call such as
// list_at(read_value(file), key) from compiling, which would leave a dangling reference.
const json::Array& list_at(json::Value&& temporary, std::string_view key) = delete;

std::string text_of(const json::Value& value) {
    const std::string* text = value.get<std::string>();
    return text != nullptr ? *text : "";
}

std::string target_in_servers_pack(const json::Value& file) {
    const std::string path = file.text_at("path");
    return path.empty() ? "mods/" + file.text_at("filename") : path;
}

std::string game_text(const std::string& version, std::string_view loader) {
    return version + " " + std::string(loader);
}

} // namespace

Records::Records(const fs::path& data_dir, const fs::path& game_dir,
                 const std::vector<std::string>& profile_ids)
    : data_dir_(data_dir), profile_ids_(profile_ids) {
    // Modpack claims are entered before those of packs and profiles, and owners_of() lists owners
    // in that order.
    read_modpacks(game_dir);
    read_packs(data_dir, game_dir, profile_ids);
    for (const std::string& id : profile_ids) {
        const fs::path own_folder = data_dir / "profiles" / id;
        const json::Value required = read_value(own_folder / "torvane_required.json");
        if (const json::Array* names = required.get<json::Array>()) {
            for (const json::Value& name : *names) add("mods/" + text_of(name), {Owner::Kind::mandatory});
        }
        const json::Value notes = read_value(own_folder / "torvane_required_game.json");
        for (const json::Value& name : list_at(notes, "offered")) offered_.insert("mods/" + text_of(name));
        for (const json::Value& name : list_at(notes, "laidThere"))
            laid_there_.insert("mods/" + text_of(name));
    }
}

void Records::add(const std::string& path, Owner owner, const std::string& hash) {
    const std::string name = name_of(path);
    // "mods/a.jar.disabled" is filed under "mods/a.jar" with the claim marked as off. Outside the
    // content folders name_of() changes nothing, so such a claim is never off.
    claims_[name].push_back({std::move(owner), published_digest(hash), name != path});
}

void Records::read_modpacks(const fs::path& game_dir) {
    const json::Value maker = read_value(game_dir / "torvane_pack.json");
    for (const json::Value& mod : list_at(maker, "mods"))
        add("mods/" + std::string(trim(mod.text_at("fileName"))), {Owner::Kind::modpack},
            mod.text_at("fileHash"));
    for (const json::Value& file : list_at(maker, "files")) {
        const std::string path = file.text_at("path");
        // A blank path falls back to the file name. Where safe_relative_path() yields nothing, the
        // claim lands under the empty name instead of a file's.
        add(safe_relative_path(trim(path).empty() ? file.text_at("fileName") : path).value_or(""),
            {Owner::Kind::modpack}, file.text_at("fileHash"));
    }
    const json::Value visited = read_value(game_dir / servers_pack_file);
    for (const json::Value& file : list_at(visited, "files")) visited_.insert(target_in_servers_pack(file));
    const json::Value platform = read_value(game_dir / "modpack_source.json");
    for (const json::Value& path : list_at(platform, "managedPaths"))
        add(safe_relative_path(text_of(path)).value_or(""), {Owner::Kind::modpack});
}

void Records::read_packs(const fs::path& data_dir, const fs::path& game_dir,
                         const std::vector<std::string>& profile_ids) {
    const json::Value packs = read_value(data_dir / "sync-packs.json");
    for (const json::Value& pack : list_at(packs, "packs")) {
        const std::string id = pack.text_at("id");
        // Kept even for packs that are skipped below, since comes_before() ranks by the place in
        // this list.
        pack_ids_.push_back(id);
        const auto is_linked = [&](const json::Value& profile) {
            return std::ranges::count(profile_ids, text_of(profile)) > 0;
        };
        // A pack may also have been applied to a folder in which no profile plays.
        if (!profile_ids.empty() && std::ranges::none_of(list_at(pack, "profileIds"), is_linked)) continue;
        const json::Value placed = read_value(game_dir / (".torvane-pack-" + id + ".json"));
        if (const json::Object* files = placed.get<json::Object>()) {
            for (const auto& [path, hash] : *files) add(path, {Owner::Kind::pack, id}, text_of(hash));
        }
    }
}

const std::string& Records::game() const {
    // Read once and then kept, also when several threads ask. The set sorts the games and drops
    // duplicates: two profiles with "1.21 fabric" and one with "1.20.1 fabric" give "1.20.1
    // fabric, 1.21 fabric".
    std::call_once(game_is_read_, [&] {
        std::set<std::string> games;
        const json::Value profiles = read_value(data_dir_ / "profiles.json");
        for (const json::Value& profile : list_at(profiles, "profiles")) {
            const std::string id = profile.text_at("id");
            if (std::ranges::count(profile_ids_, id) == 0) continue;
            const auto expected = expected_games_.find(id);
            games.insert(expected != expected_games_.end()
                             ? expected->second
                             : game_text(profile.text_at("version"), profile.text_at("loader")));
        }
        game_ = join({games.begin(), games.end()}, ", ");
    });
    return game_;
}

// One game in common is enough. The parts are trimmed because game() joins them with a blank after
// the comma.
bool Records::is_still_played(std::string_view games) const {
    const std::vector<std::string_view> now = split(game(), ',');
    return !games.empty() && std::ranges::any_of(split(games, ','), [&](std::string_view one) {
        return std::ranges::any_of(now, [&](std::string_view other) { return trim(one) == trim(other); });
    });
}

// Has to be called before the first game(), whose answer is kept; a later call changes nothing. It
// replaces what "profiles.json" says of a profile, but adds none that is not listed there.
void Records::expect_game(const std::string& profile_id, const std::string& version,
                          std::string_view loader) {
    expected_games_[profile_id] = game_text(version, loader);
}

bool Records::is_a_servers(const std::string& path) const { return visited_.contains(name_of(path)); }

bool Records::are_listed_together(const std::string& path, const std::string& other) const {
    return (is_a_servers(path) && is_a_servers(other)) ||
           (is_named_by(Owner::Kind::modpack, path) && is_named_by(Owner::Kind::modpack, other));
}

bool Records::is_offered(const std::string& path) const { return offered_.contains(name_of(path)); }

bool Records::is_nobodys(const std::string& path) const {
    return owners_of(path).empty() && !is_a_servers(path) && !is_offered(path);
}

bool Records::is_only_the_makers(const std::string& path) const {
    // An offered file that nobody claims counts only under its switched-on name;
    // "mods/a.jar.disabled" gives false.
    if (is_offered(path) && owners_of(path).empty()) return path == name_of(path);
    return is_named_by(Owner::Kind::mandatory, path) && !laid_there_.contains(name_of(path));
}

std::vector<Owner> Records::owners_of(const std::string& path, const Digests& content) const {
    std::vector<Owner> owners;
    const auto found = claims_.find(name_of(path));
    if (found == claims_.end()) return owners;
    for (const Claim& claim : found->second) {
        // Only digests known to differ rule a claim out; where they can't be compared, it counts.
        // An owner who claims the file twice, as a modpack with two lists may, is returned once.
        if (are_equal(claim.digests, content).value_or(true) && std::ranges::count(owners, claim.owner) == 0)
            owners.push_back(claim.owner);
    }
    return owners;
}

bool Records::is_named_by(Owner::Kind kind, const std::string& path) const {
    return std::ranges::count(owners_of(path), kind, &Owner::kind) > 0;
}

std::optional<bool> Records::is_off_in_modpack(const std::string& path) const {
    const auto found = claims_.find(name_of(path));
    if (found == claims_.end()) return std::nullopt;
    for (const Claim& claim : found->second) {
        // The first modpack claim decides, so an entry of "torvane_pack.json" wins over one of
        // "modpack_source.json". No value means that no modpack names the file, which is not the
        // same as switched on.
        if (claim.owner.kind == Owner::Kind::modpack) return claim.is_off;
    }
    return std::nullopt;
}

bool Records::comes_before(const std::string& pack_id, const std::string& other_id) const {
    // An unknown id is found at the end and so comes after all known ones. Two equal or two
    // unknown ids give false.
    return std::ranges::find(pack_ids_, pack_id) < std::ranges::find(pack_ids_, other_id);
}

std::optional<std::string> servers_pack_without(const fs::path& game_dir,
                                                const std::set<std::string>& names) {
    json::Value pack = read_value(game_dir / servers_pack_file);
    // A copy, so that the record keeps its other keys and only "files" is replaced. When no entry
    // matches, there is no result and the caller has nothing to write.
    json::Array left = list_at(pack, "files");
    if (std::erase_if(
            left, [&](const json::Value& file) { return names.contains(target_in_servers_pack(file)); }) == 0)
        return std::nullopt;
    pack["files"] = std::move(left);
    return json::write_compact_json(pack);
}

} // namespace ownership
