// How linked profiles differ, and the snapshot of one that leaves.
#include "core/files/flush_count.h"
#include "packs/pack_fixture.h"

#include "packs/compare/mod_drift.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

// The base fixture supplies Anna and Ben as linked profiles with a pack between them. The tests
// here change files in their folders and then read what the preview, unlink and restore commands
// report.
class PackCompareTest : public PackTest {
protected:
    // The whole record is fetched, changed and sent back, so the other fields keep their values.
    // All six category switches and the mod comparison are turned on, because the tests expect
    // rows from each of them. front() needs a pack to exist already, which the base constructor
    // has to see to.
    PackCompareTest() {
        Value record = run("get_sync_packs").get<Array>()->front();
        record["categories"] = Array(6, true);
        record["manageMods"] = true;
        run("update_sync_pack", {{"pack", record}});
    }

    // Sets access and modification time to the same whole second, after the content is written,
    // because writing would move the time again. The previews can then be compared with exact
    // numbers such as 100 and 200.
    static void put_dated(const fs::path& path, std::string_view content, std::time_t time) {
        put_file(path, content);
        const timespec times[] = {{time, 0}, {time, 0}};
        utimensat(AT_FDCWD, path.c_str(), times, 0);
    }

    Value unlink_anna() { return prepare("unlink_profile_from_sync_pack", {{"profileId", anna}}); }
};

TEST_F(PackCompareTest, EachCategoryHasItsRule) {
    const std::string cleo = create_profile("Cleo");
    // The twin names Anna's folder with "/." appended, so the two paths differ as text but lead to
    // the same directory. The preview has to notice this, warn and leave the twin out, or Anna's
    // files would be compared with themselves.
    const std::string twin = create_profile("Zwilling", {{"gameDir", anna_dir.string() + "/."}});
    for (const std::string& id : {cleo, twin}) prepare("link_profile_to_sync_pack", {{"profileId", id}});
    for (const fs::path& dir : {anna_dir, ben_dir}) {
        put_dated(dir / "saves/Gleich/level.dat", "same", 100);
        put_file(dir / "options.txt", "fov:1");
    }
    // A lock file that only Anna has must not turn the equal world into a conflict: "Gleich" is
    // still offered as a plain copy to Cleo.
    put_file(anna_dir / "saves/Gleich/session.lock");
    // Worlds with different content are a conflict for the user to decide, so nothing of "Anders"
    // is copied, not even to Cleo. Differing screenshots are no conflict: the newer one, Ben's
    // from 200, goes to Cleo, while Anna keeps her own.
    put_dated(anna_dir / "saves/Anders/region/r.mca", "old", 100);
    put_dated(ben_dir / "saves/Anders/region/r.mca", "new", 200);
    put_dated(anna_dir / "screenshots/a.png", "one", 100);
    put_dated(ben_dir / "screenshots/a.png", "other", 200);
    // A file whose name merely begins like options.txt appears in no list. The waypoint folder is
    // found despite its unusual capitals, whereas core.config two levels above the waypoint is
    // left out.
    put_file(anna_dir / "optionsof.txt");
    put_file(anna_dir / "journeymap/data/WayPoints/a.json");
    put_file(anna_dir / "journeymap/core.config");
    fs::create_directories(anna_dir / "config");
    // Opening a pipe for reading would wait for a writer and hang the preview. The pipe and the
    // link must both be passed over, which shows in their absence from the copies.
    mkfifo((anna_dir / "config/pipe").c_str(), 0600);
    fs::create_symlink("../options.txt", anna_dir / "config/link");

    const Value preview = prepare("preview_sync_pack");
    EXPECT_EQ(each(*preview.find("profiles"), "name"), (Names{"Anna", "Ben", "Cleo"}));
    EXPECT_EQ(*preview.find("warnings"),
              Value(Array{"'Zwilling' teilt sein Spielverzeichnis mit 'Anna' und wird übersprungen."}));
    Names copies;
    for (const Value& copy : *preview.find("pendingCopies")->get<Array>())
        copies.push_back(copy.text_at("path") + " " + copy.text_at("fromProfile") + ">" +
                         copy.text_at("toProfile"));
    EXPECT_EQ(copies, (Names{"saves/Gleich Anna>Cleo", "journeymap/data/WayPoints/a.json Anna>Ben",
                             "journeymap/data/WayPoints/a.json Anna>Cleo", "screenshots/a.png Ben>Cleo"}));
    // Candidates stand with the newest first. The size of 3 is that of the single region file,
    // "new" or "old".
    EXPECT_EQ(
        *preview.find("conflicts"), json::parse(R"([{"category":"worlds","path":"saves/Anders","candidates":[
        {"profileId":")" + ben + R"(","profileName":"Ben","modifiedAt":200,"sizeBytes":3},
        {"profileId":")" + anna + R"(","profileName":"Anna","modifiedAt":100,"sizeBytes":3}]}])"));
    EXPECT_EQ(*preview.find("optionMerges"), Value(Array{"options.txt"}));
}

