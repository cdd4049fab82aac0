/*
 * Plays installs, updates, checks and relinks of modpacks against pretended Modrinth and
 * CurseForge services and compares what is left in the profile's folder. A test usually publishes
 * a version, installs it, changes files as a player would, publishes the next and updates. What
 * ties the steps together is modpack_source.json, which names the installed version and the paths
 * that count as the pack's: an update may replace or remove those, and has to leave the player's
 * own files alone. Several tests edit or delete that record to reach states that a plain install
 * doesn't produce.
 */
#include "app/rooms.h"
#include "core/files/flush_count.h"
#include "modpacks/pretended_packs.h"

namespace fs = std::filesystem;

namespace {

// Passed to progress(), which gives each report as stage, count and file, such as "files 1/4
// mods/a.jar", and ends with "done 4/4 ".
const std::string install_event = "torvane-modpack-install-progress";

class PackUpdateTest : public ModpackTest {
protected:
    // Publishes and installs in one go, so the version is the newest one only until a test
    // publishes another. The check for an empty error makes a failed install show up here and not
    // as a puzzling difference later.
    void install_mrpack(const std::string& archive) {
        publish_mrpack("V1", archive);
        EXPECT_EQ(queue({{"kind", "modrinthMod"}, {"versionId", "V1"}}).text_at("error"), "");
    }
    void install_curseforge_zip(const std::string& archive) {
        publish_curseforge_zip(90, archive);
        EXPECT_EQ(queue({{"kind", "curseforgeMod"}, {"fileId", 90}}).text_at("error"), "");
    }
    // Gives either the result object or, when the command fails, its error text, which is why
    // tests compare it with a plain string as well as look up keys in it.
    Value update() { return for_profile("update_profile_modpack"); }
    Value check() { return for_profile("check_profile_modpack_update"); }
    // The paths that the record claims for the pack, whether or not such a file exists. Comparing
    // this with files() shows what was left to the player. Sorted, so that the order in the record
    // doesn't matter.
    Names managed() const {
        Names paths = texts(stored("modpack_source.json"), "managedPaths");
        std::sort(paths.begin(), paths.end());
        return paths;
    }
    Names files() const {
        Names paths = game_files_below(dir);
        std::erase(paths, "modpack_source.json");
        return paths;
    }
    /// The error by which the page learns which file to ask the player for.
    std::string manual_download_of(std::uint64_t file_id, const std::string& name) const {
        // The pretended service numbers a project 1000 above its file: file 3 belongs to project
        // 1003, is displayed as "File 3" and has the size of jar_of("3").
        const std::string number = std::to_string(file_id);
        return R"(CURSEFORGE_MANUAL_DOWNLOAD:{"fileId":)" + number + R"(,"projectId":)" +
               std::to_string(file_id + 1000) + R"(,"fileName":")" + name + R"(","displayName":"File )" +
               number + R"(","expectedSize":)" + std::to_string(jar_of(number).size()) +
               R"(,"pageUrl":"https://www.curseforge.com/minecraft/mc-mods/project-)" +
               std::to_string(file_id + 1000) + "/files/" + number + R"("})";
    }
    std::string installed_version() const { return stored("modpack_source.json").text_at("versionId"); }
};

TEST_F(PackUpdateTest, AResourcePackIsKnownByItsAddressThoughModrinthTellsNothingOfIt) {
    // Lists a file whose download address carries the project and the version, as in
    // /data/paint/versions/paint-1/paint-1.zip. No version paint-1 or paint-3 is added to the
    // service, so the address is the only hint at their project.
    const auto on_cdn = [&](const std::string& version) {
        const std::string path = "/data/paint/versions/" + version + "/" + version + ".zip";
        internet.answer(PretendedModrinth::cdn, path, PretendedAnswer{.body = jar_of(version)});
        return with(listed("resourcepacks/" + version + ".zip", jar_of(version)),
                    {{"downloads", Array{"https://" + PretendedModrinth::cdn + path}}});
    };
    modrinth.add_project("paint", "Paint", "resourcepack");
    modrinth.add_version({.id = "paint-2", .project = "paint", .filename = "paint-2.zip"});
    install_mrpack(mrpack({on_cdn("paint-1")}));
    // Installing paint-2 on its own has to remove paint-1, though only the address of the latter
    // tells that both are of the project "paint".
    EXPECT_EQ(queue({{"kind", "modrinthMod"},
                     {"versionId", "paint-2"},
                     {"contentType", "resourcepack"},
                     {"profileId", id}})
                  .text_at("error"),
              "");
    EXPECT_EQ(files_below(dir / "resourcepacks"), Names{"paint-2.zip"});

    // Now the pack brings paint-3 while the lookups of projects and of files by hash fail. The
    // update still has to recognise paint-2 as its predecessor, and the title falls back to what
    // the file name gives.
    publish_mrpack("V2", mrpack({on_cdn("paint-3")}));
    for (const char* path : {"/v2/projects*", "/v2/version_files*"})
        internet.answer(PretendedModrinth::api, path, PretendedAnswer{.status = 500});
    update();
    EXPECT_EQ(files_below(dir / "resourcepacks"), Names{"paint-3.zip"});
    EXPECT_EQ(for_profile("get_installed_mods_local").get<Array>()->front().text_at("title"), "paint-3");
}

TEST_F(PackUpdateTest, AModWhosePlaceAFriendsWorldHasTakenIsTheNextVersions) {
    install_mrpack(mrpack({listed("mods/map-1.jar", "1")}));
    // He had updated it to the version that the modpack lists next.
    const auto replaced = [](const std::string& version) {
        return Object{{"path", "mods/map-" + version + ".jar"},
                      {"by", "mods/map-3.jar"},
                      {"sha1", ""},
                      {"sha256", ""},
                      {"sha512", digest_hex(DigestKind::sha512, version)}};
    };
    // The state after the friend's server pack came: map-3.jar stands in for map-1.jar, and is
    // listed as the server's. Version 2 of the mod is noted as replaced too, before this pack has
    // shipped it.
    fs::rename(dir / "mods/map-1.jar", dir / "mods/map-3.jar");
    put_file(dir / ".torvane/server-pack.json", R"({"files":[{"path":"mods/map-3.jar"}]})");
    put_file(dir / ".torvane/replaced-files.json",
             json::write_compact_json(Array{replaced("1"), replaced("2")}));
    publish_mrpack("V2", mrpack({listed("mods/map-2.jar", "2")}));
    // The one file kept is map-3.jar. map-2.jar isn't written beside it, which would leave the mod
    // there twice, but is recorded as the pack's.
    EXPECT_EQ(json::write_compact_json(*update().find("customFilesPreserved")), "1");
    EXPECT_EQ(files(), Names{"mods/map-3.jar"});
    EXPECT_EQ(managed(), Names{"mods/map-2.jar"});
}

