// Whether a profile's modpack has a newer version, and the way there, whichever source the pack has.
#pragma once

#include "modpacks/install_records.h"
#include "modpacks/installation.h"

namespace modpacks {

/// Nothing when the profile has no modpack that anybody knows.
/// A source that it finds among the imported archives is recorded.
std::optional<ModpackUpdateStatus> check_modpack_update(const Context& context, const std::string& profile_id,
                                                        std::stop_token stop);
/// The same after a search for the profile's pack, whatever is recorded. Nothing when that finds none.
std::optional<ModpackUpdateStatus>
relink_profile_modpack(const Context& context, const std::string& profile_id, std::stop_token stop);

/// Installs the newest version that suits the profile, and removes what only the old one had. The user's
/// files stay. One that was broken off is finished by the next.
ModpackInstallResult update_profile_modpack(const Context& context, const std::string& profile_id,
                                            std::stop_token stop);

} // namespace modpacks