// Gamma and zeta differ between the profiles and lead the list; alpha and Beta follow. Alpha has a
// policy but no file in either profile, and still gets a row.
TEST_F(PackCompareTest, ModsThatDifferComeFirst) {
    put_file(anna_dir / "mods/zeta-fabric-0.5.8.jar");
    put_file(ben_dir / "mods/zeta-fabric-0.5.9.jar.disabled");
    for (const fs::path& dir : {anna_dir, ben_dir}) {
        put_file(dir / "mods/x.jar");
        // Both indexes say y.jar, though Ben's file carries the suffix .disabled. It must still be
        // matched to project Q, so that the difference is in being enabled and not in the mod
        // itself.
        put_file(dir / (dir == anna_dir ? "mods/y.jar" : "mods/y.jar.disabled"));
        put_file(dir / ".torvane/content-index.json",
                 R"([{"filename":"x.jar","folder":"mods","source":"modrinth",
            "projectId":"P","title":"Beta","contentType":"mod"},
            {"filename":"y.jar","folder":"mods","source":"modrinth",
            "projectId":"Q","title":"Gamma","contentType":"mod"}])");
    }
    prepare("set_sync_pack_mod_policy", {{"key", "alpha"}, {"mode", "disabled"}});
    const Value drift = *prepare("preview_sync_pack").find("modDrift");
    EXPECT_EQ(each(drift, "key"), (Names{"modrinth:Q", "zeta", "alpha", "modrinth:P"}));
    EXPECT_EQ(each(drift, "displayName"), (Names{"Gamma", "zeta", "alpha", "Beta"}));
    EXPECT_EQ(each(drift, "policy"), (Names{"latest", "latest", "disabled", "latest"}));
    const Value& zeta = drift.get<Array>()->at(1);
    EXPECT_EQ(*zeta.find("inSync"), false);
    // Ben is the last in the presence list, and his jar counts as present but switched off.
    EXPECT_EQ(*zeta.find("presence")->get<Array>()->back().find("enabled"), false);

    // The key is the lower-case name without version, loader and words like "universal". Only a
    // lower-case ".jar" is cut, hence "mod.jar" from "Mod.JAR". Where nothing would remain, as
    // with "1.20" or "--", the name stays as it is, so that a key is not empty.
    const std::pair<const char*, const char*> keys[] = {{"beta-api-0.92.0+1.20.1.jar", "beta-api"},
                                                        {"Delta_Forge_Universal.jar", "delta"},
                                                        {"Mod.JAR", "mod.jar"},
                                                        {"1.20.jar", "1.20"},
                                                        {"--.jar", "--"}};
    for (const auto& [name, key] : keys) EXPECT_EQ(packs::derive_mod_key(name), key);
}

TEST_F(PackCompareTest, ASnapshotFollowsNoLinkInsideAWorld) {
    put_file(anna_dir / "saves/Insel/level.dat", "level");
    put_file(anna_dir / "saves/Insel/session.lock");
    // The link leads from the world back to the saves folder that holds it. Following it would
    // find Insel again inside itself, without end.
    fs::create_directory_symlink("..", anna_dir / "saves/Insel/up");
    mkfifo((anna_dir / "saves/Insel/pipe").c_str(), 0600);
    // On Linux a backslash is an ordinary character, so this is one oddly named file in config and
    // not a way upwards. It has to arrive in the snapshot under exactly this name.
    put_file(anna_dir / "config/..\\..\\odd", "odd");

    const Value result = unlink_anna();
    const fs::path snapshot = result.text_at("snapshotPath");
    // The two are level.dat and the odd file; lock, link and pipe are not copied.
    EXPECT_EQ(*result.find("copiedFiles"), 2);
    EXPECT_EQ(*result.find({"pack", "profileIds"}), Value(Array{ben}));
    EXPECT_EQ(files_below(snapshot),
              (Names{anna + "/config/..\\..\\odd", anna + "/saves/Insel/level.dat", "torvane-backup.json"}));
    EXPECT_EQ(on_pack("unlink_profile_from_sync_pack", {{"profileId", anna}}),
              "Dieses Profil ist nicht mit dem Sync-Pack verknüpft.");
    EXPECT_EQ(*prepare("preview_sync_pack").find("warnings"),
              Value(Array{"Ein Sync-Pack braucht mindestens zwei nutzbare Profile."}));
    // Ben's folder holds nothing to save, so unlinking him succeeds without a snapshot and the id
    // is null.
    EXPECT_EQ(*prepare("unlink_profile_from_sync_pack", {{"profileId", ben}}).find("snapshotId"), Value());

    // A backup without torvane-backup.json is listed as kind "sync". Its time is set back after
    // the file is written, since creating an entry in the folder renews it; the list then puts it
    // second.
    put_file(snapshot.parent_path() / "older/x/file", "1234");
    fs::last_write_time(snapshot.parent_path() / "older",
                        fs::file_time_type::clock::now() - std::chrono::hours(1));
    const Value listed = on_pack("list_sync_pack_backups");
    EXPECT_EQ(each(listed, "kind"), (Names{"unlink", "sync"}));
    // "level" and "odd" make 5 + 3 = 8 bytes, so the backup's own description file is not counted.
    EXPECT_EQ(*listed.get<Array>()->front().find("sizeBytes"), 8);
    EXPECT_EQ(*listed.get<Array>()->back().find("fileCount"), 1);

    prepare("delete_sync_pack_backup", {{"backupId", "older"}});
    EXPECT_EQ(on_pack("restore_sync_pack_backup", {{"backupId", "older"}}), "Backup nicht gefunden.");
    prepare("delete_sync_pack", {{"deleteBackups", true}});
    EXPECT_FALSE(fs::exists(snapshot.parent_path()));
}

