// The mods, resource packs and shader packs that lie in one profile: listed, switched on and off, deleted.
// None of this asks a platform or waits for a turn.
#pragma once

#include "content/content_records.h"
#include "content/content_types.h"
#include "platform/foundation.h"

#include <set>

class Profiles;

namespace content {

/// Made where it is needed. Throws for an id that is no plain name.
class InstalledContent {
public:
    InstalledContent(Foundation& base, const std::string& profile_id, std::filesystem::path its_game_dir);
    /// An id that no profile has gets the game directory that such a profile would have.
    InstalledContent(Foundation& base, Profiles& profiles, const std::string& profile_id);

    const std::filesystem::path own_folder; // the profile's in the data directory, wherever it plays
    const std::filesystem::path game_dir;
    const ownership::ContentIndex index;

    /// The mandatory mods first, then by name. With `filename`, only what is called so.
    std::vector<ProfileContentItem> list_installed_content(std::string_view filename = {}) const;
    std::filesystem::path path_of(const ProfileContentItem& item) const {
        return game_dir / item.folder / item.filename;
    }

    /// The names of the mandatory mods, which the user can neither switch off nor delete.
    std::set<std::string> load_required_mod_files() const;
    std::filesystem::path required_mods_path() const { return own_folder / "torvane_required.json"; }

    /// Gives the file under its new name.
    ProfileContentItem toggle_content_file(const std::string& filename, const std::string& type) const;
    void delete_content_file(const std::string& filename, const std::string& type) const;

private:
    std::filesystem::path existing_file(const std::string& filename, const std::string& type,
                                        const char* when_mandatory) const;
};

void sort_content(std::vector<ProfileContentItem>& items);

} // namespace content
