/*
 * Fetches the settings file for the game's logger and returns the Java argument that points to it.
 * The fetched text is read back, and if its XML layouts can be swapped for the file's own pattern,
 * the changed text goes into a second file, which the argument then names. The version test looks
 * only at the list of libraries and touches no file.
 */
#include "versions/logging_file.h"

#include "core/files/files.h"
#include "core/text/text.h"
#include "versions/game_version.h"

namespace {

/// The game's output is made for programs: each line as XML.
/// The file has a better form for the game's own log.
std::string with_plain_lines(const std::string& settings) {
    const std::size_t start = settings.find("<PatternLayout");
    // Without a pattern, `start` is npos and this search fails too, so one test covers both cases.
    const std::size_t end = settings.find("/>", start);
    if (end == std::string::npos) return settings;
    const std::string plain = settings.substr(start, end + 2 - start);
    return replace_all(replace_all(settings, "<LegacyXMLLayout />", plain), "<XMLLayout />", plain);
}

} // namespace

bool has_safe_logging(const std::vector<GameLibrary>& libraries) {
    constexpr std::string_view logging_library = "org.apache.logging.log4j:log4j-core:";
    for (const GameLibrary& library : libraries) {
        if (!library.name.starts_with(logging_library)) continue;
        const GameVersion number =
            parse_game_version(std::string_view(library.name).substr(logging_library.size()));
        // 2.17.1 and 3.0 pass, 2.8.1 does not, since 8 < 17 as numbers.
        return number.major > 2u || (number.major == 2u && number.minor >= 17u);
    }
    return false;
}

std::string ensure_logging_file(GameDownloads& downloads, const ClientLogging& logging,
                                const GameFolders& folders, FileCheck check, std::stop_token stop) {
    const GameFile file{folders.logging_file(logging.file.id), logging.file.url, expected_file(logging.file)};
    downloads.ensure(file, check, stop);

    std::filesystem::path used = file.path;
    const std::string settings = read_file(file.path);
    if (const std::string plain = with_plain_lines(settings); plain != settings) {
        // The fetched file stays as it is, so it still matches its expected digest at the next
        // check.
        used = folders.logging_file("plain-" + logging.file.id);
        if (read_file_if_present(used) != plain) write_file_atomic(used, plain);
    }
    return replace_all(logging.argument, "${path}", used.native());
}
