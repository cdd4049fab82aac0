// What a file that is to come meets in its folder. Only for this room.
#pragma once

#include "ownership/game_files.h"

namespace ownership {

/// Another version of the wanted file's project.
struct GameFiles::Other {
    std::string path; // as it is called now
    std::vector<Owner> owners;
    bool is_own_build; // the player's: nobody could bring it again

    bool is_on() const { return !path.ends_with(disabled_ending); }
    bool has_owner(Owner::Kind kind) const;
};

struct GameFiles::Meeting {
    Fate fate = Fate::comes;
    std::vector<Other> replaced = {};
    std::string taken_by = {};
};

/// "mods/a.jar" of "mods/a.jar.disabled".
std::string name_of(const std::string& path);

/// Only an undo may bring or take a record of the launcher's: an older launcher had let a pack replace it.
bool is_kept_out(const Bringer& bringer, std::string_view path);

/// Whether what the player has switched off stays so for him.
bool leaves_switched_off(Bringer::Kind kind);

/// Who alone has found its place taken, as the record of replacements tells it; empty for everybody.
std::string tag_of(const Bringer& bringer);
/// The same for a pack that brings two files that are one mod.
inline constexpr const char* whoever_brings_both = "whoever brings both";

} // namespace ownership
