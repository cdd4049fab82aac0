// What is looked after before a profile with a mod loader starts: broken mods are fetched again, and one of
// the maker's packs is repaired when it has changed or lost a file.
#pragma once

#include "core/tasks/outcome.h"
#include "modpacks/installation.h"

namespace content {
struct TorvaneModpackDetail;
}

namespace modpacks {

/// What the site says of a pack, as soon as it has answered.
struct PackQuestion {
    std::string pack_id;                              // empty when the profile holds no pack
    std::optional<std::string> version, catalog_hash; // of what was installed when the site was asked
    std::shared_ptr<Outcome<std::shared_ptr<const content::TorvaneModpackDetail>>> answer;
};

/// Doesn't wait, takes no turn and changes nothing.
PackQuestion ask_about_pack(const Context& context, const Profile& profile);

struct CheckedProfile {
    Profile profile;          // as it is afterwards
    bool has_changed = false; // its pack was repaired or updated
};

/// Takes the turn. A site that doesn't answer ends the launch only when files are missing too, or the pack's
/// mods are for another game than the profile has, and a broken mod when it can't be had again. A pack that
/// the site no longer has is played as it is. Where all files are there, the site is awaited until the end of
/// patience, if there is one, and the pack's next version comes only when its services answer.
CheckedProfile check_before_launch(const Context& context, const std::string& profile_id,
                                   PackQuestion question, std::stop_token stop,
                                   std::optional<std::chrono::steady_clock::time_point> end_of_patience = {});

} // namespace modpacks
