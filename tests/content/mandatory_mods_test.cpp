// The mods that the maker demands of every modded profile.
#include "app/rooms.h"
#include "content/content_fixture.h"
#include "core/archive/archive.h"

namespace {

// Brings a profile's mods folder in line with the catalog's list and checks the number of files
// written, the files left and the recorded names of the required ones. A test syncs once, lets a
// service, the clock, the player or the profile change something, and syncs again. What the second
// run replaces, keeps or removes depends on who put a file there, on whether a question failed or
// was answered, and on whether the profile is still for the same game. The mods folder and the
// launcher's records carry that state from one call to the next.
class MandatoryModsTest : public ContentTest {
protected:
    /// The number of files that were written.
    std::string sync(const Array& list) {
        // The new list replaces the one before, so a test withdraws a mod by leaving it out of the
        // next call.
        catalog.set_mandatory_mods(list);
        return text(ask("inject_mandatory_mods"));
    }
    Object file(const std::string& name, const Object& changes = {}) {
        // The catalog is given jar_of(name) as the content, and the changes are laid over the
        // finished entry. So a test can state a wrong hash or another filename without altering
        // the bytes.
        Object entry = catalog.mandatory_file(name, jar_of(name));
        for (const auto& [key, value] : changes) entry[key] = value;
        return entry;
    }
    static Object project(const std::string& id) { return {{"modrinthProjectId", id}}; }
    // Sorted, so that a comparison doesn't depend on the order in which the names were recorded.
    Names required() const {
        Names names = json::read_record_text<Names>(read_file(required_list()));
        std::ranges::sort(names);
        return names;
    }
};

TEST_F(MandatoryModsTest, AreFetchedOnceRepairedAndReplaced) {
    modrinth.add_version({.id = "V1", .project = "alpha", .filename = "a-1.jar"});
    modrinth.add_version({.id = "beta", .project = "alpha", .filename = "a-beta.jar", .type = "beta"});
    put_file(dir / "mods/own.jar");
    const Array list{project("alpha"), file("core.jar"), file("extra.jar", {{"required", false}})};
    // Three files come: the release V1 and not the beta, core.jar and extra.jar. The last is
    // merely offered, so it is written but not recorded as required.
    EXPECT_EQ(sync(list), "3");
    EXPECT_EQ(required(), (Names{"a-1.jar", "core.jar"}));
    const PretendedRequest question =
        internet.requests(PretendedCatalog::content, "/api/mandatory-mods").at(0);
    EXPECT_EQ(question.path, "/api/mandatory-mods?mc_version=1.20.4&loader=fabric");
    EXPECT_EQ(sync(list), "0");

    // The name is still right and the content is not, so a sync has to look at more than whether
    // the file exists.
    put_file(dir / "mods/core.jar", "damaged");
    EXPECT_EQ(sync(list), "1");
    EXPECT_EQ(read_file(dir / "mods/core.jar"), jar_of("core.jar"));

    modrinth.add_version({.id = "V2", .project = "alpha", .filename = "a-2.jar"});
    // Now alpha alone is demanded: V2 replaces a-1.jar, and core.jar is removed. extra.jar was an
    // offer and own.jar is the player's, so both remain.
    EXPECT_EQ(sync({project("alpha")}), "1");
    EXPECT_EQ(mods(), (Names{"a-2.jar", "extra.jar", "own.jar"}));
    EXPECT_EQ(required(), Names{"a-2.jar"});
}

TEST_F(MandatoryModsTest, OneThatCannotBeHadKeepsItsFileWhileTheOthersAreReplaced) {
    for (const std::string name : {"lookup", "download", "works"})
        modrinth.add_version({.id = name + "1", .project = name, .filename = name + "-1.jar"});
    Array list{project("lookup"), project("download"), project("works"),
               file("link-1.jar", {{"name", "Link"}})};
    ASSERT_EQ(sync(list), "4");

    // Three entries fail in different ways: a lookup with status 500, a download with a wrong
    // SHA-512 and link-2.jar with a wrong SHA-256. works succeeds under an unrelated filename, so
    // its old file must be found through the project.
    internet.answer(PretendedModrinth::api, "/v2/project/lookup/*", PretendedAnswer{.status = 500});
    modrinth.add_version({.id = "download2",
                          .project = "download",
                          .filename = "download-2.jar",
                          .file_changes = wrong_sha512()});
    modrinth.add_version({.id = "works2", .project = "works", .filename = "renamed.jar"});
    list.back() = file("link-2.jar", {{"name", "Link"}, {"sha256", std::string(64, '0')}});
    const Names expected{"download-1.jar", "link-1.jar", "lookup-1.jar", "renamed.jar"};
    // The first run writes renamed.jar alone. The second finds it in place and writes nothing, and
    // the three that failed keep their old files and stay required.
    for (const char* written : {"1", "0"}) {
        EXPECT_EQ(sync(list), written);
        EXPECT_EQ(mods(), expected);
        EXPECT_EQ(required(), expected);
    }

    // That no version fits is an answer, and no failure.
    internet.answer(PretendedModrinth::api, "/v2/project/lookup/*", PretendedAnswer{.body = "[]"});
    // The empty list says that nothing fits, so lookup-1.jar goes. The status 500 before said
    // nothing and had to leave it.
    EXPECT_EQ(sync(list), "0");
    EXPECT_EQ(mods(), (Names{"download-1.jar", "link-1.jar", "renamed.jar"}));
    EXPECT_EQ(required(), mods());
}

TEST_F(MandatoryModsTest, ASilentModrinthIsWaitedForOnlyBriefly) {
    modrinth.add_version({.id = "V1", .project = "alpha", .filename = "a-1.jar"});
    ASSERT_EQ(sync({project("alpha")}), "1");
    internet.forget_requests();
    internet.answer(PretendedModrinth::api, "/v2/*", PretendedAnswer{.delay_milliseconds = 1'000'000});
    const std::jthread time([&] {
        EXPECT_TRUE(eventually([&] { return !internet.requests(PretendedModrinth::api).empty(); }));
        clock().advance(std::chrono::seconds(15));
    });
    // After 15 seconds the lookup is given up. a-1.jar stays as it is, and core.jar, which doesn't
    // need Modrinth, is still fetched.
    EXPECT_EQ(sync({project("alpha"), file("core.jar")}), "1");
    EXPECT_EQ(mods(), (Names{"a-1.jar", "core.jar"}));
}

TEST_F(MandatoryModsTest, ASilentHostIsAskedBrieflyBeforeAnythingIsFetchedAndThenLeftAlone) {
    ASSERT_EQ(sync({file("core.jar", {{"name", "Core"}})}), "1");
    internet.answer("silent.example.net", "*", PretendedAnswer{.delay_milliseconds = 1'000'000});
    // The name Core ties core-2.jar to the installed core.jar. Two entries share the silent host,
    // while more.jar comes from the catalog.
    const Array list{
        file("core-2.jar", {{"name", "Core"}, {"downloadUrl", "https://silent.example.net/core-2.jar"}}),
        file("fast.jar", {{"name", "Fast"}, {"downloadUrl", "https://silent.example.net/fast.jar"}}),
        file("more.jar")};
    {
        // The clock is advanced once, by 15 seconds, which has to do for both files of the host.
        // The one file written is more.jar, and core.jar stays because its successor hasn't come.
        const std::jthread time([&] {
            EXPECT_TRUE(eventually([&] { return !internet.requests("silent.example.net").empty(); }));
            clock().advance(std::chrono::seconds(15));
        });
        EXPECT_EQ(sync(list), "1");
    }
    // The host is still being left alone, so this run sends it nothing and the count of requests
    // stays at 1.
    EXPECT_EQ(sync(list), "0");
    EXPECT_EQ(mods(), (Names{"core.jar", "more.jar"}));
    EXPECT_EQ(internet.requests("silent.example.net").size(), 1u);

    for (const std::string name : {"core-2.jar", "fast.jar"})
        internet.answer("silent.example.net", "/" + name, PretendedAnswer{.body = jar_of(name)});
    // After five minutes the host is tried again. Both files come, and core-2.jar takes the place
    // of core.jar.
    clock().advance(std::chrono::minutes(5));
    EXPECT_EQ(sync(list), "2");
    EXPECT_EQ(mods(), (Names{"core-2.jar", "fast.jar", "more.jar"}));
}

TEST_F(MandatoryModsTest, AFileOfTheUsersThatAppearsWhileItsNamesakeDoesNotComeStaysHis) {
    ASSERT_EQ(sync({file("core.jar")}), "1");
    const Array list{file("lost.jar")};
    PretendedService service(internet);
    // The handler runs in the middle of the sync, when the record must still name core.jar alone.
    // Had lost.jar been entered ahead of its download, the player's file of that name would pass
    // for the maker's and be removed by the next sync.
    service.answer(PretendedCatalog::content, "/files/lost.jar", [&](const PretendedRequest&) {
        EXPECT_EQ(required(), Names{"core.jar"});
        put_file(dir / "mods/lost.jar", "mine");
        return PretendedAnswer{.status = 404};
    });
    EXPECT_EQ(sync(list), "0");
    EXPECT_EQ(required(), Names{"core.jar"}) << "though nothing has come";
    EXPECT_EQ(sync({file("next.jar")}), "1");
    EXPECT_EQ(mods(), (Names{"lost.jar", "next.jar"}));
    EXPECT_EQ(required(), Names{"next.jar"});
}

TEST_F(MandatoryModsTest, FilesWhoseOwnersWereNeverNotedStayOnlyForOneThatFailed) {
    for (const char* name : {"silent-1.jar", "works-1.jar"}) put_file(dir / "mods" / name);
    // Bare names don't tell which entry a file came from. silent has no version at the service and
    // fails, so silent-1.jar is kept; works succeeds, and works-1.jar gives way to works-2.jar.
    put_file(required_list(), R"(["silent-1.jar","works-1.jar"])");
    modrinth.add_version({.id = "W2", .project = "works", .filename = "works-2.jar"});
    EXPECT_EQ(sync({project("silent"), project("works")}), "1");
    EXPECT_EQ(mods(), (Names{"silent-1.jar", "works-2.jar"}));
    EXPECT_EQ(required(), mods());
}

TEST_F(MandatoryModsTest, AnUnreadableListChangesNothingAndAnEmptyOneLeavesTheFilesToThePlayer) {
    put_file(dir / "mods/mine.jar", jar_of("mine.jar"));
    // mine.jar already has the demanded bytes, so only core.jar is written. Both become required,
    // but it is remembered that mine.jar was there first.
    ASSERT_EQ(sync({file("core.jar"), file("mine.jar")}), "1");
    const PretendedAnswer answers[] = {
        {.body = R"({"mods":null})"}, {.body = "<html>"}, {.body = ""}, {.status = 500}, {.status = 429}};
    for (const PretendedAnswer& answer : answers) {
        internet.answer(PretendedCatalog::content, "/api/mandatory-mods", answer);
        EXPECT_EQ(text(ask("inject_mandatory_mods")), "0") << answer.status << answer.body;
        EXPECT_EQ(mods(), (Names{"core.jar", "mine.jar"}));
        EXPECT_EQ(required(), (Names{"core.jar", "mine.jar"}));
    }
    // An empty list is a valid answer, unlike the five before it. Nothing is required any more,
    // the files stay, and core.jar may be switched off.
    EXPECT_EQ(sync({}), "0");
    EXPECT_EQ(mods(), (Names{"core.jar", "mine.jar"}));
    EXPECT_EQ(required(), Names{});
    ask("toggle_mod", {{"filename", "core.jar"}});
    EXPECT_EQ(mods(), (Names{"core.jar.disabled", "mine.jar"})) << "it may crash his game";

    // Demanded again, it is the maker's as before, and the player's stays his.
    EXPECT_EQ(sync({file("core.jar"), file("mine.jar")}), "1");
    // core.jar goes because the maker brought it; mine.jar stays.
    EXPECT_EQ(sync({file("next.jar")}), "1");
    EXPECT_EQ(mods(), (Names{"mine.jar", "next.jar"}));
}

TEST_F(MandatoryModsTest, ANewProfileIsThereBeforeASilentServiceGivesUp) {
    // This measures real time, since the test doesn't advance the launcher's clock: creating the
    // profile itself mustn't wait for the list.
    const auto begin = std::chrono::steady_clock::now();
    internet.answer(PretendedCatalog::content, "/api/mandatory-mods",
                    PretendedAnswer{.delay_milliseconds = 1'000'000});
    const Value created =
        run("create_profile", {{"name", "Neu"}, {"version", "1.20.4"}, {"loader", "fabric"}});
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(20)) << "it would take 45";
    Rooms& rooms = launcher().rooms();
    EXPECT_FALSE(
        rooms.content.mandatory_mods.has_had_answer(rooms.profiles.store.find_profile(created.text_at("id"))))
        << "the first launch waits for the list";
}

