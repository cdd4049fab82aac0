// All plans of an application are carried out, or none. Before the first file changes, a backup holds all
// that is needed to undo it:
//
//     backups/<id>/undo.json     the state of every path before and after
//     backups/<id>/<sha-256>     each earlier content
//     backups/<id>/unfinished    there while the application or its undoing is under way, or was cut short
#pragma once

#include "packs/apply/plan.h"
#include "packs/store/pack_folder.h"

namespace packs {

/// The SHA-256 of the file at a path; nothing when there is none.
using TargetState = std::optional<std::string>;
using TargetStates = std::map<std::string, TargetState>;

/// Refuses a path that no pack may hold, and one with a link on its way.
TargetState state_of_target(const Context& context, const std::filesystem::path& game_dir,
                            const std::string& path, std::stop_token stop);

/// Whether nothing of the player's is lost:
/// there is no file, or the one that the pack placed, or the new one.
bool may_replace(const ProfileApplyPlan& plan, const std::string& path, const TargetState& state);

/// The states of all the plan's paths. Throws unless each may be replaced.
TargetStates check_profile_targets(const Context& context, const ProfileApplyPlan& plan,
                                   std::stop_token stop);

bool changes_anything(const Context& context, const ProfileApplyPlan& plan, std::stop_token stop);

/// Gives the backup's folder. The caller holds the turns of the plans' directories.
std::filesystem::path apply_pack_files_to_profiles(const Context& context, const PackFolder& folder,
                                                   const std::vector<ProfileApplyPlan>& plans,
                                                   std::stop_token stop);

/// Their ids, sorted as texts.
std::vector<std::string> list_prepared_backups(const PackFolder& folder);

/// Undoes an application whole. Refuses when one of its files has changed since.
void restore_prepared_backup(const Context& context, const std::string& pack_id, const std::string& backup_id,
                             std::stop_token stop);

} // namespace packs
