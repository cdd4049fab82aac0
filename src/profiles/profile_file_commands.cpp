/*
 * Registers the commands that work on what lies in a profile's game directory: worlds, files,
 * screenshots and logs. A command is a name, the names of its arguments and a function whose
 * parameters stand in the same order, with a stop token in front where the work can be stopped.
 * The functions hold no state of their own and pass the profile's id on to whatever does the work.
 * They capture by reference, so the profiles, the web access and the tokens must live as long as
 * the commands can be called.
 */
#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"
#include "profiles/file_browser.h"
#include "profiles/file_tree.h"
#include "profiles/log_upload.h"
#include "profiles/logs_and_screenshots.h"
#include "profiles/profile_commands.h"
#include "profiles/worlds.h"

namespace {

using Text = std::string;
using OptionalText = std::optional<std::string>;

void add_world_commands(Commands& commands, Profiles& profiles) {
    // A caller that doesn't mention includeSize gets the sizes too; it has to send false to go
    // without them.
    commands.add("get_profile_worlds", {"profileId", "includeSize"},
                 [&](std::stop_token stop, Text id, std::optional<bool> include_size) {
                     return list_worlds(profiles, id, include_size.value_or(true), stop);
                 });
    // The order here is source, world, target, name. Three of the four are plain text, so a
    // swapped pair would still compile and copy the wrong way.
    commands.add("copy_world_to_profile", {"srcProfileId", "worldName", "dstProfileId", "dstName"},
                 [&](std::stop_token stop, Text source, Text world, Text target, OptionalText name) {
                     return copy_world_between_profiles(profiles, source, world, target, name, stop);
                 });
    commands.add("rename_world", {"profileId", "worldName", "newName"},
                 [&](std::stop_token stop, Text id, Text world, Text name) {
                     rename_world_folder(profiles, id, world, name, stop);
                 });
    commands.add("delete_world", {"profileId", "worldName"}, [&](std::stop_token stop, Text id, Text world) {
        delete_world_folder(profiles, id, world, stop);
    });
    commands.add("export_world", {"profileId", "worldName", "outputPath"},
                 [&](std::stop_token stop, Text id, Text world, Text output) {
                     export_world_zip(profiles, id, world, output, stop);
                 });
    // A missing dstName is passed on as missing, not as empty text, so import_world_zip can tell
    // the two apart.
    commands.add("import_world", {"profileId", "zipPath", "dstName"},
                 [&](std::stop_token stop, Text id, Text archive, OptionalText name) {
                     return import_world_zip(profiles, id, archive, name, stop);
                 });
}

void add_browser_commands(Commands& commands, Profiles& profiles) {
    commands.add("profile_file_tree", {"profileId", "directory"},
                 [&](OptionalText id, OptionalText directory) {
                     return build_profile_file_tree(profiles, id, directory);
                 });
    commands.add("list_profile_directory", {"profileId", "relativePath"},
                 [&](Text id, Text path) { return list_profile_folder(profiles, id, path); });
    commands.add("read_profile_file", {"profileId", "relativePath"},
                 [&](Text id, Text path) { return read_profile_text_file(profiles, id, path); });
    // The one command here that is registered with in_order, under "files" and the profile's id. A
    // write carries the whole content, so of two writes to one file the later must also land last.
    commands
        .add("write_profile_file", {"profileId", "relativePath", "content"},
             [&](Text id, Text path, Text content) {
                 write_existing_profile_file(profiles, id, path, content);
             })
        .in_order("files", {"profileId"});
    commands.add("import_profile_files", {"profileId", "relativePath", "sources"},
                 [&](std::stop_token stop, Text id, Text path, std::vector<std::string> sources) {
                     return copy_files_into_profile_folder(profiles, id, path, sources, stop);
                 });
    // A path is bytes on Linux and needn't be UTF-8, but the answer is text. For such a path the
    // text can differ from the folder's real name, so it is for showing rather than for opening.
    commands.add("get_profile_game_dir", {"profileId"}, [&](Text id) {
        return to_valid_utf8(profiles.find_profile_with_game_dir(id).game_dir.native());
    });
    // Measures the directory that the profile really plays in, which may be one of its own outside
    // the launcher's data.
    commands.add("get_profile_size", {"profileId"}, [&](std::stop_token stop, Text id) {
        return folder_size(profiles.find_profile_with_game_dir(id).game_dir, stop);
    });
}

void add_log_and_screenshot_commands(Commands& commands, Profiles& profiles, http::Web& web,
                                     const KnownTokens& tokens) {
    commands.add("get_profile_screenshots", {"profileId"},
                 [&](Text id) { return list_profile_screenshots(profiles, id); });
    commands.add("delete_profile_screenshot", {"profileId", "filename"},
                 [&](Text id, Text filename) { delete_screenshot_file(profiles, id, filename); });
    commands.add("get_profile_logs", {"profileId"}, [&](Text id) { return list_profile_logs(profiles, id); });
    commands.add("read_profile_log", {"profileId", "filename", "textFilter", "levelFilter"},
                 [&](std::stop_token stop, Text id, Text filename, OptionalText text, OptionalText level) {
                     return read_profile_log_lines(profiles, id, filename, text, level, stop);
                 });
    commands.add("upload_log_by_filename", {"profileId", "filename"},
                 [&](std::stop_token stop, Text id, Text filename) {
                     // Comes before the name is joined to a path: an absolute name would replace
                     // everything to the left of the slash, and one with ".." would lead out of
                     // "logs".
                     check_file_name(filename);
                     const Profiles::Found found = profiles.find_profile_with_game_dir(id);
                     const std::string text =
                         read_log_text(profiles, found.game_dir / "logs" / filename, stop);
                     // Checked before the upload, so that an empty log gives the user a message
                     // and not a link to nothing.
                     if (text.empty()) throw Error("Log-Datei ist leer.");
                     return upload_log_to_paste_service(web, tokens, normalize_line_endings(text), stop);
                 });
}

} // namespace

// The one entry point of these commands. Web and tokens go to the last group alone, whose log
// upload needs them.
void add_profile_file_commands(Commands& commands, Profiles& profiles, http::Web& web,
                               const KnownTokens& tokens) {
    add_world_commands(commands, profiles);
    add_browser_commands(commands, profiles);
    add_log_and_screenshot_commands(commands, profiles, web, tokens);
}
