// The three ways in which a pack is applied: to its linked profiles, to one of them before its launch, and to
// a directory of the user's choice. While a game plays in a directory, nothing is written there.
#pragma once

#include "core/events.h"
#include "packs/context.h"

#include <filesystem>
#include <memory>
#include <stop_token>
#include <string>

struct Profile;

namespace packs {

class Platforms;

/// How far an application to the linked profiles has come.
struct PackProgress {
    std::string packId;
    std::uint64_t completed = 0;
    std::uint64_t total = 0;
    std::string phase; // for the player, as is the item
    std::string item;
};
inline constexpr EventOf<PackProgress> pack_progress_event{"sync-pack-progress"};

/// What each entry would be in each linked profile, as lines. Only asks.
std::string preview_prepared_pack(const Context& context, const std::string& pack_id, std::stop_token stop);

/// Tells its progress on the way, and gives the summary.
std::string apply_prepared_pack(const Context& context, const std::string& pack_id, std::stop_token stop);

/// Gives the notes, as lines.
std::string apply_pack_directory(const Context& context, const std::string& pack_id,
                                 const std::filesystem::path& directory, const std::string& game_version,
                                 const std::string& loader, bool is_preview, std::stop_token stop);

/// What the platforms say of the packs that a launch is to apply, as far as they have answered.
using LaunchAnswers = std::shared_ptr<Platforms>;
/// Doesn't wait and changes nothing: the asking is a task of its own.
LaunchAnswers ask_before_launch(const Context& context, const Profile& profile);
/// Migrates old mod lists, then applies each pack that wants it to this profile. Where all is in place,
/// nothing is written. A pack whose records are damaged is passed over, with a line on standard error. The
/// caller holds no turn.
void apply_prepared_packs_on_launch(const Context& context, const std::string& profile_id,
                                    const LaunchAnswers& answers, std::stop_token stop);

} // namespace packs

template <>
struct json::Describe<packs::PackProgress> {
    using R = packs::PackProgress;
    static constexpr Field fields[] = {field<&R::packId>(), field<&R::completed>(), field<&R::total>(),
                                       field<&R::phase>(), field<&R::item>()};
    static constexpr Info info{"PackProgress", fields};
};
