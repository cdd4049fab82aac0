// From the mods that one of the maker's packs lists to the files that are to be fetched: each with its name,
// address and digest, and with the Modrinth mods that it needs. This only asks, and asks nothing twice.
#pragma once

#include "content/modrinth_records.h"
#include "content/torvane_records.h"
#include "modpacks/installation.h"
#include "modpacks/pack_state.h"
#include "modpacks/side_by_side.h"

namespace modpacks {

struct ModPlan {
    /// An added dependency is marked required when a required mod needs it.
    /// The pack's own mods keep their mark.
    std::vector<content::TorvaneModpackMod> mods;
    std::vector<bool> needed; // by their places: required, or needed by one that is
    std::vector<std::optional<content::ProjectKey>> projects; // likewise, as far as their platform has told
    std::vector<content::TorvaneModpackMod> unresolved;
    std::vector<std::string> failures;
    bool lacks_needed = false; // something required is among the failures
    std::string missing;       // the first of them by which a mod is missing here
    /// The mods are for another game version or loader than the last ones. The profile gets it after them.
    bool changes_game = false;
};

class ModLookup {
public:
    ModLookup(const Context& context, const content::TorvaneModpackDetail& detail);

    /// Throws for the first CurseForge mod that can't be had, so that no profile is made for nothing.
    void check_curseforge_mods_downloadable(std::stop_token stop);
    /// Throws only when a file must be fetched by hand and isn't there.
    ModPlan plan(const ownership::GameFiles& game, const Progress& progress, std::stop_token stop);

private:
    struct Resolution {
        std::optional<content::TorvaneModpackMod> mod;
        std::optional<content::ModrinthVersion> version;
        std::optional<content::ProjectKey> project;
        std::optional<std::string> error;
    };
    /// Without a game directory, only CurseForge's.
    void resolve(const ownership::GameFiles* game, std::stop_token stop);

    const Context& context_;
    const content::TorvaneModpackDetail& detail_;
    std::vector<Resolution> resolutions_; // by the places of the pack's mods
    SilentServices silent_;
};

} // namespace modpacks
