// A file's way into a profile: directly, by the queue, as an update, and from the maker's catalogue.
#include "content/content_fixture.h"

namespace {

// Drives the launcher's install, queue, update and catalogue commands against pretended platforms,
// then compares the answers, the files on disk and the index of the game folder. A test first
// publishes versions on the pretended services and then asks through the fixture, which adds the
// id of the current profile. Errors come back as text in the place of the result, so success and
// failure are compared in the same way. The bytes of a pretended file follow from its version's
// id, which is how a read file tells its version. Files placed by hand are often listed before an
// update, because the listing records them in the index.
class ContentInstallationTest : public ContentTest {};

// V1 comes by the queue and V2 by the direct command, so a-1.jar can only vanish if the direct
// command looks for older files of the same project, whichever way they came.
TEST_F(ContentInstallationTest, ADirectDownloadGoesIntoModsInThePlaceOfTheOtherVersion) {
    modrinth.add_version({.id = "V1", .project = "alpha", .filename = "a-1.jar"});
    modrinth.add_version({.id = "V2", .project = "alpha", .filename = "a-2.jar"});
    curseforge.add_project(7, "Textures", 12);
    curseforge.add_file(
        {.id = 42, .project = 7, .filename = "t.zip", .address = PretendedCurseForge::Address::on_request});
    // Asserted, because without an installed V1 the later check that a-1.jar is gone would prove
    // nothing.
    ASSERT_EQ(queue_modrinth("V1"), "completed");

    const Array items{ask("download_modrinth_mod", {{"versionId", "V2"}}),
                      ask("download_curseforge_mod", {{"fileId", 42u}})};
    // Project 7 has the class that a later test pairs with "resourcepacks", yet the direct command
    // answers "mods" for its ZIP. The title is null here, while the index below knows it.
    EXPECT_EQ(rows(items, {"filename", "displayName", "folder", "source", "projectId", "title"}),
              (Names{"a-2.jar a-2 mods modrinth alpha null", "t.zip File 42 mods curseforge 7 null"}));
    EXPECT_EQ(*items[0].find("size"), Value(jar_of("V2").size()));
    EXPECT_EQ(mods(), (Names{"a-2.jar", "t.zip"}));
    // A superset, so further entries would pass here. Which files really remain is settled by the
    // exact comparison above.
    EXPECT_THAT(indexed_in(dir, {"filename", "title"}),
                testing::IsSupersetOf({"a-2.jar alpha", "t.zip Textures"}));
}

// Unlike the direct command, a job chooses the folder by the kind of project: the shader "glow"
// lands in "shaderpacks", the others in "mods".
TEST_F(ContentInstallationTest, AJobPutsAFileWhereItsProjectBelongsAndReplacesItsOlderOnes) {
    modrinth.add_project("glow", "Glow", "shader");
    modrinth.add_version({.id = "G1", .project = "glow", .filename = "glow.zip"});
    // A Modrinth project whose id is "7", like the CurseForge project below. Its jar must outlive
    // the jobs for files 1 and 2, so older files have to be matched by platform and id together.
    modrinth.add_version({.id = "V1", .project = "7", .filename = "same-id-elsewhere.jar"});
    curseforge.add_file({.id = 1, .project = 7, .filename = "c-1.jar"});
    curseforge.add_file({.id = 2, .project = 7, .filename = "c-2.jar"});
    EXPECT_EQ(queue_modrinth("G1"), "completed");
    EXPECT_EQ(queue_modrinth("V1"), "completed");
    EXPECT_EQ(queue_curseforge(1), "completed");
    // Switching the mod off renames it to c-1.jar.disabled. The next job must still recognise it
    // as the older file of project 7, and c-2.jar arrives switched on.
    ask("toggle_mod", {{"filename", "c-1.jar"}});
    EXPECT_EQ(queue_curseforge(2), "completed");

    EXPECT_EQ(rows(ask("get_installed_mods_local"), {"folder", "filename", "source", "title"}),
              (Names{"mods same-id-elsewhere.jar modrinth 7", "shaderpacks glow.zip modrinth Glow",
                     "mods c-2.jar curseforge Project 7"}));
}

// Each bad version is tried by direct download, as an update of the installed file and as a job.
// All three must report the same cause and leave files and index as they were.
TEST_F(ContentInstallationTest, AFileThatFailsLeavesTheOldOneAndIsNotRecorded) {
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a.jar"});
    place_curseforge({.id = 1, .project = 7, .filename = "c.jar"});
    // Lists the two hand-placed files so that they are in the index. The updates below need them
    // as known files of "alpha" and of project 7.
    ask("get_installed_mods");
    // The version is published with proper metadata first, and then the answer for its bytes is
    // replaced. That way the failure comes from the download and not from the lookup.
    const auto served = [&](const std::string& version, const PretendedAnswer& answer) {
        modrinth.add_version({.id = version, .project = "alpha", .filename = "a.jar"});
        internet.answer(PretendedModrinth::cdn, "/data/" + version, answer);
    };
    // Publishes one bad name on both platforms, as their messages for it differ.
    const auto named = [&](const std::string& version, std::uint64_t file, const std::string& name) {
        modrinth.add_version({.id = version, .project = "alpha", .filename = name});
        curseforge.add_file({.id = file, .project = 7, .filename = name});
    };
    served("other", {.body = "other bytes"});
    served("cut", {.body = jar_of("cut"), .cut_off_after = 20});
    served("gone", {.status = 404});
    // The version exists but its list of files is empty, so the lookup succeeds and there is still
    // nothing to download.
    modrinth.add_version(
        {.id = "empty", .project = "alpha", .filename = "", .changes = {{"files", Array()}}});
    curseforge.add_file({.id = 2, .project = 7, .filename = "c.jar"});
    internet.answer(PretendedCurseForge::cdn, "/files/2", PretendedAnswer{.body = "other bytes"});
    named("up", 3, "../up.jar");
    named("below", 4, "sub/below.jar");
    // 296 letters and ".jar" make 300 characters, more than the 255 bytes that common file systems
    // allow for one name. The name has no forbidden part, so the error comes from the system.
    named("long", 5, std::string(296, 'x') + ".jar");
    named("absolute", 6, folder / "absolute.jar");
    curseforge.add_file({.id = 7, .project = 7, .filename = "c.exe"});

    const Names before = files_below(data_dir / "profiles");
    // An empty expected text is contained in every answer, so for "cut" the comparisons after the
    // loops carry the check. For "absolute" just the leading slash is given, as the rest depends
    // on the test's folder.
    const std::pair<std::string, std::string> on_modrinth[] = {
        {"other", "Download-Prüfsumme stimmt nicht mit Modrinth überein."},
        {"cut", ""}, // told in the words of the libraries, which change
        {"gone", "404 Not Found"},
        {"empty", "Keine Download-Datei in dieser Version gefunden"},
        {"up", "Ungültiger Dateiname: ../up.jar"},
        {"below", "Ungültiger Dateiname: sub/below.jar"},
        {"absolute", "Ungültiger Dateiname: /"},
        {"long", "File name too long"}};
    for (const auto& [version, error] : on_modrinth) {
        EXPECT_THAT(text(ask("download_modrinth_mod", {{"versionId", version}})), HasSubstr(error));
        EXPECT_THAT(text(update("a.jar", version)), HasSubstr(error));
        EXPECT_THAT(queue_modrinth(version), HasSubstr(error));
    }
    const std::string bad_name = "CurseForge hat einen ungültigen Dateinamen geliefert.";
    // File 99 was never published, so here the lookup itself fails. The three bad names share one
    // message that doesn't repeat the name, unlike the one for Modrinth.
    const std::pair<std::uint64_t, std::string> on_curseforge[] = {
        {2, "SHA-1-Prüfung der CurseForge-Datei fehlgeschlagen."},
        {3, bad_name},
        {4, bad_name},
        {5, "File name too long"},
        {6, bad_name},
        {7, "Nicht unterstützter CurseForge-Dateityp: .exe"},
        {99, "Datei-Metadaten nicht gefunden"}};
    for (const auto& [file, error] : on_curseforge) {
        EXPECT_THAT(text(ask("download_curseforge_mod", {{"fileId", file}})), HasSubstr(error));
        // An update takes the version as text on both platforms, so the number of the file is
        // converted, while the direct command and the job take it as a number.
        EXPECT_THAT(text(update("c.jar", std::to_string(file))), HasSubstr(error));
        EXPECT_THAT(queue_curseforge(file), HasSubstr(error));
    }
    // Compares names across all profiles, so a partial file left behind there would show up as an
    // extra one.
    EXPECT_EQ(files_below(data_dir / "profiles"), before);
    // Joining a folder with an absolute path yields the absolute path alone. A name used unchecked
    // would therefore have written here, outside the profile, where the comparison above doesn't
    // look.
    EXPECT_FALSE(fs::exists(folder / "absolute.jar"));
    // Several failed versions are called a.jar or c.jar themselves, so equal names don't prove
    // that the old files survived. Their bytes do.
    EXPECT_EQ(read_file(dir / "mods/a.jar"), jar_of("V1"));
    EXPECT_EQ(read_file(dir / "mods/c.jar"), jar_of("1"));
    EXPECT_EQ(indexed_in(dir), (Names{"a.jar", "c.jar"}));
}

TEST_F(ContentInstallationTest, NothingIsWrittenIntoWhatHasTheName) {
    modrinth.add_version({.id = "V1", .project = "alpha", .filename = "a.jar"});
    const fs::path jar = dir / "mods/a.jar", outside = folder / "outside";
    put_file(outside, "mine");
    // A folder has the name of the jar. The job must fail instead of clearing it away, and must
    // not leave an entry in the index for a file that was never placed.
    fs::create_directories(jar);
    EXPECT_NE(queue_modrinth("V1"), "completed");
    EXPECT_EQ(indexed_in(dir), Names{});

    // A second name shows what a running game sees of a file that it has open.
    for (const bool symbolic : {true, false}) {
        // Removes the empty folder in the first round and the jar installed by the first round in
        // the second, since a link can't be created under a name that is taken.
        fs::remove(jar);
        symbolic ? fs::create_symlink(outside, jar) : fs::create_hard_link(outside, jar);
        EXPECT_EQ(queue_modrinth("V1"), "completed");
        EXPECT_EQ(read_file(jar), jar_of("V1"));
        // Writing into the existing file would go through either kind of link and change
        // "outside". It stays "mine" only if the new file takes over the name and the old contents
        // are left alone.
        EXPECT_EQ(read_file(outside), "mine");
    }
}

// Covers an update whose file has the same name as the old one, and one whose name differs only in
// case. Either could lose the new file if the old name were simply deleted afterwards.
TEST_F(ContentInstallationTest, AnUpdateLeavesOneFileHoweverItIsNamed) {
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a.jar"});
    place_curseforge({.id = 1, .project = 7, .filename = "c.jar"});
    ask("get_installed_mods");
    modrinth.add_version({.id = "V2", .project = "alpha", .filename = "a.jar"});
    modrinth.add_version({.id = "V3", .project = "alpha", .filename = "A.jar"});
    curseforge.add_file({.id = 2, .project = 7, .filename = "c.jar"});
    curseforge.add_file({.id = 3, .project = 0, .filename = "C.jar"}); // names no project, which passes

    EXPECT_EQ(update("a.jar", "V2"), "a.jar");
    EXPECT_EQ(update("c.jar", "2"), "c.jar");
    EXPECT_EQ(read_file(dir / "mods/a.jar"), jar_of("V2"));
    EXPECT_EQ(read_file(dir / "mods/c.jar"), jar_of("2"));
    // Where a file system ignores case, "a.jar" and "A.jar" are one file, so deleting the old name
    // after writing the new one would delete the update itself.
    EXPECT_EQ(update("a.jar", "V3"), "A.jar");
    EXPECT_EQ(update("c.jar", "3"), "C.jar");
    // File 3 names project 0, yet the entry still says 7: the update keeps the project of the file
    // that it replaced. Without that, later updates could no longer be matched.
    EXPECT_EQ(rows(ask("get_installed_mods_local"), {"filename", "projectId", "title"}),
              (Names{"A.jar alpha alpha", "C.jar 7 Project 7"}));
}

// Follows the whole path for both kinds of pack: list the file, ask for updates, install what was
// offered, and look at the folder and the index.
TEST_F(ContentInstallationTest, AResourcePackAndAShaderOfCurseForgeAreUpdatedInTheirFolder) {
    const struct {
        std::uint64_t project, class_id;
        std::string folder, type;
    } cases[] = {{7, 12, "resourcepacks", "resourcepack"}, {8, 6552, "shaderpacks", "shader"}};
    for (const auto& given : cases) {
        // Project 7 gets the files 70 and 71, project 8 gets 80 and 81, so the two rounds share no
        // file id.
        const std::uint64_t old = given.project * 10, newer = old + 1;
        curseforge.add_project(given.project, "Pack", given.class_id);
        curseforge.add_file(
            {.id = old, .project = given.project, .filename = "p-1.zip", .game_versions = {"1.20.4"}});
        curseforge.add_file(
            {.id = newer, .project = given.project, .filename = "p-2.zip", .game_versions = {"1.20.4"}});
        put_file(dir / given.folder / "p-1.zip", jar_of(std::to_string(old)));
        ask("get_installed_mods");
        // The offered id is handed on to the update below, so the test also shows that the check's
        // answer is in the form that the update accepts. With no row at all, at(0) throws and the
        // test fails.
        const std::string offered =
            rows(ask("check_mod_updates", {{"filenames", Array{"p-1.zip"}}}), {"updateVersionId"}).at(0);
        EXPECT_EQ(offered, std::to_string(newer));

        EXPECT_EQ(update("p-1.zip", offered), "p-2.zip");
        EXPECT_EQ(files_below(dir / given.folder), Names{"p-2.zip"});
        EXPECT_THAT(indexed_in(dir, {"folder", "filename", "contentType", "title"}),
                    testing::Contains(given.folder + " p-2.zip " + given.type + " Pack"));
    }
    // Checked after both rounds: a pack that passed through "mods", even for a moment, would have
    // left the folder behind.
    EXPECT_FALSE(fs::exists(dir / "mods"));
}

// Collects one file for each reason to refuse: required by the pack, of an unknown source, from
// the catalogue, switched off, or offered a version that doesn't belong to it.
TEST_F(ContentInstallationTest, RefusesUpdatesThatAreNone) {
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a.jar"});
    place_modrinth({.id = "R1", .project = "required", .filename = "r.jar"});
    place_curseforge({.id = 1, .project = 7, .filename = "c.jar"});
    curseforge.add_file({.id = 2, .project = 8, .filename = "foreign.jar"});
    put_file(dir / "mods/own.jar");
    put_file(dir / "mods/off.jar.disabled");
    // Makes r.jar a required mod. In the cases below it is paired with its own version R1, so the
    // project matches and the refusal can rest on this list alone.
    put_file(required_list(), R"(["r.jar"])");
    catalog.add_release("makers", "M1", "m.zip");
    install_release("makers", "M1");
    ask("get_installed_mods");
    const Names before = mods();

    // "V1" is no number and so can't be a CurseForge file. "../mods/a.jar" would lead to an
    // existing file if it were used as a path, but it has to be refused like a missing one.
    const std::string cases[][3] = {
        {"a.jar", "R1", "Diese Version gehoert zu einem anderen Projekt."},
        {"c.jar", "2", "Diese Version gehoert zu einem anderen Projekt."},
        {"c.jar", "V1", "Ungueltige CurseForge-Datei-ID."},
        {"r.jar", "R1", "Pflicht-Mods werden vom Pack aktualisiert, nicht einzeln."},
        {"own.jar", "V1", "Fuer diese Quelle ist kein automatisches Update moeglich."},
        {"m.zip", "M1", "Fuer diese Quelle ist kein automatisches Update moeglich."},
        {"off.jar.disabled", "V1", "Die Datei wurde nicht gefunden oder ist deaktiviert."},
        {"../mods/a.jar", "V1", "Die Datei wurde nicht gefunden oder ist deaktiviert."}};
    for (const auto& [filename, version, error] : cases)
        EXPECT_EQ(update(filename, version), error) << filename;
    EXPECT_EQ(mods(), before);
}

// One project owns both a resource pack and a mod here, so the matching project id isn't enough to
// accept an update. The folder of the new file has to be the folder of the old one too.
TEST_F(ContentInstallationTest, AnUpdateReplacesNoFileByOneOfAnotherFolder) {
    // A mod that publishes a resource pack beside its jar.
    modrinth.add_version({.id = "P1", .project = "alpha", .filename = "a.zip"});
    put_file(dir / "resourcepacks/a.zip", jar_of("P1"));
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a-1.jar"});
    modrinth.add_version({.id = "V2", .project = "alpha", .filename = "a-2.jar"});
    ASSERT_EQ(rows(ask("get_installed_mods"), {"filename", "projectId"}),
              (Names{"a.zip alpha", "a-1.jar alpha"}));
    // Taken after the listing, so that whatever the listing itself writes into the folder doesn't
    // count as a change.
    const Names before = files_below(dir);

    const std::string error = "a-2.jar gehört in einen anderen Ordner und kann a.zip nicht ersetzen.";
    EXPECT_EQ(update("a.zip", "V2"), error);
    // From here on the project's page fails. The refusal must not depend on it, or a failing
    // platform would let a jar replace the ZIP.
    internet.answer(PretendedModrinth::api, "/v2/project/alpha", PretendedAnswer{.status = 500});
    EXPECT_EQ(update("a.zip", "V2"), error) << "though its project can't be read";
    EXPECT_EQ(files_below(dir), before);
    // No file was fetched, so both refusals were decided from the metadata, before any download.
    EXPECT_EQ(internet.requests(PretendedModrinth::cdn).size(), 0u);
    // The same version is a proper update for the jar, which shows that the refusals were about
    // a.zip and not about V2. It works even though the project's page still fails.
    EXPECT_EQ(update("a-1.jar", "V2"), "a-2.jar");
}

// The loaders of a version decide whether it can follow a pack. One loader that fits is enough:
// {"datapack", "minecraft"} passes by "minecraft" and {"fabric", "iris"} by "iris", while data
// pack and mod loaders alone don't pass. An empty list passes as well.
TEST_F(ContentInstallationTest, ADataPackOrModIsNoUpdateOfTheResourcePackBesideIt) {
    const struct {
        std::string its_folder;
        Names loaders; // of the newest version
        bool is_update;
    } cases[] = {
        {"resourcepacks", {"datapack"}, false},
        {"resourcepacks", {"datapack", "fabric", "forge", "neoforge", "quilt"}, false},
        {"resourcepacks", {"liteloader"}, false},
        {"resourcepacks", {"datapack", "minecraft"}, true},
        {"resourcepacks", {"vanilla"}, true},
        {"shaderpacks", {"fabric", "quilt"}, false},
        {"shaderpacks", {"fabric", "iris"}, true},
        {"shaderpacks", {"optifine"}, true},
        {"shaderpacks", {"canvas"}, true},
        {"resourcepacks", {}, true}, // its author has forgotten them
    };
    const auto add = [&](const std::string& version, const Names& loaders) {
        modrinth.add_version(
            {.id = version, .project = "p", .filename = version + ".zip", .loaders = loaders});
    };
    const auto offered = [&] { return rows(ask("check_mod_updates"), {"updateVersionId", "projectId"}); };
    add("V1", {"minecraft"});
    add("D1", {"datapack"});
    put_file(dir / "resourcepacks/V1.zip", jar_of("V1"));
    // D1 is newer than V1 but is a data pack, so no update is offered, though the project is
    // known.
    EXPECT_EQ(offered(), Names{"null p"});
    // The version that must be offered. Published versions pile up over the rounds: N1 to N3 are
    // no packs, so V2 is still offered. N4 passes and takes over, then N5, which is still offered
    // in the sixth round, where N6 fails.
    std::string newest_pack = "V2";
    add(newest_pack, {"minecraft"});
    int number = 0;
    for (const auto& [its_folder, loaders, is_update] : cases) {
        SCOPED_TRACE(its_folder + " " + text(json::to_json_value(loaders)));
        const std::string newest = "N" + std::to_string(++number);
        add(newest, loaders);
        if (is_update) newest_pack = newest;
        // Each round needs a fresh profile, since a successful update has replaced V1.zip in the
        // one before.
        use_new_profile();
        put_file(dir / its_folder / "V1.zip", jar_of("V1"));
        EXPECT_EQ(offered(), Names{newest_pack + " p"});
        // Asks for the newest version even where it wasn't offered. The update has to apply the
        // same rule as the check for updates, and not rely on the caller having taken an offered
        // version.
        EXPECT_EQ(update("V1.zip", newest),
                  is_update ? newest + ".zip"
                            : newest + ".zip gehört in einen anderen Ordner und kann V1.zip nicht ersetzen.");
        EXPECT_EQ(files_below(dir / its_folder), Names{is_update ? newest + ".zip" : "V1.zip"});
    }
}

// The reverse of the resource pack cases: here the ZIP is the newcomer, and neither an update nor
// a job may remove the mod for it.
TEST_F(ContentInstallationTest, ADataPackTakesNoModsPlace) {
    // As some mods publish them: a version of the same project whose file is a ZIP.
    modrinth.add_version({.id = "V1", .project = "alpha", .filename = "a-1.jar"});
    modrinth.add_version({.id = "D1", .project = "alpha", .filename = "a.zip"});
    curseforge.add_file({.id = 1, .project = 7, .filename = "c-1.jar"});
    curseforge.add_file({.id = 2, .project = 7, .filename = "c.zip"});
    // The same job is refused further down. The difference is that a-1.jar isn't installed yet.
    EXPECT_EQ(queue_modrinth("D1"), "completed") << "where nothing is in its way";
    for (const char* version : {"V1"}) ASSERT_EQ(queue_modrinth(version), "completed");
    ASSERT_EQ(queue_curseforge(1), "completed");
    const Names before = files_below(dir);
    // The installations above did fetch files. Forgetting those requests lets the count at the end
    // start from zero, so it covers the refused attempts alone.
    internet.forget_requests();

    const auto error = [](const std::string& file, const std::string& old) {
        return file + " gehört in einen anderen Ordner und kann " + old + " nicht ersetzen.";
    };
    EXPECT_EQ(update("a-1.jar", "D1"), error("a.zip", "a-1.jar"));
    EXPECT_EQ(queue_modrinth("D1"), error("a.zip", "a-1.jar"));
    EXPECT_EQ(update("c-1.jar", "2"), error("c.zip", "c-1.jar"));
    EXPECT_EQ(queue_curseforge(2), error("c.zip", "c-1.jar"));
    ask("toggle_mod", {{"filename", "a-1.jar"}});
    // A mod that is switched off keeps its place too, and the message gives its name on disk, with
    // the ending ".disabled".
    EXPECT_EQ(queue_modrinth("D1"), error("a.zip", "a-1.jar.disabled"));
    // Switched on again, because the names are compared with those from before the toggle.
    ask("toggle_mod", {{"filename", "a-1.jar.disabled"}});
    EXPECT_EQ(files_below(dir), before);
    EXPECT_EQ(internet.requests(PretendedModrinth::cdn).size() +
                  internet.requests(PretendedCurseForge::cdn).size(),
              0u);
}

// However older files got there, and whatever state they are in, a job must leave one file of the
// project. No listing runs before the first job, so it has to identify the old files by itself.
TEST_F(ContentInstallationTest, EveryWayLeavesOneFileOfAProject) {
    // Put there by hand, never listed, and switched off.
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a-1.jar"});
    place_modrinth({.id = "V0", .project = "alpha", .filename = "a-0.jar"});
    fs::rename(dir / "mods/a-0.jar", dir / "mods/a-0.jar.disabled");
    modrinth.add_version({.id = "V2", .project = "alpha", .filename = "a-2.jar"});
    modrinth.add_version({.id = "V3", .project = "alpha", .filename = "a-3.jar"});
    EXPECT_EQ(queue_modrinth("V2"), "completed");
    // One job has cleared away two files, the active a-1.jar and the disabled a-0.jar.
    EXPECT_EQ(mods(), Names{"a-2.jar"});
    ask("toggle_mod", {{"filename", "a-2.jar"}});
    internet.answer(PretendedModrinth::api, "/v2/project/alpha", PretendedAnswer{.status = 500});
    EXPECT_EQ(queue_modrinth("V3"), "completed") << "though the project's page fails";
    EXPECT_EQ(mods(), Names{"a-3.jar"});

    // What lies there already needs no download, and one mod of two platforms is told by its jar.
    const std::string one = zip_of({{"fabric.mod.json", R"({"id":"one"})"}, {"from", "modrinth"}}),
                      same = zip_of({{"fabric.mod.json", R"({"id":"one"})"}, {"from", "curseforge"}});
    modrinth.add_version({.id = "O1", .project = "one", .filename = "one-m.jar", .bytes = one});
    curseforge.add_file({.id = 1, .project = 7, .filename = "one-c.jar", .bytes = same});
    for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(queue_modrinth("O1"), "completed");
    // The job ran twice and completed twice, but one request was made: the second run found the
    // right file in place.
    EXPECT_EQ(internet.requests(PretendedModrinth::cdn, "/data/O1").size(), 1u);
    EXPECT_EQ(queue_curseforge(1), "completed");
    // one-c.jar has replaced one-m.jar across the platforms. Keeping both would give the game two
    // jars with the same mod id.
    EXPECT_EQ(mods(), (Names{"a-3.jar", "one-c.jar"}));
    EXPECT_EQ(rows(ask("get_installed_mods_local"), {"source"}), (Names{"modrinth", "curseforge"}));
}

// The profile's game folder changes while a file is on its way. The target has to be read again
// after the download, or the file would land in a folder that the profile no longer uses.
TEST_F(ContentInstallationTest, AFileGoesWhereItsProfilePlaysWhenItHasCome) {
    modrinth.add_version({.id = "V1", .project = "alpha", .filename = "a-1.jar"});
    modrinth.add_version({.id = "V2", .project = "alpha", .filename = "a-2.jar"});
    catalog.add_release("p", "r1", "p.zip");
    ASSERT_EQ(queue_modrinth("V1"), "completed");
    const auto moves_during = [&](const std::string& host, const std::string& path, const std::string& body,
                                  const std::string& to) {
        // The answer is computed during the request, so the profile is changed exactly between the
        // start of the download and its end.
        internet.answer(host, path, [this, body, to](const PretendedRequest&) {
            Value profile = run("get_profiles").get<Array>()->front().get<Array>()->back();
            profile["gameDir"] = (folder / to).string();
            run("update_profile", {{"profile", profile}});
            return PretendedAnswer{.body = body};
        });
    };
    moves_during(PretendedModrinth::cdn, "/data/V2", jar_of("V2"), "second");
    // The profile now points to "second", which holds no a-1.jar, so there is nothing left to
    // replace. The update must fail rather than add a-2.jar there or touch the old folder.
    EXPECT_EQ(update("a-1.jar", "V2"), "Die Datei wurde nicht gefunden oder ist deaktiviert.");
    // The fixture's folder is set when a profile is made, so this still reads the folder from
    // before the move.
    EXPECT_EQ(mods(), Names{"a-1.jar"});
    EXPECT_EQ(files_below(folder / "second"), Names{});

    moves_during(PretendedModrinth::cdn, "/data/V2", jar_of("V2"), "third");
    // A job isn't bound to an existing file, so after the move it completes and installs into
    // "third".
    EXPECT_EQ(queue_modrinth("V2"), "completed");
    moves_during(PretendedCatalog::content, "/files/r1", jar_of("r1"), "fourth");
    EXPECT_EQ(install_release("p", "r1"), Value());
    EXPECT_EQ(read_file(folder / "third/mods/a-2.jar"), jar_of("V2"));
    EXPECT_EQ(indexed_in(folder / "third"), Names{"a-2.jar"});
    EXPECT_EQ(read_file(folder / "fourth/resourcepacks/p.zip"), jar_of("r1"));
    EXPECT_EQ(indexed_in(folder / "fourth"), Names{"p.zip"});
}

// The id becomes part of paths, so anything but a plain name is refused. The message is the same
// for each command, though most of them would also fail for other reasons, which means that the id
// is checked first.
TEST_F(ContentInstallationTest, AProfileIdMustBeAPlainNameAndAJobNeedsItsProfile) {
    modrinth.add_version({.id = "V1", .project = "alpha", .filename = "a.jar"});
    for (const std::string bad : {"..", "../x", "a/b", "", "/tmp"}) {
        for (const char* command : {"download_modrinth_mod", "get_installed_mods", "check_mod_updates",
                                    "toggle_mod", "delete_mod", "update_installed_content"})
            EXPECT_EQ(call(command, {{"profileId", bad}, {"versionId", "V1"}, {"filename", "a.jar"}}),
                      "Ungültige Profil-ID")
                << command << " " << bad;
    }
    // The fixture still holds the id of the deleted profile, so the job below asks for a
    // well-formed id that no longer exists.
    ask("delete_profile", {{"deleteFiles", true}});
    EXPECT_EQ(queue_modrinth("V1"), "Profil nicht gefunden");
    EXPECT_FALSE(fs::exists(dir));
    EXPECT_EQ(internet.requests(PretendedModrinth::cdn).size(), 0u);
}

TEST_F(ContentInstallationTest, AProfileThatIsDeletedMeanwhileDoesNotGetItsFolderBack) {
    modrinth.add_version({.id = "V1", .project = "alpha", .filename = "a.jar"});
    modrinth.add_version({.id = "V2", .project = "alpha", .filename = "a-2.jar"});
    curseforge.add_file({.id = 1, .project = 7, .filename = "c.jar"});
    catalog.add_release("p", "r1", "p.zip");
    // Builds the body that the request for file metadata is answered with in the last case. It is
    // fetched here, before that address gets an answer that deletes the profile.
    const std::string files = text(Object{{"data", run("get_curseforge_versions", {{"modId", 7u}})}});

    const auto from_modrinth = [&] { return ask("download_modrinth_mod", {{"versionId", "V2"}}); };
    const auto from_curseforge = [&] { return ask("download_curseforge_mod", {{"fileId", 1u}}); };
    // The profile vanishes during the download in most cases, and during the metadata request in
    // the last. With "wrong bytes" the missing profile must be reported and not the checksum.
    const struct {
        std::string host, path, body; // the profile goes while this is asked for
        std::function<Value()> install;
    } cases[] = {
        {PretendedModrinth::cdn, "/data/V2", "wrong bytes", from_modrinth},
        {PretendedModrinth::cdn, "/data/V2", jar_of("V2"), from_modrinth},
        {PretendedModrinth::cdn, "/data/V2", jar_of("V2"), [&] { return update("a.jar", "V2"); }},
        {PretendedModrinth::cdn, "/data/V2", jar_of("V2"), [&] { return queue_modrinth("V2"); }},
        {PretendedCurseForge::cdn, "/files/1", jar_of("1"), from_curseforge},
        {PretendedCatalog::content, "/files/r1", jar_of("r1"), [&] { return install_release("p", "r1"); }},
        {PretendedCurseForge::api, "/v1/mods/files", files, from_curseforge}};
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        use_new_profile();
        // Gives the update a file to replace, and makes sure that the folder existed, so its
        // absence at the end is due to the deletion.
        ASSERT_EQ(queue_modrinth("V1"), "completed");
        PretendedService service(internet);
        // Deletes the profile and its files while the request is being answered. The launcher then
        // holds a finished download for a folder that is gone, and creating missing folders on the
        // way would bring it back.
        service.answer(one.host, one.path, [&, profile = id](const PretendedRequest&) {
            run("delete_profile", {{"profileId", profile}, {"deleteFiles", true}});
            return PretendedAnswer{.body = one.body};
        });
        EXPECT_EQ(one.install(), "Profil nicht gefunden");
        EXPECT_FALSE(fs::exists(dir));
        // Puts a plain answer in the place of the one that deletes, so that a request in a later
        // round doesn't run it again.
        internet.answer(one.host, one.path, PretendedAnswer{.body = one.body});
    }
}