// Each version of the world has a region file that the other lacks. Comparing the complete
// contents therefore shows a mixture of both, which would be a broken world.
TEST_F(PackCompareTest, ARestoredWorldReplacesItsNamesakeWhichIsSavedBefore) {
    const Files old{{"level.dat", "old"}, {"region/r.mca", "old"}},
        newer{{"level.dat", "new"}, {"region/s.mca", "new"}};
    const fs::path world = anna_dir / "saves/Insel";
    for (const auto& [path, content] : old) put_file(world / path, content);
    const std::string snapshot = unlink_anna().text_at("snapshotId");
    fs::remove_all(world);
    for (const auto& [path, content] : newer) put_file(world / path, content);

    const Value report = prepare("restore_sync_pack_backup", {{"backupId", snapshot}});
    EXPECT_EQ(each(*report.find("actions"), "path"),
              (Names{"saves/Insel/level.dat", "saves/Insel/region/r.mca"}));
    EXPECT_EQ(contents_below(world), old);
    // Exactly the two restored files lie below saves, so neither the replaced world nor a
    // temporary copy is left beside them.
    EXPECT_EQ(files_below(anna_dir / "saves").size(), 2u);
    Names saved = each(on_pack("list_sync_pack_backups"), "id");
    // Without the snapshot restored from, one backup remains: the one that the restore made of the
    // newer world before replacing it. Restoring that one brings the newer world back.
    std::erase(saved, snapshot);
    ASSERT_EQ(saved.size(), 1u);
    EXPECT_THAT(saved.front(), StartsWith("sync-"));
    prepare("restore_sync_pack_backup", {{"backupId", saved.front()}});
    EXPECT_EQ(contents_below(world), newer);
}

TEST_F(PackCompareTest, ARestoreSparesARunningGameAndTellsWhatFailed) {
    put_file(anna_dir / "config/a.toml", "a");
    put_file(anna_dir / "options.txt", "old");
    const Value snapshot = unlink_anna();
    const Object backup{{"backupId", snapshot.text_at("snapshotId")}};
    // A folder in the snapshot named after a profile that does not exist. It is reported as
    // skipped and does not stop the rest.
    put_file(fs::path(snapshot.text_at("snapshotPath")) / "gone/options.txt");
    put_file(anna_dir / "options.txt", "new");
    fs::remove(anna_dir / "config/a.toml");
    // A directory now stands where the file a.toml has to go, which makes this one file fail while
    // options.txt can still be restored.
    put_file(anna_dir / "config/a.toml/in the way");
    {
        // The game runs until the end of this block. The refusal must come before anything is
        // written, so options.txt still reads "new"; the second attempt below needs the game to be
        // gone.
        const auto game = start_game(anna);
        EXPECT_EQ(on_pack("restore_sync_pack_backup", backup), "Zielprofil zuerst beenden");
        EXPECT_EQ(read_file(anna_dir / "options.txt"), "new");
    }
    const Value report = prepare("restore_sync_pack_backup", backup);
    EXPECT_EQ(*report.find("actions"),
              json::parse(R"([{"category":"configs","path":"options.txt","kind":"restore",
        "fromProfile":null,"toProfile":"Anna","detail":null}])"));
    // The order of the errors is left open, and so is the end of the first, which gives the
    // system's reason.
    EXPECT_THAT(
        json::read_record_value<Names>(*report.find("errors")),
        testing::UnorderedElementsAre(StartsWith("'config/a.toml' konnte nicht wiederhergestellt werden: "),
                                      "Profil 'gone' existiert nicht mehr — Teil des Backups übersprungen."));
    EXPECT_EQ(read_file(anna_dir / "options.txt"), "old");
}

// Flushing each of the 200 files by itself would push the counter to 200 or more; the bound of 20
// holds only if many files share a flush.
TEST_F(PackCompareTest, ASnapshotOfManyFilesWaitsForTheDiskAFewTimes) {
    constexpr int count = 200;
    const auto fill = [&](const std::string& content) {
        for (int number = 0; number < count; ++number)
            put_file(anna_dir / "config" / (std::to_string(number) + ".json"), content);
    };
    fill("old");
    std::uint64_t before = flush_count;
    const Value snapshot = unlink_anna();
    EXPECT_LT(flush_count - before, 20u);
    fill("newer");
    // The counter is read again because the unlinking and the refill above must not be charged to
    // the restore.
    before = flush_count;
    prepare("restore_sync_pack_backup", {{"backupId", snapshot.text_at("snapshotId")}});
    EXPECT_LT(flush_count - before, 20u);
    EXPECT_EQ(read_file(anna_dir / "config/7.json"), "old");
}

} // namespace
