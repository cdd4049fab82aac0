#include "packs/apply/undo.h"

#include "core/files/folders.h"
#include "core/text/text.h"
#include "ownership/game_files.h"
#include "packs/apply/transaction.h"
#include "packs/compare/category_scan.h"
#include "packs/data/data_paths.h"
#include "platform/foundation.h"
#include "profiles/profiles.h"

#include <unistd.h>

#include <list>

namespace fs = std::filesystem;

namespace packs {
namespace {

using Lines = std::vector<std::string>;

std::string line_of(const fs::path& path) { return to_valid_utf8(path.native()); }

/// What becomes of one game directory.
class Reversal {
public:
    Reversal(const Context& context, const OpenPack& pack, const fs::path& backup, const UndoTarget& target,
             const OneAtATime::Turn& turns, const std::stop_token& stop)
        : context_(context), target_(target), backup_(backup),
          files_(context.base, target.game, context.profiles.playing_in(target.game), turns),
          undo_{ownership::Bringer::Kind::undo, pack.record.id},
          current_(states_of(context, target.game, target.before, stop)) {
        for (const auto& [path, before] : target.before) {
            if (before == after(path) && world_of(path).empty()) continue; // the application left it alone
            const TargetState state = state_of(path, stop);
            if (state == before) continue;
            if (state == after(path))
                returning_.insert(path);
            else if (path == "options.txt" && state && before)
                // The game writes it at every start. What it says now is kept in the backup.
                returning_.insert(path), replaced_options_ = state;
            else
                changed_.insert(path);
        }
        for (const std::string& world : worlds()) {
            if (!has_changed(world, stop)) continue;
            const auto is_inside = [&](const std::string& path) { return path.starts_with(world); };
            std::erase_if(changed_, is_inside);
            std::erase_if(returning_, is_inside);
            changed_.insert(world);
        }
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
        for (const std::string& path : returning_) {
            const TargetState &before = target_.before.at(path), placed = after(path);
            if (!before && !world_of(path).empty())
                of_worlds.push_back({target_.game / path, FileChange::Removal{}});
            else if (placed)
                departures.push_back({path, {.sha256 = *placed}});
            if (!before) continue;
            ownership::Wanted file{path, {.sha256 = *before}, {}};
            const auto entry = index.find(std::string(ownership::without_disabled(path)));
            if (entry != index.end()) file.origin = entry->second;
            arrivals.push_back({file, FileChange::CopyOf{backup_ / *before}});
        }
        change_ = files_.plan(undo_, arrivals, departures, stop);
        std::set<std::string_view> changing;
        for (const FileChange& file : change_->files)
            changing.insert(ownership::without_disabled(file.target.native()));
        for (const ownership::Departure& placed : departures) {
            const fs::path file = target_.game / placed.path;
            if (!target_.before.at(placed.path) &&
                !changing.contains(ownership::without_disabled(file.native())))
                shared_.push_back(line_of(file));
        }
        for (std::size_t place = 0; place < arrivals.size(); ++place) {
            if (change_->fates[place] != ownership::Fate::place_taken) continue;
            displaced_.push_back(line_of(target_.game / arrivals[place].path));
            keep_switched_off(arrivals[place].digests.sha256);
        }
        change_->files.insert(change_->files.end(), of_worlds.begin(), of_worlds.end());
        FileChange record{target_.ownership, FileChange::Removal{}};
        if (const auto& bytes = target_.previous_ownership)
            record.content = FileChange::Bytes{{bytes->begin(), bytes->end()}};
        change_->files.push_back(std::move(record));
        return *change_;
    }

    /// The application may have made them. One in the place of "options.txt" would stop the next launch.
    void remove_empty_folders() const {
        for (const std::string& path : returning_) {
            if (target_.before.at(path)) continue;
            for (fs::path folder = fs::path(path).parent_path();
                 !folder.empty() && rmdir((target_.game / folder).c_str()) == 0;)
                folder = folder.parent_path();
        }
    }

    const TargetState& replaced_options() const { return replaced_options_; }
    fs::path options_file() const { return target_.game / "options.txt"; }
    Lines changed_since() const {
        Lines lines;
        for (const std::string& path : changed_) lines.push_back(line_of(target_.game / path));
        return lines;
    }
    const Lines& displaced() const { return displaced_; }
    const Lines& shared() const { return shared_; }

private:
    TargetState after(const std::string& path) const {
        const auto state = target_.after.find(path);
        return state == target_.after.end() ? TargetState() : state->second;
    }

    /// A mod that was switched off since is still the one that the application has placed.
    TargetState state_of(const std::string& path, const std::stop_token& stop) const {
        const TargetState& state = current_.at(path);
        if (state || !after(path) || !is_content_path(path)) return state;
        return state_of_target(context_, target_.game, path + std::string(ownership::disabled_ending), stop);
    }