TEST_F(PackUpdateTest, WhatTheAuthorHasSwitchedOffTwiceIsOff) {
    // One of the two endings is dropped on the way into the profile, so the file lands as
    // mods/a.jar.disabled. The update has to find it again under that name: V2 and V3 mustn't add
    // a second copy, and V4, which ships nothing, must be able to remove it.
    const auto version = [&] { return mrpack({}, {{"overrides/mods/a.jar.disabled.disabled", "a"}}); };
    install_mrpack(version());
    for (const char* next : {"V2", "V3"}) {
        publish_mrpack(next, version());
        update();
        EXPECT_EQ(files(), Names{"mods/a.jar.disabled"}) << next;
    }
    publish_mrpack("V4", mrpack({}));
    update();
    EXPECT_EQ(files(), Names());
}

TEST_F(PackUpdateTest, ReplacesWhatIsThePacksAndNothingElse) {
    install_mrpack(
        mrpack({listed("mods/same.jar", "same"), listed("mods/old.jar", "old"), listed("mods/a.jar", "a1")},
               {{"overrides/saves/w/level.dat", "new"},
                {"overrides/saves/gone/level.dat", "new"},
                {"overrides/linked", "1"},
                {"overrides/kubejs", "a file"}}));
    // What the player did since the install: he played the world "w", made a config file that the
    // next version also ships, and put a link to a file outside the profile in place of "linked".
    put_file(dir / "saves/w/level.dat", "played");
    put_file(dir / "config/own.toml", "mine");
    put_file(folder / "shared", "mine");
    fs::remove(dir / "linked");
    fs::create_symlink(folder / "shared", dir / "linked");

    // This version spells the path of same.jar differently though the file is unchanged, brings
    // own.toml three times over, marks b.jar as optional and c.jar as unsupported, and turns
    // "kubejs" from a file into a folder.
    publish_mrpack("V2", mrpack({listed("mods/a.jar", "a2"), listed("./mods\\same.jar", "same"),
                                 listed("config/own.toml", "2"), listed("mods/b.jar", "b", "optional"),
                                 listed("mods/c.jar", "c", "unsupported")},
                                {{"overrides/config/own.toml", "2"},
                                 {"client-overrides/config/own.toml", "2"},
                                 {"overrides/saves/w/level.dat", "2"},
                                 {"overrides/linked", "2"},
                                 {"overrides/kubejs/a.js", "2"}}));
    // The first listed file answers late, and yet the progress below has to name the files in the
    // order of the list.
    internet.answer(PretendedCatalog::content, "/files/" + sha256_hex("a2"),
                    PretendedAnswer{.body = "a2", .delay_milliseconds = 100});
    internet.forget_requests();
    // Four listed files are handled, c.jar being left out as unsupported. Three of the player's
    // files are kept: own.toml, which counts once despite its three sources, the played level.dat
    // and the link.
    EXPECT_EQ(call_text("update_profile_modpack", {{"profileId", id}}),
              R"({"profileId":")" + id +
                  R"(","profileName":"Insel","modsInstalled":0,"modsRepaired":4,)"
                  R"("customFilesPreserved":3,"failedFiles":[]})");
    // The optional b.jar is installed switched off and recorded under that name. The three files
    // kept for the player are missing here, so a later update won't take them for the pack's.
    EXPECT_EQ(managed(), (Names{"kubejs/a.js", "mods/a.jar", "mods/b.jar.disabled", "mods/same.jar"}));
    EXPECT_EQ(read_file(dir / "mods/a.jar"), "a2");
    EXPECT_FALSE(fs::exists(dir / "mods/old.jar"));
    // The two are a.jar and b.jar. same.jar is already there with the right content, and own.toml
    // isn't fetched because the player's stays.
    EXPECT_EQ(internet.requests(PretendedCatalog::content).size(), 2u) << "what is in place isn't fetched";
    EXPECT_EQ(progress(install_event),
              (Names{"files 1/4 mods/a.jar", "files 2/4 ./mods\\same.jar", "files 3/4 config/own.toml",
                     "files 4/4 mods/b.jar", "done 4/4 "}));

    // An empty version removes what the record lists and no more. The world "gone" stays too,
    // though nobody played it: worlds aren't taken away once they have been delivered. Reading
    // "linked" follows the link, so "mine" also shows that the file outside the profile was not
    // written to.
    publish_mrpack("V3", mrpack({}));
    update();
    EXPECT_EQ(files(), (Names{"config/own.toml", "linked", "saves/gone/level.dat", "saves/w/level.dat"}));
    EXPECT_EQ(read_file(dir / "config/own.toml") + read_file(dir / "linked") +
                  read_file(dir / "saves/w/level.dat"),
              "minemineplayed");
}

TEST_F(PackUpdateTest, AWorldThatThePlayerHasMadeUnderThePacksNameIsNotMixedWithIt) {
    const Entries worlds{{"overrides/saves/Neue Welt/level.dat", "the pack's"},
                         {"overrides/saves/Neue Welt/region/r.0.0.mca", "the pack's"}};
    install_mrpack(mrpack({}, worlds));
    // The player deletes the pack's world and makes his own, which has the same name but no region
    // files yet.
    fs::remove_all(dir / "saves/Neue Welt");
    put_file(dir / "saves/Neue Welt/level.dat", "his");
    Entries more = worlds;
    more.emplace_back("overrides/saves/Next/level.dat", "the pack's");
    more.emplace_back("overrides/saves/Next/region/r.0.0.mca", "the pack's");
    publish_mrpack("V2", mrpack({listed("saves/Neue Welt/icon.png", "the pack's")}, more));
    // Counted are level.dat, the region file and the listed icon.png. The last two don't exist in
    // his world, but adding them would mix two worlds, so the folder is kept as a whole. "Next" is
    // not there yet and arrives complete.
    EXPECT_EQ(*update().find("customFilesPreserved"), 3);
    EXPECT_EQ(files(),
              (Names{"saves/Neue Welt/level.dat", "saves/Next/level.dat", "saves/Next/region/r.0.0.mca"}));
    EXPECT_EQ(read_file(dir / "saves/Neue Welt/level.dat"), "his");
}

