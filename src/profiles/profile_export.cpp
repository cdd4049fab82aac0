/*
 * Writes a profile into a zip archive: its files, and a manifest with its settings and their
 * checksums. The files are either the usual ones or exactly those the user picked; both ways fill
 * a Selection, from which the mods that are only the maker's are then removed. All checks on the
 * selection come before the output is opened. The manifest is written last, because its checksums
 * are gathered while the files are copied, and worlds are checked again after copying in case a
 * game was started meanwhile.
 */
#include "profiles/profile_export.h"

#include "core/files/folders.h"
#include "core/text/text.h"
#include "ownership/paths.h"
#include "profiles/export_manifest.h"
#include "profiles/file_rules.h"
#include "profiles/whole_copies.h"
#include "profiles/worlds.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace {

constexpr std::string_view output_is_selected = "Die Exportdatei darf nicht selbst ausgewählt sein";

/// A file or folder of the game directory, and what it is called in the archive.
struct Exported {
    fs::path source;
    std::string entry;
    // Below such a folder more file names count as secret.
    bool in_config = false;
};

// Files are settled one by one when selecting, while folders are only walked when they are copied.
struct Selection {
    std::vector<Exported> files, folders;
    std::set<fs::path> worlds; // that some of the files are from
    ExportContents contents;
};

bool is_file(const fs::path& path) {
    // With an error code, a path that is missing or can't be looked at gives false instead of an
    // exception.
    std::error_code missing;
    return fs::is_regular_file(path, missing);
}

/// Mods, settings, and the folders that the user wants with them.
Selection select_usual_files(const fs::path& game_dir, const ExportOptions& options) {
    Selection selection;
    const fs::path mods = game_dir / "mods";
    if (is_folder(mods)) {
        for (const FolderEntry& mod : list_folder(mods)) {
            // Only files directly in "mods" are taken; links and subfolders stay behind.
            if (mod.kind != FolderEntry::Kind::file || mod.is_link) continue;
            if (!mod.name.ends_with(".jar") && !mod.name.ends_with(".jar.disabled")) continue;
            selection.files.push_back({mods / mod.name, "mods/" + mod.name});
        }
    }
    for (const char* name : {"options.txt", "servers.dat"}) {
        if (is_file(game_dir / name)) {
            selection.files.push_back({game_dir / name, std::string("settings/") + name});
        }
    }

    // Tells whether the folder was there, so that the manifest names only contents that are really
    // packed.
    auto add_folder = [&](const char* name) {
        if (!is_folder(game_dir / name)) return false;
        selection.folders.push_back({game_dir / name, name});
        return true;
    };
    // The entry just added is the last one, so back() is "config" here.
    if (add_folder("config")) selection.folders.back().in_config = true;
    // The option stands first: when it is off, add_folder isn't called and nothing is added.
    selection.contents.resourcepacks = options.includeResourcepacks && add_folder("resourcepacks");
    selection.contents.shaderpacks = options.includeShaderpacks && add_folder("shaderpacks");
    if (options.includeWorlds && is_folder(game_dir / "saves")) {
        for (const FolderEntry& world : list_folder(game_dir / "saves")) {
            const fs::path folder = game_dir / "saves" / world.name;
            if (world.kind != FolderEntry::Kind::folder) continue;
            // One that has gone since fails the export when its turn comes.
            if (!is_file(folder / "level.dat") && is_folder(folder)) continue;
            selection.folders.push_back({folder, "worlds/" + world.name});
            selection.contents.worlds = true;
        }
    }
    selection.contents.screenshots = options.includeScreenshots && add_folder("screenshots");
    return selection;
}

/// Each profile gets its own of them. Those of another would lie beside them one day.
void leave_out_the_makers_mods(Profiles& profiles, const fs::path& game_dir, Selection& selection) {
    const ownership::Records records = profiles.records_of(game_dir);
    std::erase_if(selection.files, [&](const Exported& file) {
        // The records go by paths relative to the game directory, such as "mods/a.jar", while
        // source holds the full path.
        return records.is_only_the_makers(file.source.lexically_relative(game_dir).native());
    });
}

