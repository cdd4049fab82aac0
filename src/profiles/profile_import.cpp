/*
 * Turns the archive of a profile into a preview or into a new profile. Both open it as a
 * PackedProfile and read its manifest and entries. The preview counts the entries and reports
 * damaged ones, while the import first gives the entries their targets in the game directory, then
 * unpacks them into a ProfileInMaking, and stores that once the checksums agree. Targets have to
 * be set before unpacking, and whatever throws before the store leaves the list of profiles as it
 * was.
 */
#include "profiles/profile_import.h"

#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "profiles/file_rules.h"
#include "profiles/packed_profile.h"
#include "profiles/profile_in_making.h"

#include <algorithm>
#include <set>

namespace {

constexpr std::string_view picked_files = "game/"; // below it, paths are those in the game directory

/// Where a folder of the archive lies in the game directory.
struct Place {
    // Ends in a slash, as does a folder that isn't empty: "mods/" then doesn't match "modsold/a",
    // and a target is made by plain appending.
    std::string_view name;
    std::string_view folder;
    bool flat = false; // it holds files alone; its name may stand there several times
};

// No name here begins another, so an entry fits one place at most. The empty folder puts
// "settings/options.txt" at the top of the game directory, and "worlds/" becomes the game's
// "saves/".
constexpr Place places[] = {
    {"mods/", "mods/", true},         {"settings/", "", true},
    {"config/", "config/"},           {"resourcepacks/", "resourcepacks/"},
    {"shaderpacks/", "shaderpacks/"}, {"worlds/", "saves/"},
    {"screenshots/", "screenshots/"},
};

// Cuts off the prefix: "game/config/a.toml" goes to "config/a.toml". A folder gets no target. A
// file with a reason against it, or a link, ends the whole import here, whereas place_within
// merely leaves an entry out.
std::string place_of_picked_file(const PackedEntry& entry) {
    if (entry.kind == ArchiveEntry::Kind::folder) return {};
    const std::string path = entry.name.substr(picked_files.size());
    if (const auto reason = import_exclusion_reason(path)) throw Error(std::string(*reason));
    if (entry.kind != ArchiveEntry::Kind::file) throw Error("Verknüpfungen werden nicht übertragen");
    return path;
}

/// Empty when what is left of the entry's name has no place there.
std::string place_within(const Place& place, const PackedEntry& entry) {
    std::string_view rest = entry.name;
    // The caller has made sure that the name starts with the place's. In a flat place repeated
    // names go as well: "mods/mods/a.jar" becomes "mods/a.jar". Elsewhere one is cut off, so
    // "config/config/a" keeps its inner folder.
    do rest.remove_prefix(place.name.size());
    while (place.flat && rest.starts_with(place.name));

    const bool is_folder = entry.kind == ArchiveEntry::Kind::folder;
    if (entry.kind != ArchiveEntry::Kind::file && !is_folder) return {};
    // Judged before the target folder is put in front, so the rest has to stay within its own
    // place, not just within the game directory.
    if (!stays_inside(rest)) return {};
    // "mods/sub/a.jar" leaves "sub/a.jar", which has no place in a flat folder.
    if (place.flat && (is_folder || rest.find('/') != rest.npos)) return {};
    return std::string(place.folder).append(rest);
}

/// Decides where each entry goes. Gives the files that lie in a known folder but have no place there.
std::vector<std::string> place_entries(std::vector<PackedEntry>& entries) {
    std::vector<std::string> left_out;
    for (PackedEntry& entry : entries) {
        // Picked files already carry their path in the game directory, so the table of places is
        // not asked about them.
        if (entry.name.starts_with(picked_files)) {
            entry.target = place_of_picked_file(entry);
            continue;
        }
        for (const Place& place : places) {
            if (!entry.name.starts_with(place.name)) continue;
            entry.target = place_within(place, entry);
            // An entry for "mods/" itself gets no target either. Folders without one aren't
            // reported, as no content is lost with them.
            if (entry.target.empty() && entry.kind != ArchiveEntry::Kind::folder) {
                left_out.push_back(entry.name);
            }
        }
    }
    return left_out;
}

void log_left_out(DiagnosticLog& log, const std::filesystem::path& archive, std::vector<std::string> names) {
    if (names.empty()) return;
    constexpr std::size_t most_named = 100;
    // Taken before the cut: of 250 names the log gives the number 250 and the first 100. The list
    // is a copy, so cutting it doesn't touch the caller's.
    const std::size_t count = names.size();
    names.resize(std::min(count, most_named));
    // As JSON, a name can't break the line.
    log.write_diagnostic_log("profiles", "Import von " + json::write_compact_json(archive.native()) +
                                             " ohne die unzulässigen Einträge (" + std::to_string(count) +
                                             "): " + json::write_compact_json(names));
}

Profile describe(const ExportManifest& manifest) {
    Profile profile;
    copy_game_settings(manifest, profile);
    // A loader name that is none of these four leaves the profile with its default loader.
    for (ModLoader loader : {ModLoader::fabric, ModLoader::forge, ModLoader::neoforge, ModLoader::quilt}) {
        if (manifest.loader == loader_name(loader)) profile.loader = loader;
    }
    profile.icon = parse_profile_icon_text(manifest.icon.value_or(""));
    return profile;
}

/// What would run a stranger's programs, or change what Java does, at the next start.
void drop_commands(Profile& profile) {
    // Marks and contents go together. With the marks off, the next apply_settings_to_profiles puts
    // the launcher's own values into these fields. Memory and window settings stay as the archive
    // has them.
    profile.useCustomJavaArgs = profile.useCustomEnvironmentVariables = profile.useCustomHooks = false;
    profile.jvmArgs.clear();
    profile.gameEnvironmentVariables.clear();
    clear_hooks(profile);
}

/// Counts a file by the folder that it lies in.
void count(const PackedEntry& entry, ProfileImportPreview& preview, std::set<std::string_view>& worlds) {
    // Handles both layouts alike: "game/mods/a.jar" counts as "mods/a.jar". For the same reason
    // worlds are looked for under the archive's "worlds/" and the game's "saves/".
    std::string_view path = entry.name;
    if (path.starts_with(picked_files)) path.remove_prefix(picked_files.size());
    // Added before the folder is looked at, so files outside the known folders count towards the
    // size too.
    preview.totalSizeBytes = add_sizes(preview.totalSizeBytes, entry.size);
    if (path.starts_with("mods/")) ++preview.modCount;
    if (path.starts_with("config/")) preview.hasConfig = true;
    if (path.starts_with("resourcepacks/")) ++preview.resourcepackCount;
    if (path.starts_with("shaderpacks/")) ++preview.shaderpackCount;
    if (path.starts_with("screenshots/")) ++preview.screenshotCount;
    for (std::string_view saves : {"worlds/", "saves/"}) {
        if (!path.starts_with(saves)) continue;
        // The first piece of the path names the world: "saves/Base/level.dat" gives "Base". The
        // set lets a world with many files appear once, in the order of first sight.
        const std::string_view world = split(path.substr(saves.size()), '/').front();
        if (!world.empty() && worlds.insert(world).second) preview.worldNames.emplace_back(world);
        return;
    }
}

} // namespace