TEST_F(PackUpdateTest, AWorldComesToWhereAnUpdateThatWasBrokenOffHasLeftItsFolders) {
    install_mrpack(mrpack({}));
    // Only empty folders, as a stopped update leaves them. They hold nothing of a player's, so the
    // world may be put into them.
    fs::create_directories(dir / "saves/Insel/region");
    // These are his.
    fs::create_directories(folder / "larger disk");
    // Neither of these has a file either, but each has a link to another disk: in "Berg" the
    // region folder, in "Tal" the world itself. A link is taken as the player's work, and writing
    // through it would fill a folder outside the profile.
    fs::create_directories(dir / "saves/Berg");
    fs::create_directory_symlink(folder / "larger disk", dir / "saves/Tal");
    fs::create_directory_symlink(folder / "larger disk", dir / "saves/Berg/region");
    Entries worlds;
    for (const std::string world : {"Insel", "Berg", "Tal"}) {
        for (const char* file : {"/level.dat", "/region/r.0.0.mca"})
            worlds.emplace_back("overrides/saves/" + world + file, "the pack's");
    }
    publish_mrpack("V2", mrpack({}, worlds));
    // Two files each for "Berg" and "Tal" are held back, level.dat of "Berg" included, though only
    // its region folder is a link.
    EXPECT_EQ(*update().find("customFilesPreserved"), 4);
    EXPECT_EQ(files(), (Names{"saves/Insel/level.dat", "saves/Insel/region/r.0.0.mca"}));
}

TEST_F(PackUpdateTest, AResourcePackWhoseProjectOnlyItsContentTellsReplacesTheUsers) {
    for (const std::string project : {"paint", "glow"}) {
        modrinth.add_project(project, project, "resourcepack");
        // The bytes are given to the service so that it can tell the project of a file from its
        // content.
        for (const std::string version : {"-1", "-2"})
            modrinth.add_version({.id = project + version,
                                  .project = project,
                                  .filename = project + version + ".zip",
                                  .bytes = jar_of(project + version)});
    }
    install_mrpack(mrpack({}));
    put_file(dir / "resourcepacks/paint-1.zip", jar_of("paint-1"));
    put_file(dir / "resourcepacks/glow-1.zip", jar_of("glow-1"));
    // One new version is listed for download and the other lies in the overrides. Neither says
    // which project it is of, and the old ones were put there by the user, so the record can't
    // help. The content has to link old and new, or both versions would stay.
    publish_mrpack("V2", mrpack({listed("resourcepacks/glow-2.zip", jar_of("glow-2"))},
                                {{"overrides/resourcepacks/paint-2.zip", jar_of("paint-2")}}));
    update();
    EXPECT_EQ(files_below(dir / "resourcepacks"), (Names{"glow-2.zip", "paint-2.zip"}));
}

TEST_F(PackUpdateTest, AnUpdateThatMissesAFileChangesNothing) {
    install_mrpack(mrpack({listed("mods/a1.jar", "a1")}, {{"overrides/o", "1"}}));
    const std::string before = read_file(dir / "modpack_source.json");
    // A digest that doesn't fit the content, so the download itself succeeds and the check after
    // it fails.
    const Object damaged{{"hashes", Object{{"sha512", std::string(128, '0')}}}};
    publish_mrpack("V2", mrpack({listed("mods/a2.jar", "a2"), with(listed("mods/b.jar", "b"), damaged),
                                 with(listed("mods/c.jar", "c"), damaged)},
                                {{"overrides/o", "2"}}));
    // Two files are damaged, and the error names the first in the order of the list, whichever
    // arrives first.
    EXPECT_EQ(update(), "Prüfsumme stimmt nicht für mods/b.jar");
    // a2.jar was fine and still isn't there, nor has the override changed: nothing may be moved
    // into the profile until the last download has passed. The unchanged record lets the update be
    // tried again.
    EXPECT_EQ(files(), (Names{"mods/a1.jar", "o"}));
    EXPECT_EQ(read_file(dir / "o") + read_file(dir / "modpack_source.json"), "1" + before);
}

TEST_F(PackUpdateTest, AFileThatTheUserMakesDuringTheDownloadsIsKept) {
    install_mrpack(mrpack({}));
    publish_mrpack("V2", mrpack({listed("mods/a.jar", "a")}, {{"overrides/options.txt", "the pack's"}}));
    // The answer to the only download creates options.txt, at a moment when the update has begun
    // but has written nothing yet. Looking for the user's files before the downloads would miss it
    // and overwrite it with the pack's, so the look has to come after them.
    internet.answer(PretendedCatalog::content, "/files/" + sha256_hex("a"), [this](const PretendedRequest&) {
        put_file(dir / "options.txt", "mine");
        return PretendedAnswer{.body = "a"};
    });
    EXPECT_EQ(*update().find("customFilesPreserved"), 1);
    EXPECT_EQ(read_file(dir / "options.txt"), "mine");
    EXPECT_EQ(managed(), Names{"mods/a.jar"});
}

