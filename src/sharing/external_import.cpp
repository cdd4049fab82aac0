/*
 * Copies instances of other launchers into new profiles, one after the other. For each, the
 * versions and the loader are checked first, then the game directory, and then a ProfileInMaking
 * takes the wanted files and is stored as the last step. An Error ends up in the result of its own
 * instance and the loop goes on, whereas a Stopped that reaches the loop ends it. Progress goes to
 * the page as events before each instance and once at the end.
 */
#include "sharing/external_import.h"

#include "core/error.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "ownership/paths.h"
#include "profiles/file_rules.h"
#include "profiles/profile_in_making.h"
#include "profiles/worlds.h"
#include "sharing/external_formats.h"
#include "sharing/share_checks.h"

namespace fs = std::filesystem;

namespace sharing {
namespace {

std::string checked_version(const std::optional<std::string>& version, const std::string& what) {
    // A missing version and a malformed one get different messages; `what` is the German noun that
    // both are built around.
    if (!version || version->empty()) throw Error("Die " + what + " der Instanz ist nicht bekannt");
    if (!is_valid_version(*version)) throw Error("Die " + what + " der Instanz ist ungültig: " + *version);
    return *version;
}

Profile profile_record_for(const Profiles& profiles, const ExternalInstance& instance) {
    // Without its mods, a world loses their blocks.
    if (!instance.loader && instance.modsCount > 0)
        throw Error("Der Mod-Loader der Instanz ist nicht bekannt");
    // No loader and no mods means vanilla. The message below may read `instance.loader` without a
    // check as long as `loader_named` knows "vanilla", since then just a name that was given can
    // fail.
    const std::optional<ModLoader> loader = loader_named(instance.loader.value_or("vanilla"));
    if (!loader) throw Error("Der Mod-Loader der Instanz wird nicht unterstützt: " + *instance.loader);
    const std::string version = checked_version(instance.mcVersion, "Minecraft-Version");
    // Stays empty for vanilla, even if the instance brought a loader version along.
    std::optional<std::string> loader_version;
    if (loader != ModLoader::vanilla)
        loader_version = checked_version(instance.loaderVersion, "Loader-Version");
    const std::string name =
        trim(instance.name).empty() ? fs::path(instance.instancePath).filename().native() : instance.name;
    return profiles.new_profile_record(name, version, *loader, loader_version);
}

/// The game directory, which is missing in an instance that was never played. One that is a link is refused
/// rather than passed over: the user would take an empty profile for his instance.
fs::path source_game_dir(const ExternalInstance& instance) {
    const fs::path folder = instance.instancePath, game_dir = instance.gameDir;
    if (!is_folder(folder)) throw Error("Instanz nicht gefunden: " + instance.instancePath);
    // The instance's own folder is exempt, because it may be reached by a link; a game directory
    // inside it may not be one.
    const bool is_link = game_dir != folder && entry_type(game_dir) == fs::file_type::symlink;
    // Both sides are resolved, or an instance reached by a link would seem to lie elsewhere. This
    // also notices a link in a folder between the two, which `entry_type` doesn't see because it
    // looks at the last part of the path alone.
    if (is_link || !lies_in(resolve_links(game_dir), resolve_links(folder))) {
        throw Error("Der Spielordner ist verknüpft oder liegt außerhalb der Instanz: " + instance.gameDir);
    }
    return game_dir;
}

/// Like entry_type, but what is there and can't be looked at isn't taken for missing.
bool is_a(fs::file_type type, const fs::path& path) {
    std::error_code error;
    const fs::file_type found = fs::symlink_status(path, error).type();
    // Without this, a folder that may not be looked at would pass for "not a directory" or "not
    // missing", and the check for played worlds would be skipped silently.
    if (found == fs::file_type::none) throw SystemError(error.value());
    return found == type;
}

void ensure_no_world_is_played(const fs::path& game_dir) {
    const fs::path saves = game_dir / "saves";
    if (!is_a(fs::file_type::directory, saves)) return;
    for (const FolderEntry& world : list_folder(saves)) {
        // Linked worlds are passed over here because `copy_categories` leaves links out as well.
        if (!world.is_link) ensure_world_not_played(saves / world.name);
    }
}

/// What lies directly in the game directory is chosen by its name alone. What no other category names is
/// configuration: the scripts that make a world's blocks, a mod's maps and waypoints.
bool is_wanted(const std::string& name, const ImportCategories& wanted) {
    const std::pair<std::string_view, bool> known_names[] = {
        {"mods", wanted.mods},
        {"options.txt", wanted.options},
        {"servers.dat", wanted.options},
        {"saves", wanted.worlds},
        {"backups", wanted.worlds},
        {"resourcepacks", wanted.resourcepacks},
        {"shaderpacks", wanted.shaderpacks},
        {"screenshots", wanted.screenshots},
    };
    for (const auto& [known, is_wanted] : known_names) {
        // A known name is decided here for good: with worlds not wanted, "saves" gives false and
        // doesn't fall through to the configuration below. Names have to match exactly.
        if (name == known) return is_wanted;
    }
    // A folder such as "kubejs" comes along with the configuration; hidden entries, ownership
    // records and what an export would leave out don't.
    return wanted.configs && !name.starts_with('.') && !ownership::is_a_record(name) &&
           !export_exclusion_reason(name);
}

void copy_categories(const fs::path& source, const fs::path& target, const ImportCategories& wanted,
                     const std::stop_token& stop) {
    // Made before the source is looked at, so that a profile of an instance that was never played
    // has its game directory too.
    create_folders(target);
    if (is_a(fs::file_type::not_found, source)) return;
    for (const FolderEntry& entry : list_folder(source)) {
        if (entry.is_link || !is_wanted(entry.name, wanted)) continue;
        with_prefix(to_valid_utf8(entry.name) + " konnte nicht kopiert werden: ", [&] {
            // Links inside a folder are left out by the test passed along, as those at the top are
            // above. An entry that is neither folder nor file is passed over.
            if (entry.kind == FolderEntry::Kind::folder)
                copy_folder_recursive(
                    source / entry.name, target / entry.name, stop,
                    [](const FolderEntry& inner, const std::string&) { return inner.is_link; });
            else if (entry.kind == FolderEntry::Kind::file)
                copy_file_to_free_name(source / entry.name, target / entry.name, stop);
        });
    }
}

ExternalImportResult import_instance(Profiles& profiles, const ExternalInstance& instance,
                                     const ImportCategories& categories, const std::stop_token& stop) {
    ExternalImportResult result{instance.instancePath, instance.name};
    try {
        // The record and the source are checked before the profile is begun, so an instance that
        // is refused costs no copying.
        const Profile record = profile_record_for(profiles, instance);
        const fs::path source = source_game_dir(instance);
        ProfileInMaking profile(profiles, record);
        // Spares a long copy that the second check would reject anyway. That second one is needed
        // because a world opened meanwhile may have been copied half changed.
        if (categories.worlds) ensure_no_world_is_played(source);
        copy_categories(source, profile.game_dir(), categories, stop);
        if (categories.worlds) ensure_no_world_is_played(source); // since the copying began
        // Comes last, so a failure at any earlier step leaves the result without an id and with
        // `success` false.
        result.profileId = profile.store(stop).id;
        result.success = true;
    } catch (const Error& error) {
        result.error = error.what();
    }
    return result;
}

} // namespace

std::vector<ExternalImportResult> import_external_instances(Profiles& profiles, Events& events,
                                                            const std::vector<ExternalInstance>& instances,
                                                            const ImportCategories& categories,
                                                            std::stop_token stop) {
    auto tell = [&](const ExternalImportProgress& progress) { events.send(external_import_event, progress); };
    std::vector<ExternalImportResult> results;
    for (const ExternalInstance& instance : instances) {
        try {
            if (stop.stop_requested()) throw Stopped();
            // Counts from 1 and includes those that failed: with three instances the page gets 1,
            // 2 and 3 of 3, then a closing 3 of 3 with an empty name.
            tell({results.size() + 1, instances.size(), instance.name});
            results.push_back(import_instance(profiles, instance, categories, stop));
        } catch (const Stopped&) {
            // The instance at hand has no result yet, so `current` is the number of those done:
            // stopped during the second of three, it is 1 of 3.
            tell({results.size(), instances.size(), instance.name, true, true});
            return results;
        }
    }
    tell({results.size(), instances.size(), "", true});
    return results;
}

} // namespace sharing