// A launch waits for one that it has never had.
TEST_F(MandatoryModsTest, AnEmptyListIsAnAnswerForItsGameAndAFailureIsNone) {
    const auto has_had_answer = [&] {
        Rooms& rooms = launcher().rooms();
        return rooms.content.mandatory_mods.has_had_answer(rooms.profiles.store.find_profile(id));
    };
    internet.answer(PretendedCatalog::content, "/api/mandatory-mods", PretendedAnswer{.body = "no list"});
    ask("inject_mandatory_mods");
    EXPECT_FALSE(has_had_answer());
    EXPECT_EQ(sync({}), "0");
    EXPECT_TRUE(has_had_answer());
    // The answer was for 1.20.4. With another game version the profile counts as one that has had
    // none.
    launcher().rooms().profiles.store.change(
        [&](ProfileStore& store) { store.find(id)->version = "1.20.1"; });
    EXPECT_FALSE(has_had_answer());
}

TEST_F(MandatoryModsTest, AnOfferedModIsUpdatedAndGoesWithItsGame) {
    // The versions differ in filename and bytes; what they share is the id in fabric.mod.json. The
    // entry named version gives each its own hash.
    const auto jar = [](const std::string& version) {
        return zip_of({{"fabric.mod.json", R"({"id":"map"})"}, {"version", version}});
    };
    const auto entry = [&](const std::string& version, bool is_required) {
        Object described = catalog.mandatory_file("map-" + version + ".jar", jar(version));
        described["required"] = is_required;
        return described;
    };
    // The mod goes from offered to required and back to offered. Each new file takes the place of
    // the one before.
    EXPECT_EQ(sync({entry("1", false)}), "1");
    EXPECT_EQ(sync({entry("2", false)}), "1");
    EXPECT_EQ(mods(), Names{"map-2.jar"});
    EXPECT_EQ(sync({entry("3", true)}), "1");
    EXPECT_EQ(mods(), Names{"map-3.jar"});
    EXPECT_EQ(required(), Names{"map-3.jar"});
    EXPECT_EQ(sync({entry("4", false), file("core.jar")}), "2");
    EXPECT_EQ(mods(), (Names{"core.jar", "map-4.jar"}));

    Value profile = run("get_profiles").get<Array>()->front().get<Array>()->back();
    // A change of the game removes more than a withdrawal does: map-4.jar was merely offered and
    // goes as well.
    profile["version"] = "1.21";
    run("update_profile", {{"profile", profile}});
    EXPECT_EQ(sync({file("other.jar")}), "1");
    EXPECT_EQ(mods(), Names{"other.jar"});
}