TEST_F(PackUpdateTest, ABadVersionChangesNothing) {
    install_mrpack(mrpack({listed("mods/a.jar", "a")}));
    const std::string before = read_file(dir / "modpack_source.json");
    const Object good = listed("mods/b.jar", "b");
    // Each case fails at another point: a path that leaves the profile, the same with a backslash
    // in the overrides, a file without an address, a version without an archive, and an archive
    // whose digest differs from the one stated. "good" comes first in the lists, so writing files
    // one by one as they are read would leave mods/b.jar behind.
    const std::pair<PretendedModrinth::Version, std::string> cases[] = {
        {{"V2", "insel", "p", mrpack({good, listed("../x", "x")})}, "Ungültiger Modpack-Dateipfad"},
        {{"V3", "insel", "p", mrpack({good}, {{"overrides/..\\x", "x"}})}, "Ungültiger Modpack-Dateipfad"},
        {{"V4", "insel", "p", mrpack({good, with(listed("x", "x"), {{"downloads", Array()}})})},
         "Keine Download-URL für x"},
        {{.id = "V5", .project = "insel", .filename = "p", .changes = {{"files", Array()}}},
         "Modrinth-Modpack enthält keine Archivdatei"},
        {{.id = "V6",
          .project = "insel",
          .filename = "p",
          .bytes = mrpack({good}),
          .file_changes = {{"hashes", Object{{"sha512", std::string(128, '0')}}}}},
         "Download-Prüfsumme stimmt nicht mit Modrinth überein"},
    };
    // The versions pile up in the service, and each update is expected to fail on the one added
    // last.
    for (const auto& [version, error] : cases) {
        modrinth.add_version(version);
        EXPECT_EQ(update(), error);
        EXPECT_EQ(files(), Names{"mods/a.jar"});
        EXPECT_EQ(read_file(dir / "modpack_source.json"), before);
    }
}

TEST_F(PackUpdateTest, AnUpdateWaitsForModrinthAndACheckDoesNot) {
    install_mrpack(mrpack({listed("mods/a.jar", "a1")}));
    publish_mrpack("V2", mrpack({listed("mods/a.jar", "a2")}));
    // Leaves room for the first check only. The second runs into the limit and reports the 429 in
    // its result at once, as a player who merely looks at a profile shouldn't have to wait.
    modrinth.limit_requests(1, 0.05);
    EXPECT_EQ(check().text_at("latestVersion"), "V2");
    EXPECT_NE(json::write_compact_json(check()).find("429 Too Many Requests"), std::string::npos);

    // Moves the clock on while the commands below wait for the limit to pass, so the test needn't
    // wait in real time. The thread has to live until the update is done; its destructor stops and
    // joins it at the end of the test.
    const std::jthread time = modrinth.hurry(clock());
    EXPECT_EQ(for_profile("relink_profile_modpack").text_at("latestVersion"), "V2");
    update();
    EXPECT_EQ(read_file(dir / "mods/a.jar"), "a2");
}

TEST_F(PackUpdateTest, SaysWhyAProfileCannotBeUpdated) {
    EXPECT_EQ(call("update_profile_modpack", {{"profileId", "none"}}),
              "Dieses Profil besitzt keine aktualisierbare Modpack-Herkunft");
    EXPECT_EQ(call("check_profile_modpack_update", {{"profileId", "none"}}), "Profil 'none' nicht gefunden");
    // From here the profile exists and is for 1.8, to which the packs published below don't fit.
    go_on_with(Object{{"profileId", create_profile("Insel", {{"version", "1.8"}})}});
    // A damaged state file counts as no origin: the update gives the same error as without one,
    // and the check gives null instead of an error.
    put_file(dir / "torvane_pack.json", "damaged");
    EXPECT_EQ(update(), "Dieses Profil besitzt keine aktualisierbare Modpack-Herkunft");
    EXPECT_EQ(check(), Value());

    publish_mrpack("V1", mrpack({}));
    publish_curseforge_zip(90, curseforge_zip({}));
    // The source is matched with its exact case, and a negative project number is refused. "+9" is
    // read as 9 and gets as far as the search, which finds nothing for this profile.
    for (const auto& [source, project, error] :
         {std::tuple("Modrinth", "insel", "Unbekannte Modpack-Quelle"),
          {"curseforge", "-9", "Ungültige CurseForge-Projekt-ID: -9"},
          {"curseforge", "+9", "Keine kompatible CurseForge-Modpack-Version gefunden"},
          {"modrinth", "insel", "Keine kompatible Modrinth-Modpack-Version gefunden"}}) {
        // The record is written as a bare list here, read by position: source, project, version
        // and name.
        put_file(dir / "modpack_source.json",
                 json::write_compact_json(Names{source, project, "V0", "Insel"}));
        EXPECT_EQ(update(), error);
    }
    // Goes by the last record of the loop. With no fitting release found, the installed V0 is
    // given as the latest, where an update reports an error.
    EXPECT_EQ(check().text_at("latestVersion"), "V0");
    EXPECT_EQ(*check().find("updateAvailable"), false);
}

TEST_F(PackUpdateTest, AnUpdateOfManyFilesWaitsForTheDiskAFewTimes) {
    constexpr int count = 100;
    for (int version = 0; version < 3; ++version) {
        const std::string name = std::to_string(version);
        Array files;
        Entries overrides;
        for (int number = 0; number < count; ++number) {
            // The file name changes with each version, from m0-0.jar to m0-1.jar, while the id
            // within stays m0. So an update has to remove 100 jars and write 100 others, besides
            // the 100 config files that change their content.
            const std::string mod_id = "m" + std::to_string(number), mod = mod_id + "-" + name + ".jar";
            files.push_back(
                listed("mods/" + mod, zip_of({{"fabric.mod.json", R"({"id":")" + mod_id + "\"}"}})));
            overrides.emplace_back("overrides/config/" + mod_id + ".json", name);
        }
        publish_mrpack("V" + name, mrpack(files, overrides));
        // The first version is only the starting point and isn't measured.
        if (version == 0) {
            queue({{"kind", "modrinthMod"}, {"versionId", "V0"}});
            continue;
        }
        const std::uint64_t before = flush_count;
        update();
        // Far below the 200 files written, so flushing each file by itself would fail here. The
        // bound leaves room for a few flushes that don't grow with the number of files.
        EXPECT_LT(flush_count - before, 20u);
        // 200 would mean that the old jars were left beside the new ones.
        EXPECT_EQ(files_below(dir / "mods").size(), std::size_t(count));
    }
    EXPECT_FALSE(fs::exists(dir / ".torvane/replaced-files.json")) << "nobody else would bring the old ones";
}

