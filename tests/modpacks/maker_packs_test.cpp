/*
 * Checks how a pack of the site is installed, updated, repaired and brought up to date before a
 * launch, without starting a game. A test publishes a pack with set_modpack, lets a command or
 * check_before_launch bring the profile to it, and then compares the folder, torvane_pack.json,
 * the reported failures and the number of requests. What the pretended services answer stays until
 * it is replaced, so the order of publishing, breaking and launching matters. MovingPackTest
 * builds on the first fixture with a pack whose next release is for another game version.
 */
#include "core/files/flush_count.h"
#include "modpacks/pretended_packs.h"

#include "app/rooms.h"
#include "modpacks/before_launch.h"
#include "stand_ins/error_of.h"

#include <gmock/gmock.h>

#include <future>

namespace fs = std::filesystem;

namespace {

const std::string install_event = "torvane-modpack-install-progress";
// Put over a listed file by with(), this makes the download succeed and the check of its digest
// fail.
const Object wrong_digest{{"fileHash", std::string(40, '0')}};

class MakerPackTest : public ModpackTest {
protected:
    // Goes on with the profile that was made, so id and dir belong to it afterwards. A second
    // install() makes another profile.
    Value install() { return go_on_with(call("install_torvane_modpack", {{"modpackId", "p"}})); }
    Value update() { return for_profile("update_torvane_modpack"); }
    /// What it does for the pack.
    modpacks::CheckedProfile launch() {
        return modpacks::check_before_launch(launcher().rooms().modpacks.context, id, {}, {});
    }
    Names mods() const { return files_below(dir / "mods"); }
    // What torvane_pack.json holds of its mods, by file name or by another member. It is sorted,
    // so that it can be compared with mods().
    Names recorded(const std::string& key = "fileName") const {
        Names names;
        const Value state = stored("torvane_pack.json");
        for (const Value& mod : *state.find("mods")->get<Array>()) names.push_back(mod.text_at(key));
        std::sort(names.begin(), names.end());
        return names;
    }
    bool counts_as_current() {
        return *for_profile("check_profile_modpack_update").find("updateAvailable") == false;
    }

    // The project is the first letter of the version's id: a1 and a2 are two versions of project
    // a, and the version called gone belongs to g.
    void add_version(const std::string& version, const Array& needs = {}) {
        modrinth.add_version({.id = version,
                              .project = version.substr(0, 1),
                              .filename = version + ".jar",
                              .dependencies = needs});
    }
    // Without a version any one of the project will do. With an empty project, the version alone
    // says what is needed.
    static Value needs(const std::string& project, const std::string& version = {}) {
        return PretendedModrinth::dependency(project, version);
    }
};

TEST_F(MakerPackTest, InstallsAPackAndTellsEachStep) {
    // Each file shows one case. The first has a leading slash and a backslash and still lands at
    // config/a.toml. The second leads out of the folder, the third has no address, and the fourth
    // has a wrong digest. The last means the same path as the first, so it finds a file there and
    // leaves it.
    site.set_modpack("p", {linked_mod("a", "a.jar")},
                     {site.modpack_file("/config\\a.toml", "a"), site.modpack_file("../x", "x"),
                      Object{{"filename", "options.txt"}},
                      with(site.modpack_file("b.txt", "b"), wrong_digest),
                      site.modpack_file("config/a.toml", "again")});
    const std::string answer =
        call_text("install_torvane_modpack", {{"modpackId", "p"}, {"profileName", " "}});
    go_on_with(json::parse(answer));
    // Two were installed: a.jar and the first config/a.toml. The repeated path counts as a file
    // that was kept, and the blank profile name is taken as it is.
    EXPECT_EQ(
        answer,
        R"({"profileId":")" + id +
            R"(","profileName":" ","modsInstalled":2,"modsRepaired":0,"customFilesPreserved":1,)"
            R"("failedFiles":["../x: ungültiger Dateipfad","options.txt: keine Download-URL hinterlegt",)"
            R"("b.txt: Hash-Prüfung fehlgeschlagen"]})");
    EXPECT_EQ(game_files_below(dir), (Names{"config/a.toml", "mods/a.jar", "torvane_pack.json"}));
    EXPECT_EQ(read_file(dir / "config/a.toml"), "a");
    // The total of six is one mod and five files. Files that fail move the count on as well, so it
    // reaches the end.
    EXPECT_EQ(progress(install_event),
              (Names{"profile 0/6 Profil wird erstellt...", "metadata 0/6 Mod-Metadaten werden aufgelöst...",
                     "dependencies 0/6 Abhängigkeiten werden geprüft...", "mods 1/6 Heruntergeladen: a.jar",
                     "files 1/6 /config\\a.toml", "files 2/6 /config\\a.toml", "files 2/6 ../x",
                     "files 3/6 options.txt", "files 4/6 b.txt", "files 5/6 config/a.toml",
                     "files 6/6 Eigene Datei beibehalten: config/a.toml", "done 6/6 "}));
    EXPECT_EQ(profiles().back().text_at("loaderVersion"), "0.15.7");
    EXPECT_EQ(for_profile("get_profile_pack_id"), "p");
    // An id that would lead out of the profiles' folder gives null, not an error.
    EXPECT_EQ(call("get_profile_pack_id", {{"profileId", "../other"}}), Value());
    EXPECT_EQ(call_text("check_profile_modpack_update", {{"profileId", id}}),
              R"({"profileId":")" + id +
                  R"(","source":"torvane","packName":"Pack p","currentVersion":"1","latestVersion":"1",)"
                  R"("updateAvailable":false})");
}

TEST_F(MakerPackTest, MakesNoProfileForAPackThatCannotBeHad) {
    offered(7, "locked.jar", true, PretendedCurseForge::Address::withheld);
    // Each pack has a fault that shows before a profile is made. In "x:7" the part after the colon
    // is the file's id. In the second case file 8 is unknown and file 7 withheld, and the unknown
    // one is told.
    const std::tuple<Array, Object, std::string> cases[] = {
        {{platform_mod("curseforge", "x:7")},
         {{"mcVersion", ""}},
         R"(CURSEFORGE_MANUAL_DOWNLOAD:{"fileId":7,)"},
        {{platform_mod("curseforge", "8"), platform_mod("curseforge", "7")},
         {},
         "CurseForge-Datei nicht gefunden"},
        {{platform_mod("curseforge", "abc")}, {}, "CurseForge-Datei-ID fehlt für abc.jar"},
        {{},
         {{"loader", nullptr}},
         "Das Torvane-Modpack „Pack p“ ist unvollständig angelegt: Modloader fehlt."},
        {{}, {{"loader", "LiteLoader"}}, "Nicht unterstützter Modloader im Torvane-Modpack: liteloader"},
    };
    for (const auto& [listed_mods, changes, error] : cases) {
        site.set_modpack("p", listed_mods, {}, changes);
        // Compares the beginning alone, because the message about a manual download goes on after
        // the file's id.
        EXPECT_EQ(call_text("install_torvane_modpack", {{"modpackId", "p"}}).substr(0, error.size()), error);
    }
    // The one profile is the one from before, so none of the five attempts has left one behind.
    EXPECT_EQ(profiles().size(), 1u);
}

