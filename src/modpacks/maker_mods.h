// The mods of one of the maker's packs in a profile's "mods" folder. A file there is the pack's when the
// pack's state records its name and its content; every other is the user's.
#pragma once

#include "modpacks/maker_mod_plan.h"

namespace modpacks {

/// What one half of an installation has done, that of the mods or that of the other files.
struct Placed {
    std::uint32_t written = 0, kept_own = 0;
    std::vector<std::string> failures = {};
    std::string not_yet = {}; // the first failure of something needed that the next run may bring
};

/// What a game directory holds of the pack from now on.
struct Settled {
    std::vector<content::TorvaneModpackMod> mods = {};
    std::vector<ownership::Arrival> in_place = {}; // without content
    std::vector<ownership::Departure> dropped = {};
};

class MakerMods {
public:
    MakerMods(const Context& context, ownership::GameFiles& game,
              std::vector<content::TorvaneModpackMod> recorded, ModPlan plan, std::stop_token stop);

    /// Those that are about to become the pack's and aren't recorded yet.
    std::vector<content::TorvaneModpackMod> newcomers() const;

    /// Fetches what is missing or damaged. A mod that fails is named in the result.
    Placed place(Progress& progress, std::stop_token stop);
    std::size_t installed_count() const;
    /// Whether a required mod is missing after that, or one that it needs.
    bool lacks_needed() const;

    /// The recorded mods that the pack no longer has are dropped, but for the spared names.
    Settled settle(const std::set<std::string>& spared) const;

private:
    enum class Fate { failed, switched_off, own, present, downloaded };

    void find_origins(std::stop_token stop);
    ownership::Wanted wanted(std::size_t place) const;
    Fate place_mod(std::size_t place, std::stop_token stop);
    ownership::Arrival fetch(std::size_t place, std::stop_token stop);
    http::ReceivedFile receive(const content::TorvaneModpackMod& mod, const http::Destination& destination,
                               std::stop_token stop);
    bool is_there(const std::string& name) const;

    const Context& context_;
    ownership::GameFiles& game_;
    const std::filesystem::path folder_;
    const FolderInMaking fetched_;
    const std::vector<content::TorvaneModpackMod> recorded_;
    std::set<std::string> recorded_names_;
    const ModPlan plan_;
    std::vector<std::optional<ownership::ContentIndexEntry>> origins_; // by the places of the plan's mods
    std::vector<Fate> fates_;                                          // likewise
    std::vector<char> may_pass_; // likewise: whether a failure is the host's or the disk's
    SilentServices silent_;
};

} // namespace modpacks
