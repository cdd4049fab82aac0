// All plans of an application are carried out, or none. Before the first file changes, a backup holds all
// that is needed to undo it.
#pragma once

#include "ownership/game_files.h"
#include "packs/apply/backup.h"
#include "packs/store/pack_store.h"

namespace packs {

/// Refuses a path that no pack may hold, and one with a link on its way. Where other files than a pack's may
/// be replaced, among the mods and in worlds, each that stays in its folder is allowed.
TargetState state_of_target(const Context& context, const std::filesystem::path& game_dir,
                            const std::string& path, std::stop_token stop);
/// Of all paths that the given states name.
TargetStates states_of(const Context& context, const std::filesystem::path& game_dir,
                       const TargetStates& paths, std::stop_token stop);

/// Whether nothing of the player's is lost:
/// there is no file, or the one that the pack placed, or the new one.
bool may_replace(const ProfileApplyPlan& plan, const std::string& path, const TargetState& state);

/// Throws unless each of the plan's files may be replaced. What mods, resource packs and shader packs meet is
/// not decided here.
void check_profile_targets(const Context& context, const ProfileApplyPlan& plan, std::stop_token stop);

/// Before a change's files are read: it isn't carried out when somebody touches them after that, or begins to
/// play one of its worlds.
void rely_on_present_files(ownership::Change& change);

enum class Occasion { by_the_player, launch };

/// Gives the backup's folder; nothing when a launch finds all in place. What the content index couldn't be
/// told is added to the notes, by the plan's game directory. Throws ownership::ChangedMeanwhile.
std::optional<std::filesystem::path>
apply_pack_files_to_profiles(const Context& context, const OpenPack& pack,
                             const std::vector<ProfileApplyPlan>& plans, const OneAtATime::Turn& turns,
                             Occasion occasion, std::map<std::filesystem::path, std::string>& not_indexed,
                             std::stop_token stop);

} // namespace packs
