// Packs on the built program, as the page uses them.
#include "packs/pack_fixture.h"

#include "app/online_program.h"
#include "core/archive/archive.h"
#include "stand_ins/error_of.h"
#include "stand_ins/pretended_catalog.h"
#include "stand_ins/pretended_loaders.h"

#include <csignal>

namespace fs = std::filesystem;

namespace {

// Runs the built launcher as a process of its own against a pretended internet and takes packs
// through migration, applying, restoring, comparison and transfer by archive. The fixture
// publishes the game and a loader, starts the launcher and creates two profiles, Anna at index 0
// and Ben at index 1. Since run adds the pack id to its command, a test first calls create_pack
// or, for the migration, sets the id itself. Results are checked both in the answers and in the
// files on disk.
class BuiltPacks : public testing::Test {
protected:
    BuiltPacks() {
        minecraft.publish();
        publish_loader(minecraft, ModLoader::fabric, "0.15.7");
        // Started only after the game and loader are published, so that the profiles created next
        // can find the versions they name.
        launcher.emplace(folder, internet);
        for (const char* name : {"Anna", "Ben"})
            dirs.push_back(launcher->create_profile(name, "1.20.4",
                                                    {{"loader", "fabric"}, {"loaderVersion", "0.15.7"}}));
    }

    // A profile's directory lies inside a folder named after its id, hence the parent's name.
    std::string id_of(std::size_t profile) const { return dirs[profile].parent_path().filename(); }
    void create_pack() {
        pack =
            launcher->run("create_sync_pack", {{"name", "Pack"}, {"profileIds", Array{id_of(0), id_of(1)}}})
                .text_at("id");
    }
    Value run(const std::string& command, Object arguments = {}) {
        arguments.emplace("packId", pack);
        return launcher->run(command, arguments);
    }
    void add_alpha() {
        run("add_prepared_mod",
            {{"source", "modrinth"}, {"projectId", "alpha"}, {"name", "Alpha"}, {"contentType", "mod"}});
    }
    // Takes the front of the list, so an apply must have made a backup before. The tests call it
    // while there has been one apply, which leaves no doubt which backup is meant.
    Value first_backup() { return run("list_prepared_backups").get<Array>()->at(0); }

    TemporaryFolder folder;
    const fs::path data_dir = folder / "data/torvane-launcher";
    // Declared ahead of what is built on it. Members are destroyed in reverse order, so the
    // launcher goes before the internet it talks to and the folder it writes to.
    PretendedInternet internet;
    PretendedMinecraft minecraft{internet};
    PretendedModrinth modrinth{internet};
    PretendedCatalog catalog{internet};
    // Optional so that the constructor can publish first, and so that a test can put a new process
    // in place of a killed one.
    std::optional<OnlineProgram> launcher;
    std::vector<fs::path> dirs;
    std::string pack;
};

TEST_F(BuiltPacks, AnOldListBecomesAPack) {
    pack = random_uuid();
    const std::string old = R"({ "packs": [{"id":")" + pack + R"(","name":"Alt","profileIds":[")" + id_of(0) +
                            R"("],"mods":[{"key":"modrinth:alpha","name":"Alpha","source":"modrinth"}]}] })";
    // The launcher is already running when the old list appears, so the command that follows has
    // to pick it up without a restart.
    put_file(data_dir / "packs.json", old);
    EXPECT_EQ(each(launcher->run("get_sync_packs"), "id"), Names{pack});
    const Value prepared = run("get_prepared_pack");
    EXPECT_EQ(each(*prepared.find("mods"), "key"), Names{"modrinth:alpha"});
    // A migrated pack goes on being applied at launch, unlike an imported one, which starts with
    // this turned off.
    EXPECT_EQ(*prepared.find("applyOnLaunch"), true);
    EXPECT_EQ(read_file(data_dir / "packs-before-sync-migration.json"), old);
}

