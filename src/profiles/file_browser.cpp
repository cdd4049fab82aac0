/*
 * Lists, reads, rewrites and fills folders of a profile's game directory for a page that sends
 * relative paths. The text of a path is checked and its separators unified, the profile id is
 * turned into a game directory, the two are joined, and the result must lie in that directory
 * before content is read or written. Nothing is kept between calls, so the profile and the disk
 * are asked anew. Refused paths end in an exception, while a folder that isn't there lists as
 * empty.
 */
#include "profiles/file_browser.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "profiles/token_files.h"

#include <unistd.h>

#include <algorithm>

namespace {

constexpr std::uint64_t longest_viewed_file = 2 << 20;
constexpr std::size_t most_copied_files = 64;
// The 64-bit operand matters: 2 << 30 is 2,147,483,648, one more than a 32-bit int can hold.
constexpr std::uint64_t longest_copied_file = std::uint64_t{2} << 30;

/// The page's path with "/" alone. Throws when it could lead upwards.
std::string checked_path(const std::string& relative_path) {
    // The two dots are looked for anywhere, so a name such as "a..b.txt" is refused as well. A NUL
    // would end the path early once it reaches the system as a C string.
    if (relative_path.find("..") != std::string::npos || relative_path.find('\0') != std::string::npos) {
        throw Error("Ungültiger Pfad.");
    }
    return replace_all(relative_path, "\\", "/");
}

/// An absolute path replaces the game directory where they are joined.
void ensure_inside(const std::filesystem::path& target, const std::filesystem::path& game_dir) {
    if (!lies_in(target, game_dir)) throw Error("Pfad liegt außerhalb des Spielverzeichnisses.");
}

std::filesystem::path folder_below(const std::filesystem::path& game_dir, const std::string& relative_path) {
    // Joining an empty path would leave a trailing separator on the directory, so the root is
    // returned as it is.
    if (relative_path.empty() || relative_path == ".") return game_dir;
    return game_dir / checked_path(relative_path);
}

std::filesystem::path find_file(Profiles& profiles, const std::string& profile_id,
                                const std::string& relative_path) {
    const std::string inner_path = checked_path(relative_path);
    const std::filesystem::path game_dir = profiles.find_profile_with_game_dir(profile_id).game_dir;
    std::filesystem::path target = game_dir / inner_path;
    ensure_inside(target, game_dir);
    // With an error code is_regular_file gives false instead of throwing, so a missing file, a
    // folder and a path that can't be examined end in the same message.
    std::error_code missing;
    if (!std::filesystem::is_regular_file(target, missing)) throw Error("Datei nicht gefunden.");
    return target;
}

/// Copies under the file's own name or, when that is taken, as "<stem> (<number>)<extension>".
std::string copy_under_free_name(const std::filesystem::path& source, const std::filesystem::path& folder,
                                 std::stop_token stop) {
    constexpr int last_number = 999;
    const std::filesystem::path name = source.filename();
    // For "a.txt" the names tried are "a.txt", "a (2).txt" and so on to "a (999).txt", then one
    // with the process id. The copy itself finds out whether a name is taken; asking beforehand
    // would leave a gap in which another program could take it.
    for (int number = 1;; ++number) {
        // After the numbers comes one that no other launcher tries.
        const int shown = number > last_number ? getpid() : number;
        const std::string free_name = number == 1 ? name.native()
                                                  : name.stem().native() + " (" + std::to_string(shown) +
                                                        ")" + name.extension().native();
        try {
            copy_file_to_free_name(source, folder / free_name, stop);
            return free_name;
        } catch (const SystemError& error) {
            if (error.number() != EEXIST || number > last_number) throw;
        }
    }
}

} // namespace

