// What has to change in a directory for some files to come and others to go.
#include "core/files/folders.h"
#include "core/tasks/tasks.h"
#include "core/text/text.h"
#include "ownership/meeting.h"
#include "ownership/mod_ids.h"
#include "platform/foundation.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace ownership {
namespace {

using Kind = Bringer::Kind;

fs::path source_of(const Arrival& arrival) {
    if (const auto* move = std::get_if<FileChange::MoveOf>(&arrival.content)) return move->source;
    if (const auto* copy = std::get_if<FileChange::CopyOf>(&arrival.content)) return copy->source;
    return {};
}

/// The one that a platform is asked by, where it is known.
std::string published(const Digests& digests) {
    return !digests.sha512.empty() ? digests.sha512 : !digests.sha1.empty() ? digests.sha1 : digests.sha256;
}

} // namespace

/// First all departures, then all arrivals, then finish().
class GameFiles::Planning {
public:
    Planning(GameFiles& files, const Bringer& bringer, const std::vector<Arrival>& arrivals,
             const std::stop_token& stop)
        : files_(files), bringer_(bringer), stop_(stop), change_{.in = &files} {
        {
            const std::lock_guard lock(files.mutex_);
            notes_ = files.replacements();
        }
        for (const Arrival& arrival : arrivals) {
            arriving_.insert(name_of(arrival.path));
            if (bringer_of(arrival).kind == Kind::undo)
                coming_back_.emplace(name_of(arrival.path), arrival.digests);
        }
    }

    void take_away(const Departure& departure) {
        const std::string name = name_of(departure.path);
        if (is_kept_out(bringer_, name)) return;
        if (bringer_.kind == Kind::modpack) take_updates_away(name, departure.digests);
        if (stays_the_players(name)) return;
        const bool is_servers = bringer_.kind == Kind::server && files_.records_.is_a_servers(name);
        const bool is_named =
            !gives_place_back(name) && !is_servers && files_.belongs_to_another(bringer_, name);
        for (const std::string& path : std::set{name, switched_off(name)}) {
            std::error_code missing;
            if (!fs::is_regular_file(fs::symlink_status(files_.game_dir / path, missing))) continue;
            const WantedDigests kinds = departure.digests.kinds();
            const bool is_told = kinds.any();
            if (is_told && are_equal(digests_of(path, kinds), departure.digests) != true) continue;
            // The other one may mean another file, which doesn't lie here any more.
            if (is_named && (!is_told || files_.belongs_to_another(bringer_, path, digests_of(path))))
                continue;
            leaving_.insert(path);
        }
    }

    /// With what the jar says of itself.
    void add(Arrival arrival, const std::set<std::string>& mod_ids) {
        const Bringer by = bringer_of(arrival);
        const std::string name = name_of(arrival.path);
        std::optional<Fate> fate = files_.fate_by_name(by, arrival, stop_);
        const bool leaves = leaving_.contains(name) || leaving_.contains(switched_off(name));
        // What comes back does, though the same file lies there and leaves.
        if (fate == Fate::is_there && arrival.comes_back && leaves) fate.reset();
        if (fate == Fate::place_taken) {
            if (by.kind == Kind::modpack) switch_update_of(arrival);
            return tell(*fate, "");
        }
        if (arrival.comes_back && (targets_.contains(name) || is_replaced_again(arrival)))
            return tell(Fate::place_taken, "");
        const std::lock_guard lock(files_.mutex_);
        if (files_.together_.contains(name) || arrival.comes_back) {
            for (const std::string& id : mod_ids) {
                const auto first = by_mod_id_.find(id);
                if (first != by_mod_id_.end() && !files_.lie_side_by_side(first->second, name))
                    return take_no_place(by, arrival, first->second);
            }
        }
        if (fate == Fate::is_there) {
            return leaves && files_.together_.contains(name) ? tell(Fate::place_taken, "")
                                                             : keep(by, arrival, mod_ids);
        }
        if (!is_content(name)) return place(by, std::move(arrival), {});
        // What comes back finds the place of what leaves free.
        std::set<std::string> copies;
        if (arrival.comes_back) copies = switched_off_copies_of(arrival);
        const Meeting meeting = files_.meet(by, arrival, mod_ids, stop_, [&](const std::string& path) {
            return (by.kind == Kind::undo && leaving_.contains(path)) || copies.contains(path);
        });
        if (meeting.fate == Fate::place_taken) return take_no_place(by, arrival, name_of(meeting.taken_by));
        leaving_.merge(copies);
        for (const std::string& id : mod_ids) by_mod_id_.emplace(id, name);
        place(by, std::move(arrival), meeting.replaced);
    }

