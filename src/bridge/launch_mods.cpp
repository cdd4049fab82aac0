/*
 * Lists the jars of a game directory with their state, and later turns that list into digests. The
 * listing is strict and throws at the first jar that is a link or can't be read, while the reading
 * leaves out what fails. The state taken by look_at ties the two together.
 */
#include "bridge/launch_mods.h"

#include "core/files/folders.h"
#include "core/text/text.h"
#include "core/with_text.h"

#include <unistd.h>

namespace fs = std::filesystem;

namespace bridge {
namespace {

constexpr std::size_t most_mods = 2048;
constexpr const char* unreadable = "Datei kann nicht gelesen werden";

std::string digest_string(const Digests& made) { return made.sha256 + ":" + made.sha512 + ":" + made.sha1; }

ListedMod look_at(const fs::path& jar) {
    // Comes before access(), which would follow a link and judge its target.
    reject_linked_path(jar);
    if (access(jar.c_str(), R_OK) != 0) throw Error(unreadable);
    return {jar, with_text(unreadable, [&] { return file_state(jar); })};
}

} // namespace

std::vector<ListedMod> list_profile_mods(const fs::path& game_dir) {
    const fs::path folder = game_dir / "mods";
    reject_linked_path(game_dir);
    reject_linked_path(folder);
    std::vector<ListedMod> mods;
    // No folder means no mods and is no error.
    if (!path_exists(folder, Links::followed)) return mods;
    std::error_code error;
    // A failed step also ends the loop, so the error has to be looked at again behind it.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        if (!to_lower_ascii(entry->path().filename().native()).ends_with(".jar")) continue;
        // Asked before adding: 2048 jars pass, and the next one throws.
        if (mods.size() == most_mods) throw Error("Zu viele Moddateien");
        mods.push_back(look_at(entry->path()));
    }
    if (error) throw Error("Mods können nicht gelesen werden");
    return mods;
}

LaunchModDigests read_mod_digests(const std::vector<ListedMod>& mods, FileDigests& digests,
                                  std::stop_token stop) {
    // One after another: the game is starting, and needs the machine.
    LaunchModDigests record;
    for (const ListedMod& mod : mods) {
        pass_over_errors([&] {
            const DigestedFile file = digests.of(mod.path, all_digests, stop);
            // Without this comparison a jar replaced since the listing would be recorded as one
            // that the game started with.
            if (file.state == mod.state)
                record["mods/" + to_valid_utf8(mod.path.filename().native())] = digest_string(file);
        });
    }
    return record;
}

void reject_linked_path(const fs::path& path) {
    std::error_code passes;
    // A missing path is no link and passes.
    if (fs::is_symlink(path, passes)) throw Error("Verknüpfte Dateien werden nicht verändert.");
}

std::string compute_file_digests(const fs::path& path, FileDigests& digests, std::stop_token stop) {
    reject_linked_path(path);
    return digest_string(with_text(unreadable, [&] { return digests.of(path, all_digests, stop); }));
}

bool digest_string_matches(std::string_view digest_string, std::string_view hash) {
    // For "aa:bb:cc" the hash "BB" matches, whichever of the three kinds it is.
    return std::ranges::any_of(split(digest_string, ':'),
                               [&](std::string_view one) { return equal_ignoring_ascii_case(one, hash); });
}

} // namespace bridge
