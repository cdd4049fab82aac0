// A large pack into several profiles, the next launch with it in place,
// and the memory that its archive takes.
#include "benchmarks/file_server.h"
#include "benchmarks/measures.h"

#include "app/launcher.h"
#include "app/online_program.h"
#include "app/rooms.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_jar.h"
#include "stand_ins/pretended_modrinth.h"

#include <cstdio>

namespace fs = std::filesystem;

namespace {

// 200 mods of 500 classes with 4000 random bytes each make about 2 MB a jar and 400 MB a pack, so
// five profiles take about 2 GB. Lower counts would change what the printed times stand for.
constexpr int mod_count = 200, profile_count = 5, rounds = 3;
constexpr int classes_in_a_mod = 500;
constexpr std::size_t class_size = 4000;
constexpr int archived_files = 8;
// 535,822,336 bytes. The shift is done in int, so 2047 is the highest factor that still fits.
// Eight such files come to 4088 MiB, 8 MiB short of 4 GiB.
constexpr std::size_t archived_size = 511 << 20;

std::string project_of(int number) { return "mod" + std::to_string(number); }

// The metadata names the same id as the project that measure_packs registers. The classes are
// random bytes, which no packing can shrink, so the jar stays near 500 × 4000 bytes.
std::string make_mod(const std::string& id) {
    std::vector<std::pair<std::string, std::string>> entries{{"fabric.mod.json", R"({"id":")" + id + "\"}"}};
    for (int number = 0; number < classes_in_a_mod; ++number)
        entries.emplace_back("org/example/" + id + "/Class" + std::to_string(number) + ".class",
                             random_bytes(class_size));
    return zip_of(entries);
}

/// Gives the pack's id.
std::string make_pack(TestedLauncher& launcher) {
    json::Array profiles;
    for (int number = 0; number < profile_count; ++number)
        profiles.push_back(launcher.create_profile(std::to_string(number), {{"loader", "fabric"}}));
    const std::string id =
        launcher.run("create_sync_pack", {{"name", "Pack"}, {"profileIds", profiles}}).text_at("id");
    // The project id is the only tie to the jars: "mod7" here finds the version "mod7-1" that
    // measure_packs has registered. That has to happen before this runs.
    for (int number = 0; number < mod_count; ++number) {
        launcher.run("add_prepared_mod", {{"packId", id},
                                          {"source", "modrinth"},
                                          {"projectId", project_of(number)},
                                          {"name", project_of(number)},
                                          {"contentType", "mod"}});
    }
    launcher.run("set_prepared_auto_apply", {{"packId", id}, {"enabled", true}});
    return id;
}

/// Only the step of the packs.
void measure_launch(const char* which, TestedLauncher& launcher, PretendedInternet& internet,
                    const std::string& pack_id) {
    const packs::Context& context = launcher.launcher().rooms().packs.context;
    const Profile profile = context.profiles.selected_profile();
    const fs::path folder = context.store.folder_of(context.store.find(pack_id)).path;
    // Files and digest readings are counted before the step and subtracted afterwards, and the
    // earlier requests are forgotten. So the printed figures belong to this step alone, not to the
    // work that put the pack in place.
    const std::size_t stored = files_below(folder).size();
    const std::uint64_t readings = context.base.digests.readings();
    internet.forget_requests();
    // ask_before_launch is called within the timed function, as an argument, so the time includes
    // both the asking and the applying.
    const double time = milliseconds([&] {
        packs::apply_prepared_packs_on_launch(context, profile.id, packs::ask_before_launch(context, profile),
                                              {});
    });
    std::printf(
        "%s with that pack in place: %.1f ms, %zu requests, %zu jars read, %zu files added to the pack\n",
        which, time, internet.requests().size(),
        static_cast<std::size_t>(context.base.digests.readings() - readings),
        files_below(folder).size() - stored);
}

} // namespace

