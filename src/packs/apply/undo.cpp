/*
 * Takes an application back with the help of its backup, as far as the present files allow. For
 * each directory a Reversal looks at what lies there and sorts the paths into those that return
 * and those that stay; `plan` then makes a change of the former. The changes of all directories
 * are carried out together, and only after that does `finish` tidy up and the backup learn what is
 * left. The lists for the answer are complete only once `finish` has run, and what stayed can be
 * undone later with the same backup.
 */
#include "packs/apply/undo.h"

#include "core/files/folders.h"
#include "core/text/text.h"
#include "cosmetics/outfits.h"
#include "ownership/game_files.h"
#include "packs/apply/transaction.h"
#include "packs/compare/category_scan.h"
#include "packs/data/data_paths.h"
#include "packs/work_ahead.h"
#include "platform/foundation.h"
#include "profiles/profiles.h"
#include "profiles/worlds.h"

#include <unistd.h>

#include <list>

namespace fs = std::filesystem;

namespace packs {
namespace {

using Lines = std::vector<std::string>;

// File names on Linux may hold bytes that aren't UTF-8, while the answer has to be text.
std::string line_of(const fs::path& path) { return to_valid_utf8(path.native()); }

/// The state of what no application can have left: a file that has grown too large or lies behind a link, a
/// folder, or a file in the place of a folder. It equals no digest.
constexpr const char* unknown = "unknown";

/// What becomes of one game directory.
class Reversal {
public:
    /// Only the given paths are looked at.
    Reversal(const Context& context, const OpenPack& pack, const fs::path& backup, const UndoTarget& target,
             const std::set<std::string>& paths, const OneAtATime::Turn& turns, const std::stop_token& stop)
        : context_(context), target_(target), backup_(backup),
          files_(context.base, target.game, context.profiles.playing_in(target.game), turns),
          undo_{ownership::Bringer::Kind::undo, pack.record.id},
          has_record_(paths.contains(target.ownership.filename())), moved_builds_(find_moved_builds()) {
        std::set<std::string> worlds;
        for (const auto& [path, before] : target.before) {
            if (!paths.contains(path)) continue;
            const std::string world = world_of(path);
            // A world that the application left as it was doesn't get into `worlds`, so nothing is
            // decided about it.
            if (before != after(path) && !world.empty()) worlds.insert(world);
            // What the application left alone matters only as a part of its world.
            if (before != after(path) || !world.empty()) found_.emplace(path, std::nullopt);
        }
        // The order counts. Decisions need the states found here, `keep_moved_builds` takes paths
        // out of `returning_` again, and `check_copies` then reads only the copies that are still
        // needed. Nothing in the game directory has changed if one of these steps throws.
        look(stop);
        for (const auto& [path, found] : found_) {
            if (world_of(path).empty()) decide(path, found);
        }
        for (const std::string& world : worlds) decide_on_world(world, stop);
        keep_moved_builds();
        check_copies(stop);
    }

