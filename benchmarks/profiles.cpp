// Exporting a profile of 2 GB, half of it mods and half worlds, and importing it again, beside the usual
// programs at their fastest level. Those leave out the digests that the launcher lists and compares.
#include "benchmarks/measures.h"

#include "app/launcher.h"
#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "stand_ins/temporary_folder.h"

namespace fs = std::filesystem;

namespace {

// 250 files of 4 MB make 1 GB of each kind. Region files come out slightly larger, since they end
// on a full page.
constexpr std::size_t file_size = 4'000'000, files_of_a_kind = 250;
constexpr int rounds = 3, rounds_of_packing = 1; // the others take a minute for it

/// Chunks that the game has packed, each padded to the next 4 KiB.
std::string region() {
    std::string bytes;
    while (bytes.size() < file_size) {
        const std::string chunk = random_bytes(10'000);
        // The chunk's first byte, 0 to 255, decides how much is cut off: at most 255 × 30 = 7650,
        // which leaves 2350 to 10,000 bytes. Without the cast a negative char would become a huge
        // offset, and substr would throw.
        bytes += chunk.substr(static_cast<unsigned char>(chunk[0]) * 30);
        // Rounds up and fills with zeros: 5000 bytes give (5000 + 4095) / 4096 = 2 pages, so 8192.
        // The finished file is therefore a multiple of 4096, at least 4,001,792 bytes.
        bytes.resize((bytes.size() + 4095) / 4096 * 4096);
    }
    return bytes;
}

void make_files(const fs::path& game_dir) {
    write_file_atomic(game_dir / "saves/Insel/level.dat", region());
    for (std::size_t i = 0; i < files_of_a_kind; ++i) {
        const std::string number = std::to_string(i);
        write_file_atomic(game_dir / "mods" / (number + ".jar"), random_bytes(file_size));
        write_file_atomic(game_dir / "saves/Insel/region" / ("r." + number + ".0.mca"), region());
    }
}

} // namespace

void measure_profiles() {
    const TemporaryFolder folder;
    Launcher launcher({{{"HOME", folder.path()}, {"XDG_DATA_HOME", folder / "data"}}});
    // Commands answer with JSON text, which is parsed here so that the callers below can take
    // values out of it.
    auto call = [&](const char* command, json::Object arguments = {}) {
        return json::parse(launcher.commands().run(command, std::move(arguments)));
    };
    // The answer is an array whose second element is taken as the profile's id. at() throws if
    // there is none.
    const std::string id = *call("get_profiles").get<json::Array>()->at(1).get<std::string>();
    const std::string game_dir = *call("get_profile_game_dir", {{"profileId", id}}).get<std::string>();
    make_files(game_dir);

    const std::string ours = folder / "ours.zip", theirs = folder / "theirs.zip";
    auto export_ours = [&] {
        call("export_profile_cmd",
             {{"profileId", id}, {"outputPath", ours}, {"options", json::Object{{"includeWorlds", true}}}});
    };
    // zip would update an archive that is already there instead of writing a new one. Removing a
    // missing file is no error, so this also works before the first round. `ours` stays, because
    // the imports below read it.
    auto clear = [&] { fs::remove(theirs); };
    compare(
        "exporting a profile of 2 GB", "zip -1", rounds_of_packing, export_ours,
        [&] {
            run_program({"zip", "-1", "-q", "-r", theirs, "."}, game_dir);
        },
        clear);
    std::printf("  %ju MB; zip -1: %ju MB\n", fs::file_size(ours) >> 20, fs::file_size(theirs) >> 20);
    compare(
        "exporting it", "bsdtar at level 1", rounds_of_packing, export_ours,
        [&] {
            run_program(
                {"bsdtar", "--format", "zip", "--options", "zip:compression-level=1", "-cf", theirs, "."},
                game_dir);
        },
        clear);

    // The id of the profile imported last; empty while there is none to delete.
    std::string imported;
    const fs::path unpacked = folder / "unpacked";
    auto import_ours = [&] { imported = call("import_profile_cmd", {{"zipPath", ours}}).text_at("id"); };
    // Deletes the last imported profile with its files, so that copies of 2 GB do not pile up. The
    // other folder is made anew because unzip runs inside it and would ask before it overwrites a
    // file.
    auto clear_unpacked = [&] {
        if (!imported.empty()) call("delete_profile", {{"profileId", imported}, {"deleteFiles", true}});
        imported.clear();
        fs::remove_all(unpacked);
        fs::create_directory(unpacked);
    };
    compare(
        "importing it", "unzip", rounds, import_ours,
        [&] {
            run_program({"unzip", "-q", ours}, unpacked);
        },
        clear_unpacked);
    compare(
        "importing it", "bsdtar", rounds, import_ours,
        [&] {
            run_program({"bsdtar", "-xf", ours}, unpacked);
        },
        clear_unpacked);
}
