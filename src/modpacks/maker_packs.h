// The maker's own modpacks: installed as a new profile, and brought in line with the site again and again.
// Repair and update are the same work. What fails of single mods and files is named in the result; a profile
// that was made stays whatever goes wrong, and the next repair finishes it.
#pragma once

#include "modpacks/install_records.h"
#include "modpacks/installation.h"

namespace content {
struct TorvaneModpack;
struct TorvaneModpackDetail;
} // namespace content

namespace modpacks {

struct TorvanePackState;

/// Without a name, the profile is called as the pack is.
ModpackInstallResult install_torvane_modpack(const Context& context, const std::string& pack_id,
                                             const std::optional<std::string>& profile_name,
                                             std::stop_token stop, const QueuedJob& job = {});

/// Whether the profile has the game version and loader that the pack names. Throws for an unknown loader.
bool follows_pack(const Profile& profile, const content::TorvaneModpack& pack);
/// As the pack's state has it.
std::string game_of(const Profile& profile);
std::string game_of(const content::TorvaneModpack& pack); // throws likewise
/// Whether it is for another game than its mods in the profile. Throws likewise.
bool changes_game(const Profile& profile, const TorvanePackState& state, const content::TorvaneModpack& pack);
/// For a profile whose directory already has all that the pack lists.
void take_packs_game(const Context& context, const Profiles::AtWork& work, TorvanePackState state,
                     const content::TorvaneModpack& pack, std::stop_token stop);

/// The pack's next version is for another game and needs a mod that can't be had. Nothing has changed.
class LacksRequiredMod : public Error {
public:
    using Error::Error;
};

/// Of the pack that the profile holds. Throws when `wanted_pack` is another.
ModpackInstallResult refresh_torvane_modpack(const Context& context, const std::string& profile_id,
                                             std::stop_token stop,
                                             const std::optional<std::string>& wanted_pack = {},
                                             const QueuedJob& job = {});

/// The same for a caller that has the turn and the pack's detail, and has asked the services if the game
/// changes (maker_services.h).
ModpackInstallResult bring_in_line(const Context& context, const Profiles::AtWork& work,
                                   TorvanePackState state, const content::TorvaneModpackDetail& detail,
                                   std::stop_token stop, const QueuedJob& job = {});

} // namespace modpacks