TEST_F(PackUpdateTest, AnOlderVersionIsNoUpdate) {
    const auto publish = [&](bool on_modrinth, std::uint64_t number, const std::string& date) {
        // Both services' names for the date are set, so one object does for either.
        const Object dates{{"date_published", date}, {"fileDate", date}};
        const std::string name = std::to_string(number),
                          bytes = on_modrinth ? mrpack({}) : curseforge_zip({});
        if (on_modrinth)
            modrinth.add_version(
                {.id = name, .project = "insel", .filename = name, .bytes = bytes, .changes = dates});
        else
            curseforge.add_file(
                {.id = number, .project = 9, .filename = name + ".zip", .bytes = bytes, .changes = dates});
    };
    modrinth.add_project("insel", "Insel", "modpack");
    curseforge.add_project(9, "Insel", 4471);
    for (const bool on_modrinth : {true, false}) {
        publish(on_modrinth, 2, "2026-02-01T00:00:00.5Z");
        queue(on_modrinth ? Object{{"kind", "modrinthMod"}, {"versionId", "2"}}
                          : Object{{"kind", "curseforgeMod"}, {"fileId", 2}});
        // Published later but dated 0.6 seconds earlier than the installed one, in another month.
        // The date decides, not the order in which releases appear.
        publish(on_modrinth, 1, "2026-01-31T23:59:59.9Z");
        EXPECT_EQ(*check().find("updateAvailable"), false);
        update();
        EXPECT_EQ(installed_version(), "2") << "it can be installed again";

        // The installed one is withdrawn.
        Value record = stored("modpack_source.json");
        record.get<Object>()->insert_or_assign("versionId", "withdrawn");
        // The date is all that is left to compare by, as the service no longer knows this version.
        // Both releases on offer are older, so there is no update.
        record.get<Object>()->insert_or_assign("versionDate", "2026-03-01T00:00:00Z");
        put_file(dir / "modpack_source.json", json::write_compact_json(record));
        EXPECT_EQ(*check().find("updateAvailable"), false);
        // Newer by a tenth of a millisecond: dates cut to whole seconds or milliseconds would be
        // equal and the update would be missed.
        publish(on_modrinth, 4, "2026-03-01T00:00:00.0001Z");
        EXPECT_EQ(*check().find("updateAvailable"), true);
        update();
        // The expected text is the version "4" directly followed by its date, which shows that the
        // record keeps the date with all its digits.
        EXPECT_EQ(installed_version() + stored("modpack_source.json").text_at("versionDate"),
                  "42026-03-01T00:00:00.0001Z");
    }
}

TEST_F(PackUpdateTest, AnOlderReleaseIsNoUpdateOfOneThatNamesNoLoader) {
    curseforge.add_project(9, "Insel", 4471);
    for (const std::uint64_t number : {1, 2}) {
        const std::string name = std::to_string(number);
        // The older release names Fabric and the newer one, which gets installed, names only the
        // game. Preferring releases that name the profile's loader would lead back to the older
        // one.
        const Array made_for = number == 1 ? Array{"1.20.4", "Fabric"} : Array{"1.20.4"};
        curseforge.add_file(
            {.id = number,
             .project = 9,
             .filename = name + ".zip",
             .bytes = curseforge_zip({}),
             .changes = {{"fileDate", "2026-0" + name + "-01T00:00:00Z"}, {"gameVersions", made_for}}});
    }
    queue({{"kind", "curseforgeMod"}, {"fileId", 2}});
    // With the empty date the record can't tell which release is newer, and the answer has to be
    // the same.
    for (const char* date : {"2026-02-01T00:00:00Z", ""}) { // older records have none
        Value record = stored("modpack_source.json");
        record["versionDate"] = date;
        put_file(dir / "modpack_source.json", json::write_compact_json(record));
        EXPECT_EQ(*check().find("updateAvailable"), false) << date;
    }
}

TEST_F(PackUpdateTest, AProfileThatGoesBackToAnOlderGameGetsThatOnesRelease) {
    modrinth.add_project("insel", "Insel", "modpack");
    curseforge.add_project(9, "Insel", 4471);
    for (const bool on_modrinth : {true, false}) {
        for (const std::uint64_t number : {1, 2}) {
            // Release 1 is older and for 1.20.1, release 2 newer and for 1.20.4.
            const std::string name = std::to_string(number), game = number == 1 ? "1.20.1" : "1.20.4",
                              date = "2026-0" + name + "-01T00:00:00Z";
            if (on_modrinth)
                modrinth.add_version({.id = name,
                                      .project = "insel",
                                      .filename = name,
                                      .bytes = mrpack({}),
                                      .changes = {{"date_published", date}, {"game_versions", Array{game}}}});
            else
                curseforge.add_file(
                    {.id = number,
                     .project = 9,
                     .filename = name + ".zip",
                     .bytes = curseforge_zip({}),
                     .changes = {{"fileDate", date}, {"gameVersions", Array{game, "Fabric"}}}});
        }
        queue(on_modrinth ? Object{{"kind", "modrinthMod"}, {"versionId", "2"}}
                          : Object{{"kind", "curseforgeMod"}, {"fileId", 2}});
        // The profiles are a list within the list returned, and the one just installed is its
        // last. It is copied out before the returned value is gone, so it can be edited and sent
        // back.
        Value profile = run("get_profiles").get<Array>()->front().get<Array>()->back();
        profile["version"] = "1.20.1";
        run("update_profile", {{"profile", profile}});
        // The older release counts as an update because the installed one no longer fits the game.
        // The rule that an older release is no update holds only between releases that both fit.
        EXPECT_EQ(*check().find("updateAvailable"), true);
        update();
        EXPECT_EQ(installed_version(), "1");
    }
}

