#include "packs/apply/undo.h"

#include "core/files/folders.h"
#include "core/text/text.h"
#include "packs/apply/transaction.h"
#include "packs/compare/category_scan.h"
#include "packs/data/data_paths.h"
#include "packs/store/pack_store.h"
#include "platform/foundation.h"
#include "profiles/profiles.h"

namespace fs = std::filesystem;

namespace packs {
namespace {

using Lines = std::vector<std::string>;

/// What becomes of one game directory.
class Reversal {
public:
    Reversal(const Context& context, const UndoTarget& target, const std::stop_token& stop)
        : target_(target), current_(states_of(context, target.game, target.before, stop)), wanted_(current_) {
        for (const auto& [path, before] : target.before) {
            const TargetState& state = current_.at(path);
            const auto after = target.after.find(path);
            if (state == before) continue;
            if (after != target.after.end() && state == after->second)
                wanted_[path] = before;
            else if (path == "options.txt" && state && before)
                // The game writes it at every start. What it says now is kept in the backup.
                wanted_[path] = before, replaced_options_ = state;
            else
                changed_.insert(path);
        }
        for (const std::string& world : worlds()) {
            if (!has_changed(world, stop)) continue;
            std::erase_if(changed_, [&](const std::string& path) { return path.starts_with(world); });
            changed_.insert(world);
            for (auto& [path, state] : wanted_) {
                if (path.starts_with(world)) state = current_.at(path);
            }
        }
    }

    const UndoTarget& target() const { return target_; }
    const TargetStates& current() const { return current_; }
    const TargetStates& wanted() const { return wanted_; }
    const TargetState& replaced_options() const { return replaced_options_; }

    Lines left_as_they_are() const {
        Lines paths;
        for (const std::string& path : changed_)
            paths.push_back(to_valid_utf8((target_.game / path).native()));
        return paths;
    }

private:
    /// Those that something would be done to.
    std::set<std::string> worlds() const {
        std::set<std::string> worlds;
        for (const auto& [path, state] : target_.before) {
            if (wanted_.at(path) != current_.at(path) || changed_.contains(path))
                worlds.insert(world_of(path));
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

    const UndoTarget& target_;
    const TargetStates current_;
    TargetStates wanted_;
    std::set<std::string> changed_; // paths, and worlds that end with "/"
    TargetState replaced_options_;
};

void check_copies(const Context& context, const Reversal& reversal, const fs::path& backup,
                  const std::stop_token& stop) {
    for (const auto& [path, hash] : reversal.wanted()) {
        if (!hash || hash == reversal.current().at(path)) continue;
        if (!is_sha256_hex(*hash) ||
            digest_capped(context.base.digests, backup / *hash, stop).sha256 != *hash)
            throw Error("Beschädigte Sicherung; keine Dateien wiederhergestellt");
    }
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
        notes.push_back("Übersprungen, weil es den Ordner nicht mehr gibt: " +
                        to_valid_utf8(target.game.native()));
        return true;
    });
    std::vector<fs::path> game_dirs;
    for (const UndoTarget& target : undo.targets) game_dirs.push_back(target.game);
    if (const auto newer = backup.find_newer(context, game_dirs))
        throw Error("Bitte zuerst die neuere Anwendung " + *newer + " zurücknehmen.");
    const OneAtATime::Turn turns = take_turns_between_games(context, game_dirs, stop);

    std::vector<Reversal> reversals;
    for (const UndoTarget& target : undo.targets) {
        context.base.folders.ensure_path_not_linked(target.ownership);
        reversals.emplace_back(context, target, stop);
    }
    for (const Reversal& reversal : reversals) check_copies(context, reversal, backup.path, stop);

    Changes changes(backup.path);
    for (auto reversal = reversals.rbegin(); reversal != reversals.rend(); ++reversal) {
        const UndoTarget& target = reversal->target();
        if (const TargetState& options = reversal->replaced_options()) {
            pack.folder.files.add_file(target.game / "options.txt", stop);
            pack.folder.files.share(*options, backup.path / *options, stop);
            notes.push_back("Die bisherigen Einstellungen liegen in " +
                            to_valid_utf8((backup.path / *options).native()));
        }
        changes.add_files(target.game, reversal->current(), reversal->wanted());
        if (const auto& bytes = target.previous_ownership)
            changes.add({target.ownership, FileChange::Bytes{{bytes->begin(), bytes->end()}}});
        else
            changes.add({target.ownership, FileChange::Removal{}});
    }
    changes.make(context.base.digests, stop);
    backup.mark_as_undone();

    Lines left;
    for (const Reversal& reversal : reversals) {
        const Lines more = reversal.left_as_they_are();
        left.insert(left.end(), more.begin(), more.end());
    }
    if (!left.empty()) notes.push_back("Seitdem geändert und darum so geblieben:\n" + join(left, "\n"));
    return notes.empty() ? "Anwendung vollständig zurückgenommen"
                         : "Anwendung zurückgenommen.\n" + join(notes, "\n");
}

} // namespace packs