TEST_F(BuiltPacks, AModAndItsLibraryGoIntoTwoProfilesAndOutAgain) {
    modrinth.add_version({.id = "L1", .project = "lib", .filename = "lib.jar"});
    modrinth.add_version({.id = "A1",
                          .project = "alpha",
                          .filename = "a.jar",
                          .dependencies = {PretendedModrinth::dependency("lib", "L1")}});
    create_pack();
    add_alpha();
    // The preview names what it would install, and this snapshot shows that it installs nothing.
    const Files empty = contents_below(data_dir / "profiles");
    EXPECT_EQ(run("preview_prepared_pack"), "Anna · Alpha → Alpha (A1)\nBen · Alpha → Alpha (A1)");
    EXPECT_EQ(contents_below(data_dir / "profiles"), empty);

    run("apply_prepared_pack");
    // Fetched between the two applies, so it stands for the profiles before they had any mods.
    // Restoring it later has to undo both applies.
    const Value first = first_backup();
    run("apply_prepared_pack");
    for (const fs::path& dir : dirs)
        EXPECT_EQ(contents_below(dir / "mods"), (Files{{"a.jar", jar_of("A1")}, {"lib.jar", jar_of("L1")}}));
    // Two files for two profiles in two applies would make 8 downloads if each were fetched anew;
    // 2 means that one copy of each serves them all.
    EXPECT_EQ(internet.requests(PretendedModrinth::cdn).size(), 2u);

    // The library has to go as well, although the pack itself lists only alpha.
    run("restore_prepared_backup", {{"backupId", first}});
    for (const fs::path& dir : dirs) EXPECT_EQ(files_below(dir / "mods"), Names{});

    // The stated sha512 is 128 zeros and not taken from the file, so the download cannot match it.
    // The apply must then fail and leave both profiles byte for byte as they were.
    modrinth.add_version({.id = "A2",
                          .project = "alpha",
                          .filename = "a.jar",
                          .changes = {{"date_published", "2027"}},
                          .file_changes = {{"hashes", Object{{"sha512", std::string(128, '0')}}}}});
    const Files before = contents_below(data_dir / "profiles");
    EXPECT_THAT(error_of([&] { run("apply_prepared_pack"); }),
                StartsWith("apply_prepared_pack: Pack konnte nicht angewendet werden."));
    EXPECT_EQ(contents_below(data_dir / "profiles"), before);
}

TEST_F(BuiltPacks, OptionsLoseTheirServerAndAMergeIsUndone) {
    create_pack();
    put_file(dirs[0] / "options.txt", "fov:1\nlastServer:home\n");
    put_file(dirs[0] / "config/x.json", R"({"a":{"x":1}})");
    put_file(dirs[1] / "config/x.json", R"({"a":{"y":2}})");
    const Names paths = each(launcher->run("scan_pack_source", {{"profileId", id_of(0)}}), "path");
    EXPECT_EQ(paths, (Names{"config/x.json", "options.txt"}));
    run("add_pack_data", {{"profileId", id_of(0)}, {"paths", json::to_json_value(paths)}});
    run("update_pack_data", {{"path", "config/x.json"}, {"strategy", "merge"}});
    run("apply_prepared_pack");
    // Ben had no options.txt; he gets Anna's without the lastServer line.
    EXPECT_EQ(read_file(dirs[1] / "options.txt"), "fov:1\n");
    // Anna's x and Ben's y end up in the same object a. Both sides are parsed before comparing, so
    // the layout of the merged text does not matter.
    EXPECT_EQ(json::parse(read_file(dirs[1] / "config/x.json")), json::parse(R"({"a":{"x":1,"y":2}})"));

    run("restore_prepared_backup", {{"backupId", first_backup()}});
    // The restore gives back Ben's original bytes, not merely equal JSON, and removes the
    // options.txt that the apply had created.
    EXPECT_EQ(contents_below(dirs[1]), (Files{{"config/x.json", R"({"a":{"y":2}})"}}));
}

TEST_F(BuiltPacks, KilledWhileItWritesItsBackupBringsAllBack) {
    create_pack();
    Array paths;
    // A hundred files make the apply long enough to be interrupted between the first and the last.
    for (int number = 0; number < 100; ++number) {
        const std::string path = "config/" + std::to_string(number);
        paths.push_back(path);
        put_file(dirs[0] / path, "anna");
    }
    run("add_pack_data", {{"profileId", id_of(0)}, {"paths", paths}});
    const Files before = contents_below(data_dir / "profiles");

    // Sent as a raw line because run would wait for the answer, and the process has to be killed
    // before it is done.
    launcher->send(R"({"id":1,"command":"apply_prepared_pack","args":{"packId":")" + pack + "\"}}\n");
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    // Ben's first file shows that the apply has begun to change profiles. The deadline of one
    // minute ends the loop if it never appears.
    while (!fs::exists(dirs[1] / "config/0") && std::chrono::steady_clock::now() < deadline)
        std::this_thread::yield();
    // SIGKILL cannot be caught, so the launcher gets no chance to tidy up. The wait makes sure it
    // is gone before another one starts on the same folder.
    kill(launcher->process().pid(), SIGKILL);
    launcher->process().wait();

    // The new process knows the backup only from disk, so it must have been recorded there before
    // the kill.
    launcher.emplace(folder, internet);
    run("restore_prepared_backup", {{"backupId", first_backup()}});
    EXPECT_EQ(contents_below(data_dir / "profiles"), before);
}