    Change finish() {
        for (const std::string& path : leaving_) {
            if (!is_target(path)) change(path, FileChange::Removal{});
        }
        // Old notes would count again when somebody brings their successor.
        if (notes_ != *files_.replacements_ || files_.has_old_notes_)
            change(replacements_file, FileChange::Bytes{json::write_pretty_json(notes_.all())});
        if (!no_longer_servers_.empty()) {
            if (const auto left = servers_pack_without(files_.game_dir, no_longer_servers_))
                change(servers_pack_file, FileChange::Bytes{*left});
        }
        change_.replacements = std::move(notes_);
        return std::move(change_);
    }

private:
    void tell(Fate fate, std::string path) {
        change_.fates.push_back(fate);
        change_.paths.push_back(std::move(path));
    }

    /// The versions that the player has taken from the list since the modpack brought this one.
    void take_updates_away(const std::string& name, const Digests& digests) {
        for (const Replacement& note : notes_.all()) {
            if (!note.isPlayers || !note.is_of(name, digests) || arriving_.contains(note.by) ||
                stays_the_players(note.by) || files_.belongs_to_another(bringer_, note.by))
                continue;
            const std::lock_guard lock(files_.mutex_);
            // Of two versions that the modpack had, it may still have the other.
            if (std::ranges::any_of(notes_.replaced_by(note.by), [&](const Replacement& other) {
                    return other.path != name && files_.together_.contains(other.path);
                }))
                continue;
            for (const std::string& path : {note.by, switched_off(note.by)}) {
                // Else it is a build of his own, to which he has given the name.
                if (path_exists(files_.game_dir / path, Links::followed) && files_.is_indexed(path, stop_))
                    leaving_.insert(path);
            }
        }
    }

    void take_no_place(const Bringer& by, const Arrival& arrival, const std::string& taken_by) {
        const std::string name = name_of(arrival.path);
        const std::string successor = notes_.successor_of(name, arrival.digests);
        if (arrival.comes_back && successor != taken_by) pass_on(successor, taken_by, false);
        const std::string whom = files_.comes_first(taken_by, name) ? for_whoever_brings_both : tag_of(by);
        if (whom != for_everybody)
            notes_.note(
                {name, taken_by, arrival.digests.sha1, arrival.digests.sha256, arrival.digests.sha512, whom});
        tell(Fate::place_taken, "");
    }

    /// The file needs no placing, but it may not be alone.
    void keep(const Bringer& by, const Arrival& arrival, const std::set<std::string>& mod_ids) {
        const std::string name = name_of(arrival.path);
        // Another may lie there under its name, while it is switched off.
        const bool is_on =
            path_exists(files_.game_dir / name, Links::followed) &&
            (!path_exists(files_.game_dir / switched_off(name), Links::followed) ||
             are_equal(digests_of(name, arrival.digests.kinds()), arrival.digests).value_or(true));
        const std::string path = is_on ? name : switched_off(name);
        const std::vector<Other> others =
            files_.meet(by, arrival, mod_ids, stop_, [&](const std::string& other) { return other == path; })
                .replaced;
        enter(arrival);
        take_over(by, name);
        if (by.kind == Kind::player)
            give_to_the_player(arrival, !others.empty() && files_.records_.is_nobodys(name) &&
                                            files_.replacements_->replaced_by(name).empty());
        // What is switched off displaces nothing that runs.
        const bool stays_off = !is_on && std::ranges::any_of(others, &Other::is_on);
        // Switched as it would be if it came now.
        std::vector<Other> all = others;
        all.emplace_back().path = path;
        const std::string wanted = comes_switched_off(by, arrival, all) ? switched_off(name) : name;
        if (!stays_off && leaves_switched_off(by.kind) && switch_to(wanted, path)) {
            change_.placed.emplace_back(files_.game_dir / wanted, arrival.digests);
            tell(Fate::is_there, wanted);
        } else {
            tell(Fate::is_there, path);
            add_target(path);
        }
        if (stays_off) return;
        for (const Other& other : others) replace(by, other, name);
    }

    /// Both paths are one file's.
    bool switch_to(const std::string& target, const std::string& path) {
        if (target == path || path_exists(files_.game_dir / target, Links::not_followed)) return false;
        rely_on(path);
        leaving_.insert(path);
        change(target, FileChange::CopyOf{files_.game_dir / path});
        add_target(target);
        return true;
    }