TEST_F(MakerPackTest, AsksCurseForgeForFiftyAtOnceAndTakesWhatWasFetchedByHand) {
    Array listed_mods{platform_mod("curseforge", "7")};
    offered(7, "locked.jar", true, PretendedCurseForge::Address::withheld);
    // 55 files and the locked one make 56, which is more than the fifty of one request and so
    // takes two.
    for (std::uint64_t file = 100; file < 155; ++file) {
        offered(file, std::to_string(file) + ".jar");
        listed_mods.push_back(platform_mod("curseforge", std::to_string(file)));
    }
    site.set_modpack("p", listed_mods);
    // A file fetched by hand is looked for under its file id and name. The one that the platform
    // withholds is then installed like the others.
    put_file(data_dir / "manual-curseforge/7/locked.jar", jar_of("7"));

    EXPECT_EQ(texts(install(), "failedFiles"), Names());
    EXPECT_EQ(mods().size(), 56u);
    EXPECT_EQ(read_file(dir / "mods/locked.jar"), jar_of("7"));
    EXPECT_EQ(internet.requests(PretendedCurseForge::api).size(), 3u)
        << "two for the files, one for their titles";
}

TEST_F(MakerPackTest, FollowsDependenciesOnceEachAndAroundACircle) {
    // a1 needs b1, which needs a1 again, and c1 needs b1, so following them without remembering
    // would not end. c2 and a2 are newer, but c1 is asked for by name and a1 is already in the
    // pack. The optional o is left out.
    add_version("a1", {needs("b"), needs("c", "c1"), PretendedModrinth::dependency("o", "", "optional")});
    add_version("b1", {needs("a"), needs("", "a1"), needs("c", "c1"), needs("d")});
    add_version("c1", {needs("", "b1")});
    add_version("c2");
    add_version("d1");
    add_version("a2"); // b asks for any version, and the pack has one
    // A1.JAR differs from a1.jar only in case and gets no place of its own beside it.
    site.set_modpack("p", {platform_mod("modrinth", "a1"), linked_mod("twin", "A1.JAR")});

    EXPECT_EQ(texts(install(), "failedFiles"), Names());
    EXPECT_EQ(mods(), (Names{"a1.jar", "b1.jar", "c1.jar", "d1.jar"}));
    EXPECT_EQ(recorded("id"), (Names{"mod-a1", "modrinth-dependency-b1", "modrinth-dependency-c1",
                                     "modrinth-dependency-d1"}));
    EXPECT_EQ(internet.requests(PretendedModrinth::api).size(), 5u)
        << "one for each mod, one for their titles";
}

TEST_F(MakerPackTest, MoreThanModrinthAnswersAtOnceOnlyTakesLonger) {
    Array listed;
    // 26 mods that are each asked for by project, against a service that soon refuses further
    // requests. The refusals may cost time but no mod.
    for (char letter = 'a'; letter <= 'z'; ++letter) {
        add_version(std::string(1, letter) + "1");
        listed.push_back(platform_mod("modrinth-project", std::string(1, letter)));
    }
    site.set_modpack("p", listed);
    modrinth.limit_requests(10, 0.5);
    {
        // Moves the test's clock on while the launcher waits for its next try. The thread is
        // joined at the end of the block.
        const std::jthread time = modrinth.hurry(clock());
        EXPECT_EQ(texts(install(), "failedFiles"), Names());
        EXPECT_EQ(mods().size(), listed.size());
        EXPECT_GT(modrinth.refusals(), 0u);
        EXPECT_EQ(texts(update(), "failedFiles"), Names());
    }

    for (char letter = 'a'; letter <= 'z'; ++letter) add_version(std::string(1, letter) + "2");
    // The pack itself hasn't changed, so the missing jar gives the launch its reason for a repair.
    // The repair has to bring the new release of all 26 projects, not just of a.
    fs::remove(dir / "mods/a1.jar");
    modrinth.limit_requests(10, 0.5);
    const std::jthread time = modrinth.hurry(clock());
    launch();
    EXPECT_GT(modrinth.refusals(), 0u);
    // Without the first letter each name has to be "2.jar", so one mod left at its old release
    // would show.
    Names releases = mods();
    for (std::string& name : releases) name.erase(0, 1);
    EXPECT_EQ(releases, Names(listed.size(), "2.jar"));
}

TEST_F(MakerPackTest, ManyModsAndTheirLibrariesCostAFewQuestions) {
    constexpr int count = 60;
    const auto publish = [&](const std::string& release) {
        // No version is called withdrawn, so each round has a mod that can't be had. fabric-api is
        // the name of a project where a version's id belongs, and it still leads to api.jar.
        Array listed{platform_mod("modrinth", "withdrawn"), platform_mod("modrinth", "fabric-api")};
        for (int number = 0; number < count; ++number) {
            const std::string mod = "m" + std::to_string(number), library = "l" + std::to_string(number);
            const auto add = [&](const std::string& project, const Array& needed) {
                modrinth.add_version({.id = project + "r" + release,
                                      .project = project,
                                      .filename = project + "-" + release + ".jar",
                                      .dependencies = needed});
            };
            // Ten of the sixty mods need a library of the same release, each named by its version.
            // Together with api.jar that makes 71 jars.
            if (number < 10) add(library, {});
            add(mod, number < 10 ? Array{needs("", library + "r" + release)} : Array());
            listed.push_back(platform_mod("modrinth", mod + "r" + release));
            // Some come from a link, and are asked about for their libraries.
            if (number % 2 == 0) {
                listed.back()["fileUrl"] = "https://" + modrinth.cdn + "/data/" + mod + "r" + release;
                listed.back()["fileName"] = mod + "-" + release + ".jar";
            }
        }
        site.set_modpack("p", listed, {}, {{"version", release}});
    };
    modrinth.add_version({.id = "api1", .project = "fabric-api", .filename = "api.jar"});
    publish("1");
    install();
    publish("2");
    // The first launch finds a new release. The second finds nothing new, but still has the mod
    // that can't be had, and may not ask about each of the others again.
    for (const char* reason : {"an update", "a mod that can't be had"}) {
        internet.forget_requests();
        launch();
        // With 60 mods and 10 libraries this holds only if many are asked about in one request.
        EXPECT_LE(internet.requests(PretendedModrinth::api).size(), 15u) << reason;
        Names other = mods();
        EXPECT_EQ(other.size(), count + 10u + 1u);
        // What remains is what isn't of release 2. Only api.jar may be, so all other jars were
        // replaced.
        std::erase_if(other, [](const std::string& name) { return name.ends_with("-2.jar"); });
        EXPECT_EQ(other, Names{"api.jar"});
    }
}

TEST_F(MakerPackTest, APackThatTheSiteHasWithdrawnIsPlayedAsItIs) {
    site.set_modpack("p", {linked_mod("a", "a.jar"), linked_mod("b", "b.jar")},
                     {site.modpack_file("config/a.toml", "a")});
    install();
    fs::remove(dir / "config/a.toml");
    // Replaces the pack's details by a bare status and leaves its files on offer.
    const auto answer = [&](int status) {
        internet.answer(PretendedCatalog::site, "/api/modpacks/p", PretendedAnswer{.status = status});
    };
    // A file is missing, so a repair is needed. With 503 the site may still have the pack, and the
    // launch fails.
    answer(503);
    EXPECT_THAT(error_of([&] { launch(); }), testing::HasSubstr("503"));
    // A 404 says that the pack is gone. Missing files and even a missing mod then don't stop the
    // launch, but a damaged jar still does.
    answer(404);
    EXPECT_EQ(error_of([&] { launch(); }), "");
    fs::remove(dir / "mods/a.jar");
    EXPECT_EQ(error_of([&] { launch(); }), "");
    put_file(dir / "mods/b.jar", "cut off");
    EXPECT_THAT(error_of([&] { launch(); }), testing::HasSubstr("Beschädigt oder noch nicht vollständig "
                                                                "kopiert: b.jar"));
}