TEST_F(BuiltPacks, ProfilesAreComparedAndASnapshotBringsBackBytesAndTime) {
    create_pack();
    put_file(dirs[0] / "config/both.toml", "anna");
    put_file(dirs[1] / "config/both.toml", "ben");
    put_file(dirs[0] / "config/one.toml");
    const auto time = fs::file_time_type::clock::now() - std::chrono::hours(48);
    // Set after the file is written, since writing would renew it. Two days back is far enough
    // that a restore which stamps the current time would be noticed.
    fs::last_write_time(dirs[0] / "config/both.toml", time);
    const Value preview = run("preview_sync_pack");
    // both.toml differs between the profiles and is a conflict; one.toml exists only in Anna's and
    // is merely waiting to be copied.
    EXPECT_EQ(each(*preview.find("conflicts"), "path"), Names{"config/both.toml"});
    EXPECT_EQ(each(*preview.find("pendingCopies"), "path"), Names{"config/one.toml"});

    const std::string snapshot =
        run("unlink_profile_from_sync_pack", {{"profileId", id_of(0)}}).text_at("snapshotId");
    put_file(dirs[0] / "config/both.toml", "changed");
    run("restore_sync_pack_backup", {{"backupId", snapshot}});
    EXPECT_EQ(read_file(dirs[0] / "config/both.toml"), "anna");
    EXPECT_EQ(fs::last_write_time(dirs[0] / "config/both.toml"), time);
}

TEST_F(BuiltPacks, AnArchiveCarriesThePackToAnotherLauncher) {
    create_pack();
    add_alpha();
    put_file(dirs[0] / "servers.dat", "servers");
    put_file(folder / "a.toml", "template");
    run("add_prepared_config", {{"path", (folder / "a.toml").string()}});
    // Keeps the answer from before the strategy becomes replace. The imported pack is compared
    // with this one, so the change to replace must not travel along.
    Value data = run("add_pack_data", {{"profileId", id_of(0)}, {"paths", Array{"servers.dat"}}});
    run("update_pack_data", {{"path", "servers.dat"}, {"strategy", "replace"}});
    Value prepared = run("set_prepared_auto_apply", {{"enabled", true}});
    const std::string archive = folder / "pack.zip", padded = folder / "padded.zip";
    EXPECT_EQ(run("export_sync_archive", {{"path", archive}, {"allowBundledFiles", true}}), archive);

    // The padded archive has the exported entries unchanged plus notes.txt, so the extra entry
    // alone can be the reason for the refusal.
    std::vector<std::pair<std::string, std::string>> entries = {{"notes.txt", "hello"}};
    for (ArchiveReader reader(archive); const auto entry = reader.next();)
        entries.emplace_back(entry->name, reader.read_all(1 << 20));
    put_file(padded, zip_of(entries));

    const TemporaryFolder elsewhere;
    OnlineProgram other(elsewhere, internet);
    EXPECT_EQ(error_of([&] {
                  other.run("import_sync_archive", {{"path", padded}, {"name", "Kopie"}});
              }),
              "import_sync_archive: Unbekannter Archiveintrag");
    EXPECT_EQ(other.run("get_sync_packs"), Value(Array{}));
    // is_empty reports an error for a missing folder, so prepared-packs has to exist and hold
    // nothing of the refused import.
    EXPECT_TRUE(fs::is_empty(elsewhere / "data/torvane-launcher/prepared-packs"));

    const std::string id =
        other.run("import_sync_archive", {{"path", archive}, {"name", "Kopie"}}).text_at("id");
    // The export was made with automatic applying on, and this is the one field in which the
    // imported pack may differ.
    prepared["applyOnLaunch"] = false;
    EXPECT_EQ(other.run("get_prepared_pack", {{"packId", id}}), prepared) << "nobody there has wanted it yet";
    EXPECT_EQ(other.run("get_pack_data", {{"packId", id}}), data) << "all are kept again";
    // Names and bytes are compared together, so both the template and servers.dat must have
    // arrived under the same hashes.
    EXPECT_EQ(contents_below(elsewhere / "data/torvane-launcher/prepared-packs" / id / "files"),
              contents_below(data_dir / "prepared-packs" / pack / "files"));
}

} // namespace
