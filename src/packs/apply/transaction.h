// All plans of an application are carried out, or none. Before the first file changes, a backup holds all
// that is needed to undo it.
#pragma once

#include "core/files/file_transaction.h"
#include "packs/apply/backup.h"

namespace packs {

/// Refuses a path that no pack may hold, and one with a link on its way. In a world any file may lie: it goes
/// whole when the pack's takes its place.
TargetState state_of_target(const Context& context, const std::filesystem::path& game_dir,
                            const std::string& path, std::stop_token stop);
/// Of all paths that the given states name.
TargetStates states_of(const Context& context, const std::filesystem::path& game_dir,
                       const TargetStates& paths, std::stop_token stop);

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

/// The changes that take game directories from one state to another. What is as it should be is left alone.
class Changes {
public:
    /// Each content lies in `contents` under its hash.
    explicit Changes(std::filesystem::path contents) : contents_(std::move(contents)) {}

    void add_files(const std::filesystem::path& game_dir, const TargetStates& current,
                   const TargetStates& wanted);
    void add(FileChange change) { changes_.push_back(std::move(change)); }
    void make(FileDigests& digests, std::stop_token stop) const;

private:
    const std::filesystem::path contents_;
    std::vector<FileChange> changes_;
};

} // namespace packs
