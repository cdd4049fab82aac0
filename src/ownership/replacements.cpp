/*
 * Keeps the notes on which content file took another's place, and answers from them who the
 * successor is, what it replaced and whether the player had the replaced one. The constructor
 * drops the notes that no longer hold; note, pass_on and take_back then change the list. A
 * replaced file is matched by name and, as far as both sides know them, by digests, a successor by
 * its name alone.
 */
#include "ownership/replacements.h"

#include "core/text/text.h"
#include "ownership/paths.h"

#include <algorithm>
#include <map>

namespace ownership {

Digests published_digest(std::string_view hexadecimal) {
    const std::string digest = to_lower_ascii(trim(hexadecimal));
    Digests digests;
    if (digest.size() == 40) digests.sha1 = digest;
    if (digest.size() == 64) digests.sha256 = digest;
    if (digest.size() == 128) digests.sha512 = digest;
    return digests;
}

// Compares only the kinds that both sides have, and one mismatch settles the answer: with equal
// sha1 and different sha512 the result is false, and with only sha1 here and only sha256 there it
// is nothing. Callers must choose what nothing means.
std::optional<bool> are_equal(const Digests& left, const Digests& right) {
    std::optional<bool> equal;
    for (const auto kind : {&Digests::sha1, &Digests::sha256, &Digests::sha512}) {
        if (!(left.*kind).empty() && !(right.*kind).empty())
            equal = equal.value_or(true) && equal_ignoring_ascii_case(left.*kind, right.*kind);
    }
    return equal;
}

bool Replacement::is_of(const std::string& name, const Digests& content) const {
    return path == name && are_equal(digests(), content).value_or(true);
}

Replacements::Replacements(std::vector<Replacement> stored,
                           const std::function<bool(const std::string& name)>& is_there)
    : notes_(std::move(stored)) {
    std::map<std::string, bool> there; // many notes name one successor
    const auto has_successor = [&](const Replacement& note) {
        const auto [known, is_new] = there.try_emplace(note.by);
        if (is_new) known->second = is_there(note.by);
        return known->second;
    };
    // A stranger's archive may have brought them, and what is replaced may come back to its path.
    std::erase_if(notes_, [&](const Replacement& note) {
        return !is_content(note.path) || !is_content(note.by) || !has_successor(note);
    });
}

void Replacements::note(Replacement fresh) {
    std::erase_if(notes_, [&](const Replacement& known) {
        // A note for one audience doesn't displace one for another, so a file may be replaced for
        // everybody and for one pack at once.
        return known.onlyFor == fresh.onlyFor && known.is_of(fresh.path, fresh.digests());
    });
    notes_.push_back(std::move(fresh));
}

void Replacements::pass_on(const std::string& from, const std::string& to, bool is_players,
                           const std::string& game, bool is_off) {
    for (Replacement& note : notes_) {
        if (note.by != from) continue;
        note.by = to;
        note.isPlayers = is_players;
        // Once set, this stays set along the whole chain, while playersGame below is only renewed
        // where one was there: a file the player never had doesn't become one he had.
        note.wasOff |= is_off;
        if (!note.playersGame.empty()) note.playersGame = game;
    }
}

std::string Replacements::successor_of(const std::string& name, const Digests& digests) const {
    const auto found = std::ranges::find_if(notes_, [&](const Replacement& note) {
        return note.onlyFor == for_everybody && note.is_of(name, digests);
    });
    return found != notes_.end() ? found->by : "";
}

bool Replacements::was_the_players(const std::string& name, const Digests& digests) const {
    return std::ranges::any_of(notes_, [&](const Replacement& note) {
        return note.onlyFor == for_everybody && note.is_of(name, digests) && !note.playersGame.empty();
    });
}

void Replacements::take_back(const std::string& name, const Digests& digests, bool is_players) {
    for (Replacement& note : notes_) {
        if (note.by == name) note.isPlayers = is_players;
    }
    // Unlike the queries, this heeds no onlyFor: a file that lies there again is replaced for
    // nobody.
    std::erase_if(notes_, [&](const Replacement& note) { return note.is_of(name, digests); });
}

std::vector<Replacement> Replacements::replaced_by(const std::string& name) const {
    std::vector<Replacement> replaced;
    std::ranges::copy_if(notes_, std::back_inserter(replaced), [&](const Replacement& note) {
        return note.onlyFor == for_everybody && note.by == name;
    });
    return replaced;
}

std::string Replacements::players_game_of(const std::string& name) const {
    for (const Replacement& note : notes_) {
        if (note.onlyFor == for_everybody && note.by == name && !note.playersGame.empty())
            return note.playersGame;
    }
    return {};
}

} // namespace ownership