    /// The player's own build, which the application had only switched off, and which can't be switched on
    /// now.
    void keep_switched_off(const std::string& hash) {
        std::erase_if(change_->files, [&](const FileChange& file) {
            const std::string path = file.target.lexically_relative(target_.game);
            return std::holds_alternative<FileChange::Removal>(file.content) && returning_.contains(path) &&
                   after(path) == hash;
        });
    }

    /// Those that something would be done to.
    std::set<std::string> worlds() const {
        std::set<std::string> worlds;
        for (const auto* paths : {&returning_, &changed_}) {
            for (const std::string& path : *paths) worlds.insert(world_of(path));
        }
        worlds.erase("");
        return worlds;
    }

    bool has_changed(const std::string& world, const std::stop_token& stop) const {
        const auto is_inside = [&](const std::string& path) { return path.starts_with(world); };
        if (std::ranges::any_of(changed_, is_inside)) return true;
        if (!is_folder(target_.game / world)) return false;
        const FolderContents found =
            list_files_recursive(target_.game / world, Unreadable::passed_over, stop);
        return std::ranges::any_of(found.files, [&](const FolderEntry& file) {
            return !target_.before.contains(world + file.name);
        });
    }

    void check_copies(const std::stop_token& stop) const {
        for (const std::string& path : returning_) {
            const TargetState& hash = target_.before.at(path);
            if (hash && (!is_sha256_hex(*hash) ||
                         digest_capped(context_.base.digests, backup_ / *hash, stop).sha256 != *hash))
                throw Error("Beschädigte Sicherung; keine Dateien wiederhergestellt");
        }
    }

    const Context& context_;
    const UndoTarget& target_;
    const fs::path& backup_;
    ownership::GameFiles files_;
    const ownership::Bringer undo_;
    const TargetStates current_;
    std::set<std::string> returning_; // paths that get their earlier state back
    std::set<std::string> changed_;   // paths, and worlds that end with "/"
    TargetState replaced_options_;
    std::optional<ownership::Change> change_;
    Lines displaced_; // what doesn't come back
    Lines shared_;    // what stays since it isn't the pack's alone
};

void add(Lines& lines, const std::string& heading, const Lines& more) {
    if (!more.empty()) lines.push_back(heading + "\n" + join(more, "\n"));
}

} // namespace

std::string restore_prepared_backup(const Context& context, const std::string& pack_id,
                                    const std::string& backup_id, std::stop_token stop) {
    if (!is_uuid(backup_id)) throw Error("Ungültige Sicherung");
    const OpenPack pack = context.store.open(pack_id, stop);
    const Backup backup(pack.folder, backup_id);
    Undo undo = backup.load(context);

    Lines notes;
    std::erase_if(undo.targets, [&](const UndoTarget& target) {
        if (is_folder(target.game)) return false;
        notes.push_back("Übersprungen, weil es den Ordner nicht mehr gibt: " + line_of(target.game));
        return true;
    });
    std::vector<fs::path> game_dirs;
    for (const UndoTarget& target : undo.targets) game_dirs.push_back(target.game);
    if (const auto newer = backup.find_newer(context, game_dirs))
        throw Error("Bitte zuerst die neuere Anwendung " + *newer + " zurücknehmen.");
    const OneAtATime::Turn turns = take_turns_between_games(context, game_dirs, stop);

    std::list<Reversal> reversals;
    for (const UndoTarget& target : undo.targets) {
        context.base.folders.ensure_path_not_linked(target.ownership);
        reversals.emplace_back(context, pack, backup.path, target, turns, stop);
    }
    std::vector<ownership::Change*> changes;
    for (Reversal& reversal : reversals) {
        if (const TargetState& options = reversal.replaced_options()) {
            pack.folder.files.add_file(reversal.options_file(), stop);
            pack.folder.files.share(*options, backup.path / *options, stop);
            notes.push_back("Die bisherigen Einstellungen liegen in " + line_of(backup.path / *options));
        }
        changes.push_back(&reversal.plan(stop));
    }
    ownership::carry_out(changes, stop);
    for (const Reversal& reversal : reversals) reversal.remove_empty_folders();
    backup.mark_as_undone();

    Lines changed, displaced, shared;
    for (const Reversal& reversal : reversals) {
        for (const std::string& line : reversal.changed_since()) changed.push_back(line);
        displaced.insert(displaced.end(), reversal.displaced().begin(), reversal.displaced().end());
        shared.insert(shared.end(), reversal.shared().begin(), reversal.shared().end());
    }
    add(notes, "Seitdem geändert und darum so geblieben:", changed);
    add(notes, "Geblieben, weil auch etwas anderes sie braucht:", shared);
    add(notes, "Nicht zurückgeholt, weil eine andere Version da ist:", displaced);
    return notes.empty() ? "Anwendung vollständig zurückgenommen"
                         : "Anwendung zurückgenommen.\n" + join(notes, "\n");
}

} // namespace packs
