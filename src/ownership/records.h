// Whose the files of a game directory are, as the records of all rooms tell it. Each room writes its own
// record; here they are only read:
//
//     torvane_pack.json            the maker's modpack
//     modpack_source.json          a modpack of Modrinth or CurseForge
//     .torvane-pack-<id>.json      one of the player's packs, as long as it is linked to a profile here
//     torvane_required.json        the mandatory mods, in the own folder of each profile that plays here
//
// The content index, a server's pack (.torvane/server-pack.json) and the mods that the maker only offers
// (torvane_required_game.json) hold no file back. They only tell that it is no build of the player's. A
// server's pack names only what nobody else has brought since, and those of the modpack's that the player had
// changed, so that the next server takes all of it away.
#pragma once

#include "core/crypto/running_digests.h"
#include "ownership/paths.h"

#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace ownership {

inline constexpr const char* servers_pack_file = ".torvane/server-pack.json"; // in a game directory

struct Owner {
    enum class Kind { modpack, pack, mandatory };
    Kind kind;
    std::string pack_id = {}; // of one of the player's packs
    bool operator==(const Owner&) const = default;
};

class Records {
public:
    /// Reads them all. One that is missing or damaged names nothing.
    Records(const std::filesystem::path& data_dir, const std::filesystem::path& game_dir,
            const std::vector<std::string>& profile_ids);

    /// Of the file at this path in the game directory, whether it is switched on or off. Who has recorded
    /// another content than this is left out.
    std::vector<Owner> owners_of(const std::string& path, const Digests& content = {}) const;
    bool is_named_by(Owner::Kind kind, const std::string& path) const;
    /// Whether the profile's modpack has named it as switched off; nothing when it hasn't named it.
    std::optional<bool> is_off_in_modpack(const std::string& path) const;
    /// Whether a server or a friend's world has brought it.
    bool is_a_servers(const std::string& path) const;
    /// Whether the maker has brought it, who only offers it.
    bool is_offered(const std::string& path) const;
    /// But the player's: no record tells who has brought it.
    bool is_nobodys(const std::string& path) const;
    /// Whether the profile's modpack has brought both, or a server.
    bool are_listed_together(const std::string& path, const std::string& other) const;
    /// Whether it is mandatory, and hadn't lain there before, or only offered, switched on and nobody
    /// else's. Such a mod doesn't leave with the profile: each gets its own.
    bool is_only_the_makers(const std::string& path) const;
    /// Which game is played there, such as "1.20.4 fabric"; empty when no profile does. Read once.
    const std::string& game() const;
    /// Whether one of these, as game() told them once, still is. Several profiles may play there.
    bool is_still_played(std::string_view games) const;
    /// Before the first game(): it tells that this profile plays another one already.
    void expect_game(const std::string& profile_id, const std::string& version, std::string_view loader);
    /// Whether the first pack stands before the second in the player's list.
    bool comes_before(const std::string& pack_id, const std::string& other_id) const;

private:
    void add(const std::string& path, Owner owner, const std::string& hash = {});
    void read_modpacks(const std::filesystem::path& game_dir);
    void read_packs(const std::filesystem::path& data_dir, const std::filesystem::path& game_dir,
                    const std::vector<std::string>& profile_ids);

    std::filesystem::path data_dir_;
    std::vector<std::string> profile_ids_;
    struct Claim {
        Owner owner;
        Digests digests; // as far as the record tells what it has placed
        bool is_off;
    };
    std::map<std::string, std::vector<Claim>> claims_; // by path, without ".disabled"
    std::set<std::string> visited_, offered_, laid_there_;
    std::vector<std::string> pack_ids_;                 // in the order of the player's list
    std::map<std::string, std::string> expected_games_; // by profile
    mutable std::once_flag game_is_read_;
    mutable std::string game_;
};

/// The record of the server's pack without these files; nothing when it names none of them.
std::optional<std::string> servers_pack_without(const std::filesystem::path& game_dir,
                                                const std::set<std::string>& names);

} // namespace ownership