TEST_F(MakerPackTest, AFileThatIsCalledLikeARecordOfOursIsNoReasonForARepair) {
    // These names belong to the launcher's own records. If the check before a launch took such a
    // listed file for missing, each launch would repair the pack anew.
    for (const char* name : {"torvane_pack.json", "config/.torvane/a"}) {
        site.set_modpack("p", {}, {site.modpack_file(name, "x"), site.modpack_file("a.txt", "a")});
        install();
        EXPECT_FALSE(launch().has_changed) << name;
    }
    // The counterpart: an ordinary file of the same pack that is missing does lead to a repair.
    fs::remove(dir / "a.txt");
    EXPECT_TRUE(launch().has_changed);
}

TEST_F(MakerPackTest, ALaunchReplacesABrokenModOrNamesItAndDeletesNone) {
    site.set_modpack(
        "p", {linked_mod("a", "a.jar"), with(linked_mod("o", "optional.jar"), {{"required", false}})});
    install();
    add_version("m1");
    offered(7, "c.jar");
    // Takes the place of the fixture's launch() in this test and gives the error's text, which is
    // empty on success.
    const auto launch = [&] {
        return error_of(
            [&] { modpacks::check_before_launch(launcher().rooms().modpacks.context, id, {}, {}); });
    };
    put_file(dir / "mods/m1.jar", jar_of("m1"));
    put_file(dir / "mods/c.jar", jar_of("7"));
    // The jars are looked up while they are whole. Once they are emptied their bytes no longer
    // tell where they came from. own.jar is put there afterwards and is on no platform.
    for_profile("get_installed_mods");
    put_file(dir / "mods/own.jar", jar_of("own"));
    put_file(dir / "mods/._own.jar", "a Mac's notes on it, which no loader reads");
    EXPECT_EQ(launch(), "");

    const Names whole = mods();
    // Empties all of them, the optional one and the Mac's notes included. Only own.jar may be
    // named, since the others can be fetched again or aren't read.
    for (const std::string& name : whole) put_file(dir / "mods" / name, "");
    const std::string advice = ". Bitte im Ordner „mods“ ersetzen oder entfernen, sonst fehlen Teile deiner "
                               "Welten.";
    EXPECT_EQ(launch(), "Beschädigt oder noch nicht vollständig kopiert: own.jar" + advice);
    // Even a launch that is refused leaves each file in its place.
    EXPECT_EQ(mods(), whole);
    put_file(dir / "mods/own.jar", jar_of("own"));
    EXPECT_EQ(launch(), "");
    EXPECT_EQ(read_file(dir / "mods/m1.jar"), jar_of("m1"));
    EXPECT_EQ(read_file(dir / "mods/c.jar"), jar_of("7"));

    for (const char* name : {"m1.jar", "a.jar"}) put_file(dir / "mods" / name, "cut off");
    internet.unplug();
    // Without a network nothing can be replaced, so the damaged ones are named, and they too stay
    // in the folder.
    EXPECT_THAT(launch(), testing::HasSubstr("(beschädigt: a.jar, m1.jar)"));
    EXPECT_EQ(mods(), whole);
}

TEST_F(MakerPackTest, ABrokenModTakesNoOtherVersionsPlace) {
    site.set_modpack("p", {});
    install();
    // Both versions carry the same mod id and differ in their bytes, so the launcher can tell that
    // they are one mod.
    const auto mod = [](const std::string& version) {
        return zip_of({{"fabric.mod.json", R"({"id":"m"})"}, {"version", version}});
    };
    for (const char* version : {"m1", "m2"}) {
        modrinth.add_version({.id = version,
                              .project = "m",
                              .filename = std::string(version) + ".jar",
                              .bytes = mod(version)});
    }
    put_file(dir / "mods/m1.jar", mod("m1"));
    for_profile("get_installed_mods");
    put_file(dir / "mods/m1.jar", "");

    // The player has fetched another version himself, and no list has seen it; then one has.
    put_file(dir / "mods/m2.jar", mod("m2"));
    // Bringing m1 back would put two versions of one mod side by side or cost the player his m2.
    // So the launch stops and names m1.jar, whether or not the list has seen m2 yet.
    for (const bool is_known : {false, true}) {
        if (is_known) for_profile("get_installed_mods");
        EXPECT_THAT(
            error_of([&] { modpacks::check_before_launch(launcher().rooms().modpacks.context, id, {}, {}); }),
            testing::HasSubstr("m1.jar"));
        EXPECT_EQ(mods(), (Names{"m1.jar", "m2.jar"}));
        EXPECT_EQ(read_file(dir / "mods/m2.jar"), mod("m2"));
    }
}

TEST_F(MakerPackTest, NamesEachModThatFails) {
    add_version("a1", {needs("", "gone")});
    const Object no_digest{{"fileHash", nullptr}};
    site.set_modpack(
        "p",
        {with(linked_mod("1", "digest.jar"), wrong_digest),
         with(site.modpack_mod("2", "page.jar", "<html>"), no_digest),
         with(linked_mod("3", "x.jar"), {{"fileName", "../x.jar"}}),
         with(linked_mod("4", "none.jar"), {{"fileUrl", nullptr}}),
         with(linked_mod("5", "hand.jar"), {{"fileUrl", "manual-curseforge:-5"}}),
         with(linked_mod("6", "lost.jar"), {{"fileUrl", "manual-curseforge:+42"}}),
         with(linked_mod("7", "local.jar"), with(no_digest, {{"fileUrl", "file://" + on_disk(jar_of("x"))}})),
         platform_mod("modrinth", "a1"), with(platform_mod("modrinth", "8"), {{"sourceId", nullptr}})});
    const Names failed = texts(install(), "failedFiles");
    // The two that fail while the mods are looked up come first, although they stand last in the
    // pack. The others follow in the pack's order.
    const Names beginnings = {
        "mod-8 konnte nicht aufgelöst werden: Modrinth-Version-ID fehlt",
        "a1.jar: Abhängigkeit gone konnte nicht aufgelöst werden: HTTP status client error (404",
        "Hash-Prüfung fehlgeschlagen: digest.jar",
        "Archivprüfung fehlgeschlagen: page.jar ist keine vollständige JAR/ZIP-Datei",
        "Ungültiger Datei-Zielpfad im Modpack.",
        "Keine Download-URL für none.jar",
        "Ungültiger manueller CurseForge-Cache für hand.jar",
        "Manuell importierte Datei lost.jar fehlt: No such file",
        "local.jar konnte nicht heruntergeladen werden: "};
    // An assertion, because the loop below reads the beginnings by the index of the failures.
    ASSERT_EQ(failed.size(), beginnings.size()) << join(failed, "\n");
    for (std::size_t i = 0; i < failed.size(); ++i)
        EXPECT_EQ(failed[i].substr(0, beginnings[i].size()), beginnings[i]);
    // A missing library doesn't keep the mod that needs it from being installed. Nothing else was
    // written or recorded.
    EXPECT_EQ(game_files_below(dir), (Names{"mods/a1.jar", "torvane_pack.json"}));
    EXPECT_EQ(recorded(), Names{"a1.jar"});
}