/// Exactly the files that the user has picked.
Selection select_picked_files(const Profiles& profiles, const fs::path& game_dir,
                              const std::vector<std::string>& paths) {
    Selection selection;
    std::map<std::string, std::vector<fs::path>> taken; // by their paths in lower case
    for (const std::string& path : paths) {
        // One path that may not be exported fails the whole export; it isn't skipped silently.
        if (const auto reason = export_exclusion_reason(path)) throw Error(std::string(*reason));
        const fs::path file = game_dir / path;
        std::vector<fs::path>& like_it = taken[to_lower_ascii(path)];
        // Beside "a.txt", "A.txt" counts only where it is a file of its own.
        const bool repeated = std::any_of(like_it.begin(), like_it.end(), [&](const fs::path& earlier) {
            // The same path given twice, or "A.txt" for "a.txt" where the file system ignores
            // case, is dropped. A missing file is dropped only after a similar path; the first of
            // its kind goes on and is reported below.
            return !is_file(file) || is_same_file(file, earlier);
        });
        if (repeated) continue;
        like_it.push_back(file);

        profiles.user_folders().ensure_path_not_linked(file, game_dir);
        if (!is_file(file)) throw Error("Ausgewählte Datei fehlt: " + path);
        // Picked files keep their whole path: "config/a.txt" becomes "game/config/a.txt", and
        // "options.txt" lands in "game/", not in "settings/" as with the usual files.
        selection.files.push_back({file, "game/" + path});
        if (const std::string world = ownership::world_of(path); !world.empty())
            selection.worlds.insert(game_dir / world);
        selection.contents.resourcepacks |= path.starts_with("resourcepacks/");
        selection.contents.shaderpacks |= path.starts_with("shaderpacks/");
        selection.contents.worlds |= path.starts_with("saves/");
        selection.contents.screenshots |= path.starts_with("screenshots/");
    }
    return selection;
}

/// An archive can't hold itself.
void ensure_output_not_selected(const Selection& selection, const fs::path& output) {
    bool selected = false;
    std::error_code missing;
    // Compares the files themselves, not the spelling of their paths. If the output doesn't exist
    // yet, the error code takes the failure and the answer is false.
    for (const Exported& file : selection.files) selected |= fs::equivalent(file.source, output, missing);
    // Links are resolved on both sides, so an output in "screenshots" is also found when it is
    // reached through a link. The archive would otherwise be read into itself while it grows.
    const fs::path target = resolve_links(output);
    for (const Exported& folder : selection.folders)
        selected |= lies_in(target, resolve_links(folder.source));
    if (selected) throw Error(std::string(output_is_selected));
}

ExportManifest describe(const Profile& profile) {
    ExportManifest manifest;
    manifest.format = ExportManifest::current_format;
    // Copies all settings first; the lines below then clear groups again, so they have to come
    // after it.
    copy_game_settings(profile, manifest);
    // Those of the whole launcher are nobody else's, and may hold passwords.
    if (!profile.useCustomJavaArgs) manifest.jvmArgs.clear();
    if (!profile.useCustomEnvironmentVariables) manifest.gameEnvironmentVariables.clear();
    if (!profile.useCustomHooks) clear_hooks(manifest);
    manifest.loader = loader_name(profile.loader);
    manifest.icon = profile_icon_text(profile.icon);
    return manifest;
}

} // namespace

void export_profile_archive(Profiles& profiles, const std::string& profile_id, const fs::path& output,
                            const ExportOptions& options, std::stop_token stop) {
    const auto [profile, game_dir, kept] = begin_whole_copy(profiles, profile_id, stop);
    // An empty list of picked paths is still a choice: it exports no files, not the usual ones.
    Selection selection = options.selectedPaths
                              ? select_picked_files(profiles, game_dir, *options.selectedPaths)
                              : select_usual_files(game_dir, options);
    leave_out_the_makers_mods(profiles, game_dir, selection);
    // Nothing has touched the output path so far, so an export refused by these checks leaves an
    // older file there as it was.
    ensure_output_not_selected(selection, output);
    for (const fs::path& world : selection.worlds) ensure_world_not_played(world);
    for (const Exported& folder : selection.folders) ensure_world_not_played(folder.source);

    ExportManifest manifest = describe(profile);
    manifest.contents = selection.contents;
    ZipWriter archive(output, time(nullptr));
    const TokenFiles tokens(profiles);
    // Each file added puts its checksum into the manifest through this pointer, so the manifest
    // must not be written or moved before the copying is over.
    FolderArchive files(archive, tokens, &manifest.checksums, stop);
    for (const Exported& file : selection.files) {
        // Here the user named the path, so it is checked singly against the token files before it
        // is read.
        if (options.selectedPaths) tokens.refuse(file.source);
        files.add_file_to_archive(file.entry, file.source);
    }
    // The check before the copying can't see a game started since, which may have changed a world
    // while half of it was copied. An exception here leaves before finish().
    for (const fs::path& world : selection.worlds) ensure_world_not_played(world); // since the copying began
    for (const Exported& folder : selection.folders) {
        // Decides by name what stays out. The wider search for a secret word is limited to
        // "config", so that a world or a resource pack doesn't lose a file merely for such a word
        // in its name.
        files.add_folder_to_archive(folder.source, folder.entry, [&](std::string_view name) {
            return is_secret_file_name(name) || (folder.in_config && has_secret_word(name));
        });
        ensure_world_not_played(folder.source); // since the copying began
    }
    manifest.exportedAt = profiles.unix_now_secs_text();
    // Stands after both loops, when the checksums are complete. The manifest itself is added
    // directly to the archive and so has no checksum in its own list.
    archive.add_bytes(ExportManifest::entry_name, json::write_pretty_json(manifest));
    archive.finish();
}