    /// For ownership::carry_out.
    ownership::Change& plan(const std::stop_token& stop) {
        const ownership::IndexEntries index =
            ownership::ContentIndex(target_.game, context_.base.clock, context_.base.log)
                .load_content_index();
        std::vector<ownership::Arrival> arrivals;
        std::vector<ownership::Departure> departures;
        std::vector<FileChange> of_worlds;
        // With an earlier state H1 and a placed H2, a path gives a departure of H2 and an arrival
        // of H1. A file that the application added gives only a departure, one that it removed
        // only an arrival. Files added to a world are simply removed, without asking GameFiles.
        for (const std::string& path : returning_) {
            const TargetState &before = target_.before.at(path), placed = after(path);
            if (!before && !world_of(path).empty())
                of_worlds.push_back({target_.game / path, FileChange::Removal{}});
            else if (placed)
                departures.push_back({path, {.sha256 = *placed}});
            if (!before) continue;
            ownership::Wanted file{path, {.sha256 = *before}, {}};
            const auto entry = index.find(std::string(ownership::without_disabled(path)));
            // The player's own build gets no origin from the index if it had been moved aside,
            // since the entry under its name can describe the build that took its place.
            if (entry != index.end() && !was_own_build(path)) file.origin = entry->second;
            // The backup names its copies by their digest, so the earlier state is also the file's
            // name there.
            arrivals.push_back({file, FileChange::CopyOf{backup_ / *before}});
        }
        change_ = files_.plan(undo_, arrivals, departures, stop);
        // These are views into the paths of the change's files. They must be used up before files
        // are added to the change or taken out of it below.
        std::set<std::string_view> changing;
        for (const FileChange& file : change_->files)
            changing.insert(ownership::without_disabled(file.target.native()));
        for (const ownership::Departure& placed : departures) {
            const fs::path file = target_.game / placed.path;
            // The file should have gone, having had no earlier state, yet the plan touches it
            // under neither its plain nor its switched-off name. So something else needs it too.
            if (!target_.before.at(placed.path) &&
                !changing.contains(ownership::without_disabled(file.native())))
                shared_.insert(placed.path);
        }
        std::set<std::string> displaced_hashes;
        for (std::size_t place = 0; place < arrivals.size(); ++place) {
            // `fates` has the order of `arrivals`. A file whose place is taken doesn't return, and
            // its digest then serves to find a switched-off copy that must be spared.
            if (change_->fates[place] != ownership::Fate::place_taken) continue;
            displaced_.insert(arrivals[place].path);
            displaced_hashes.insert(arrivals[place].digests.sha256);
        }
        if (!displaced_hashes.empty()) keep_switched_off(displaced_hashes);
        // Added only after `keep_switched_off`, which would otherwise take a world's file with the
        // same content for a switched-off build and keep it.
        change_->files.insert(change_->files.end(), of_worlds.begin(), of_worlds.end());
        rely_on_what_was_found(stop);
        // Added last, so that the record isn't among the files relied on. If the pack had no
        // record before this application, it is removed; otherwise its earlier bytes are written
        // back.
        if (has_record_) {
            FileChange record{target_.ownership, FileChange::Removal{}};
            if (const auto& bytes = target_.previous_ownership)
                record.content = FileChange::Bytes{{bytes->begin(), bytes->end()}};
            change_->files.push_back(std::move(record));
        }
        return *change_;
    }

    /// Once all is carried out.
    void finish() {
        remove_empty_folders();
        // Taken out of the member, so that a second call wouldn't add the outfits again. They are
        // added to the present ones instead of replacing them. If that doesn't succeed, the path
        // counts as changed and stays open for another undo.
        if (const auto outfits = std::exchange(earlier_outfits_, std::nullopt)) {
            cosmetics::Outfits own(context_.settings, context_.base.clock, context_.base.log);
            if (!own.add_from(backup_ / *outfits)) changed_.insert(std::string(shared_outfits_path));
        }
    }

    const TargetState& replaced_options() const { return replaced_options_; }
    const fs::path& game_dir() const { return target_.game; }

    Lines changed_since() const { return lines_of(changed_); }
    /// What doesn't come back.
    Lines displaced() const { return lines_of(displaced_); }
    /// What stays since it isn't the pack's alone.
    Lines shared() const { return lines_of(shared_); }

    /// What another undo would concern.
    std::set<std::string> left() const {
        std::set<std::string> left = kept_builds_;
        for (const auto* paths : {&changed_, &displaced_, &shared_})
            left.insert(paths->begin(), paths->end());
        for (const auto& [path, found] : found_) {
            // `changed_` names a world only by its folder, so its files are added one by one, even
            // those that are already as before: the next undo has to judge the world as a whole.
            if (changed_.contains(world_of(path))) left.insert(path);
        }
        // Drops the names of the worlds themselves, which are no paths of the backup. If "W/" has
        // stayed, "W/a" remains in the set and "W/" goes.
        std::erase_if(left, [&](const std::string& path) { return !target_.before.contains(path); });
        return left;
    }
    /// Whether the backup has something that another undo could bring.
    bool could_bring_more() const {
        // Files without an earlier state don't count, since another undo could only remove them.
        // `at` finds each path because `left` gives none that `before` lacks.
        return std::ranges::any_of(left(), [&](const std::string& path) {
            return !kept_builds_.contains(path) && target_.before.at(path);
        });
    }

private:
    TargetState after(const std::string& path) const {
        // A path that isn't listed means that the application left no file there.
        const auto state = target_.after.find(path);
        return state == target_.after.end() ? TargetState() : state->second;
    }

