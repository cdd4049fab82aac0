// What becomes of a pack's data in a game directory: each file is placed, merged with the one that is there,
// or left to the player. The results go into the pack's store; the directory is only read.
#pragma once

#include "packs/apply/plan.h"
#include "packs/apply/transaction.h"
#include "packs/resolve/platforms.h"
#include "packs/store/pack_store.h"

namespace packs {

/// One line for each decision, for the user to read.
using Notes = std::vector<std::string>;

/// Hears of a file that can't be merged or can't come, or a world that can't be replaced, and of the cause.
/// It throws, or what is there stays.
using CannotMerge = std::function<void(const std::string& path, const std::string& cause)>;

/// Adds the entries to the plan. A data file that has left the pack stays in the directory, as the player's.
/// After an error the plan is of no use.
Notes plan_pack_data_entries(const Context& context, const PackFolder& folder,
                             const std::vector<DataEntry>& entries, const Game& game, ProfileApplyPlan& plan,
                             const CannotMerge& cannot_merge, std::stop_token stop);

enum class Worlds { come, stay };
/// All entries but the outfits, and the worlds when those of the directory are to stay. A launch goes on
/// without the files that can't come.
Notes plan_pack_data_for_profile(const Context& context, const PackFolder& folder, const Game& game,
                                 ProfileApplyPlan& plan, Worlds worlds, const CannotMerge& cannot_merge,
                                 std::stop_token stop, Occasion occasion = Occasion::by_the_player);

/// Games rewrite their configurations. So a template replaces only what the pack has placed and nobody has
/// changed since; any other file of its name is the player's from now on.
Notes leave_changed_templates(const Context& context, const std::vector<PackMod>& entries,
                              ProfileApplyPlan& plan, std::stop_token stop);

/// All games share one file of outfits, in the main game directory. Nothing when the pack has none. While a
/// game runs or starts, a launch goes on without them, and all else is refused.
std::optional<ProfileApplyPlan> plan_shared_outfits(const Context& context, const OpenPack& pack,
                                                    const std::optional<std::string>& launched_id,
                                                    std::stop_token stop);

/// The report of an application that ends before it has changed anything.
std::string format_preparation_failure(const std::string& pack_name, const std::string& profile_name,
                                       const Game& game, const std::string& entry_name,
                                       const std::string& step, const std::string& cause);
/// Throws that report, in which the file is the entry.
CannotMerge refuse_to_merge(const PackFolder& folder, const std::string& profile_name, const Game& game);
/// For a launch: only the log is told.
CannotMerge keep_unmerged(const Context& context, const PackFolder& folder);

/// What the data would do in each linked profile, as lines.
std::string preview_pack_data(const Context& context, const std::string& pack_id, std::stop_token stop);

} // namespace packs