TEST_F(MandatoryModsTest, OneThatIsOnlyOfferedFromNowOnStaysTheMakers) {
    const auto map = [&](const std::string& version, bool is_required) {
        const std::string jar = zip_of({{"fabric.mod.json", R"({"id":"map"})"}, {"version", version}});
        Object described = catalog.mandatory_file("map-" + version + ".jar", jar);
        described["required"] = is_required;
        return described;
    };
    EXPECT_EQ(sync({map("1", true), file("core.jar")}), "2");
    // Becoming an offer writes nothing and mustn't hand the file over to the player. So version 2
    // still replaces it, and once it has been demanded again and dropped, it is removed.
    EXPECT_EQ(sync({map("1", false), file("core.jar")}), "0");
    EXPECT_EQ(sync({map("2", false), file("core.jar")}), "1");
    EXPECT_EQ(mods(), (Names{"core.jar", "map-2.jar"}));
    // Demanded again, and no longer.
    EXPECT_EQ(sync({map("2", true), file("core.jar")}), "0");
    EXPECT_EQ(sync({file("core.jar")}), "0");
    EXPECT_EQ(mods(), Names{"core.jar"});
}

TEST_F(MandatoryModsTest, WhatThePlayerHadBeforeIsHisInItsNextVersionToo) {
    const auto jar = [](const std::string& version) {
        return zip_of({{"fabric.mod.json", R"({"id":"map"})"}, {"version", version}});
    };
    put_file(dir / "mods/map-1.jar", jar("1"));
    // The player's jar equals the demanded one, so nothing is written, but it is remembered as
    // his. That passes on to map-2.jar, which is why the export packs it and the withdrawal leaves
    // it.
    EXPECT_EQ(sync({catalog.mandatory_file("map-1.jar", jar("1"))}), "0");
    EXPECT_EQ(sync({catalog.mandatory_file("map-2.jar", jar("2"))}), "1");
    EXPECT_EQ(mods(), Names{"map-2.jar"});
    EXPECT_EQ(required(), Names{"map-2.jar"});
    const fs::path zip = folder / "backup.trvp";
    run("export_profile_cmd", {{"profileId", id}, {"outputPath", zip.string()}, {"options", Object{}}});
    EXPECT_TRUE(ArchiveReader(zip).find("mods/map-2.jar"));
    EXPECT_EQ(sync({file("next.jar")}), "1");
    EXPECT_EQ(mods(), (Names{"map-2.jar", "next.jar"}));
}

