// A Modrinth pack of the usual size: its import beside curl and unzip, and the start of its game. And the
// memory that the import of a very large one takes.
#include "benchmarks/measures.h"

#include "app/online_program.h"
#include "core/archive/archive.h"
#include "core/files/file_digests.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_catalog.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_loaders.h"
#include "stand_ins/pretended_modrinth.h"

#include <cstdio>

namespace fs = std::filesystem;

namespace {

constexpr int rounds = 5;

// The mods hold mods × classes_in_a_mod × class_size bytes: 300 × 500 × 4,000 makes 600 MB.
struct Shape {
    int mods, classes_in_a_mod;
    std::size_t class_size;
    int small_overrides;
    std::uint64_t large_override = 0; // bytes
};

// Stands both in the pack's addresses and in the answers that Scene sets up, which have to agree.
const std::string host = "files.example.net";

/// Puts the mods into "files", "list" for curl beside them, and the pack at "pack.mrpack".
void make_pack(const fs::path& folder, const Shape& shape) {
    json::Array files;
    std::string list;
    for (int number = 0; number < shape.mods; ++number) {
        const std::string name = std::to_string(number) + ".jar", address = "https://" + host + "/" + name;
        ZipWriter jar(folder / "files" / name);
        for (int entry = 0; entry < shape.classes_in_a_mod; ++entry) {
            // Random bytes don't shrink, so they are stored without trying.
            jar.add_bytes("org/example/mod/Class" + std::to_string(entry) + ".class",
                          random_bytes(shape.class_size), ZipWriter::Method::stored);
        }
        // The jar must be complete before its digest is read for the pack's index.
        jar.finish();
        const json::Object hashes{{"sha512", read_digests(folder / "files" / name, {.sha512 = true}).sha512}};
        files.push_back(
            json::Object{{"path", "mods/" + name}, {"downloads", json::Array{address}}, {"hashes", hashes}});
        // curl writes the mods to "curl/mods", and unzip later puts the rest of the pack into
        // "curl" too, so both halves of the import end up in one folder.
        list += "url=" + address + "\noutput=" + (folder / "curl/mods" / name).string() + "\n";
    }
    put_file(folder / "list", list);

    const json::Object needs{{"minecraft", "1.20.4"}, {"fabric-loader", "0.15.7"}};
    ZipWriter pack(folder / "pack.mrpack");
    pack.add_bytes("modrinth.index.json",
                   json::write_compact_json(json::Object{{"dependencies", needs}, {"files", files}}));
    for (int number = 0; number < shape.small_overrides; ++number) {
        // Thirty files share a folder: number 65 becomes "overrides/config/2/65.toml". Each holds
        // 4,000 hex digits, which, unlike the bytes behind them, can be compressed.
        pack.add_bytes("overrides/config/" + std::to_string(number / 30) + "/" + std::to_string(number) +
                           ".toml",
                       to_hex(random_bytes(2000)));
    }
    if (shape.large_override > 0) {
        // Only a sixteenth is random; resize_file fills up the rest with zeros. For 1 GiB that is
        // 64 MiB of random bytes, so this process needn't hold the whole file in memory.
        put_file(folder / "large", random_bytes(shape.large_override / 16));
        fs::resize_file(folder / "large", shape.large_override);
        pack.add_file("overrides/resourcepacks/large.zip", folder / "large");
    }
    pack.finish();
}

/// A launcher, and a host with a pack's mods.
struct Scene {
    // The pack is made first, then the host answers from the folder "files": a request for
    // "/7.jar" is served from "files/7.jar", read anew each time.
    explicit Scene(const Shape& shape) {
        make_pack(folder, shape);
        internet.answer(host, "/*", [files = folder / "files"](const PretendedRequest& request) {
            return PretendedAnswer{.body = read_file(files / request.path.substr(1))};
        });
    }
    // Ends the launcher while its folder and internet still exist, as members are destroyed after
    // this body.
    ~Scene() { launcher.end(); }

    /// Gives the new profile's id.
    std::string import_pack() {
        return launcher.run("import_modrinth_pack", {{"mrpackPath", (folder / "pack.mrpack").string()}})
            .text_at("profileId");
    }

    // The launcher is built from the folder and the internet, so it must stay below them.
    TemporaryFolder folder;
    PretendedInternet internet;
    PretendedModrinth modrinth{internet}; // knows none of the files
    OnlineProgram launcher{folder, internet};
};

} // namespace

void measure_modpacks() {
    Scene scene({.mods = 300, .classes_in_a_mod = 500, .class_size = 4000, .small_overrides = 3000});
    const fs::path profiles = scene.folder / "data/torvane-launcher/profiles";
    // Before each run both results are removed, and a sync brings earlier writes to the disk, so
    // that neither side pays for the other's. curl's side ends with a sync inside its time, so its
    // files have reached the disk too.
    compare(
        "importing a pack of 300 mods (600 MB) and 3,000 overrides", "curl, unzip and sync", rounds,
        [&] { scene.import_pack(); },
        [&] {
            fetch_with_curl(scene.internet, scene.folder / "list");
            run_program({"unzip", "-q", "pack.mrpack", "-d", "curl"}, scene.folder);
            run_program({"sync"});
        },
        [&] {
            fs::remove_all(scene.folder / "curl");
            fs::remove_all(profiles);
            run_program({"sync"});
        });

    PretendedMicrosoft microsoft(scene.internet);
    PretendedMinecraft minecraft(scene.internet);
    PretendedCatalog catalog(scene.internet);
    catalog.set_mandatory_mods({});
    make_playable(minecraft);
    minecraft.publish();
    publish_loader(minecraft, ModLoader::fabric, "0.15.7");
    const json::Object player = scene.launcher.sign_in();
    // Another import is needed, as the last preparation of the comparison removed all the
    // profiles.
    const std::string id = scene.import_pack();
    scene.launcher.run("select_profile", {{"profileId", id}});
    put_file(profiles / id / ".minecraft/end", "0"); // each game ends at once
    run_program({"sync"});
    // Of the four starts the last three are printed. The wait for the game's end stands outside
    // the time, and keeps a start from overlapping the game before.
    for (int start = 0; start < 4; ++start) { // the first one fetches the game
        const double time = milliseconds([&] { scene.launcher.run("launch_game", player); });
        scene.launcher.wait_for("game-status", "status", "exited");
        if (start > 0) std::printf("a start of its game with everything in place: %.1f ms\n", time);
    }
}

void measure_large_modpack() {
    // 16 × 16 × 4 MiB of mods and one override of 1 GiB make the 2 GB in the printed text.
    Scene scene({.mods = 16,
                 .classes_in_a_mod = 16,
                 .class_size = 4 << 20,
                 .small_overrides = 3000,
                 .large_override = 1 << 30});
    const double time = milliseconds([&] { scene.import_pack(); });
    // The peak belongs to the launcher's own process, so making the pack here doesn't count. It is
    // read while the scene still keeps the launcher running.
    std::printf("importing a pack of 2 GB: %.1f ms; most memory: %s\n", time,
                peak_memory(scene.launcher.process()).c_str());
}