TEST_F(MakerPackTest, CountsAsCurrentOnlyWhenAllThatIsRequiredHasCome) {
    add_version("a1", {needs("l")});
    add_version("b1", {needs("l")});
    // The library can be found and downloaded, but it is no archive, so it fails for each mod that
    // needs it.
    modrinth.add_version({.id = "l1", .project = "l", .filename = "l1.jar", .bytes = "no archive"});
    const Object optional_a = platform_mod("modrinth", "a1", false);

    // Two failures, the library and the missing mod, but both hang on optional mods, so the pack
    // still counts as current.
    site.set_modpack("p", {optional_a, platform_mod("modrinth", "gone", false)});
    EXPECT_EQ(texts(install(), "failedFiles").size(), 2u);
    EXPECT_TRUE(counts_as_current());

    // In the first round a required mod needs the broken library, in the second the required mod
    // itself can't be found. Either way no packCatalogHash is kept, and so an update stays on
    // offer.
    for (const Object& required : {platform_mod("modrinth", "b1"), platform_mod("modrinth", "gone")}) {
        site.set_modpack("p", {optional_a, required});
        update();
        EXPECT_TRUE(stored("torvane_pack.json").find("packCatalogHash")->is_null());
        EXPECT_FALSE(counts_as_current());
    }
    // Now the required mod exists. The library still fails, but only the optional a1 needs it.
    add_version("gone");
    update();
    EXPECT_TRUE(counts_as_current());
}

TEST_F(MakerPackTest, ARepairBringsBackWhatIsDamagedAndLeavesTheUserHisFiles) {
    const Object no_digest{{"fileHash", nullptr}};
    // changed.jar is replaced by another sound archive, which only its digest gives away. cut.jar
    // has no digest, so there the broken archive has to be noticed.
    const Array first = {linked_mod("1", "changed.jar"), with(linked_mod("2", "cut.jar"), no_digest),
                         linked_mod("3", "off.jar"), linked_mod("4", "sound.jar")};
    const Array files = {site.modpack_file("options.txt", "pack"),
                         with(site.modpack_file("resourcepacks/r.zip", jar_of("r")), no_digest)};
    site.set_modpack("p", first, files);
    install();
    put_file(dir / "mods/changed.jar", jar_of("other"));
    put_file(dir / "mods/cut.jar", "cut");
    put_file(dir / "resourcepacks/r.zip", "cut");
    put_file(dir / "options.txt", "mine");
    put_file(dir / "mods/Sound.jar", "mine");
    fs::rename(dir / "mods/off.jar", dir / "mods/off.jar.disabled");

    Array second = first;
    // The mod gets a name that the user has already given to a file of his own, differing from the
    // old one in case.
    second.back() = linked_mod("4", "Sound.jar"); // another file than sound.jar
    site.set_modpack("p", second, files);
    const Value result = for_profile("repair_torvane_modpack");
    // Four were repaired: changed.jar, cut.jar, r.zip and Sound.jar. The disabled off.jar counts
    // as sound, and options.txt is the file that was kept.
    EXPECT_EQ(*result.find("modsRepaired"), 4);
    EXPECT_EQ(*result.find("customFilesPreserved"), 1);
    // The pack takes the name Sound.jar, and the user's file makes way under a free name, switched
    // off.
    EXPECT_EQ(mods(),
              (Names{"Sound (2).jar.disabled", "Sound.jar", "changed.jar", "cut.jar", "off.jar.disabled"}));
    EXPECT_EQ(read_file(dir / "mods/changed.jar"), jar_of("changed.jar"));
    EXPECT_EQ(read_file(dir / "mods/cut.jar"), jar_of("cut.jar"));
    EXPECT_EQ(read_file(dir / "resourcepacks/r.zip"), jar_of("r"));

    site.set_modpack("p", {});
    update();
    // Sound.jar stays when the pack no longer lists it, because it took the place of a mod of the
    // user's. His own bytes are still in the disabled file.
    EXPECT_EQ(mods(), (Names{"Sound (2).jar.disabled", "Sound.jar"})) << "in the place of his own";
    EXPECT_EQ(read_file(dir / "mods/Sound (2).jar.disabled"), "mine");
    EXPECT_EQ(read_file(dir / "options.txt"), "mine");
}

TEST_F(MakerPackTest, WhatCannotBeBroughtKeepsItsOldFileAndItsLibraries) {
    add_version("l1");
    add_version("a1", {needs("l")});
    site.set_modpack(
        "p", {platform_mod("modrinth-project", "a"), linked_mod("b", "b1.jar"), linked_mod("c", "c.jar")});
    install();

    // A version without files can be found but not downloaded, so a1 has to stay, and with it the
    // library l1 that only a1 needs. b1 stays because its successor has a wrong digest. c.jar is
    // no longer listed and goes.
    modrinth.add_version({.id = "a2", .project = "a", .filename = "a2.jar", .changes = {{"files", Array()}}});
    site.set_modpack("p",
                     {platform_mod("modrinth-project", "a"), with(linked_mod("b", "b2.jar"), wrong_digest)});
    EXPECT_EQ(texts(update(), "failedFiles").size(), 2u);
    EXPECT_EQ(mods(), (Names{"a1.jar", "b1.jar", "l1.jar"}));
    EXPECT_EQ(recorded(), mods());

    // a3 needs no library, so l1 goes together with a1.
    add_version("a3");
    site.set_modpack("p", {platform_mod("modrinth-project", "a"), linked_mod("b", "b2.jar")});
    update();
    EXPECT_EQ(mods(), (Names{"a3.jar", "b2.jar"}));
}

TEST_F(MakerPackTest, APacksWorldIsCompletedUntilItIsThePlayers) {
    const Names world{"saves/Neue Welt/level.dat", "saves/Neue Welt/region/r.0.0.mca"};
    site.set_modpack("p", {},
                     {site.modpack_file(world[0], "the pack's"), site.modpack_file(world[1], "the pack's")});
    install();
    const auto launch = [&] {
        internet.forget_requests();
        modpacks::check_before_launch(launcher().rooms().modpacks.context, id, {}, {});
        return files_below(dir / "saves");
    };
    const Names whole = files_below(dir / "saves");
    // Takes away one file of the world at a time. What is left still has the pack's bytes, so the
    // world counts as the pack's and is completed.
    for (const std::string& path : world) {
        fs::remove(dir / path); // as if the installation had been broken off
        EXPECT_EQ(launch(), whole) << path;
    }
    // The player's own level.dat makes it his world. The region file must not come back, because
    // it would mix the pack's land into his.
    fs::remove_all(dir / "saves");
    put_file(dir / world[0], "his");
    EXPECT_EQ(launch(), Names{"Neue Welt/level.dat"});
    // The pack's details are the one request, so the missing region file didn't even start a
    // repair.
    EXPECT_EQ(internet.requests().size(), 1u) << "there is nothing to repair";
    update();
    EXPECT_EQ(launch(), Names{"Neue Welt/level.dat"});
}

TEST_F(MakerPackTest, WhatABrokenOffUpdateWroteIsStillThePacks) {
    site.set_modpack("p", {linked_mod("a", "a1.jar")});
    install();
    // No folder can be made where a file lies, so the update breaks off after a2.jar has been
    // written.
    put_file(dir / "config", "a file where a folder belongs");
    site.set_modpack("p", {linked_mod("a", "a2.jar")}, {site.modpack_file("config/a.toml", "a")},
                     {{"version", "2"}});
    EXPECT_EQ(update(), "Not a directory (os error 20)");
    EXPECT_EQ(stored("torvane_pack.json").text_at("packVersion"), "1");

    // The record still says version 1 and yet a2.jar has to go: the broken-off update must have
    // left word of it. The loader version is trimmed on its way into the profile.
    site.set_modpack("p", {linked_mod("a", "a3.jar")}, {},
                     {{"version", "3"}, {"mcVersion", "1.21"}, {"loaderVersion", " 0.16 "}});
    EXPECT_EQ(*update().find("customFilesPreserved"), 0);
    EXPECT_EQ(mods(), Names{"a3.jar"});
    EXPECT_EQ(profiles().back().text_at("version") + "/" + profiles().back().text_at("loaderVersion"),
              "1.21/0.16");

    // Nobody answers for the list of Fabric's versions.
    site.set_modpack("p", {}, {}, {{"mcVersion", "1.21"}, {"loaderVersion", nullptr}});
    EXPECT_EQ(for_profile("update_profile_modpack").text_at("profileName"), "Pack p");
    EXPECT_EQ(profiles().back().text_at("loaderVersion"), "0.16");
}

