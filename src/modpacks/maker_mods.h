// The mods of one of the maker's packs in a profile's "mods" folder. A file there is the pack's when the
// pack's state records its name; every other is the user's, and is neither replaced nor deleted.
#pragma once

#include "modpacks/maker_mod_plan.h"

namespace modpacks {

/// What one half of an installation has done, that of the mods or that of the other files.
struct Placed {
    std::uint32_t written = 0, kept_own = 0;
    std::vector<std::string> failures = {};
};

class MakerMods {
public:
    MakerMods(const Context& context, const std::filesystem::path& game_dir,
              std::vector<content::TorvaneModpackMod> recorded, ModPlan plan);

    /// Those that are about to become the pack's and aren't recorded yet.
    std::vector<content::TorvaneModpackMod> newcomers() const;

    /// Fetches what is missing or damaged. A mod that fails is named in the result.
    Placed place(Progress& progress, std::stop_token stop);
    std::size_t installed_count() const;
    /// Whether a required mod is missing after that, or one that it needs.
    bool lacks_needed() const;

    /// Deletes the recorded mods that the pack no longer has, but for the spared names.
    /// Gives all that are the pack's now.
    std::vector<content::TorvaneModpackMod> remove_dropped(const std::set<std::string>& spared) const;

private:
    enum class Fate { failed, switched_off, own, present, downloaded };

    Fate place_mod(const content::TorvaneModpackMod& mod, std::stop_token stop);
    bool is_users_own(const std::string& name) const;
    http::ReceivedFile receive(const content::TorvaneModpackMod& mod, const http::Destination& destination,
                               std::stop_token stop);

    const Context& context_;
    const std::filesystem::path folder_;
    const std::vector<content::TorvaneModpackMod> recorded_;
    std::set<std::string> recorded_names_;
    const ModPlan plan_;
    std::vector<Fate> fates_; // by the places of the plan's mods
    SilentServices silent_;
};

} // namespace modpacks
