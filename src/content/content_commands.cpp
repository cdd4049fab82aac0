/*
 * Registers the commands that show and change the content of a profile. Each command is a thin
 * function that hands its arguments to InstalledContent, ContentLookup, ContentInstallation or the
 * mandatory mods, and passes on what they return. The functions keep references to the objects
 * given here, so these have to outlive the commands. Commands that depend on a file's present name
 * are put in an order.
 */
#include "content/content_commands.h"

#include "content/installed_content.h"

namespace content {
namespace {

using std::stop_token, std::string;

void add_file_commands(Foundation& base, Profiles& profiles) {
    // Makes a new InstalledContent for each call. The commands copy this function, but the copies
    // still refer to the same base and profiles.
    const auto content_of = [&](const string& profile_id) {
        return InstalledContent(base, profiles, profile_id);
    };
    // A second click names the file as the first one leaves it.
    const auto in_order = [](Command& command) { command.in_order("content files", {"profileId"}); };
    Commands& commands = base.commands;

    commands.add("get_installed_mods_local", {"profileId"},
                 [=](string profile) { return content_of(profile).list_installed_content(); });
    // The older sibling of toggle_content in form: the same call with the type fixed to "mod".
    // Both share one order per profile with the two delete commands.
    in_order(commands.add("toggle_mod", {"profileId", "filename"}, [=](string profile, string filename) {
        return content_of(profile).toggle_content_file(filename, "mod");
    }));
    in_order(commands.add("toggle_content", {"profileId", "filename", "contentType"},
                          [=](string profile, string filename, string type) {
                              return content_of(profile).toggle_content_file(filename, type);
                          }));
    in_order(commands.add("delete_mod", {"profileId", "filename"}, [=](string profile, string filename) {
        content_of(profile).delete_content_file(filename, "mod");
    }));
    in_order(commands.add("delete_content", {"profileId", "filename", "contentType"},
                          [=](string profile, string filename, string type) {
                              content_of(profile).delete_content_file(filename, type);
                          }));
}

void add_lookup_commands(Commands& commands, ContentLookup& lookup) {
    // Takes a stop token, unlike the commands on local files, and hands it down so that the lookup
    // can be broken off.
    commands.add("get_installed_mods", {"profileId"}, [&](stop_token stop, string profile) {
        return lookup.lookup_installed_content_metadata(profile, stop);
    });
    commands.add("check_mod_updates", {"profileId", "filenames"},
                 [&](stop_token stop, string profile, std::optional<std::vector<string>> filenames) {
                     // A missing list of names is passed on as missing, which is not the same as
                     // an empty list.
                     return lookup.check_content_updates(profile, filenames, stop);
                 });
}

void add_installation_commands(Commands& commands, ContentInstallation& installation) {
    commands.add("download_modrinth_mod", {"versionId", "profileId"},
                 [&](stop_token stop, string version, string profile) {
                     return installation.download_modrinth_mod(version, profile, stop);
                 });
    commands.add("download_curseforge_mod", {"fileId", "profileId"},
                 [&](stop_token stop, std::uint64_t file, string profile) {
                     return installation.download_curseforge_mod(file, profile, stop);
                 });
    // The update finds the old file by its name and removes it at the end, so two updates of one
    // file must not overlap. Other files of the profile have an order of their own. Toggling and
    // deleting use a different order; the update therefore looks again whether the old file is
    // there before it places the new one.
    commands
        .add("update_installed_content", {"profileId", "filename", "versionId"},
             [&](stop_token stop, string profile, string filename, string version) {
                 return installation.update_installed_content(profile, filename, version, stop);
             })
        .in_order("content version", {"profileId", "filename"});
    commands.add("install_torvane_content", {"projectId", "releaseId", "contentType", "profileId"},
                 [&](stop_token stop, string project, string release, string type, string profile) {
                     installation.install_torvane_content(project, release, type, profile, stop);
                 });
}

} // namespace

void add_content_commands(Foundation& base, Profiles& profiles, Room& room) {
    add_file_commands(base, profiles);
    add_lookup_commands(base.commands, room.lookup);
    add_installation_commands(base.commands, room.installation);
    // The profile is looked up when the command runs, so the sync works with what is stored then.
    base.commands.add("inject_mandatory_mods", {"profileId"}, [&](stop_token stop, string profile) {
        return room.mandatory_mods.sync_mandatory_mods(profiles.find_profile(profile), stop);
    });
}

} // namespace content