// Sixteen installations run at once through two profiles with one game folder. If each read the
// index, added its entry and wrote it back without a lock for the folder, some entries would be
// overwritten.
TEST_F(ContentInstallationTest, ProfilesThatShareADirectoryLoseNoEntryOfItsIndex) {
    const fs::path shared = folder / "shared";
    Names profiles, projects;
    for (int i = 0; i < 2; ++i) profiles.push_back(create_profile("Teil", {{"gameDir", shared.string()}}));
    // The numbers 10 to 25 all have two digits, so their order as text is their order as numbers,
    // and the list can be compared directly with the index at the end.
    for (int i = 10; i < 26; ++i) {
        const std::string& name = projects.emplace_back("p" + std::to_string(i));
        catalog.add_release(name, name, name + ".zip");
    }
    {
        // Leaving this block joins the threads, as a jthread does when it is destroyed. The index
        // is read only after that.
        std::vector<std::jthread> calls;
        // i is copied into each thread because the loop goes on changing it. i % 2 spreads the
        // calls evenly, eight for each profile.
        for (std::size_t i = 0; i < projects.size(); ++i)
            calls.emplace_back([&, i] {
                EXPECT_EQ(call("install_torvane_content", {{"projectId", projects[i]},
                                                           {"releaseId", projects[i]},
                                                           {"contentType", "resourcepack"},
                                                           {"profileId", profiles[i % 2]}}),
                          Value());
            });
    }
    EXPECT_EQ(indexed_in(shared, {"projectId"}), projects);
}