std::vector<ProfileDirEntry> list_profile_folder(Profiles& profiles, const std::string& profile_id,
                                                 const std::string& relative_path) {
    const std::filesystem::path game_dir = profiles.find_profile_with_game_dir(profile_id).game_dir;
    const std::filesystem::path folder = folder_below(game_dir, relative_path);
    if (!is_folder(folder)) return {};
    ensure_inside(folder, game_dir);

    struct Listed {
        std::string sorted_by;
        ProfileDirEntry entry;
    };
    std::vector<Listed> listed;
    for (const FolderEntry& found : list_folder(folder)) {
        if (found.name.starts_with(".")) continue;
        // A link to a folder counts as a file here, so it shows the link's own size and sorts
        // among the files.
        const bool is_folder = found.kind == FolderEntry::Kind::folder && !found.is_link;
        const std::string name = to_valid_utf8(found.name);
        listed.push_back({to_lower(name), {name, is_folder, is_folder ? 0 : found.size, found.modified_at}});
    }
    // Names that differ in case alone, such as "Mods" and "mods", compare equal and keep the
    // disk's order.
    std::stable_sort(listed.begin(), listed.end(), [](const Listed& left, const Listed& right) {
        if (left.entry.isDir != right.entry.isDir) return left.entry.isDir;
        return left.sorted_by < right.sorted_by;
    });
    std::vector<ProfileDirEntry> entries;
    for (Listed& one : listed) entries.push_back(std::move(one.entry));
    return entries;
}

std::string read_profile_text_file(Profiles& profiles, const std::string& profile_id,
                                   const std::string& relative_path) {
    const std::filesystem::path file = find_file(profiles, profile_id, relative_path);
    TokenFiles(profiles).refuse(file);
    std::error_code error;
    // The size is asked first so that a huge file isn't loaded into memory just to be turned down.
    const std::uint64_t size = std::filesystem::file_size(file, error);
    if (error) throw SystemError(error.value());
    if (size > longest_viewed_file) throw Error("Datei ist zu groß zum Anzeigen (max 2 MB).");
    std::string text = read_file(file);
    if (!is_valid_utf8(text)) throw Error("stream did not contain valid UTF-8");
    return text;
}

void write_existing_profile_file(Profiles& profiles, const std::string& profile_id,
                                 const std::string& relative_path, const std::string& content) {
    const std::filesystem::path file = find_file(profiles, profile_id, relative_path);
    // Replacing needs no right to the file itself; one that the user has locked stays as it is.
    if (access(file.c_str(), W_OK) != 0) throw SystemError(errno);
    write_file_atomic(file, content);
}

std::vector<std::string> copy_files_into_profile_folder(Profiles& profiles, const std::string& profile_id,
                                                        const std::string& relative_path,
                                                        const std::vector<std::string>& sources,
                                                        std::stop_token stop) {
    const Profiles::Kept target = profiles.keep_while_copying(profile_id, stop);
    const std::filesystem::path folder = folder_below(target.game_dir, relative_path);
    ensure_inside(folder, target.game_dir);
    if (!is_folder(folder)) throw Error("Zielordner existiert nicht.");
    if (sources.size() > most_copied_files) {
        throw Error("Höchstens " + std::to_string(most_copied_files) + " Dateien auf einmal.");
    }
    const TokenFiles tokens(profiles);
    // The sources are checked in a loop of their own before the first copy, so an exception here
    // leaves the folder as it was.
    for (const std::string& source : sources) tokens.refuse(source);
    std::vector<std::string> names;
    for (const std::string& source : sources) {
        // Folders, links and what is gone are passed over.
        std::error_code missing;
        if (!std::filesystem::is_regular_file(std::filesystem::symlink_status(source, missing))) continue;
        // The page's paths turn "\" into "/", so a copy with one in its name couldn't be reached
        // again. Folders may have one: "/a\b/c.txt" passes. Without a "/" rfind gives npos, and
        // npos + 1 is 0, so the whole string is searched.
        if (source.find('\\', source.rfind('/') + 1) != std::string::npos) continue;
        const std::uint64_t size = std::filesystem::file_size(source, missing);
        if (missing) continue;
        if (size > longest_copied_file) throw Error(source + " ist zu groß.");
        names.push_back(copy_under_free_name(source, folder, stop));
    }
    return names;
}