TEST_F(MakerPackTest, AnUpdateOfManyModsWaitsForTheDiskAFewTimes) {
    for (int version = 0; version < 3; ++version) {
        // Each jar keeps its mod id from version to version and changes its name and bytes, so an
        // update replaces all sixty.
        Array listed_mods;
        for (int number = 0; number < 60; ++number) {
            const std::string mod_id = "m" + std::to_string(number),
                              name = mod_id + "-" + std::to_string(version) + ".jar";
            listed_mods.push_back(site.modpack_mod(
                mod_id, name,
                zip_of({{"fabric.mod.json", R"({"id":")" + mod_id + "\"}"}, {"version", name}})));
        }
        site.set_modpack("p", listed_mods, {}, {{"version", std::to_string(version)}});
        if (version == 0) {
            install();
            continue;
        }
        // Counts what the update alone flushes, which works because the launcher runs in the
        // test's own process. One flush for each mod would make at least 60.
        const std::uint64_t before = flush_count;
        update();
        EXPECT_LT(flush_count - before, 20u);
        EXPECT_EQ(mods().size(), 60u);
    }
}

TEST_F(MakerPackTest, FortyMissingFilesComeFromTheArchiveAsFarAsItHasThem) {
    Array files;
    Entries entries;
    for (int i = 0; i < 40; ++i) {
        const std::string path = "config/" + std::to_string(i);
        files.push_back(site.modpack_file(path, path));
        // The archive has no entry for file 0, an old content for file 1, and an entry for file 2
        // written with backslashes. So 38 of the 40 can be used, and files 0 and 1 have to come
        // singly.
        if (i > 0) entries.emplace_back(i == 2 ? ".\\config\\2" : path, i == 1 ? "outdated" : path);
    }
    const auto single_downloads = [&] {
        return internet.requests(PretendedCatalog::content, "/files/*").size();
    };
    const std::string archive = "/api/modpacks/p/archive";
    site.set_modpack("p", {}, files);

    // The archive is asked for first, and without one all forty are downloaded singly.
    install(); // the site has no archive
    EXPECT_EQ(internet.requests(PretendedCatalog::site, archive).size(), 1u);
    EXPECT_EQ(single_downloads(), 40u);

    internet.answer(PretendedCatalog::site, archive, PretendedAnswer{.body = zip_of(entries)});
    internet.forget_requests();
    forget_events();
    // Installs into a second profile, so all forty files are missing again.
    EXPECT_EQ(*install().find("modsInstalled"), 40);
    EXPECT_EQ(single_downloads(), 2u);
    // Compares the contents as well, so the outdated entry for file 1 can't have been taken over.
    for (const std::string& path : files_below(dir / "config"))
        EXPECT_EQ(read_file(dir / "config" / path), "config/" + path);
    const Names told = progress(install_event);
    // Leaves out the three phases before the files. Files from the archive are told in groups and
    // not one by one, which is why the count jumps from 1 to 25.
    EXPECT_EQ(Names(told.begin() + 3, told.end()),
              (Names{"files 0/40 Pack-Archiv wird geladen (40 Dateien) ...", "files 0/40 config/0",
                     "files 1/40 config/0", "files 25/40 config/25", "files 26/40 config/25",
                     "files 39/40 config/39", "files 40/40 config/39", "done 40/40 "}));
    EXPECT_NE(read_file(data_dir / "logs/launcher.log").find("38 von 40 Dateien kamen aus dem Archiv"),
              std::string::npos);
    EXPECT_TRUE(fs::is_empty(data_dir / "imports"));

    // With 39 missing files the archive is no longer asked for, so forty is the least that makes
    // it worth a request.
    for (int i = 1; i < 40; ++i) fs::remove(dir / "config" / std::to_string(i));
    internet.forget_requests();
    update();
    EXPECT_EQ(internet.requests(PretendedCatalog::site, archive).size(), 0u);
}

TEST_F(MakerPackTest, ALaunchTakesAnOlderRecordOfTheProfileToThePacksVersion) {
    site.set_modpack("p", {linked_mod("a", "a.jar")});
    install();
    // The record is changed as by somebody who saves an old state of it, while the files in the
    // folder stay as they are.
    Value older = profiles().back();
    for (const char* member : {"version", "loader"})
        older.get<Object>()->insert_or_assign(member, member == std::string("version") ? "1.19" : "forge");
    run("update_profile", {{"profile", older}});
    internet.forget_requests();
    const Profile checked =
        modpacks::check_before_launch(launcher().rooms().modpacks.context, id, {}, {}).profile;
    EXPECT_EQ(checked.version, "1.20.4");
    EXPECT_EQ(checked.loader, ModLoader::fabric);
    EXPECT_EQ(profiles().back().text_at("version"), "1.20.4");
    // The files already fit, so the launch only corrects the version and loader in the record and
    // downloads nothing.
    EXPECT_EQ(internet.requests().size(), 1u) << "the pack's detail";
}

TEST_F(MakerPackTest, NoUpdateFillsTheListOfProfiles) {
    const Object game{{"loader", "vanilla"}, {"loaderVersion", nullptr}};
    site.set_modpack("p", {}, {}, game);
    install();
    // The game version alone is 1,048,576 characters long. The update is refused before this
    // reaches the profile.
    site.set_modpack("p", {}, {}, with(game, {{"version", "2"}, {"mcVersion", std::string(1 << 20, '1')}}));
    EXPECT_EQ(update(), "Die Angaben des Modpacks sind zu groß.");
    EXPECT_EQ(profiles().back().text_at("version"), "1.20.4");
}

TEST_F(MakerPackTest, AJarAmongTheFilesFollowsThePackUnlessItIsThePlayers) {
    const auto jar = [](const std::string& version) {
        return zip_of({{"fabric.mod.json", R"({"id":"a"})"}, {"version", version}});
    };
    // The jar is listed among the files and not among the mods, so it has no id in the pack that
    // would link its versions.
    const auto publish = [&](const std::string& name, const std::string& version) {
        site.set_modpack("p", {}, {site.modpack_file("mods/" + name, jar(version))}, {{"version", version}});
    };
    publish("a-1.jar", "1");
    install();
    publish("a-2.jar", "2");
    update();
    EXPECT_EQ(mods(), Names{"a-2.jar"});

    // Switching it off is the player's choice: the update neither repairs nor enables it. A new
    // content under the same name then goes into the disabled file.
    fs::rename(dir / "mods/a-2.jar", dir / "mods/a-2.jar.disabled");
    EXPECT_EQ(*update().find("modsRepaired"), 0);
    EXPECT_EQ(mods(), Names{"a-2.jar.disabled"});
    publish("a-2.jar", "3");
    update();
    EXPECT_EQ(mods(), Names{"a-2.jar.disabled"});
    EXPECT_EQ(read_file(dir / "mods/a-2.jar.disabled"), jar("3"));

    fs::rename(dir / "mods/a-2.jar.disabled", dir / "mods/a-2.jar");
    // Now the bytes are neither of this release nor of one before, so the jar is the player's and
    // is kept.
    put_file(dir / "mods/a-2.jar", jar("mine"));
    publish("a-2.jar", "4");
    EXPECT_EQ(*update().find("customFilesPreserved"), 1);
    EXPECT_EQ(read_file(dir / "mods/a-2.jar"), jar("mine"));
}

