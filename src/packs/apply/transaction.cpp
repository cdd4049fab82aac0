/*
 * Finds out what lies at a pack's paths, judges whether it may be replaced, and carries out
 * several plans as one. An application passes through fixed stages: every directory is prepared,
 * the backup is written, the files change, and the content index is told. A failure up to the
 * backup leaves the game directories as they were; one in the index comes too late to stop
 * anything and becomes a note.
 */
#include "packs/apply/transaction.h"

#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "packs/apply/directory_change.h"
#include "packs/data/data_paths.h"
#include "packs/store/pack_store.h"
#include "packs/work_ahead.h"
#include "platform/foundation.h"
#include "profiles/worlds.h"

#include <list>

namespace fs = std::filesystem;

namespace packs {
namespace {

// A path that isn't listed gives the same empty state as a file that doesn't exist.
TargetState hash_in(const PackFileHashes& hashes, const std::string& path) {
    const auto found = hashes.find(path);
    return found == hashes.end() ? TargetState() : found->second;
}

} // namespace

TargetState state_of_target(const Context& context, const fs::path& game_dir, const std::string& path,
                            std::stop_token stop) {
    if (world_of(path).empty() && !ownership::is_content(path))
        check_content_entry_path(path);
    else if (!stays_inside(path))
        throw Error(std::string(unsafe_relative_path));
    const fs::path target = game_dir / path;
    // Comes before the file is opened, so that no digest is taken of something a link leads to.
    context.base.folders.ensure_path_not_linked(target, game_dir);
    if (!path_exists(target, Links::followed)) return std::nullopt;
    return digest_capped(context.base.digests, target, std::move(stop)).sha256;
}

bool may_replace(const ProfileApplyPlan& plan, const std::string& path, const TargetState& state) {
    // If the pack placed H1 and now brings H2, then a missing file, H1 and H2 pass, and H3
    // doesn't. Letting H2 pass means that a plan can be repeated over files that are already in
    // place.
    return !state || state == hash_in(plan.owned, path) || state == hash_in(plan.files, path);
}

TargetStates states_of(const Context& context, const fs::path& game_dir, const TargetStates& paths,
                       std::stop_token stop) {
    // The work refers to this list by index while it runs, so the list is declared first and
    // destroyed last. The states passed in are ignored.
    std::vector<std::string> names;
    for (const auto& [path, state] : paths) names.push_back(path);
    const WorkAhead<TargetState> found(names.size(), files_at_once,
                                       [&](std::size_t index, std::stop_token inner) {
                                           return state_of_target(context, game_dir, names[index], inner);
                                       });
    TargetStates states;
    for (std::size_t index = 0; index < names.size(); ++index) states[names[index]] = found.take(index, stop);
    return states;
}

void check_profile_targets(const Context& context, const ProfileApplyPlan& plan, std::stop_token stop) {
    TargetStates paths;
    // Owned files count too, since those that the new version lacks may be removed. A path in both
    // maps is read only once.
    for (const PackFileHashes* hashes : {&plan.owned, &plan.files}) {
        for (const auto& [path, hash] : *hashes) {
            if (ownership::is_content(path))
                context.base.folders.ensure_path_not_linked(plan.game_dir / path, plan.game_dir);
            else
                paths.emplace(path, std::nullopt);
        }
    }
    for (const auto& [path, state] : states_of(context, plan.game_dir, paths, std::move(stop))) {
        if (!may_replace(plan, path, state)) fail_changed_locally(path);
    }
}

void rely_on_present_files(ownership::Change& change) {
    std::set<fs::path> worlds;
    for (const FileChange& file : change.files) {
        if (std::holds_alternative<FileChange::Bytes>(file.content)) continue; // a record: the turn guards it
        change.rely_on(file.target);
        const std::string world = world_of(file.target.lexically_relative(change.in->game_dir).native());
        if (!world.empty()) worlds.insert(change.in->game_dir / world);
    }
    for (const fs::path& world : worlds) {
        // Noted before asking whether the world is played: a game that begins after the question
        // has then touched a file that the change relies on.
        change.rely_on(world / "session.lock"); // each game writes it first of all
        try {
            ensure_world_not_played(world);
        } catch (const Error& error) {
            // Callers thus meet one kind of error, whether a file was touched or a game has begun.
            throw ownership::ChangedMeanwhile(std::string(error.what()));
        }
    }
}

std::optional<fs::path> apply_pack_files_to_profiles(const Context& context, const OpenPack& pack,
                                                     const std::vector<ProfileApplyPlan>& plans,
                                                     const OneAtATime::Turn& turns, Occasion occasion,
                                                     std::map<fs::path, std::string>& not_indexed,
                                                     std::stop_token stop) {
    const bool is_launch = occasion == Occasion::launch;
    // A list, since `changes` keeps pointers into its elements and these must not move.
    std::list<DirectoryChange> directories;
    for (const ProfileApplyPlan& plan : plans) {
        directories.emplace_back(context, pack, plan, turns,
                                 is_launch ? ownership::Bringer::Kind::pack_at_launch
                                           : ownership::Bringer::Kind::pack);
    }
    // Only a launch may end here. Work by hand goes on even when nothing is due, and so gets a
    // backup.
    if (is_launch && std::ranges::none_of(directories, [&](const DirectoryChange& directory) {
            return directory.is_due(stop);
        }))
        return std::nullopt;

    Undo undo;
    std::vector<ownership::Change*> changes;
    for (DirectoryChange& directory : directories) {
        undo.targets.push_back(directory.prepare(stop));
        changes.push_back(&directory.change());
    }
    const Backup backup(pack.folder, random_uuid());
    try {
        backup.write(undo, stop);
    } catch (...) {
        // Half a backup is of no use. Errors in clearing it away are passed over, so that the
        // caller sees the first one.
        pass_over_errors([&] { remove_folder(backup.path); });
        throw;
    }
    try {
        ownership::carry_out(changes, stop);
    } catch (const FileChangeFailed& failure) {
        // After a complete rollback there is nothing left to undo. Otherwise the backup stays
        // open, so that the player can still take back what remains. The folder is kept in both
        // cases, as the message names it.
        if (!failure.rollback_error) backup.mark_as_undone();
        const std::string rollback = failure.rollback_error
                                         ? "Err(" + json::write_compact_json(*failure.rollback_error) + ")"
                                         : "Ok(())";
        throw Error(failure.what() + (". Rücknahme aller Profile: " + rollback) +
                    ". Sicherung: " + to_valid_utf8(backup.path.native()));
    } catch (...) {
        // Nothing has changed yet.
        backup.mark_as_undone();
        // Marked first: if the folder can't be removed, it at least doesn't count as an
        // application still to be undone.
        pass_over_errors([&] { remove_folder(backup.path); });
        throw;
    }
    for (std::size_t index = 0; DirectoryChange & directory : directories) {
        try {
            directory.enter_into_index();
        } catch (const Error& error) {
            // The files are in place by now, so an error here must not look like a failed
            // application. The list has the order of `plans`, which lets `index` find the
            // directory.
            not_indexed[plans[index].game_dir] = error.what();
        }
        ++index;
    }
    return backup.path;
}

} // namespace packs
