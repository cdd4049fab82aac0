/*
 * Prepares the files in a game directory that one start needs, and clears away argument files left
 * by earlier ones. The options are merged into the user's file, while the arguments get a new file
 * for each start. Both the writer and the cleaner rely on the same name prefix, so a change to the
 * naming must keep it at the front.
 */
#include "launch/game_dir_files.h"

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "launch/command_line.h"
#include "profiles/file_rules.h"

#include <algorithm>
#include <fcntl.h>

namespace fs = std::filesystem;

namespace {

/// From these folders, mods copy a modpack's own settings to where the game has none.
bool has_defaults(const fs::path& game_dir) {
    constexpr const char* folders[] = {"config/defaultoptions", "config/yosbr", "config/modpack_defaults",
                                       "configureddefaults"};
    return std::ranges::any_of(folders, [&](const char* folder) {
        return path_exists(game_dir / folder / "options.txt", Links::followed);
    });
}

} // namespace

void write_options_txt(const fs::path& game_dir, const GameChoices& choices) {
    const fs::path file = game_dir / "options.txt";
    const std::optional<std::string> present = read_file_if_present(file);
    // An options.txt made here would keep the mod from copying the modpack's defaults, since it
    // does so only where the game has none.
    if (!present && has_defaults(game_dir)) return;
    const std::string before = present.value_or("");

    std::vector<std::string> set = {
        "fullscreen:" + std::string(choices.fullscreen ? "true" : "false"),
        "overrideWidth:" + std::to_string(choices.window_width),
        "overrideHeight:" + std::to_string(choices.window_height),
    };
    if (choices.disables_narrator) set.emplace_back("narrator:0");
    std::string after;
    for (const std::string_view line : split_lines(before)) {
        const bool is_set = std::any_of(set.begin(), set.end(), [&](const std::string& option) {
            // The colon is part of the comparison, so "fullscreen:" replaces "fullscreen:false"
            // but leaves "fullscreenResolution:" alone.
            return line.starts_with(std::string_view(option).substr(0, option.find(':') + 1));
        });
        if (!is_set) after.append(line).append("\n");
    }
    // The set options move to the end in a fixed order. A second start with the same choices thus
    // yields the same text, and the file isn't written again.
    after += join(set, "\n") + "\n";
    if (after != before) write_file_atomic(file, after);
}

fs::path write_argument_file(const fs::path& game_dir, const std::vector<std::string>& arguments) {
    // Profiles may share a game directory, so each start has a file of its own.
    const fs::path file = game_dir / (std::string(argument_file_prefix) + "-" + random_uuid());
    // O_EXCL refuses a name that exists, and the mode applies from the file's creation, so there
    // is no moment at which others could read the token.
    Descriptor descriptor = open_file(file, O_WRONLY | O_CREAT | O_EXCL, 0600);
    try {
        // A half-written file would still hold the token, so it is removed before the error goes
        // on.
        write_all(descriptor.number(), argument_file_text(arguments));
    } catch (const SystemError&) {
        std::error_code ignored;
        fs::remove(file, ignored);
        throw;
    }
    return file;
}

void remove_left_argument_files(const fs::path& game_dir, fs::file_time_type written_before) {
    std::error_code error;
    // With a directory that can't be opened, the loop below doesn't run; an error while stepping
    // ends it. Cleaning up therefore doesn't hinder the caller.
    fs::directory_iterator entry(game_dir, error);
    for (const fs::directory_iterator end; !error && entry != end; entry.increment(error)) {
        std::error_code ignored;
        // The time limit spares the files of games started since, which may not have been read
        // yet.
        if (entry->path().filename().string().starts_with(argument_file_prefix) &&
            entry->last_write_time(ignored) < written_before)
            fs::remove(entry->path(), ignored);
    }
}
