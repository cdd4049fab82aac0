/*
 * Reads, builds and compares the record that tells which of the maker's modpacks a game directory
 * holds. A state is derived from the pack's published detail, either whole or, when only the
 * required part is brought, narrowed by what the directory and its earlier record say. The catalog
 * hash ties both ends together: it is stored at installation and computed again from the published
 * detail when somebody asks for changes. The helpers at the end turn the names in a pack into
 * paths, and the other functions rely on them for that.
 */
#include "modpacks/pack_state.h"

#include "core/crypto/crypto.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "modpacks/pack_paths.h"
#include "ownership/game_files.h"

#include <algorithm>

namespace modpacks {

std::optional<TorvanePackState> load_torvane_pack_state(const std::filesystem::path& game_dir) {
    return read_json_if_whole<TorvanePackState>(game_dir / torvane_pack_state_name, in_game_dir);
}

void save_torvane_pack_state(const std::filesystem::path& game_dir, const TorvanePackState& state,
                             const Clock& clock, DiagnosticLog& log) {
    JsonStore<TorvanePackState>(game_dir / torvane_pack_state_name, clock, log,
                                {.locked_with = game_dir, .limits = in_game_dir})
        .write(state);
}

// The hash covers the detail as published, before the files with a record's name are taken out.
// pack_has_changed hashes the published detail in the same way, so filtering first would make such
// a pack look changed for good.
TorvanePackState build_torvane_pack_state(const content::TorvaneModpackDetail& detail) {
    TorvanePackState state{detail.modpack.id, detail.modpack.version, compute_pack_catalog_hash(detail),
                           detail.mods, detail.files};
    std::erase_if(state.files, names_a_record);
    return state;
}

std::string build_torvane_pack_state_json(const content::TorvaneModpackDetail& detail,
                                          const std::filesystem::path& game_dir) {
    // The set holds views, so the record read below has to stay as it is until the mods have been
    // filtered.
    std::set<std::string_view> recorded;
    const std::optional<TorvanePackState> before = load_torvane_pack_state(game_dir);
    if (before) {
        for (const content::TorvaneModpackMod& mod : before->mods) recorded.insert(trim(mod.fileName));
    }
    TorvanePackState state = build_torvane_pack_state(detail);
    // Without an earlier record the set is empty, and each optional mod with a usable name goes.
    // One whose name modpack_file_name refuses stays in the state, but content_paths leaves it out
    // later.
    std::erase_if(state.mods, [&](const content::TorvaneModpackMod& mod) {
        const std::optional<std::string> name = modpack_file_name(mod.fileName);
        return !mod.required && name && !recorded.contains(*name);
    });
    // A file drops out when something lies at its path and the earlier record doesn't list it.
    // With no earlier record, whatever exists counts as the user's. Both sides are compared by
    // display_name, so an entry with a blank path is still found by its file name.
    std::erase_if(state.files, [&](const content::TorvaneModpackFile& file) {
        const auto is_it = [&](const content::TorvaneModpackFile& known) {
            return display_name(known) == display_name(file);
        };
        const std::string path = path_of(file);
        return !path.empty() && path_exists(game_dir / path, Links::not_followed) &&
               (!before || std::ranges::none_of(before->files, is_it));
    });
    if (before) {
        state.game = before->game;
        std::set<std::string> names;
        for (const content::TorvaneModpackMod& mod : state.mods) names.insert(mod.fileName);
        // Mods that the launcher added aren't in the published detail and would be lost here. One
        // is carried over unless the pack now lists the same file name itself: an added "lib.jar"
        // goes when the new version brings its own "lib.jar".
        std::ranges::copy_if(before->mods, std::back_inserter(state.mods), [&](const auto& mod) {
            return was_added(mod) && !names.contains(mod.fileName);
        });
        // The next launch looks which libraries the new version needs.
        if (before->packCatalogHash != state.packCatalogHash) state.packCatalogHash.reset();
    }
    return json::write_pretty_json(state);
}

// Each entry becomes one line with tabs between its parts, such as "mod", source, source id, file
// name and hash. The lines are sorted within mods and within files, which makes the order
// irrelevant. An absent id or hash counts as an empty one. A file's required flag is part of its
// line, a mod's isn't. Stored hashes are compared with new ones, so another format would make
// installed packs look changed.
std::string compute_pack_catalog_hash(const content::TorvaneModpackDetail& detail) {
    std::vector<std::string> mods, files;
    for (const content::TorvaneModpackMod& mod : detail.mods) {
        mods.push_back(join(
            {"mod", mod.source, mod.sourceId.value_or(""), mod.fileName, mod.fileHash.value_or("")}, "\t"));
    }
    for (const content::TorvaneModpackFile& file : detail.files) {
        files.push_back(join({"file", display_name(file), file.fileName, file.fileHash.value_or(""),
                              file.required ? "true" : "false"},
                             "\t"));
    }
    Digest digest(DigestKind::sha256);
    for (std::vector<std::string>* lines : {&mods, &files}) {
        std::sort(lines->begin(), lines->end());
        for (const std::string& line : *lines) digest.add(line + "\n");
    }
    return digest.hex();
}

// An installed state without a hash differs from any computed one, so a pack that still lacks
// something counts as changed even at the same version.
bool pack_has_changed(const TorvanePackState& installed, const content::TorvaneModpackDetail& published) {
    return installed.packVersion != published.modpack.version ||
           installed.packCatalogHash != compute_pack_catalog_hash(published);
}

void check_modpack_has_version_and_loader(const content::TorvaneModpack& pack) {
    std::vector<std::string> missing;
    if (trim(pack.mcVersion).empty()) missing.push_back("Minecraft-Version");
    if (trim(pack.loader).empty()) missing.push_back("Modloader");
    if (missing.empty()) return;
    throw Error("Das Torvane-Modpack „" + pack.name +
                "“ ist unvollständig angelegt: " + join(missing, " und ") +
                " fehlt. Bitte im Admin-Bereich ergänzen (zum Beispiel Minecraft 1.20.1 mit Forge).");
}

// Mods come first, then files, each in the given order and without removing duplicates. A mod with
// an unusable name is skipped.
std::vector<std::string> content_paths(const std::vector<content::TorvaneModpackMod>& mods,
                                       const std::vector<content::TorvaneModpackFile>& files) {
    std::vector<std::string> paths;
    for (const content::TorvaneModpackMod& mod : mods) {
        if (const auto name = modpack_file_name(mod.fileName)) paths.push_back("mods/" + *name);
    }
    for (const content::TorvaneModpackFile& file : files) {
        const std::string path = path_of(file);
        if (ownership::is_content(path)) paths.push_back(path);
    }
    return paths;
}

void list_together(ownership::GameFiles& game, const std::vector<content::TorvaneModpackMod>& mods,
                   const std::vector<content::TorvaneModpackFile>& files) {
    std::vector<content::TorvaneModpackMod> own, added;
    // partition_copy sends what was_added accepts to its first output, so "added" has to stand
    // before "own".
    std::ranges::partition_copy(mods, std::back_inserter(added), std::back_inserter(own), was_added);
    game.belong_together(content_paths(own, files), ownership::Listed::as_it_is);
    game.belong_together(content_paths(added, {}), ownership::Listed::if_no_other_does);
}

bool names_a_record(const content::TorvaneModpackFile& file) { return ownership::is_a_record(path_of(file)); }

// Returns a reference into the file, which has to outlive its use. A path of blanks counts as
// none.
const std::string& display_name(const content::TorvaneModpackFile& file) {
    return trim(file.path).empty() ? file.fileName : file.path;
}

std::string path_of(const content::TorvaneModpackFile& file) {
    return safe_relative_path(display_name(file)).value_or("");
}

} // namespace modpacks