    Lines lines_of(const std::set<std::string>& paths) const {
        Lines lines;
        for (const std::string& path : paths) lines.push_back(line_of(target_.game / path));
        return lines;
    }

    // What lies there ---------------------------------------------------------------------------------------

    void look(const std::stop_token& stop) {
        // The parallel work gets pointers to the map's entries. Each task writes only the state of
        // its own entry and the map itself doesn't grow meanwhile, so no lock is needed.
        std::vector<TargetStates::value_type*> files;
        for (auto& file : found_) files.push_back(&file);
        for_each_parallel(files, files_at_once, stop, [&](auto* file, std::stop_token inner) {
            file->second = find(file->first, inner);
        });
    }

    TargetState find(const std::string& path, const std::stop_token& stop) const {
        try {
            TargetState state = state_of_target(context_, target_.game, path, stop);
            // A mod that was switched off since is still the one that the application has placed.
            if (!state && after(path) && ownership::is_content(path))
                state = state_of_target(context_, target_.game,
                                        path + std::string(ownership::disabled_ending), stop);
            // A missing file is normally one that was deleted and may come back. If "config" is
            // now a file, "config/a.txt" is missing as well but couldn't be written, so it counts
            // as unknown.
            return state || !is_blocked(path) ? state : unknown;
        } catch (const Error&) {
            return unknown;
        }
    }

    /// By a file that lies where one of its folders was.
    bool is_blocked(const std::string& path) const {
        // Folders may be missing too, so this climbs to the nearest thing that exists. Only if
        // that isn't a folder is the way blocked.
        fs::path folder = (target_.game / path).parent_path();
        while (!path_exists(folder, Links::not_followed)) folder = folder.parent_path();
        return !is_folder(folder);
    }

    // What is done ------------------------------------------------------------------------------------------

    void decide(const std::string& path, const TargetState& found) {
        const TargetState& before = target_.before.at(path);
        // Say the earlier state is H1 and the application left H2. H1 needs nothing; H2 or a
        // missing file gets H1 back; H3 is somebody's later work and stays, apart from the two
        // files that are treated specially below.
        if (found == before) return;
        const bool can_be_merged = before && found != unknown;
        if (found == after(path) || !found) {
            returning_.insert(path);
        } else if (path == "options.txt" && can_be_merged) {
            // The game writes it at every start. What it says now is kept in the backup.
            returning_.insert(path);
            // `restore_prepared_backup` puts this content into the backup before the change
            // overwrites it.
            replaced_options_ = found;
        } else if (path == shared_outfits_path && can_be_merged &&
                   is_same_folder(target_.game, context_.settings.resolve_game_dir())) {
            // The path is neither returning nor changed: the file stays, and `finish` adds the
            // earlier outfits to it. That holds only in the main game directory, which is where
            // the shared outfits are used.
            earlier_outfits_ = before;
        } else {
            changed_.insert(path);
        }
    }