// Both sides fetch the same 200 jars from the same FileServer. The launcher learns their addresses
// from the pretended Modrinth, curl from a list in the folder. Afterwards the pack that the
// launcher applied serves for the two launches.
void measure_packs() {
    TemporaryFolder folder;
    fs::permissions(folder, fs::perms(0755)); // nginx reads as another user when root starts it
    const FileServer server(folder);
    PretendedInternet internet;
    PretendedModrinth modrinth(internet);
    modrinth.limit_requests(10'000, 10'000); // each round is another player's
    std::string list;
    for (int number = 0; number < mod_count; ++number) {
        const std::string project = project_of(number), name = project + ".jar", bytes = make_mod(project);
        put_file(folder / "files" / name, bytes);
        const json::Object hashes{{"sha512", digest_hex(DigestKind::sha512, bytes)}};
        // PretendedModrinth gets no jar, only the url, size and sha512 of the one that FileServer
        // hands out. The digest is taken from the very bytes written above; if they differed, the
        // download would not match its description.
        modrinth.add_version(
            {.id = project + "-1",
             .project = project,
             .filename = name,
             .bytes = "",
             .file_changes = {{"url", server.plain() + name}, {"size", bytes.size()}, {"hashes", hashes}}});
        // Two lines of curl's configuration for each mod: mod7.jar goes to curl/fetched/mod7.jar.
        // That path is relative, so curl has to run in `folder`.
        list += "url=" + server.plain() + name + "\noutput=curl/fetched/" + name + "\n";
    }
    put_file(folder / "list", list);

    // Empty until the preparation below fills it. Each emplace destroys the launcher before it,
    // and `apply` refers to both variables, so it works with the newest launcher and its pack.
    std::optional<TestedLauncher> launcher;
    std::string pack_id;
    const auto apply = [&] { launcher->run("apply_prepared_pack", {{"packId", pack_id}}); };
    // One download, then a copy for each profile, curl/1 to curl/5. The closing sync makes the
    // time include the writing to the disk, and && keeps a failed download from being copied.
    const std::string by_hand =
        "curl --silent --parallel --parallel-max 16 --create-dirs --config list && for n in $(seq " +
        std::to_string(profile_count) + "); do cp -r curl/fetched curl/$n; done && sync";
    compare(
        "a pack of " + std::to_string(mod_count) + " mods into " + std::to_string(profile_count) +
            " profiles",
        "curl, cp and sync", rounds, apply,
        [&] {
            run_program({"sh", "-c", by_hand}, folder);
        },
        [&] {
            // Without this, cp -r would find curl/1 in place and copy into curl/1/fetched instead
            // of making curl/1 anew.
            fs::remove_all(folder / "curl");
            pack_id = make_pack(launcher.emplace(internet));
            // Writes out what the preparation left in memory, so that the timed part does not pay
            // for it.
            run_program({"sync"});
        });

    // The newest launcher may have its pack only prepared. Applying it once more makes sure that
    // the launches below find it in place.
    apply();
    measure_launch("a launch", *launcher, internet, pack_id);
    // measure_launch asks for the context anew at each call, so nothing here keeps a reference
    // into the launcher that has quit.
    launcher->quit();
    measure_launch("a new launcher's first launch", *launcher, internet, pack_id);
}

void measure_pack_archive() {
    TemporaryFolder folder;
    PretendedInternet internet;
    OnlineProgram launcher(folder, internet);
    const std::string id =
        launcher.run("create_sync_pack", {{"name", "Pack"}, {"profileIds", json::Array{}}}).text_at("id");
    json::Array paths;
    for (int number = 0; number < archived_files; ++number) {
        const std::string name = std::to_string(number) + ".bin";
        // An eighth of each file is random, 66,977,792 bytes, and resize_file extends it with
        // zeros. So the archive meets data that packs badly as well as data that packs well, and
        // little has to be generated.
        put_file(folder / "source" / name, random_bytes(archived_size / 8));
        fs::resize_file(folder / "source" / name, archived_size);
        paths.push_back(name);
    }
    launcher.run("add_pack_data",
                 {{"packId", id}, {"directory", (folder / "source").string()}, {"paths", paths}});

    const json::Object arguments{{"packId", id},
                                 {"path", (folder / "pack.zip").string()},
                                 {"allowBundledFiles", true},
                                 {"name", "Kopie"}};
    // The order matters: the export writes pack.zip, which the other two read. One set of
    // arguments serves all three.
    for (const char* command : {"export_sync_archive", "preview_sync_archive", "import_sync_archive"}) {
        const double time = milliseconds([&] { launcher.run(command, arguments); });
        // The peak never falls, so each line also covers the commands before it, add_pack_data
        // included. Only a rise from one line to the next can be put down to the later command.
        std::printf("%s of %zu MiB: %.1f ms; most memory so far: %s\n", command,
                    archived_files * (archived_size >> 20), time, peak_memory(launcher.process()).c_str());
    }
    launcher.end();
}