TEST_F(MakerPackTest, AResourcePackAmongTheFilesReplacesAnotherOfItsProject) {
    for (const std::string version : {"paint-1", "paint-2", "paint-3"})
        modrinth.add_version(
            {.id = version, .project = "paint", .filename = version + ".zip", .bytes = jar_of(version)});
    site.set_modpack("p", {}, {}, {{"version", "1"}});
    install();
    // The player has put the first one there himself. It belongs to the same project as the pack's
    // file, which is how paint-2 comes to replace it.
    put_file(dir / "resourcepacks/paint-1.zip", jar_of("paint-1"));
    for (const std::string version : {"paint-2", "paint-3"}) {
        site.set_modpack("p", {}, {site.modpack_file("resourcepacks/" + version + ".zip", jar_of(version))},
                         {{"version", version}});
        update();
        EXPECT_EQ(files_below(dir / "resourcepacks"), Names{version + ".zip"});
    }
}

TEST_F(MakerPackTest, WhatIsThereNeedNotBeFetchedByHand) {
    offered(7, "c.jar", true, PretendedCurseForge::Address::withheld);
    const auto publish = [&](const std::string& version) {
        site.set_modpack("p", {platform_mod("curseforge", "7"), linked_mod("a", "a-" + version + ".jar")}, {},
                         {{"version", version}});
    };
    publish("1");
    put_file(data_dir / "manual-curseforge/7/c.jar", jar_of("7"));
    install();
    // The file that was fetched by hand is gone, and the platform still withholds it. The jar in
    // the mods folder has to be enough for an update.
    fs::remove_all(data_dir / "manual-curseforge");
    publish("2");
    launch();
    EXPECT_EQ(mods(), (Names{"a-2.jar", "c.jar"}));
    EXPECT_TRUE(counts_as_current());

    // A disabled jar is enough as well, and stays disabled. Only when no copy is left does the
    // launch ask for the download by hand.
    fs::rename(dir / "mods/c.jar", dir / "mods/c.jar.disabled");
    publish("3");
    launch();
    EXPECT_EQ(mods(), (Names{"a-3.jar", "c.jar.disabled"}));
    fs::remove(dir / "mods/c.jar.disabled");
    EXPECT_THAT(error_of([&] { launch(); }),
                testing::HasSubstr(R"(CURSEFORGE_MANUAL_DOWNLOAD:{"fileId":7,)"));
}

TEST_F(MakerPackTest, RepairsOfOneProfileTakeTurns) {
    site.set_modpack("p", {linked_mod("a", "a.jar")});
    install();
    fs::remove(dir / "mods/a.jar");
    // The delay keeps the first repair busy long enough for the second to arrive in the meantime.
    internet.answer(PretendedCatalog::content, "/files/a.jar",
                    PretendedAnswer{.body = jar_of("a.jar"), .delay_milliseconds = 100});
    internet.forget_requests();
    auto other = std::async(std::launch::async, [&] { return update(); });
    const Value mine = update(), his = other.get();
    // One repaired the mod and the other found it sound. If both had worked at once they would
    // report the same number and download the jar twice.
    EXPECT_NE(*mine.find("modsRepaired"), *his.find("modsRepaired"));
    EXPECT_EQ(internet.requests(PretendedCatalog::content, "/files/a.jar").size(), 1u);
}

TEST_F(MakerPackTest, TheQueueReinstallsOnlyThePackThatTheProfileHolds) {
    site.set_modpack("p", {linked_mod("a", "a.jar")});
    site.set_modpack("q", {});
    const std::string plain = create_profile("Ohne");
    // This profile has no record of a pack, and the queue reports the missing file as the error.
    EXPECT_EQ(queue({{"kind", "modpack"}, {"modpackId", "p"}, {"profileId", plain}}).text_at("error"),
              "No such file or directory (os error 2)");
    EXPECT_EQ(queue({{"kind", "modpack"}, {"modpackId", "p"}}).text_at("detail"),
              "Modpack vollständig importiert");
    // By now id belongs to the profile with pack p. Installing q there is refused before anything
    // is changed, so a.jar stays.
    EXPECT_EQ(queue({{"kind", "modpack"}, {"modpackId", "q"}, {"profileId", id}}).text_at("error"),
              "Dieses Profil gehört zu einem anderen Modpack");
    EXPECT_EQ(mods(), Names{"a.jar"});
}

/// Installed for 1.20.4; the site has its next version, which is for 1.21.1.
class MovingPackTest : public MakerPackTest {
protected:
    // The order matters: the profile is installed while release 1 is on offer, and release 2 is
    // published after that. Each test so begins with a pending move to a new game.
    MovingPackTest() {
        publish(1, "1.20.4");
        install();
        publish(2, "1.21.1");
    }
    /// A mod from each platform, and one with a link of its own.
    void publish(std::uint64_t release, const std::string& game_version, const Array& more_mods = {},
                 const Array& files = {}) {
        // The release's number goes into each name and id, so release 2 gives m-2.jar, c-2.jar and
        // l-2.jar. Publishing a release again also brings back the files that fail() has broken.
        const std::string number = std::to_string(release), end = "-" + number + ".jar";
        modrinth.add_version(
            {.id = "m" + number, .project = "m", .filename = "m" + end, .game_versions = {game_version}});
        offered(release, "c" + end);
        // The mod keeps the id m in the pack while its version changes, so the new one is a
        // successor and not another mod.
        Array listed{with(platform_mod("modrinth", "m" + number), {{"id", "m"}}),
                     platform_mod("curseforge", number), linked_mod("l", "l" + end)};
        listed.insert(listed.end(), more_mods.begin(), more_mods.end());
        site.set_modpack("p", listed, files,
                         {{"version", number}, {"mcVersion", game_version}, {"loaderVersion", "0.15.7"}});
    }
    /// Its host answers, but doesn't send it.
    void fail(const std::string& name, int status) {
        // HEAD succeeds, so a check beforehand whether the file can be had passes, and the failure
        // comes in the middle of the move.
        internet.answer(site.content, "/files/" + name, [status](const PretendedRequest& request) {
            return PretendedAnswer{.status = request.method == "HEAD" ? 200 : status};
        });
    }
    std::string game_version() { return profiles().back().text_at("version"); }
    std::string failure_of_launch() {
        return error_of([&] { launch(); });
    }

    const Names before{"c-1.jar", "l-1.jar", "m-1.jar"}, after{"c-2.jar", "l-2.jar", "m-2.jar"};
    const std::string not_repaired = "Modpack konnte nicht repariert werden: ";
};

TEST_F(MovingPackTest, StaysAsItIsUntilAllItsServicesAnswer) {
    const std::string hosts[] = {modrinth.api, modrinth.cdn, curseforge.api, curseforge.cdn, site.content};
    // With any one of the five down, the launch goes on with the old release and raises no error.
    // The update command reports what is wrong. Neither changes a file or the profile's version.
    for (const std::string& host : hosts) {
        internet.break_down(host, 503);
        EXPECT_FALSE(launch().has_changed) << host;
        EXPECT_THAT(json::write_compact_json(update()), testing::HasSubstr("503 Service Unavailable"));
        EXPECT_EQ(game_version(), "1.20.4") << host;
        EXPECT_EQ(mods(), before) << host;
    }
    internet.break_down("", 0);
    EXPECT_TRUE(launch().has_changed);
    EXPECT_EQ(game_version(), "1.21.1");
    EXPECT_EQ(mods(), after);

    // After the move another launch asks for the pack's details and nothing more.
    internet.forget_requests();
    EXPECT_FALSE(launch().has_changed);
    EXPECT_EQ(internet.requests().size(), 1u) << "the pack's detail";
}