TEST_F(MandatoryModsTest, AnotherVersionCountsAsThereUnlessItIsSwitchedOff) {
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a-1.jar"});
    place_modrinth({.id = "B1", .project = "beta", .filename = "b-1.jar.disabled"});
    modrinth.add_version({.id = "V2", .project = "alpha", .filename = "a-2.jar"});
    modrinth.add_version({.id = "B2", .project = "beta", .filename = "b-2.jar"});
    Object offered = project("beta");
    offered["required"] = false;
    // V1 is switched on, so alpha counts as there although V2 is newer. beta is switched off,
    // which is respected as long as it is merely offered.
    EXPECT_EQ(sync({project("alpha"), offered}), "0");
    EXPECT_EQ(mods(), (Names{"a-1.jar", "b-1.jar.disabled"}));
    EXPECT_FALSE(fs::exists(required_list())) << "it stays the player's";

    ask("toggle_mod", {{"filename", "a-1.jar"}});
    internet.forget_requests();
    // Both are now switched off and demanded, so their newer versions are fetched and the
    // .disabled files go.
    EXPECT_EQ(sync({project("alpha"), project("beta")}), "2");
    EXPECT_EQ(mods(), (Names{"a-2.jar", "b-2.jar"}));
    EXPECT_EQ(required(), mods());
    EXPECT_EQ(rows(ask("get_installed_mods_local"), {"title", "required"}),
              (Names{"alpha true", "beta true"}));

    internet.forget_requests();
    // The refusal comes before a download, as the lack of requests to the CDN shows.
    EXPECT_EQ(queue_modrinth("V1"), "Pflicht-Mods werden vom Pack aktualisiert, nicht einzeln.");
    EXPECT_EQ(internet.requests(PretendedModrinth::cdn).size(), 0u);
}

