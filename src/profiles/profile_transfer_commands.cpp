/*
 * Registers the commands that export, preview, import and duplicate profiles, and fills in what
 * the caller left out before passing the arguments on.
 */
#include "profiles/duplicate_profile.h"
#include "profiles/profile_commands.h"
#include "profiles/profile_export.h"
#include "profiles/profile_import.h"

void add_profile_transfer_commands(Commands& commands, Profiles& profiles, DiagnosticLog& log) {
    // Without options the defaults apply: no chosen paths, and none of the resource packs, shader
    // packs, worlds or screenshots.
    commands.add(
        "export_profile_cmd", {"profileId", "outputPath", "options"},
        [&](std::stop_token stop, std::string id, std::string output, std::optional<ExportOptions> options) {
            export_profile_archive(profiles, id, output, options.value_or(ExportOptions()), stop);
        });
    // Captures nothing, since a preview neither reads nor changes the list of profiles.
    commands.add("preview_import_profile_cmd", {"zipPath"}, [](std::stop_token stop, std::string archive) {
        return preview_profile_archive(archive, stop);
    });
    // A missing keepCommands means false: the archive's hooks, variables and Java arguments are
    // dropped unless the caller asks for them.
    commands.add("import_profile_cmd", {"zipPath", "displayName", "keepCommands"},
                 [&](std::stop_token stop, std::string archive, std::optional<std::string> name,
                     std::optional<bool> keep_commands) {
                     return import_profile_archive(profiles, log, archive, name,
                                                   keep_commands.value_or(false), stop);
                 });
    commands.add("duplicate_profile_cmd", {"profileId", "newName"},
                 [&](std::stop_token stop, std::string id, std::string name) {
                     return duplicate_profile(profiles, id, name, stop);
                 });
}