// Each case alters a release that is otherwise valid, so the message points to the changed part. A
// file of the user under the same name is kept unless its bytes are already those of the release.
TEST_F(ContentInstallationTest, TheCataloguesReleaseIsCheckedAndReplacesNoFileOfTheUser) {
    const std::pair<Object, std::string> cases[] = {
        {{{"filename", "../up.zip"}}, "CurseForge hat einen ungültigen Dateinamen geliefert."},
        {{{"filename", "p.jar"}}, "Ungültige Torvane-Katalogdatei oder Prüfsumme"},
        {{{"sha256", ""}}, "Ungültige Torvane-Katalogdatei oder Prüfsumme"},
        {{{"downloadUrl", "https://files.example.net/p.zip"}}, "Ungültige Torvane-Auslieferungsadresse"},
        {{{"downloadUrl", "http://content.torvane.example/p.zip"}}, "Ungültige Torvane-Auslieferungsadresse"},
        {{{"sha256", std::string(64, '0')}},
         "Torvane-Datei stimmt nicht mit der veröffentlichten Prüfsumme überein"},
        {{{"downloadUrl", catalog.host_file("text", "text")}, {"sha256", sha256_hex("text")}},
         "Torvane-Inhalt ist kein lesbares ZIP-Archiv"},
        {{{"releaseId", "newer"}},
         "Die veröffentlichte Torvane-Version ist nicht mehr verfügbar. Bitte erneut auflösen."},
        {{{"filename", "mine.zip"}},
         "Eine abweichende lokale Datei mit diesem Namen existiert bereits. Bitte zuerst sichern oder "
         "umbenennen."}};
    // Put there before the loop: the last case collides with it, and for the others it is the one
    // file that may remain.
    put_file(dir / "resourcepacks/mine.zip", "mine");
    for (const auto& [changes, error] : cases) {
        catalog.add_release("p", "r", "p.zip", changes);
        EXPECT_EQ(install_release("p", "r"), error);
    }
    EXPECT_EQ(files_below(dir), Names{"resourcepacks/mine.zip"});
    EXPECT_EQ(read_file(dir / "resourcepacks/mine.zip"), "mine");

    // The last case has left the release with the name mine.zip. Now the local file has just the
    // right bytes, so the installation succeeds and records the existing file.
    put_file(dir / "resourcepacks/mine.zip", jar_of("r"));
    EXPECT_EQ(install_release("p", "r"), Value());
    EXPECT_EQ(indexed_in(dir), Names{"mine.zip"});
}