TEST_F(MandatoryModsTest, OneThatOnlyItsJarTellsToBeThereIsFetchedOnce) {
    const auto jar = [](const std::string& version) {
        return zip_of({{"fabric.mod.json", R"({"id":"alpha"})"}, {"version", version}});
    };
    put_file(dir / "mods/a-1.jar", jar("1"));
    // The entry names no Modrinth project, so it takes the downloaded jar to show that a-2.jar has
    // the same id as a-1.jar. This must be remembered, or the second sync would fetch the file
    // again.
    const Array list{catalog.mandatory_file("a-2.jar", jar("2"))};
    for (int i = 0; i < 2; ++i) EXPECT_EQ(sync(list), "0");
    EXPECT_EQ(mods(), Names{"a-1.jar"});
    const auto asked = internet.requests(PretendedCatalog::content, "/files/a-2.jar");
    EXPECT_EQ(std::ranges::count(asked, "GET", &PretendedRequest::method), 1);
}

TEST_F(MandatoryModsTest, AnOfferedModIsNoBuildOfThePlayers) {
    const auto jar = [](const std::string& version) {
        return zip_of({{"fabric.mod.json", R"({"id":"alpha"})"}, {"version", version}});
    };
    Object offered = catalog.mandatory_file("a-1.jar", jar("1"));
    offered["required"] = false;
    EXPECT_EQ(sync({offered}), "1");
    // The empty list leaves a-1.jar in place, still known as the maker's offer. So the player's
    // own choice of V2, with the same id in its jar, may replace it.
    EXPECT_EQ(sync({}), "0");
    modrinth.add_version({.id = "V2", .project = "alpha", .filename = "a-2.jar", .bytes = jar("2")});
    EXPECT_EQ(queue_modrinth("V2"), "completed");
    EXPECT_EQ(mods(), Names{"a-2.jar"});
}

