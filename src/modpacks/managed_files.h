// Tells the files of a Modrinth or CurseForge modpack from the user's while it is updated. The pack owns the
// plain files that an earlier version wrote, except those in a world or behind a link; everything else is the
// user's. Among mods, resource packs and shader packs src/ownership tells more: there a project's next
// version takes the place of any other.
#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace modpacks {

class ManagedFiles {
public:
    /// The paths are those that the installed version's record names.
    ManagedFiles(std::filesystem::path game_dir, const std::vector<std::string>& recorded);

    /// Whether the new version may put a file there. Ask again just before writing: the user or the game may
    /// have made one meanwhile.
    bool may_write(const std::string& path) const;
    /// As the record names it, whether it is switched on or off now. Nothing when it doesn't.
    const std::string* recorded(const std::string& path) const;

    /// Removes the world's folder if it holds no file: an update that was broken off has left it so, and it
    /// would pass for the player's.
    void remove_empty_world(const std::string& world) const;

    /// Those that the new version, which has these, no longer brings and that go with the old one. The
    /// player's settings and servers stay: authors stop shipping them so that no update resets them.
    std::vector<std::string> dropped(const std::set<std::string>& kept_names) const;

private:
    bool is_the_packs(const std::string& path) const;

    const std::filesystem::path game_dir_;
    std::map<std::string, std::string> recorded_; // by ownership::name_of
};

} // namespace modpacks