    /// Regions and players of two worlds don't fit together: so one stays as it is, or goes whole.
    void decide_on_world(const std::string& world, const std::stop_token& stop) {
        const fs::path folder = target_.game / world;
        std::vector<std::string> to_change;
        bool is_known = true, is_as_left = true;
        for (const auto& [path, found] : found_) {
            // The name of a world ends with "/", so "A/" doesn't catch the files of "AB/".
            if (!path.starts_with(world)) continue;
            const TargetState& before = target_.before.at(path);
            if (found != before) to_change.push_back(path);
            is_known = is_known && found != unknown;
            // A single file with a third content, or one that has been deleted, makes this false
            // for the whole world.
            is_as_left = is_as_left && (found == before || found == after(path));
        }
        // Each file already has its earlier state, so the world is neither restored nor reported.
        if (to_change.empty()) return;
        // A world that was deleted as a whole may come back although its files aren't as they were
        // left, because there is nothing to mix with. If files are there, each must be as before
        // or as placed, and none may have been added. One changed region is enough to keep all of
        // the world as it is.
        const bool may_change = is_known && !is_world_played(folder) &&
                                (!holds_files(folder) || (is_as_left && !has_more_files(world, stop)));
        if (may_change)
            returning_.insert(to_change.begin(), to_change.end());
        else
            changed_.insert(world);
    }

    bool has_more_files(const std::string& world, const std::stop_token& stop) const {
        const FolderContents there =
            list_files_recursive(target_.game / world, Unreadable::passed_over, stop);
        return std::ranges::any_of(there.files, [&](const FolderEntry& file) {
            // Files that the application added are in `before` too, with an empty state. What is
            // missing from it has come from elsewhere, such as a region made by playing on.
            return !target_.before.contains(world + file.name);
        });
    }

    /// The player's own builds that the application had switched off under another name: their own paths, by
    /// the new ones.
    std::map<std::string, std::string> find_moved_builds() const {
        std::map<std::string, std::string> replaced /* by hash */, moved;
        for (const auto& [own, build] : target_.before) {
            // Builds that lost their place, whether replaced or removed. Of two with the same
            // content, only the later path is remembered.
            if (build && after(own) != build) replaced[*build] = own;
        }
        for (const auto& [path, earlier] : target_.before) {
            const TargetState placed = after(path);
            // Only a switched-off file that the application itself has made can be a moved build.
            // If "a.jar" went from H1 to H2 and a new switched-off file "b" has H1, the result
            // maps "b" to "a.jar".
            if (!placed || earlier || !path.ends_with(ownership::disabled_ending)) continue;
            if (const auto own = replaced.find(*placed); own != replaced.end()) moved[path] = own->second;
        }
        return moved;
    }
    bool was_own_build(const std::string& path) const {
        // The map's keys are the switched-off names, so the player's own path has to be searched
        // among the values.
        return std::ranges::count(moved_builds_, path, &std::pair<const std::string, std::string>::second) >
               0;
    }
    /// One stays unless it comes back under its own name.
    void keep_moved_builds() {
        for (const auto& [path, own] : moved_builds_) {
            const auto there = found_.find(own);
            // A path that this undo doesn't look at counts as settled, like one that has its
            // earlier content again.
            const bool is_back = there == found_.end() || there->second == target_.before.at(own);
            // If "a.jar" was changed since and stays, the switched-off copy may be the player's
            // last one of that build, so its removal is called off. The path is noted only if it
            // was to be removed at all.
            if (!is_back && !returning_.contains(own) && returning_.erase(path) > 0)
                kept_builds_.insert(path);
        }
    }

    /// The same for those whose own places turn out to be taken.
    void keep_switched_off(const std::set<std::string>& hashes) {
        // Whether a place is taken is known only from the finished plan, so here the removals are
        // struck out of it. One goes if the file it concerns was placed with the content of an
        // arrival that found no room.
        std::erase_if(change_->files, [&](const FileChange& file) {
            if (!std::holds_alternative<FileChange::Removal>(file.content)) return false;
            const std::string path = file.target.lexically_relative(target_.game);
            const TargetState placed = after(path);
            const bool is_kept = returning_.contains(path) && placed && hashes.contains(*placed);
            if (is_kept) kept_builds_.insert(path);
            return is_kept;
        });
    }

    void rely_on_what_was_found(const std::stop_token& stop) {
        // The files are first relied on and then looked at again. A change since the constructor's
        // look shows up in the comparison, and a later one is noticed through the reliance.
        rely_on_present_files(*change_);
        for (const std::string& path : returning_) {
            if (find(path, stop) != found_.at(path)) throw ownership::ChangedMeanwhile(target_.game / path);
        }
    }

