// Work that grows with what a player has: each measure stands beside the same with half as much, and with the
// times that it waited for the disk.
#include "benchmarks/measures.h"

#include "core/files/flush_count.h"
#include "modpacks/pretended_packs.h"

#include <cstdio>

namespace fs = std::filesystem;

namespace {

// The counter isn't reset but read before and after, so what is printed is the flushes of this
// work alone, whatever was prepared earlier in the same process.
void measure(const std::string& what, const std::function<void()>& work) {
    const std::uint64_t before = flush_count;
    const double time = milliseconds(work);
    std::printf("%s: %.0f ms, %zu flushes\n", what.c_str(), time, std::size_t(flush_count - before));
}

/// A world of so many files that a pack takes over, and brings.
void undo_a_pack(int files) {
    // The launcher is declared after the internet that it uses, and so goes away before it.
    PretendedInternet internet;
    TestedLauncher launcher(internet);
    const std::string profile = launcher.create_profile("Insel");
    const std::string pack =
        launcher.run("create_sync_pack", {{"name", "Pack"}, {"profileIds", json::Array{profile}}})
            .text_at("id");
    json::Array paths;
    for (int number = 0; number < files; ++number) {
        const std::string path = "saves/Welt/region/" + std::to_string(number) + ".mca";
        // Each file holds its own path, so no two have the same content.
        put_file(launcher.folder / "source" / path, path);
        paths.push_back(path);
    }
    // The first call fills the pack and isn't measured. The second, with the same files and paths,
    // is the one that is timed.
    const auto take = [&] {
        launcher.run(
            "add_pack_data",
            {{"packId", pack}, {"directory", (launcher.folder / "source").string()}, {"paths", paths}});
    };
    take();
    measure("taking a world of " + std::to_string(files) + " files into a pack again", take);
    // The pack has to be applied before the backups are listed, as the measure then undoes it by
    // restoring the first one in the list. The entries are plain ids here, not objects as for sync
    // packs.
    launcher.run("apply_prepared_pack", {{"packId", pack}});
    const json::Value backups = launcher.run("list_prepared_backups", {{"packId", pack}});
    const std::string backup = *backups.get<json::Array>()->front().get<std::string>();
    measure("undoing a world of " + std::to_string(files) + " files", [&] {
        launcher.run("restore_prepared_backup", {{"packId", pack}, {"backupId", backup}});
    });
}

// Bases are built in the order in which they are listed, so the internet exists when
// PretendedPacks is given it. Swapping the two would pass on an object that isn't there yet.
struct Maker : WithPretendedInternet, PretendedPacks {
    Maker() : PretendedPacks(internet) {}
};

void update_a_makers_pack(int mods) {
    Maker maker;
    TestedLauncher launcher(maker.internet);
    // Both the jar's name and its content carry the version, so each publication changes all the
    // mods: mod7 goes from "mod7-0.jar" to "mod7-1.jar".
    const auto publish = [&](int version) {
        Array listed;
        for (int number = 0; number < mods; ++number) {
            const std::string id = "mod" + std::to_string(number), name = id + "-" + std::to_string(version);
            listed.push_back(maker.site.modpack_mod(
                id, name + ".jar", zip_of({{"fabric.mod.json", R"({"id":")" + id + "\"}"}, {"v", name}})));
        }
        maker.site.set_modpack("p", listed, {}, {{"version", std::to_string(version)}});
    };
    // Version 0 is what gets installed; the loop then updates from it ten times.
    publish(0);
    const std::string profile =
        launcher.run("install_torvane_modpack", {{"modpackId", "p"}}).text_at("profileId");
    for (int version = 1; version <= 10; ++version) {
        publish(version);
        const auto update = [&] { launcher.run("update_torvane_modpack", {{"profileId", profile}}); };
        // Setting the first update beside the tenth shows whether they become slower as versions
        // pile up. Those between must run too, as each starts from what the last one left, but
        // they aren't printed. Publishing stays outside the time.
        if (version == 1 || version == 10)
            measure("update " + std::to_string(version) + " of " + std::to_string(mods) + " mods", update);
        else
            update();
    }
}

// Writes the files, makes a pack of the profile, unlinks it, and overwrites the files before a
// backup is restored, so that restoring has real work to do.
void restore_a_snapshot(int files) {
    PretendedInternet internet;
    TestedLauncher launcher(internet);
    const std::string profile = launcher.create_profile("Insel");
    const fs::path game = launcher.game_dir(profile);
    for (int number = 0; number < files; ++number)
        put_file(game / "config" / (std::to_string(number) + ".json"), std::to_string(number));
    const std::string pack =
        launcher.run("create_sync_pack", {{"name", "Pack"}, {"profileIds", json::Array{profile}}})
            .text_at("id");
    launcher.run("unlink_profile_from_sync_pack",
                 {{"packId", pack}, {"profileId", profile}, {"keepLocalCopy", true}});
    // No file keeps its first content: number 7 held "7" and now holds "changed".
    for (int number = 0; number < files; ++number)
        put_file(game / "config" / (std::to_string(number) + ".json"), "changed");
    const json::Value listed = launcher.run("list_sync_pack_backups", {{"packId", pack}});
    const std::string backup = listed.get<json::Array>()->front().text_at("id");
    measure("restoring a snapshot of " + std::to_string(files) + " files", [&] {
        launcher.run("restore_sync_pack_backup", {{"packId", pack}, {"backupId", backup}});
    });
}

} // namespace

void measure_heavy_player() {
    // The second number is twice the first. Work that is linear takes about twice as long; clearly
    // more means that the cost of a single file or mod grows too.
    for (const int files : {4'000, 8'000}) undo_a_pack(files);
    for (const int mods : {100, 200}) update_a_makers_pack(mods);
    for (const int files : {5'000, 10'000}) restore_a_snapshot(files);
}
