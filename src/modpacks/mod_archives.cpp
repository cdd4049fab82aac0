/*
 * Judges files by whether they open as archives and by their digests, and from that whether a
 * pack's state is complete. find_broken_mod_archives tests the jars and zips in the mods folder in
 * parallel; check_torvane_pack_files goes through the required mods and files and takes a set of
 * mods already known to be whole, so that they needn't be opened again. It works out the player's
 * worlds first, because the check of each file in a world depends on them.
 */
#include "modpacks/mod_archives.h"

#include "content/file_checks.h"
#include "core/files/folders.h"
#include "core/tasks/tasks.h"
#include "modpacks/installation.h"
#include "modpacks/pack_paths.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace modpacks {
namespace {

const std::string level = "level.dat"; // which the game writes anew whenever somebody plays in the world

} // namespace

Soundness soundness_of(const fs::path& file) {
    // For any other name it is enough that something lies there; its content isn't looked at.
    if (!content::is_jar_or_zip(file))
        return path_exists(file, Links::not_followed) ? Soundness::whole : Soundness::unknown;
    try {
        file_state(file); // refuses all but a plain file
        // What Java opens is whole.
        return opens_as_zip(file, ZipDirectory::BehindAnother::accepted) ? Soundness::whole
                                                                         : Soundness::broken;
    } catch (const SystemError&) {
        return Soundness::unknown;
    }
}

bool has_digest(FileDigests& digests, const fs::path& file, const std::string& expected,
                std::stop_token stop) {
    // An unknown kind of digest gives false before the file is read.
    return is_known_digest(expected) && content::file_matches_checksum(digests, file, expected, stop);
}

bool is_known_digest(const std::string& digest) { return content::digest_kind_of(digest).any(); }

ModArchives find_broken_mod_archives(const fs::path& game_dir, std::stop_token stop) {
    const fs::path mods = game_dir / "mods";
    std::vector<FolderEntry> entries;
    // A folder that can't be listed counts as empty, so both sets come back empty.
    pass_over_errors([&] { entries = list_folder(mods); });
    std::erase_if(entries, [](const FolderEntry& entry) { return !content::is_jar_or_zip(entry.name); });

    constexpr std::size_t at_once = 8; // a launch waits for this
    std::vector<Soundness> found(entries.size());
    run_parallel(entries.size(), at_once, stop, [&](std::size_t index, std::stop_token) {
        // Each task writes to its own element, so no lock is needed.
        found[index] = soundness_of(mods / entries[index].name);
    });

    ModArchives archives;
    for (std::size_t index = 0; index < entries.size(); ++index) {
        // An unknown one goes into neither set: a missing entry in "broken" doesn't prove a mod
        // whole.
        if (found[index] == Soundness::whole) archives.whole.insert(entries[index].name);
        if (found[index] == Soundness::broken) archives.broken.insert(entries[index].name);
    }
    return archives;
}

PlayersWorlds::PlayersWorlds(FileDigests& digests, const fs::path& game_dir,
                             const std::vector<content::TorvaneModpackFile>& pack_files,
                             std::stop_token stop) {
    std::map<std::string, std::string> levels; // the digests of "level.dat" in the pack's worlds
    for (const content::TorvaneModpackFile& file : pack_files) {
        const std::string path = path_of(file);
        const std::string world = ownership::world_of(path);
        if (world.empty()) continue;
        // Enters the world even when the pack ships no "level.dat" for it. The digest is filled in
        // when that file comes up, wherever it stands in the list.
        std::string& digest = levels[world];
        if (path == world + level) digest = file.fileHash.value_or("");
    }
    for (const auto& [world, digest] : levels) {
        const fs::path file = game_dir / (world + level);
        // A "level.dat" whose digest differs, or can't be checked, makes the world the player's.
        // Without the file the world stays the pack's, and its missing files count as missing.
        if (path_exists(file, Links::not_followed) && !has_digest(digests, file, digest, stop))
            worlds_.insert(world);
    }
}

bool check_torvane_pack_files(const ownership::GameFiles& game, const TorvanePackState& state,
                              const std::set<std::string>& mods_known_whole, FileDigests& digests,
                              std::stop_token stop) {
    const PlayersWorlds players_worlds(digests, game.game_dir, state.files, std::move(stop));
    const auto is_in_place = [&](const std::string& path, const std::optional<std::string>& digest) {
        const fs::path file = game.game_dir / path;
        if (!ownership::is_content(path)) return soundness_of(file) == Soundness::whole;
        // Three things will do for content: it is switched off, it is whole, or another file has
        // taken its place. The last may need the digest and is asked after the simpler looks at
        // the disk.
        return path_exists(game.game_dir / ownership::switched_off(path), Links::not_followed) ||
               soundness_of(file) == Soundness::whole ||
               game.fate_of(the_modpack, {path, ownership::published_digest(digest.value_or("")), {}}, {}) ==
                   ownership::Fate::place_taken;
    };
    const auto mod_is_missing = [&](const content::TorvaneModpackMod& mod) {
        if (!mod.required) return false;
        const std::optional<std::string> name = modpack_file_name(mod.fileName);
        // The known names are bare file names, without "mods/". A required mod whose name can't be
        // used counts as missing.
        return !name || (!mods_known_whole.contains(*name) && !is_in_place("mods/" + *name, mod.fileHash));
    };
    const auto file_is_missing = [&](const content::TorvaneModpackFile& file) {
        if (!file.required || names_a_record(file)) return false;
        const std::string path = path_of(file);
        // The player's world is asked about first: if he has played there and deleted one of its
        // files, that file isn't missed.
        return path.empty() || (!players_worlds.hold(path) && !is_in_place(path, file.fileHash));
    };
    // Ends at the first one missing. A state that requires nothing is complete.
    return std::none_of(state.mods.begin(), state.mods.end(), mod_is_missing) &&
           std::none_of(state.files.begin(), state.files.end(), file_is_missing);
}

} // namespace modpacks
