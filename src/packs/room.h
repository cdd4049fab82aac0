// Packs: one set of content for several profiles, applied safely and undone at will.
//
//   store/    which packs there are, who is linked to them, their entries, and the files that they keep
//   data/     configurations, options and other files: what may enter a pack, and how it gets there
//   resolve/  from an entry to a release that fits a profile, and on to its files
//   apply/    the plan for each game directory, the transaction that carries all plans out, and its undoing
//   compare/  how linked profiles differ, and the snapshot of one that leaves
//   archive/  a pack as one file, for another machine
#pragma once

#include "packs/context.h"
#include "packs/store/pack_store.h"
#include "profiles/room.h"

namespace packs {

struct Room {
    Room(Foundation& base, SettingsRoom& settings, ProfilesRoom& profiles, content::Room& content);

    PackStore store;
    const Context context;
};

} // namespace packs