ProfileImportPreview preview_profile_archive(const std::filesystem::path& archive, std::stop_token stop) {
    PackedProfile packed(archive, stop);
    ProfileImportPreview preview;
    copy_game_settings(packed.manifest(), preview);
    preview.loader = packed.manifest().loader;
    preview.exportedAt = packed.manifest().exportedAt;
    // Holds views, not copies, so the entries' names must stay unchanged while counting goes on.
    std::set<std::string_view> worlds;
    for (const PackedEntry& entry : packed.entries()) {
        if (entry.kind != ArchiveEntry::Kind::folder) count(entry, preview, worlds);
    }
    // Called without a target directory. Mismatches are handed to the user here, while the import
    // throws because of them.
    preview.checksumMismatches = packed.unpack_and_verify({}, stop);
    preview.checksumOk = preview.checksumMismatches.empty();
    return preview;
}

Profile import_profile_archive(Profiles& profiles, DiagnosticLog& log, const std::filesystem::path& archive,
                               const std::optional<std::string>& name, bool keeps_commands,
                               std::stop_token stop) {
    PackedProfile packed(archive, stop);
    // Done before the ProfileInMaking exists: an entry that is refused ends the import before any
    // folder is made for it.
    const std::vector<std::string> left_out = place_entries(packed.entries());
    Profile content = describe(packed.manifest());
    if (name) content.name = *name;
    if (!keeps_commands) drop_commands(content);

    ProfileInMaking profile(profiles, std::move(content));
    const bool holds_picked_files =
        std::any_of(packed.entries().begin(), packed.entries().end(),
                    [](const PackedEntry& entry) { return entry.name.starts_with(picked_files); });
    if (holds_picked_files) profiles.user_folders().ensure_path_not_linked(profile.game_dir());
    // Made even when the archive brings no mods. It also keeps the folder in making from being
    // empty, which ProfileInMaking::store takes as the sign that there is something to move.
    create_folders(profile.game_dir() / "mods");
    const std::vector<std::string> mismatches = packed.unpack_and_verify(profile.game_dir(), stop);
    // Thrown before the store, so the profile in making is dropped together with the files
    // unpacked so far.
    if (!mismatches.empty()) {
        throw Error("Prüfsummen stimmen nicht überein, Paket ist möglicherweise beschädigt: " +
                    join(mismatches, ", "));
    }
    log_left_out(log, archive, left_out);
    return profile.store(stop);
}