TEST_F(PackUpdateTest, AReleaseForAnotherLoaderIsNoUpdate) {
    const auto publish = [&](int number, const Names& loaders) {
        // The number is also the day of release, "2026-01-0" and "3" giving the third, so it has
        // to stay a single digit.
        const std::string name = std::to_string(number);
        modrinth.add_version({.id = name,
                              .project = "insel",
                              .filename = name,
                              .bytes = mrpack({}),
                              .loaders = loaders,
                              .changes = {{"date_published", "2026-01-0" + name + "T00:00:00Z"}}});
    };
    modrinth.add_project("insel", "Insel", "modpack");
    publish(1, {"fabric"});
    publish(2, {"neoforge"});
    queue({{"kind", "modrinthMod"}, {"versionId", "1"}});
    EXPECT_EQ(*check().find("updateAvailable"), false);
    update();
    EXPECT_EQ(installed_version(), "1");

    // Whoever has taken it all the same comes back.
    Value record = stored("modpack_source.json");
    // Makes the record claim the NeoForge release. For this Fabric profile release 1 is then the
    // latest, though it is a day older.
    record["versionId"] = "2";
    record["versionDate"] = "2026-01-02T00:00:00Z";
    put_file(dir / "modpack_source.json", json::write_compact_json(record));
    EXPECT_EQ(check().text_at("latestVersion"), "1");
    update();
    EXPECT_EQ(installed_version(), "1");

    // None of these rules out Fabric: two name no loader at all in the field, one has it empty,
    // and the last has Fabric beside another. Each is a day newer than the one before, so each has
    // to become the latest in turn.
    int number = 3;
    for (const Names& loaders : {Names{"mrpack"}, {"minecraft"}, {}, {"quilt", "fabric"}}) {
        publish(number, loaders);
        EXPECT_EQ(check().text_at("latestVersion"), std::to_string(number)) << join(loaders, " ");
        ++number;
    }
}

TEST_F(PackUpdateTest, ThePlayersSettingsStayWhenTheAuthorNoLongerShipsAny) {
    const Names settings{"options.txt", "optionsof.txt", "optionsshaders.txt", "servers.dat"};
    // Has the name of a settings file but lies in a folder. It is there to show that only the
    // files at the top of the profile are spared.
    Entries shipped{{"overrides/config/options.txt", "1"}};
    for (const std::string& name : settings) shipped.emplace_back("overrides/" + name, "the pack's");
    const auto change = [&] {
        for (const std::string& name : settings) put_file(dir / name, "the player's");
    };
    install_mrpack(mrpack({}, shipped));
    change();
    publish_mrpack("V2", mrpack({}, shipped));
    update();
    // As long as the pack ships the settings, its version wins over the player's changes.
    for (const std::string& name : settings) EXPECT_EQ(read_file(dir / name), "the pack's") << name;

    change();
    publish_mrpack("V3", mrpack({}));
    update();
    // The settings stay with the player's content, while config/options.txt is removed as any
    // other file of the pack. They also leave the record, which makes them the player's from now
    // on.
    EXPECT_EQ(files(), settings);
    EXPECT_EQ(managed(), Names());

    publish_mrpack("V4", mrpack({}, shipped));
    update();
    // The same archive content that overwrote the settings in V2 no longer does, since the record
    // doesn't claim them any more.
    for (const std::string& name : settings) EXPECT_EQ(read_file(dir / name), "the player's") << name;
}

TEST_F(PackUpdateTest, AnArchiveWithTheSeparatorsOfWindowsKeepsItsOverrides) {
    const auto files_of = [](char separator) {
        Entries entries{{"overrides/config/a.toml", "a"}, {"overrides/empty/", ""}, {"overrides/b", "b"}};
        // Changes the names only. With '/' it leaves them as they are, so one list serves both
        // kinds of archive.
        for (auto& [name, content] : entries) std::ranges::replace(name, '/', separator);
        return entries;
    };
    for (const bool on_modrinth : {true, false}) {
        const auto pack = [&](char separator) {
            return on_modrinth ? mrpack({}, files_of(separator)) : curseforge_zip({}, files_of(separator));
        };
        if (on_modrinth) {
            // Installs with one separator and updates to the other, then back again. If the paths
            // were recorded as the archive spells them, the same file would look like two, and an
            // update might remove what it has just written.
            install_mrpack(pack('\\'));
            publish_mrpack("V2", pack('/'));
        } else {
            install_curseforge_zip(pack('\\'));
            publish_curseforge_zip(91, pack('/'));
        }
        const Names both{"b", "config/a.toml"};
        EXPECT_EQ(files(), both);
        // An entry for an empty folder is carried out for CurseForge packs and passed over for
        // those of Modrinth.
        EXPECT_EQ(fs::is_directory(dir / "empty"), !on_modrinth);
        update();
        EXPECT_EQ(managed(), both);
        if (on_modrinth)
            publish_mrpack("V3", pack('\\'));
        else
            publish_curseforge_zip(92, pack('\\'));
        update();
        EXPECT_EQ(files(), both);
        EXPECT_EQ(managed(), both);
    }
}

TEST_F(PackUpdateTest, ARelinkHoldsNobodyUpAndOverwritesNoNewerRecord) {
    go_on_with(Object{{"profileId", create_profile("insel", {{"loader", "fabric"}})}});
    publish_mrpack("V1", mrpack({}, {{"overrides/a", "a"}}));
    put_file(dir / "a", "a");
    const std::string newer =
        R"({"source":"modrinth","projectId":"insel","versionId":"V9","packName":"Insel"})";
    // Runs while the relink is downloading the archive. Taking the profile's turn, as a launch
    // does, would get stuck if the relink held on to it during the download. The record written
    // meanwhile has to survive, and the relink answers with its V9 instead of the V1 it was about
    // to enter.
    internet.answer(PretendedModrinth::cdn, "/data/V1", [&](const PretendedRequest&) {
        const Profiles::AtWork launch = launcher().rooms().profiles.store.take_turn(id, {});
        put_file(dir / "modpack_source.json", newer);
        return PretendedAnswer{.body = mrpack({}, {{"overrides/a", "a"}})};
    });
    EXPECT_EQ(for_profile("relink_profile_modpack").text_at("currentVersion"), "V9");
    EXPECT_EQ(read_file(dir / "modpack_source.json"), newer);
}

TEST_F(PackUpdateTest, AVanillaPackFindsItsUpdates) {
    // Depends on the game alone, so the profile gets no loader, and the release is marked
    // "minecraft" where others name one. Both sides have to be understood as "no loader" for the
    // update to be found.
    const Object vanilla{{"dependencies", Object{{"minecraft", "1.20.4"}}}};
    install_mrpack(mrpack({}, {}, vanilla));
    modrinth.add_version({.id = "V2",
                          .project = "insel",
                          .filename = "p",
                          .bytes = mrpack({}, {}, vanilla),
                          .loaders = {"minecraft"}});
    EXPECT_EQ(*check().find("updateAvailable"), true);
    update();
    EXPECT_EQ(installed_version(), "V2");
}