    /// The player has a newer version than the modpack lists, which the author has switched on or off.
    void switch_update_of(const Arrival& arrival) {
        const std::string name = name_of(arrival.path);
        const std::string update = notes_.successor_of(name, arrival.digests);
        const bool is_off = arrival.path != name;
        if (update.empty() || files_.records_.is_off_in_modpack(name) != !is_off ||
            !files_.updates_modpack(update))
            return;
        const bool is_on = path_exists(files_.game_dir / update, Links::followed);
        const std::string path = is_on ? update : switched_off(update);
        if (is_as_the_modpack_had_it(path)) switch_to(is_off ? switched_off(update) : update, path);
    }

    /// Switched on or off: then its next release decides. Else the player has.
    bool is_as_the_modpack_had_it(const std::string& path) const {
        if (!notes_.players_game_of(name_of(path)).empty()) return false; // his before the modpack had it
        std::vector<std::string> names{name_of(path)};
        // He may have updated it.
        for (const Replacement& replaced : notes_.replaced_by(names.front())) names.push_back(replaced.path);
        const std::optional<bool> is_off = is_off_at_home(path);
        return std::ranges::any_of(names, [&](const std::string& name) {
            return files_.records_.is_off_in_modpack(name) == is_off;
        });
    }

    /// Whether the player has it switched off. A server's file counts as what it stands for, and not at all
    /// when that is nothing, unless somebody has just brought it anew.
    std::optional<bool> is_off_at_home(const std::string& path) const {
        const bool is_off = path.ends_with(disabled_ending);
        if (!files_.records_.is_a_servers(path)) return is_off;
        const std::vector<Replacement> replaced = files_.replacements_->replaced_by(name_of(path));
        if (replaced.empty())
            return files_.brought_.contains(name_of(path)) ? std::optional(is_off) : std::nullopt;
        return is_off || replaced.back().wasOff;
    }

    bool comes_switched_off(const Bringer& by, const Arrival& arrival, std::vector<Other> others) const {
        std::erase_if(others, [&](const Other& other) { return !is_off_at_home(other.path); });
        const bool is_named_so =
            others.empty() || by.kind == Kind::undo ||
            (by.kind == Kind::modpack && std::ranges::all_of(others, [&](const Other& other) {
                 return is_as_the_modpack_had_it(other.path);
             }));
        if (is_named_so) return arrival.path != name_of(arrival.path);
        return leaves_switched_off(by.kind) &&
               std::ranges::all_of(others, [&](const Other& other) { return *is_off_at_home(other.path); });
    }

    /// He has installed it. Where a record names it, or another version beside it, only a note keeps it his.
    void give_to_the_player(const Arrival& arrival, bool needs_note) {
        const std::string name = name_of(arrival.path);
        const Digests& digests = arrival.digests;
        const bool has_note =
            notes_.successor_of(name, digests) == name && notes_.was_the_players(name, digests);
        notes_.take_back(name, digests, true);
        if (needs_note || has_note)
            notes_.note(
                {name, name, digests.sha1, digests.sha256, digests.sha512, for_everybody, true, game()});
    }

    /// What somebody else brings, too, is no longer the server's, and stays when the next one doesn't want
    /// it.
    void take_over(const Bringer& by, const std::string& name) {
        if (by.kind != Kind::server && by.kind != Kind::undo && files_.records_.is_a_servers(name))
            no_longer_servers_.insert(name);
    }

    void place(const Bringer& by, Arrival arrival, const std::vector<Other>& others) {
        const std::string name = name_of(arrival.path);
        const bool is_off = comes_switched_off(by, arrival, others);
        const std::string target = is_off ? switched_off(name) : name;
        tell(Fate::comes, target);
        add_target(target);
        take_over(by, name);
        if (is_content(name)) {
            rely_on(name);
            rely_on(switched_off(name));
            const std::string successor = notes_.successor_of(name, arrival.digests);
            // What he had updated is there again, but not by him: his update is to come back. And what he had
            // himself stays his when that one drops it.
            const bool stays_noted = by.kind == Kind::server || by.kind == Kind::pack ||
                                     (by.kind != Kind::undo && by.kind != Kind::player &&
                                      notes_.was_the_players(name, arrival.digests));
            if (!stays_noted) notes_.take_back(name, arrival.digests, false);
            if (by.kind == Kind::undo && !successor.empty()) give_back(name, successor);
        }
        for (const Other& other : others) replace(by, other, name);
        // A pack that has no place for it any more may still name it.
        if (by.kind == Kind::player)
            give_to_the_player(arrival, others.empty() && files_.is_named_by(Owner::Kind::pack, name));
        enter(arrival);
        change_.placed.emplace_back(files_.game_dir / target, arrival.digests);
        change(target, std::move(arrival.content));
    }

