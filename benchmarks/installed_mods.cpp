// A profile of 300 mods that Modrinth knows:
// their first listing beside sha512sum, the next one, and the search for updates.
#include "benchmarks/measures.h"

#include "app/launcher.h"
#include "app/rooms.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_modrinth.h"

#include <algorithm>
#include <cstdio>

namespace fs = std::filesystem;

namespace {

// 300 × 2 MB are the 600 MB in the printed text, which doesn't follow these numbers by itself.
constexpr std::size_t mod_count = 300, mod_size = 2'000'000;
constexpr int rounds = 5;

/// Each has a newer version. Gives the files' names.
std::vector<std::string> publish_mods(PretendedModrinth& modrinth, const fs::path& folder) {
    std::vector<std::string> names;
    for (std::size_t number = 0; number < mod_count; ++number) {
        const std::string project = "mod" + std::to_string(number), name = project + ".jar",
                          bytes = random_bytes(mod_size);
        put_file(folder / name, bytes);
        // The first version gets the same bytes as the file on the disk, so that the two belong
        // together. The second needs no bytes, as the measures look for updates but don't install
        // them.
        modrinth.add_version({.id = project + "-1", .project = project, .filename = name, .bytes = bytes});
        modrinth.add_version({.id = project + "-2", .project = project, .filename = project + "-2.jar"});
        names.push_back(name);
    }
    return names;
}

// Counts the rows in which the key has a text and wants exactly mod_count of them. So a listing
// that is quick because it left mods out or didn't recognise them throws instead of giving a good
// time.
void expect_in_each(const json::Value& answer, std::string_view key) {
    const auto has_it = [&](const json::Value& row) { return !row.text_at(key).empty(); };
    if (std::ranges::count_if(*answer.get<json::Array>(), has_it) != mod_count)
        throw std::runtime_error("not every mod has its " + std::string(key));
}

} // namespace

void measure_installed_mods() {
    TemporaryFolder jars;
    PretendedInternet internet;
    PretendedModrinth modrinth(internet);
    const std::vector<std::string> names = publish_mods(modrinth, jars);
    // The names are relative, so sha512sum has to run in the folder of the jars.
    std::vector<std::string> by_hand{"sha512sum"};
    by_hand.insert(by_hand.end(), names.begin(), names.end());

    std::optional<TestedLauncher> launcher;
    json::Object profile;
    // compare calls this before each timed run, so each of our listings meets a launcher that has
    // just been made. emplace destroys the one before.
    const auto start_anew = [&] {
        const std::string id = launcher.emplace(internet).create_profile("Insel", {{"loader", "fabric"}});
        profile["profileId"] = id;
        const fs::path mods = launcher->game_dir(id) / "mods";
        fs::create_directories(mods);
        // Hard links spare copying 600 MB in each round. They need both folders on the same file
        // system.
        for (const std::string& name : names) fs::create_hard_link(jars / name, mods / name);
    };
    const auto list = [&] { expect_in_each(launcher->run("get_installed_mods", profile), "projectId"); };
    const auto check = [&] {
        expect_in_each(launcher->run("check_mod_updates", profile), "updateVersionId");
    };
    compare(
        "the first listing of 300 mods (600 MB)", "sha512sum", rounds, list,
        [&] { run_program(by_hand, jars); }, start_anew);

    const auto measure = [&](const char* what, const std::function<void()>& work) {
        // Asked for in each call, because start_anew replaces the launcher and with it the
        // digests.
        const FileDigests& digests = launcher->launcher().rooms().packs.context.base.digests;
        // The number of readings before the work is subtracted, and the requests are forgotten, so
        // both counts belong to this work alone.
        const std::size_t readings = digests.readings();
        internet.forget_requests();
        const double time = milliseconds(work);
        std::printf("%s: %.1f ms, %zu jars read, %zu requests\n", what, time, digests.readings() - readings,
                    internet.requests().size());
    };
    // compare last called start_anew before the run of sha512sum, so this launcher hasn't listed
    // anything. This untimed listing is its first, which makes the next one the second.
    list();
    measure("the second listing", list);
    measure("the search for their updates", check);
}