TEST_F(PackUpdateTest, ACurseForgePackTakesFilesFetchedByHandAndDoesWithoutOptionalOnes) {
    using enum PretendedCurseForge::Address;
    install_curseforge_zip(curseforge_zip({offered(1, "a1.jar"), offered(2, "opt.jar", false)}));
    // File 77 is named by the pack, but the service doesn't know it. It is required, so the update
    // stops, unlike the optional file 5 below.
    publish_curseforge_zip(91, curseforge_zip({named(77)}));
    EXPECT_EQ(update(), "CurseForge-Datei nicht gefunden");

    // Project 1006 is that of file 6. Its class sends s.zip to shaderpacks and not to mods.
    curseforge.add_project(1006, "Shaders", 6552);
    publish_curseforge_zip(
        92, curseforge_zip({offered(3, "a2.jar", true, withheld), offered(4, "opt.jar", false, withheld),
                            named(5, false), offered(6, "s.zip", false)}));
    EXPECT_EQ(update(), manual_download_of(3, "a2.jar"));
    // Where a file fetched by hand is looked for: in a folder with the file's number, under its
    // own name.
    put_file(data_dir / "manual-curseforge/3/a2.jar", jar_of("3"));
    // Drops the reports of the failed attempts, so that the progress below is of this update
    // alone.
    forget_events();
    EXPECT_EQ(texts(update(), "failedFiles"), Names{"CurseForge gibt für opt.jar keine Download-URL frei"});
    // opt.jar.disabled is still the one of the installed version: its successor can't be fetched,
    // and being optional it doesn't stop the update. Optional files arrive switched off.
    EXPECT_EQ(files(), (Names{"mods/a2.jar", "mods/opt.jar.disabled", "shaderpacks/s.zip.disabled"}));
    EXPECT_EQ(managed(), files());
    EXPECT_EQ(installed_version(), "92");
    // Three of the four files are counted. File 5, optional and unknown to the service, is passed
    // over without being listed as failed.
    EXPECT_EQ(progress(install_event),
              (Names{"mods 1/3 a2.jar", "mods 2/3 opt.jar", "shaderpacks 3/3 s.zip", "done 3/3 "}));
}

TEST_F(PackUpdateTest, AFileThatThePlayerHandedInGivesWayToThatOfTheNextVersion) {
    install_curseforge_zip(curseforge_zip(
        {offered(1, "a1.jar", true, PretendedCurseForge::Address::withheld), offered(2, "b.jar")}));
    put_file(folder / "picked.jar", jar_of("1"));
    // The install leaves out a1.jar, whose address is withheld. The player hands it in, and it is
    // then added to the profile as a single file, not as part of a pack.
    run("import_curseforge_manual_file", {{"fileId", 1}, {"localPath", (folder / "picked.jar").string()}});
    queue({{"kind", "curseforgeMod"}, {"fileId", 1}, {"profileId", id}});
    EXPECT_EQ(files_below(dir / "mods"), (Names{"a1.jar", "b.jar"}));

    // a1.jar and a2.jar are of different projects, 1001 and 1003, so one doesn't replace the other
    // as a newer version of the same mod. a1.jar goes because it still counts as the pack's,
    // though it came by hand.
    publish_curseforge_zip(91, curseforge_zip({offered(3, "a2.jar"), named(2)}));
    update();
    EXPECT_EQ(files_below(dir / "mods"), (Names{"a2.jar", "b.jar"}));
}

TEST_F(PackUpdateTest, AFileThatNobodyCanFetchStopsAnUpdateBeforeItsFirstWrite) {
    using enum PretendedCurseForge::Address;
    install_curseforge_zip(curseforge_zip({offered(1, "a1.jar")}));
    const std::string before = read_file(dir / "modpack_source.json");
    // a2.jar could be fetched at once and b.jar after asking for its address, but c.jar and d.jar
    // need the player.
    publish_curseforge_zip(
        91, curseforge_zip({offered(2, "a2.jar"), offered(3, "b.jar", true, on_request),
                            offered(4, "c.jar", true, withheld), offered(5, "d.jar", true, withheld)},
                           {{"overrides/o", "o"}}));
    // The first of the two withheld files is named, and a2.jar isn't there: whether everything can
    // be had is settled before anything is written.
    EXPECT_EQ(update(), manual_download_of(4, "c.jar"));
    EXPECT_EQ(files(), Names{"mods/a1.jar"});
    EXPECT_EQ(read_file(dir / "modpack_source.json"), before);

    put_file(data_dir / "manual-curseforge/4/c.jar", jar_of("4"));
    // Never handed in, but its content is that of file 5 and it is already in its place, so the
    // update doesn't ask for it.
    put_file(dir / "mods/d.jar", jar_of("5")); // by the player himself
    internet.forget_requests();
    EXPECT_EQ(texts(update(), "failedFiles"), Names());
    EXPECT_EQ(files(), (Names{"mods/a2.jar", "mods/b.jar", "mods/c.jar", "mods/d.jar", "o"}));

    // The file handed in for c.jar is gone, but its copy in the profile does as well.
    fs::remove_all(data_dir / "manual-curseforge");
    EXPECT_EQ(texts(update(), "failedFiles"), Names()) << "what is in place needn't be fetched";
    // Covers both updates since the requests were forgotten: the second finds b.jar in place and
    // doesn't ask again.
    EXPECT_EQ(internet.requests(PretendedCurseForge::api, "/v1/mods/1003/*").size(), 1u)
        << "the address of b.jar is asked for once";
}