TEST_F(MandatoryModsTest, WhatLayThereBeforeStaysWhenItIsNoLongerDemanded) {
    put_file(dir / "mods/core.jar", jar_of("core.jar"));
    // core.jar is already there with the right bytes, so more.jar is the one file written. Both
    // are required for now, but the later withdrawal removes just the one that the sync brought.
    EXPECT_EQ(sync({file("core.jar"), file("more.jar")}), "1");
    EXPECT_EQ(required(), (Names{"core.jar", "more.jar"}));
    EXPECT_EQ(sync({file("next.jar")}), "1");
    EXPECT_EQ(mods(), (Names{"core.jar", "next.jar"}));
    EXPECT_EQ(required(), Names{"next.jar"});
}

TEST_F(MandatoryModsTest, ThoseOfAnotherGameGoThoughThisOneHasNone) {
    put_file(dir / "mods/own.jar");
    ASSERT_EQ(sync({file("core.jar")}), "1");
    Value profile = run("get_profiles").get<Array>()->front().get<Array>()->back();
    profile["version"] = "1.21";
    run("update_profile", {{"profile", profile}});

    // With status 500 it isn't known what the new game demands, so core.jar stays. The empty list
    // that follows is an answer: core.jar was meant for 1.20.4 and goes, where for an unchanged
    // game it would have stayed.
    internet.answer(PretendedCatalog::content, "/api/mandatory-mods", PretendedAnswer{.status = 500});
    EXPECT_EQ(text(ask("inject_mandatory_mods")), "0");
    EXPECT_EQ(mods(), (Names{"core.jar", "own.jar"})) << "a list that couldn't be had";
    internet.answer(PretendedCatalog::content, "/api/mandatory-mods",
                    PretendedAnswer{.body = R"({"mods":[]})"});
    EXPECT_EQ(text(ask("inject_mandatory_mods")), "0");
    EXPECT_EQ(mods(), Names{"own.jar"});
    EXPECT_EQ(required(), Names{});
}

TEST_F(MandatoryModsTest, NamesFromTheListOrTheRecordReachNothingOutsideMods) {
    put_file(dir / "options.txt");
    // The record names a file outside mods that no entry demands. Removing it as no longer
    // required would delete the player's options.txt.
    put_file(required_list(), R"(["../options.txt"])");
    // Of ../../up.jar the last part is used, so it lands in mods. The name .. leaves nothing
    // usable, and the long one has 300 characters where common file systems allow 255 bytes. So
    // one file is written.
    EXPECT_EQ(sync({file("up", {{"filename", "../../up.jar"}}), file("dots", {{"filename", ".."}}),
                    file("long", {{"filename", std::string(296, 'x') + ".jar"}})}),
              "1");
    EXPECT_EQ(files_below(dir), (Names{"mods/up.jar", "options.txt"}));
    EXPECT_EQ(required(), Names{"up.jar"});
}

TEST_F(MandatoryModsTest, AProfileWithoutALoaderHasNone) {
    id = create_profile("Pur");
    EXPECT_EQ(sync({file("core.jar")}), "0");
    // Without a loader the list isn't even asked for.
    EXPECT_EQ(internet.requests().size(), 0u);
    id = "nobody";
    EXPECT_EQ(sync({}), "Profil nicht gefunden");
}

} // namespace
