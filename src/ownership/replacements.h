// .torvane/replaced-files.json: which mod, resource pack or shader pack took whose place. So nobody brings
// the replaced one again as long as the other is there, and what stands for a mod of the player's isn't taken
// from him.
#pragma once

#include "core/crypto/running_digests.h"
#include "core/json/records.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace ownership {

/// A digest as services publish it: its length tells its kind. One of another length tells nothing.
Digests published_digest(std::string_view hexadecimal);
/// Nothing when they have no kind in common.
std::optional<bool> are_equal(const Digests& left, const Digests& right);

/// The file at `path` was replaced by the one at `by`. As long as that is there, whoever would bring the
/// replaced one again finds its place taken. Both paths are names, see name_of. What follows from some notes:
///
///     a-1 by a-2, isPlayers               The player has updated the modpack's. When it drops a-1, a-2 goes.
///     a-1 by a-2, playersGame             He had a-1. When the modpack drops a-2, that stays. After a world
///                                         with a-2, a-1 comes back.
///     a-1 by a-2, isPlayers, playersGame  He had the mod before the modpack brought a-1. His a-2 stays.
///     a-1 by a-1, and then a-2 by a-1     A world has brought what he had updated. After it, a-2 is back.
///     a-1 by a-1, isPlayers, playersGame  He has installed what a pack's record still names. It stays his.
///     a-1 by a-2, onlyFor "mandatory"     The maker's found its place taken. A pack may still bring a-1.
struct Replacement {
    std::string path, by;
    std::string sha1, sha256, sha512;
    std::string onlyFor = {}; // for_everybody, or for whom alone the place is taken: the file never lay there
    bool isPlayers = false;   // the one at `by`, though a record may name a file that was called alike
    std::string playersGame = {}; // the player had the mod before: in this game the one at `by` stays his
    bool wasOff = false;          // and comes back so

    Digests digests() const { return {0, sha1, sha256, sha512}; }
    /// Whether this file was replaced. One of unknown content is told by its name alone.
    bool is_of(const std::string& name, const Digests& content) const;
    bool operator==(const Replacement&) const = default;
};

// Whom `onlyFor` names.
inline const std::string for_everybody;
inline const std::string for_the_mandatory = "mandatory";
inline const std::string for_whoever_brings_both = "whoever brings both"; // two files that are one mod
inline std::string for_pack(const std::string& id) { return "pack " + id; }

class Replacements {
public:
    Replacements() = default;
    /// Of which the successor is there. Notes on anything but content are nobody's, and left out.
    Replacements(std::vector<Replacement> stored,
                 const std::function<bool(const std::string& name)>& is_there);

    const std::vector<Replacement>& all() const { return notes_; }
    bool operator==(const Replacements&) const = default;

    /// Takes the place of an earlier note on the same file.
    void note(Replacement fresh);
    /// Whatever the file at `from` stood for, the one at `to` stands for now; for the player's, in this game.
    /// When `is_off`, that comes back switched off.
    void pass_on(const std::string& from, const std::string& to, bool is_players, const std::string& game,
                 bool is_off);
    /// Whether this file was replaced, and the player had it.
    bool was_the_players(const std::string& name, const Digests& digests) const;
    /// What has taken the place of this file; empty when nothing has.
    std::string successor_of(const std::string& name, const Digests& digests) const;
    /// This file is there again, and the player's if `is_players`.
    void take_back(const std::string& name, const Digests& digests, bool is_players);

    /// What the file took the place of, itself or through others between.
    std::vector<Replacement> replaced_by(const std::string& name) const;
    /// In which game the file stands for a mod that the player had; empty when it doesn't.
    std::string players_game_of(const std::string& name) const;

private:
    std::vector<Replacement> notes_;
};

} // namespace ownership

template <>
struct json::Describe<ownership::Replacement> {
    using R = ownership::Replacement;
    static constexpr Field fields[] = {
        field<&R::path>(),
        field<&R::by>(),
        field<&R::sha1>(),
        field<&R::sha256>(),
        field<&R::sha512>(),
        field<&R::onlyFor>().defaulted(),
        field<&R::isPlayers>().defaulted(),
        field<&R::playersGame>().defaulted().left_out_when_empty(),
        field<&R::wasOff>().defaulted(),
    };
    static constexpr Info info{"Replacement", fields};
};
