#include "packs/apply/transaction.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "packs/data/capped_file.h"
#include "packs/data/data_paths.h"
#include "packs/store/pack_store.h"
#include "packs/work_ahead.h"
#include "platform/foundation.h"
#include "profiles/profiles.h"

namespace fs = std::filesystem;

namespace packs {
namespace {

TargetState hash_in(const PackFileHashes& hashes, const std::string& path) {
    const auto found = hashes.find(path);
    return found == hashes.end() ? TargetState() : found->second;
}

UndoTarget describe_change(const Context& context, const ContentStore& store, const ProfileApplyPlan& plan,
                           const std::stop_token& stop) {
    UndoTarget target{plan.game, plan.ownership, {}, check_profile_targets(context, plan, stop), {}};
    for (const auto& [path, before] : target.before) {
        const TargetState& after = target.after[path] = hash_in(plan.files, path);
        if (after && after != before && !store.holds(*after, stop))
            throw Error("Vorbereitete Datei fehlt oder ist beschädigt; keine Profile verändert");
    }
    context.base.folders.ensure_path_not_linked(plan.ownership);
    if (path_exists(plan.ownership, Links::followed)) {
        const std::string bytes = read_file_capped(plan.ownership, largest_list);
        target.previous_ownership.emplace(bytes.begin(), bytes.end());
    }
    return target;
}

} // namespace

TargetState state_of_target(const Context& context, const fs::path& game_dir, const std::string& path,
                            std::stop_token stop) {
    if (world_of(path).empty())
        check_content_entry_path(path);
    else if (!stays_inside(path))
        throw Error(std::string(unsafe_relative_path));
    const fs::path target = game_dir / path;
    context.base.folders.ensure_path_not_linked(target);
    if (!path_exists(target, Links::followed)) return std::nullopt;
    return digest_capped(context.base.digests, target, std::move(stop)).sha256;
}

bool may_replace(const ProfileApplyPlan& plan, const std::string& path, const TargetState& state) {
    return !state || state == hash_in(plan.owned, path) || state == hash_in(plan.files, path);
}

TargetStates states_of(const Context& context, const fs::path& game_dir, const TargetStates& paths,
                       std::stop_token stop) {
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

TargetStates check_profile_targets(const Context& context, const ProfileApplyPlan& plan,
                                   std::stop_token stop) {
    TargetStates paths;
    for (const PackFileHashes* hashes : {&plan.owned, &plan.files}) {
        for (const auto& [path, hash] : *hashes) paths.emplace(path, std::nullopt);
    }
    TargetStates states = states_of(context, plan.game, paths, std::move(stop));
    for (const auto& [path, state] : states) {
        if (!may_replace(plan, path, state)) fail_changed_locally(path);
    }
    return states;
}

bool changes_anything(const Context& context, const ProfileApplyPlan& plan, std::stop_token stop) {
    if (plan.recorded != plan.files) return true;
    return std::ranges::any_of(check_profile_targets(context, plan, std::move(stop)), [&](const auto& state) {
        return state.second != hash_in(plan.files, state.first);
    });
}

fs::path apply_pack_files_to_profiles(const Context& context, const PackFolder& folder,
                                      const std::vector<ProfileApplyPlan>& plans, std::stop_token stop) {
    Undo undo;
    Changes changes(folder.files.folder());
    for (const ProfileApplyPlan& plan : plans) {
        const UndoTarget& target =
            undo.targets.emplace_back(describe_change(context, folder.files, plan, stop));
        changes.add_files(plan.game, target.before, target.after);
        changes.add({plan.ownership, FileChange::Bytes{json::write_pretty_json(plan.files)}});
    }

    const Backup backup(folder, random_uuid());
    try {
        backup.write(undo, stop);
    } catch (...) {
        pass_over_errors([&] { remove_folder(backup.path); });
        throw;
    }
    try {
        changes.make(context.base.digests, stop);
    } catch (const FileChangeFailed& failure) {
        if (!failure.rollback_error) backup.mark_as_undone();
        const std::string rollback = failure.rollback_error
                                         ? "Err(" + json::write_compact_json(*failure.rollback_error) + ")"
                                         : "Ok(())";
        throw Error(failure.what() + (". Rücknahme aller Profile: " + rollback) +
                    ". Sicherung: " + to_valid_utf8(backup.path.native()));
    } catch (const Stopped&) {
        backup.mark_as_undone(); // nothing has changed yet
        throw;
    }
    return backup.path;
}

void Changes::add_files(const fs::path& game_dir, const TargetStates& current, const TargetStates& wanted) {
    for (const auto& [path, hash] : wanted) {
        const fs::path target = game_dir / path;
        remove_left_beside(target);
        if (current.at(path) == hash) continue;
        if (hash)
            changes_.push_back({target, FileChange::CopyOf{contents_ / *hash}});
        else
            changes_.push_back({target, FileChange::Removal{}});
    }
}

void Changes::make(FileDigests& digests, std::stop_token stop) const {
    change_files(changes_, std::move(stop));
    // The next launch needn't read what was just copied.
    for (const FileChange& change : changes_) {
        if (const auto* copy = std::get_if<FileChange::CopyOf>(&change.content))
            pass_over_errors(
                [&] { digests.remember(change.target, digests.of(copy->source, {.sha256 = true})); });
    }
}

} // namespace packs