    /// The application may have made them. One in the place of "options.txt" would stop the next launch.
    void remove_empty_folders() const {
        for (const std::string& path : returning_) {
            if (target_.before.at(path)) continue;
            // `rmdir` refuses a folder that holds something, which ends the climb. For "a/b/c.txt"
            // it tries "a/b" and then "a"; the path is relative and is empty after that, so the
            // game directory itself is never tried.
            for (fs::path folder = fs::path(path).parent_path();
                 !folder.empty() && rmdir((target_.game / folder).c_str()) == 0;)
                folder = folder.parent_path();
        }
    }

    void check_copies(const std::stop_token& stop) const {
        const auto check = [&](const TargetState& hash) {
            // The form is checked first because the digest becomes part of a path in the backup.
            // Then the copy must have that content. This runs for each directory before the first
            // file changes anywhere, so a damaged copy stops the whole undo.
            if (hash && (!is_sha256_hex(*hash) ||
                         digest_capped(context_.base.digests, backup_ / *hash, stop).sha256 != *hash))
                throw Error("Beschädigte Sicherung; keine Dateien wiederhergestellt");
        };
        for (const std::string& path : returning_) check(target_.before.at(path));
        check(earlier_outfits_);
    }

    // The target and the backup's path are only referred to. They must outlive the reversal and
    // stay unchanged.
    const Context& context_;
    const UndoTarget& target_;
    const fs::path& backup_;
    ownership::GameFiles files_;
    const ownership::Bringer undo_;
    const bool has_record_; // whether the pack's record gets its earlier state back
    // Set by a member function that reads `target_` while the object is still being built. Members
    // are initialised in the order of their declaration, so `target_` has to stay above this one.
    const std::map<std::string, std::string> moved_builds_;
    TargetStates found_;              // of what the application has changed, and of its worlds
    std::set<std::string> returning_; // paths that get their earlier state back
    std::set<std::string> changed_;   // paths, and worlds that end with "/"
    // Kept builds don't appear in the answer, but they are among what is left to undo.
    std::set<std::string> kept_builds_, displaced_, shared_;
    TargetState replaced_options_, earlier_outfits_;
    // Empty until `plan`. Its address is then given to `carry_out`, so the reversal must not move
    // after that.
    std::optional<ownership::Change> change_;
};

void add(Lines& lines, const std::string& heading, const Lines& more) {
    if (!more.empty()) lines.push_back(heading + "\n" + join(more, "\n"));
}
void add(Lines& lines, const Lines& more) { lines.insert(lines.end(), more.begin(), more.end()); }

/// Whether the pack's record lies behind a link. The directory itself may be one, as long as the record that
/// is still to be undone lies there: without it, the link leads elsewhere now.
bool has_linked_record(const Context& context, const UndoTarget& target, const std::set<std::string>& paths) {
    const bool is_missing =
        paths.contains(target.ownership.filename()) && !path_exists(target.ownership, Links::not_followed);
    try {
        context.base.folders.ensure_path_not_linked(target.ownership, is_missing ? fs::path() : target.game);
        return false;
    } catch (const Error&) {
        // The caller then leaves the directory alone and reports it as changed.
        return true;
    }
}

/// Whether the next launch of a profile in one of these directories brings all of it again.
bool is_applied_at_launch(const Context& context, const OpenPack& pack,
                          const std::vector<fs::path>& game_dirs) {
    bool applies = false;
    // If the prepared pack can't be read, the answer merely lacks the hint about the next launch;
    // the undo itself is already done.
    pass_over_errors([&] { applies = pack.folder.load_prepared_pack().applyOnLaunch; });
    const auto plays_there = [&](const Profile& profile) {
        return pack.record.links(profile.id) && profile.loader != ModLoader::vanilla &&
               std::ranges::any_of(game_dirs, [&](const fs::path& game_dir) {
                   return is_same_folder(game_dir, context.profiles.resolve_profile_game_dir(profile));
               });
    };
    return applies && std::ranges::any_of(context.profiles.load_profile_store().profiles, plays_there);
}

} // namespace

std::string restore_prepared_backup(const Context& context, const std::string& pack_id,
                                    const std::string& backup_id, std::stop_token stop) {
    if (!is_uuid(backup_id)) throw Error("Ungültige Sicherung");
    const OpenPack pack = context.store.open_even_deleted(pack_id, stop);
    const Backup backup(pack.folder, backup_id);
    const Undo undo = backup.load(context);
    const Remainder remainder = backup.still_to_undo(undo);

    Lines notes, changed, displaced, shared;
    // Begins with everything that is still open. Only directories in which something is done get a
    // new entry, so one that is skipped now can be undone later.
    Remainder left = remainder;
    std::vector<std::size_t> places; // of the targets in which something is done
    std::vector<fs::path> game_dirs;
    for (std::size_t place = 0; place < undo.targets.size(); ++place) {
        const UndoTarget& target = undo.targets[place];
        // An earlier undo has already finished this directory.
        if (remainder[place].empty()) continue;
        if (!is_folder(target.game)) {
            notes.push_back("Übersprungen, weil es den Ordner nicht mehr gibt: " + line_of(target.game));
        } else if (has_linked_record(context, target, remainder[place])) {
            changed.push_back(line_of(target.game));
        } else {
            places.push_back(place);
            game_dirs.push_back(target.game);
        }
    }
    // The latest application has to be undone first, since its files may lie where this one's
    // would be looked for.
    if (const auto newer = backup.find_newer(context, game_dirs))
        throw Error("Bitte zuerst die neuere Anwendung " + *newer + " zurücknehmen.");
    // Both turns are held until the function returns, thus also while outfits are added, empty
    // folders go and the backup is marked.
    const auto [turns, no_copies] = take_turns_between_games(context, game_dirs, stop);

    // All reversals are built before one of them plans. They lie in a list because the changes are
    // passed on as pointers into them.
    std::list<Reversal> reversals;
    for (const std::size_t place : places)
        reversals.emplace_back(context, pack, backup.path, undo.targets[place], remainder[place], turns,
                               stop);
    std::vector<ownership::Change*> changes;
    for (Reversal& reversal : reversals) {
        if (const TargetState& options = reversal.replaced_options()) {
            // Must happen before `carry_out`, which replaces the file.
            backup.keep({{*options, {reversal.game_dir(), "options.txt"}}}, stop);
            notes.push_back("Die bisherigen Einstellungen liegen in " + line_of(backup.path / *options));
        }
        changes.push_back(&reversal.plan(stop));
    }
    // If this throws, the backup isn't marked, so the same undo can be tried again.
    ownership::carry_out(changes, stop);

    bool could_bring_more = false;
    // `place` moves along with the reversals, which were made in the order of `places`.
    for (auto place = places.begin(); Reversal & reversal : reversals) {
        // Comes before the lists are read, as it can still add the outfits' path to what has
        // changed.
        reversal.finish();
        add(changed, reversal.changed_since());
        add(displaced, reversal.displaced());
        add(shared, reversal.shared());
        left[*place++] = reversal.left();
        could_bring_more = could_bring_more || reversal.could_bring_more();
    }
    backup.mark_as_undone(left);

    add(notes, "Seitdem geändert und darum so geblieben:", changed);
    add(notes, "Geblieben, weil auch etwas anderes sie braucht:", shared);
    add(notes, "Nicht zurückgeholt, weil eine andere Version da ist:", displaced);
    if (could_bring_more)
        notes.emplace_back(
            "Um den früheren Stand zurückzuholen, bitte umbenennen oder löschen, was jetzt dort "
            "liegt, und dann erneut zurücknehmen.");
    std::string answer = notes.empty() ? "Anwendung vollständig zurückgenommen"
                                       : "Anwendung zurückgenommen.\n" + join(notes, "\n");
    if (is_applied_at_launch(context, pack, game_dirs))
        answer += "\nBeim nächsten Start wird das Pack wieder angewendet.";
    return answer;
}

} // namespace packs