    void replace(const Bringer& by, const Other& other, const std::string& successor) {
        if (!replaced_.insert(other.path).second) return; // by another that comes beside this one
        rely_on(other.path);
        const std::string name = name_of(other.path);
        // One of the player's that is switched off already stays, unless it has the new file's name. A
        // server's guest loads nothing that is.
        const bool is_servers = by.kind == Kind::server;
        if (!other.is_on() && name != successor && (other.is_own_build || (is_servers && other.is_nobodys)))
            return;
        if (other.is_own_build) {
            const std::string off = free_name_for(name, successor);
            change(off, FileChange::CopyOf{files_.game_dir / other.path});
        }
        const bool is_players = by.kind == Kind::player;
        // As it was before this change, which may bring back what `other` had replaced.
        const Replacements& before = *files_.replacements_;
        const std::vector<Replacement> had = before.replaced_by(name);
        // Else it only updates the modpack's.
        const bool is_his = (other.is_on() || is_servers) && (other.is_nobodys || other.was_laid_there) &&
                            std::ranges::none_of(had, [&](const Replacement& replaced) {
                                return files_.is_named_by(Owner::Kind::modpack, replaced.path);
                            });
        const std::string players_game = is_his || !before.players_game_of(name).empty() ? game() : "";
        // He has switched off what a server had brought, and so what it stands for.
        pass_on(name, successor, is_players, other.is_a_servers && !other.is_on());
        if (!is_next_version(by, other) && !other.is_a_servers) {
            const Digests digests = digests_of(other.path);
            // A build of his that was only switched off has been noted already. By itself only to be his.
            const std::string noted = before.successor_of(name, digests);
            if (other.is_on() || noted.empty() || noted == name)
                notes_.note({name, successor, digests.sha1, digests.sha256, digests.sha512, for_everybody,
                             is_players, players_game, is_servers && !other.is_on()});
        }
        leaving_.insert(other.path);
    }

    void pass_on(const std::string& from, const std::string& to, bool is_players, bool is_off = false) {
        const bool was_the_players = !notes_.players_game_of(from).empty();
        notes_.pass_on(from, to, is_players, was_the_players ? game() : "", is_off);
    }

    /// Of a modpack's own file. Nobody else would bring the old one again.
    static bool is_next_version(const Bringer& by, const Other& other) {
        return by.kind == Kind::modpack && !other.owners.empty() && !other.is_a_servers &&
               !other.is_offered && std::ranges::all_of(other.owners, [](const Owner& owner) {
                   return owner.kind == Owner::Kind::modpack;
               });
    }

    /// What the player's own build is called from now on.
    std::string free_name_for(const std::string& name, const std::string& taken) {
        const std::size_t dot = name.rfind('.');
        for (int number = 1;; ++number) {
            const std::string numbered =
                number == 1 ? name
                            : name.substr(0, dot) + " (" + std::to_string(number) + ")" + name.substr(dot);
            const std::string off = switched_off(numbered);
            if (numbered == taken || path_exists(files_.game_dir / off, Links::not_followed) ||
                (number > 1 && path_exists(files_.game_dir / numbered, Links::not_followed)) ||
                targets_.contains(off))
                continue;
            add_target(off);
            return off;
        }
    }

    // What comes back -----------------------------------------------------------------------------------

    /// What comes back does so as by an undo, whoever sees to it.
    Bringer bringer_of(const Arrival& arrival) const {
        return arrival.comes_back ? Bringer{Kind::undo, bringer_.pack_id} : bringer_;
    }

    /// By what comes now.
    bool is_replaced_again(const Arrival& arrival) const {
        return std::ranges::any_of(notes_.all(), [&](const Replacement& note) {
            return note.onlyFor == for_everybody && note.is_of(name_of(arrival.path), arrival.digests) &&
                   !files_.lie_side_by_side(note.by, note.path) &&
                   (targets_.contains(note.by) || targets_.contains(switched_off(note.by)));
        });
    }

    /// The player's own build was only switched off when it was replaced.
    std::set<std::string> switched_off_copies_of(const Arrival& arrival) const {
        const std::string folder = project_folder(arrival.path);
        std::set<std::string> copies;
        if (folder.empty()) return copies;
        for (const std::string& file : files_.names_in(folder)) {
            const std::string path = folder + "/" + file;
            if (path.ends_with(disabled_ending) &&
                are_equal(digests_of(path, arrival.digests.kinds()), arrival.digests) == true)
                copies.insert(path);
        }
        return copies;
    }