TEST_F(PackUpdateTest, ALostSourceIsFoundAmongTheImportedArchivesAsTheImportWroteIt) {
    // Something that isn't an archive lies in the same folder and mustn't disturb the search.
    put_file(data_dir / "imports/notes.txt", "no archive");
    publish_mrpack("V0", mrpack({}));
    // Files that a rebuilt record could easily get wrong: one that is installed switched off, one
    // that isn't installed, and one from the client's overrides.
    install_mrpack(mrpack({listed("mods/a.jar", "a", "optional"), listed("mods/c.jar", "c", "unsupported")},
                          {{"client-overrides/o", "o"}}, {{"versionId", "V1"}}));
    publish_mrpack("V2", mrpack({}));
    // Deletes the record and lets a mere check restore it from the archive kept in the imports
    // folder. The whole record is compared, not only the version.
    const auto finds_it_again = [&] {
        const Value written = stored("modpack_source.json");
        fs::remove(dir / "modpack_source.json");
        EXPECT_EQ(*check().find("updateAvailable"), true);
        EXPECT_EQ(stored("modpack_source.json"), written);
    };
    finds_it_again();

    // Nobody waits for a stranger's endless index, whatever profile it is called like.
    put_file(data_dir / "imports/V1.mrpack",
             mrpack({listed("mods/a.jar", "a")}, {}, {{"summary", std::string(8 << 20, 'a')}}));
    fs::remove(dir / "modpack_source.json");
    internet.forget_requests();
    EXPECT_EQ(check(), Value());
    EXPECT_EQ(internet.requests().size(), 0u);

    fs::remove(data_dir / "imports/V1.mrpack");
    curseforge.add_project(1001, "Textures", 12);
    publish_curseforge_zip(89, curseforge_zip({}));
    install_curseforge_zip(
        curseforge_zip({offered(1, "r.zip"), offered(2, "b.zip", false)}, {{"overrides/z", "z"}}));
    publish_curseforge_zip(91, curseforge_zip({}));
    // Taken before the record is deleted, to compare with the list that the check works out anew
    // from the CurseForge archive, its switched-off file included.
    const Names written = managed();
    fs::remove(dir / "modpack_source.json");
    EXPECT_EQ(check().text_at("currentVersion"), "90");
    EXPECT_EQ(managed(), written);
}

TEST_F(PackUpdateTest, RelinkingTakesTheVersionWithTheMostFilesInTheProfile) {
    go_on_with(Object{{"profileId", create_profile("insel", {{"loader", "fabric"}})}});
    const auto relink = [&] { return for_profile("relink_profile_modpack"); };
    EXPECT_EQ(relink(), Value());

    const Object a = listed("mods/a.jar", "a");
    // V1 and V2 hold the same two files, V3 only one of them, and V4 can't be opened, which
    // mustn't end the search. On CurseForge, 90 has two files and 91 one of these.
    publish_mrpack("V1", mrpack({a}, {{"overrides/b", "b"}}));
    publish_mrpack("V2", mrpack({a}, {{"client-overrides/b", "b"}}));
    publish_mrpack("V3", mrpack({a}));
    publish_mrpack("V4", "no archive");
    publish_curseforge_zip(90, curseforge_zip({offered(1, "x.jar"), offered(2, "y.jar")}));
    publish_curseforge_zip(91, curseforge_zip({named(2)}));
    // Right paths with wrong content, for "b" only in its case. A file counts as a match by what
    // it contains.
    put_file(dir / "mods/a.jar", "another");
    put_file(dir / "b", "B");
    EXPECT_EQ(relink(), Value()) << "it is only called like a pack";
    EXPECT_FALSE(fs::exists(dir / "modpack_source.json"));

    // One match for release 90 and none for 91, since y.jar is the player's. That file is left out
    // of the record too, so that an update won't remove it.
    put_file(dir / "mods/x.jar", jar_of("1"));
    put_file(dir / "mods/y.jar", "the player's own");
    EXPECT_EQ(relink().text_at("currentVersion"), "90") << "nothing of the Modrinth pack is there";
    EXPECT_EQ(managed(), Names{"mods/x.jar"});

    // Now V1 and V2 match with two files each, V3 and CurseForge's 90 with one. The later
    // published of the two best is taken, and it replaces the record made a moment ago.
    put_file(dir / "mods/a.jar", "a");
    put_file(dir / "b", "b");
    const Value status = relink();
    EXPECT_EQ(status.text_at("source") + " " + status.text_at("packName") + " " +
                  status.text_at("currentVersion"),
              "modrinth Insel V2");
    EXPECT_EQ(managed(), (Names{"b", "mods/a.jar"}));
    // The archives fetched for comparison aren't kept.
    EXPECT_TRUE(fs::is_empty(data_dir / "imports"));
}

TEST_F(PackUpdateTest, AProfileThatIsOnlyCalledLikeAPackKeepsItsFiles) {
    install_mrpack(mrpack({listed("mods/a.jar", "a")}, {{"overrides/options.txt", "the pack's"}}));
    publish_mrpack("V2", mrpack({}));
    go_on_with(Object{{"profileId", create_profile("Insel", {{"loader", "fabric"}})}});
    // The pack's archive is still among the imports from the first profile, and this one has the
    // same name and a file at one of the pack's paths. That isn't enough, as the content differs.
    put_file(dir / "options.txt", "mine");
    EXPECT_EQ(check(), Value());
    EXPECT_FALSE(fs::exists(dir / "modpack_source.json"));

    // A single file with the pack's content settles it. options.txt is still not claimed, and so
    // outlives the update to a version that ships nothing.
    put_file(dir / "mods/a.jar", "a");
    EXPECT_EQ(check().text_at("currentVersion"), "V1");
    update();
    EXPECT_EQ(files(), Names{"options.txt"});
}

TEST_F(PackUpdateTest, RelinkingToTheSamePackForgetsNothingThatItsUpdatesWrote) {
    install_mrpack(mrpack({listed("mods/a1.jar", "a1"), listed("mods/same.jar", "same")}));
    publish_mrpack("V2", mrpack({listed("mods/a2.jar", "a2"), listed("mods/same.jar", "same")}));
    update();
    // The profile is at V2, but the relink finds V1. The list of V1 has a1.jar and not a2.jar, so
    // putting it in place of the recorded one would turn a2.jar into a file of the player's.
    EXPECT_EQ(for_profile("relink_profile_modpack").text_at("currentVersion"), "V1")
        << "the only version whose archive is kept";
    publish_mrpack("V3", mrpack({listed("mods/a3.jar", "a3")}));
    update();
    // a2.jar is gone, so the relink kept what the update had recorded. Otherwise it would stay
    // beside a3.jar.
    EXPECT_EQ(files(), Names{"mods/a3.jar"});
}

} // namespace