// For a file whose download address is withheld, the user picks a local copy. It is checked on
// import, and the stored copy is checked again whenever the launcher is asked whether it is still
// needed.
TEST_F(ContentInstallationTest, AFileFetchedByHandMustBeTheRightOneAndStaySo) {
    curseforge.add_file({.id = 42,
                         .project = 7,
                         .filename = "a.jar",
                         .bytes = "right",
                         .address = PretendedCurseForge::Address::withheld});
    const auto import = [&](const std::string& name, const std::string& bytes) {
        put_file(folder / name, bytes);
        return call("import_curseforge_manual_file",
                    {{"fileId", 42u}, {"localPath", (folder / name).string()}});
    };
    // The page to visit is given only while the file is still wanted, so its presence serves as
    // the answer.
    const auto is_wanted = [&] {
        return run("prepare_curseforge_manual_download", {{"fileId", 42u}}).find("pageUrl") != nullptr;
    };
    // The folder's name has the expected ending, so it is refused for being a folder and not for
    // its type.
    fs::create_directory(folder / "folder.jar");
    EXPECT_EQ(import("folder.jar", ""), "Bitte wähle eine einzelne CurseForge-Datei aus.");
    EXPECT_EQ(import("a.jar", ""), "Die ausgewählte Datei ist leer oder überschreitet 512 MiB.");
    EXPECT_EQ(import("a.zip", "right"), "Erwarteter Dateityp: .jar");
    EXPECT_EQ(import("a.jar", "longer"), "Dateigröße stimmt nicht: erwartet 5 Bytes, erhalten 6 Bytes.");
    // "wrong" has five bytes like "right", so the size passes and the checksum alone can tell them
    // apart.
    EXPECT_EQ(import("a.jar", "wrong"), "SHA-1-Prüfung der CurseForge-Datei fehlgeschlagen.");
    EXPECT_TRUE(is_wanted());
    // The name differs from the published one in case, ending included, and is accepted: the
    // contents decide.
    EXPECT_EQ(import("A.JAR", "right"), Value());
    EXPECT_FALSE(is_wanted());

    // Replaces the stored copy by one of equal size but other contents. Its mere existence, or its
    // size, must not count as proof that the file is there.
    write_file_atomic(data_dir / "manual-curseforge/42/a.jar", "wrong");
    EXPECT_TRUE(is_wanted());
    // The host begins with the platform's name but belongs to another domain. A comparison of the
    // beginning would accept it, so the whole host has to match.
    curseforge.add_project(7, "Seven", 6,
                           {{"links", Object{{"websiteUrl", "https://www.curseforge.com.example/x"}}}});
    EXPECT_EQ(call("prepare_curseforge_manual_download", {{"fileId", 42u}}),
              "CurseForge hat keine sichere offizielle Projektseite geliefert.");
}

} // namespace
