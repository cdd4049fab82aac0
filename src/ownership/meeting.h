// What a file that is to come meets in its folder. Only for this room.
#pragma once

#include "ownership/game_files.h"

namespace ownership {

inline constexpr const char* replacements_file = ".torvane/replaced-files.json"; // in a game directory

/// Another version of the wanted file's project.
struct GameFiles::Other {
    std::string path; // as it is called now
    std::vector<Owner> owners;
    bool is_a_servers, is_offered; // see Records
    bool is_nobodys;               // but the player's
    bool is_own_build;             // the player's, and nobody could bring it again
    bool was_laid_there;           // by the player, before the maker demanded it

    bool is_on() const { return !path.ends_with(disabled_ending); }
    bool has_owner(Owner::Kind kind) const;
};

struct GameFiles::Meeting {
    Fate fate = Fate::comes;
    std::vector<Other> replaced = {};
    std::string taken_by = {};
};

/// Only an undo may bring or take a record of the launcher's: an older launcher had let a pack replace it.
bool is_kept_out(const Bringer& bringer, std::string_view path);

/// Whether what the player has switched off stays so for him.
bool leaves_switched_off(Bringer::Kind kind);

/// Whom a note names when this one has found the place taken.
std::string tag_of(const Bringer& bringer);

/// Nothing when there is no file. By it a plan knows the file again.
std::optional<FileState> state_of(const std::filesystem::path& path);

} // namespace ownership
