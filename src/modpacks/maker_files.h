// The files of one of the maker's packs that are no mods: its configuration, mostly. They are put where
// nothing lies yet and are the user's from then on; only a broken archive is replaced. Jars, resource packs
// and shader packs among them stay the pack's as long as they have the recorded content.
#pragma once

#include "modpacks/maker_mods.h"

namespace modpacks {

struct PlacedFiles : Placed {
    std::vector<content::TorvaneModpackFile> in_place = {};
};

/// When many are missing, they come from the pack's archive. One that can't be had is named in the result;
/// one that can't be stored is thrown. `counted` is the progress so far.
PlacedFiles place_pack_files(const Context& context, ownership::GameFiles& game,
                             const std::vector<content::TorvaneModpackFile>& recorded,
                             const content::TorvaneModpackDetail& detail, const Progress& progress,
                             std::size_t counted, std::stop_token stop);

} // namespace modpacks