    /// Then it may be taken even from its owner.
    bool gives_place_back(const std::string& name) const {
        if (coming_back_.contains(name)) return true;
        return is_content(name) &&
               std::ranges::any_of(notes_.replaced_by(name), [&](const Replacement& replaced) {
                   const auto file = coming_back_.find(replaced.path);
                   return file != coming_back_.end() &&
                          are_equal(replaced.digests(), file->second).value_or(true);
               });
    }

    void give_back(const std::string& name, const std::string& successor) {
        // What comes back when a server has gone is the player's, though that server had it, too.
        const bool is_players = files_.records_.is_nobodys(name) ||
                                (bringer_.kind == Kind::server && files_.records_.owners_of(name).empty());
        pass_on(successor, name, is_players);
        // Whoever names the successor finds its place taken, as before.
        if (successor == name || !files_.belongs_to_another(bringer_, successor)) return;
        for (const std::string& path : leaving_) {
            if (name_of(path) != successor) continue;
            const Digests digests = digests_of(path);
            if (notes_.successor_of(successor, digests) != name)
                notes_.note({successor, name, digests.sha1, digests.sha256, digests.sha512});
        }
    }

    /// It stands for a mod that the player had, and nothing would be there in its place.
    bool stays_the_players(const std::string& name) {
        if (bringer_.kind == Kind::undo || !is_content(name) || gives_place_back(name)) return false;
        if (bringer_.kind == Kind::server) return !files_.owed_for(name).empty();
        return files_.records_.is_still_played(notes_.players_game_of(name));
    }

    // ---------------------------------------------------------------------------------------------------

    const std::string& game() const { return files_.records_.game(); }

    void enter(const Arrival& arrival) {
        if (!arrival.origin || !is_content(arrival.path)) return;
        ContentIndexEntry entry = *arrival.origin;
        const std::string name = name_of(arrival.path);
        entry.folder = project_folder(arrival.path);
        entry.filename = name.substr(entry.folder.size() + 1);
        entry.digest = published(arrival.digests);
        change_.entries.push_back(std::move(entry));
    }

    void change(const std::string& path, decltype(FileChange::content) content) {
        change_.files.push_back({files_.game_dir / path, std::move(content)});
    }

    void rely_on(const std::string& path) { change_.rely_on(files_.game_dir / path); }

    void add_target(const std::string& path) {
        targets_.insert(path);
        targets_in_lower_case_.emplace(to_lower(path), path);
    }

    /// On some disks two names that differ in case alone are one file.
    bool is_target(const std::string& path) const {
        const auto [begin, end] = targets_in_lower_case_.equal_range(to_lower(path));
        return std::any_of(begin, end, [&](const auto& target) {
            return is_same_file(files_.game_dir / path, files_.game_dir / target.second);
        });
    }

    Digests digests_of(const std::string& path, WantedDigests kinds = all_digests) const {
        try {
            return files_.base_.digests.of(files_.game_dir / path, kinds, stop_);
        } catch (const SystemError&) {
            return {};
        }
    }

    GameFiles& files_;
    const Bringer& bringer_;
    const std::stop_token& stop_;
    Change change_;
    Replacements notes_;
    std::map<std::string, Digests> coming_back_; // by name
    std::set<std::string> arriving_;             // by name
    std::set<std::string> leaving_, replaced_, targets_, no_longer_servers_;
    std::multimap<std::string, std::string> targets_in_lower_case_;
    std::map<std::string, std::string> by_mod_id_; // the names of what is to be placed
};

Change GameFiles::plan(const Bringer& bringer, std::vector<Arrival> arrivals,
                       const std::vector<Departure>& departures, std::stop_token stop) {
    Planning planning(*this, bringer, arrivals, stop);
    for (const Departure& departure : departures) planning.take_away(departure);
    std::vector<std::set<std::string>> mod_ids(arrivals.size());
    run_parallel(arrivals.size(), readings_at_once, stop, [&](std::size_t place, std::stop_token) {
        const fs::path jar = source_of(arrivals[place]);
        if (!jar.empty() && project_folder(arrivals[place].path) == "mods") mod_ids[place] = mod_ids_of(jar);
    });
    for (std::size_t place = 0; place < arrivals.size(); ++place)
        planning.add(std::move(arrivals[place]), mod_ids[place]);
    return planning.finish();
}

} // namespace ownership