TEST_F(MovingPackTest, StaysAsItIsAsLongAsANeededModCannotBeHad) {
    // This mod itself can be had, but the version that it needs can't.
    modrinth.add_version({.id = "n", .project = "n", .filename = "n.jar", .dependencies = {needs("gone")}});
    const Value state = stored("torvane_pack.json");
    // A missing version, an unknown file and a missing library each hold the whole move back. The
    // stored record has to stay the same as well, not just the folder.
    for (const Object& lacking : {platform_mod("modrinth", "gone"), platform_mod("curseforge", "404"),
                                  platform_mod("modrinth", "n")}) {
        publish(2, "1.21.1", {lacking});
        EXPECT_FALSE(launch().has_changed);
        EXPECT_THAT(json::write_compact_json(update()),
                    testing::HasSubstr(lacking.at("sourceId").get<std::string>()->c_str()));
        EXPECT_EQ(game_version(), "1.20.4");
        EXPECT_EQ(mods(), before);
        EXPECT_EQ(stored("torvane_pack.json"), state);
    }
    // A withheld file is something that the player can fetch himself, so here the launch stops and
    // says so instead of playing the old release.
    offered(9, "w.jar", true, PretendedCurseForge::Address::withheld);
    publish(2, "1.21.1", {platform_mod("curseforge", "9")});
    EXPECT_THAT(failure_of_launch(), testing::StartsWith(not_repaired + "CURSEFORGE_MANUAL_DOWNLOAD:"));
    EXPECT_EQ(game_version(), "1.20.4");
    EXPECT_EQ(stored("torvane_pack.json"), state);
}

TEST_F(MovingPackTest, ALibraryThatThereIsOnlyForAnotherLoaderHoldsNothingUp) {
    // The library has a version for the new game but only for Forge, while the profile uses
    // Fabric. That is reported as a failure and still lets the pack move and count as current.
    modrinth.add_version(
        {.id = "q1", .project = "q", .filename = "q.jar", .game_versions = {"1.21.1"}, .loaders = {"forge"}});
    modrinth.add_version({.id = "n", .project = "n", .filename = "n.jar", .dependencies = {needs("q")}});
    publish(2, "1.21.1", {platform_mod("modrinth", "n")});
    EXPECT_TRUE(launch().has_changed);
    EXPECT_EQ(game_version(), "1.21.1");
    EXPECT_EQ(mods(), (Names{"c-2.jar", "l-2.jar", "m-2.jar", "n.jar"}));
    EXPECT_THAT(texts(update(), "failedFiles"), testing::ElementsAre(testing::HasSubstr("Abhängigkeit q ")));
    EXPECT_TRUE(counts_as_current());
}

TEST_F(MovingPackTest, GetsItsNewGameWhenAllThatItNeedsHasCome) {
    const auto publish_next = [&] {
        publish(2, "1.21.1", {}, {site.modpack_file("mods/f.jar", jar_of("f"))});
    };
    // One is a mod with a link, the other a jar among the pack's files, whose address has its
    // slash encoded.
    const std::string held_up[] = {"l-2.jar", "mods%2Ff.jar"};
    for (const std::string& name : held_up) {
        publish_next();
        fail(name, 503);
        EXPECT_THAT(failure_of_launch(),
                    testing::AllOf(testing::StartsWith(not_repaired), testing::HasSubstr("(503")));
        // The profile keeps the old game version until all that is required has come, although
        // jars of the new release may already be in the folder.
        EXPECT_EQ(game_version(), "1.20.4") << name;

        // Now its mods fit no game, whatever the record lists.
        internet.break_down(site.site, 503);
        // Otherwise a site that is down doesn't stop a launch when no file is missing. Here the
        // folder is half moved, so it has to.
        EXPECT_THAT(failure_of_launch(), testing::StartsWith(not_repaired + "Modpack-API"));
        internet.break_down(modrinth.api, 503);
        EXPECT_THAT(failure_of_launch(), testing::StartsWith(not_repaired));
        internet.break_down("", 0);
    }
    publish_next();
    internet.forget_requests();
    EXPECT_TRUE(launch().has_changed);
    EXPECT_EQ(game_version(), "1.21.1");
    EXPECT_EQ(mods(), (Names{"c-2.jar", "f.jar", "l-2.jar", "m-2.jar"}));
    // The jar came in the second round, where only f.jar failed. What an attempt has brought is
    // used by the next one.
    EXPECT_EQ(internet.requests(site.content, "/files/l-2.jar").size(), 0u) << "it has come before";
    EXPECT_FALSE(launch().has_changed);
}

TEST_F(MovingPackTest, ADiskThatTakesNoModHoldsItUp) {
    // A folder with something in it lies where the jar has to go, so the download can't be stored.
    // This is treated like a mod that didn't come: the version stays and the next launch goes on.
    put_file(dir / "mods/l-2.jar/in the way", "");
    EXPECT_THAT(failure_of_launch(),
                testing::StartsWith(not_repaired + "l-2.jar konnte nicht gespeichert werden: "));
    EXPECT_EQ(game_version(), "1.20.4");
    fs::remove_all(dir / "mods/l-2.jar");
    EXPECT_TRUE(launch().has_changed);
    EXPECT_EQ(mods(), after);
}

TEST_F(MovingPackTest, AnOptionalModOfADeadHostHoldsNothingUp) {
    // Breaks the link of one optional mod, whose host none of the required ones uses.
    internet.answer("gone.example.net", "*", PretendedAnswer{.status = 503});
    publish(2, "1.21.1",
            {with(linked_mod("d", "d.jar"),
                  {{"fileUrl", "https://gone.example.net/d.jar"}, {"required", false}})});
    EXPECT_TRUE(launch().has_changed);
    EXPECT_EQ(mods(), after);
}

TEST_F(MovingPackTest, WhatIsOptionalAndFailsIsTriedOnceMoreAtTheNextLaunch) {
    const auto publish_with_optional = [&](std::uint64_t release, const std::string& game_version) {
        const std::string end = "-" + std::to_string(release) + ".jar";
        // Adds one optional mod and one optional jar among the files, so a full release has five
        // jars.
        publish(release, game_version, {with(linked_mod("o", "o" + end), {{"required", false}})},
                {with(site.modpack_file("mods/f" + end, jar_of("f" + end)), {{"required", false}})});
    };
    publish_with_optional(1, "1.20.4");
    update();
    for (const std::string name : {"o-2.jar", "mods%2Ff-2.jar"}) {
        publish_with_optional(2, "1.21.1");
        fail(name, 503);
        EXPECT_TRUE(launch().has_changed);
        // The three required jars and the optional one that came. The old version of the other was
        // made for the old game and is deleted.
        EXPECT_EQ(mods().size(), 4u) << "the old one fits no more";
        publish_with_optional(2, "1.21.1");
        EXPECT_TRUE(launch().has_changed);
        EXPECT_EQ(mods(), (Names{"c-2.jar", "f-2.jar", "l-2.jar", "m-2.jar", "o-2.jar"}));
        EXPECT_FALSE(launch().has_changed);
        // Takes the pack back to the old game, so that the second name starts from the same state.
        publish_with_optional(1, "1.20.4");
        update();
    }
    publish_with_optional(2, "1.21.1");
    fail("o-2.jar", 404);
    // The first launch makes the move, the second tries the optional mod again, and the third
    // leaves it alone. Without that limit each launch would count as a repair.
    for (const bool is_tried : {true, true, false}) EXPECT_EQ(launch().has_changed, is_tried);
}

TEST_F(MovingPackTest, WhatIsRefusedStaysInItsOldVersionOnlyWhenItIsRequired) {
    const auto optional = [&](const std::string& mod, const std::string& version) {
        return with(platform_mod("modrinth", version, false), {{"id", mod}});
    };
    add_version("a1", {needs("b")});
    add_version("b1");
    add_version("o1");
    add_version("o2");
    publish(1, "1.20.4", {optional("a", "a1"), optional("o", "o1")});
    update();
    EXPECT_EQ(mods(), (Names{"a1.jar", "b1.jar", "c-1.jar", "l-1.jar", "m-1.jar", "o1.jar"}));

    // Its source names a version that doesn't exist, but it has a link of its own, which is enough
    // to install it.
    const Object hosted_by_the_maker =
        with(linked_mod("h", "h.jar"), {{"source", "modrinth"}, {"sourceId", "gone"}});
    // In the new release a can't be found, and o2 and l-2.jar are answered with 404.
    publish(2, "1.21.1", {optional("a", "gone"), optional("o", "o2"), hosted_by_the_maker});
    internet.answer(modrinth.cdn, "/data/o2", PretendedAnswer{.status = 404});
    fail("l-2.jar", 404);
    EXPECT_TRUE(launch().has_changed);
    EXPECT_EQ(game_version(), "1.21.1");
    // The optional ones lose their old versions, and b1.jar goes with the a1 that needed it. The
    // required l has no successor either, so l-1.jar stays.
    EXPECT_EQ(mods(), (Names{"c-2.jar", "h.jar", "l-1.jar", "m-2.jar"}));
}

TEST_F(MovingPackTest, NeedsItsServicesForARepairOnlyWhenTheGameChanges) {
    // The missing jar makes this launch a repair, so it can't fall back on the old release. Moving
    // to the new game would need Modrinth's answer, and so the launch fails.
    fs::remove(dir / "mods/l-1.jar");
    internet.break_down(modrinth.api, 503);
    EXPECT_THAT(failure_of_launch(), testing::StartsWith(not_repaired + "HTTP status server error (503"));
    EXPECT_EQ(game_version(), "1.20.4");

    // Release 3 is for the game that the profile already has. Then m-1.jar can stay while the
    // other two are updated, and Modrinth isn't needed.
    publish(3, "1.20.4");
    EXPECT_EQ(failure_of_launch(), "");
    EXPECT_EQ(mods(), (Names{"c-3.jar", "l-3.jar", "m-1.jar"}));
}

TEST_F(MovingPackTest, ARefusalIsAnAnswerAndSilenceIsNone) {
    // A delay of about 17 minutes stands for a host that takes the request and says nothing, so
    // only the launcher's own limit can end the wait.
    internet.answer(modrinth.cdn, "/data/m2", PretendedAnswer{.delay_milliseconds = 1'000'000});
    const auto begin = std::chrono::steady_clock::now();
    // The folder is whole, so silence merely puts the move off. After l-1.jar is deleted, the same
    // silence makes the launch fail.
    EXPECT_FALSE(launch().has_changed);
    fs::remove(dir / "mods/l-1.jar");
    EXPECT_EQ(failure_of_launch(), not_repaired + "Modrinth antwortet nicht");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(25)) << "five for each";
    EXPECT_EQ(mods(), (Names{"c-1.jar", "m-1.jar"}));

    internet.break_down(modrinth.api, 429);
    // The service now refuses for being asked too often, and the clock is hurried through the
    // waits between the tries.
    const std::jthread time = modrinth.hurry(clock());
    EXPECT_THAT(failure_of_launch(), testing::StartsWith(not_repaired + "m konnte nicht aufgelöst werden: "));
    EXPECT_EQ(mods(), (Names{"c-1.jar", "m-1.jar"}));
}

TEST_F(MovingPackTest, NoProfileStartsAnOlderGameWithTheModsOfTheNewOne) {
    const Value older = profiles().back();
    // Both profiles use one game folder, so a move by the first changes the mods under the second,
    // whose record still has the old version.
    const std::string first = id, second = create_profile("Daneben", {{"loader", "fabric"},
                                                                      {"loaderVersion", "0.15.7"},
                                                                      {"gameDir", dir.native()}});
    launch();
    // Writes the old version back into the first profile after the move. Now both records say
    // 1.20.4 while the folder holds the mods for 1.21.1.
    run("update_profile", {{"profile", older}}); // by a page that has read it before
    const auto version_of = [&] {
        // Looks the profile up by its id, because the newest in the list is the second one.
        return launcher().rooms().modpacks.context.profiles.find_profile(id).version;
    };
    for (const std::string& profile : {first, second}) {
        id = profile;
        // Without the site the right game can't be known, and the launch is refused. The same
        // holds for a next release that can't be completed: the folder no longer fits the old
        // game, so there is nothing to fall back on.
        internet.break_down(site.site, 503);
        EXPECT_THAT(failure_of_launch(), testing::StartsWith(not_repaired + "Modpack-API"));
        internet.break_down("", 0);
        publish(3, "1.21.2", {platform_mod("modrinth", "gone")});
        EXPECT_THAT(failure_of_launch(), testing::StartsWith(not_repaired + "mod-gone"));
        EXPECT_EQ(version_of(), "1.20.4");
        EXPECT_EQ(mods(), after);

        // The release that the folder already holds is on offer again, so the launch only has to
        // correct the version.
        publish(2, "1.21.1");
        internet.forget_requests();
        EXPECT_TRUE(launch().has_changed);
        EXPECT_EQ(internet.requests().size(), 1u) << "its mods are all there, so Play waits for no platform";
        EXPECT_EQ(version_of(), "1.21.1");
        EXPECT_EQ(mods(), after);
    }
}

TEST_F(MovingPackTest, AProfileGetsThePacksGameBackAlsoWhenAModIsNoLongerOffered) {
    Value older = profiles().back();
    // The record names a game that the folder's mods aren't for, and the pack on offer is the one
    // that was installed.
    older["version"] = "1.19";
    run("update_profile", {{"profile", older}});
    publish(1, "1.20.4");
    // The mod's jar is still in the folder. If the launch asked Modrinth about it before
    // correcting the version, it would fail.
    modrinth.withdraw("m");
    EXPECT_TRUE(launch().has_changed);
    EXPECT_EQ(game_version(), "1.20.4");
    EXPECT_EQ(mods(), before);
}

TEST_F(MovingPackTest, WhatStandsForAModOfThePlayersStaysHisInTheNewGame) {
    for (const std::string version : {"x-1", "x-2"})
        modrinth.add_version(
            {.id = version, .project = "x", .filename = version + ".jar", .bytes = jar_of(version)});
    put_file(dir / "mods/x-1.jar", jar_of("x-1"));
    const Object in_the_same_folder{
        {"loader", "fabric"}, {"loaderVersion", "0.15.7"}, {"gameDir", dir.native()}};
    const std::string other = create_profile("Daneben", in_the_same_folder);
    for_profile("get_installed_mods");
    // The pack brings the next version of a mod that the player already had, so x-2.jar takes the
    // place of his x-1.jar.
    publish(2, "1.21.1", {platform_mod("modrinth", "x-2")});
    launch();
    EXPECT_EQ(mods(), (Names{"c-2.jar", "l-2.jar", "m-2.jar", "x-2.jar"}));
    modpacks::check_before_launch(launcher().rooms().modpacks.context, other, {}, {}); // follows it
    // Release 3 no longer lists x. A jar that was just the pack's would be deleted, but this one
    // replaced the player's and stays. That has to outlast both the move to the new game and the
    // check of the other profile in the same folder.
    publish(3, "1.21.1");
    launch();
    EXPECT_EQ(mods(), (Names{"c-3.jar", "l-3.jar", "m-3.jar", "x-2.jar"}));
}

} // namespace
