// What lies in a profile: listed, switched, deleted, recognised and checked for updates.
#include "app/rooms.h"
#include "content/content_fixture.h"

#include <sys/stat.h>

namespace {

// Drives the launcher's content commands against a profile folder on disk and against pretended
// Modrinth and CurseForge services. A test places files, tells the services about them, asks a
// command and compares the returned rows, the files left in the profile and the recorded index.
// Answers set on the pretended internet replace what the services would say to later requests.
// Deleting content-index.json makes the files unknown again, so one test can repeat a lookup.
// Where a platform is silent, a second thread has to advance the clock while the command blocks.
class InstalledContentTest : public ContentTest {};

// The rows run across the three folders as one list: z comes first because it is required, then A,
// b, c, d and link by name without regard to case. What counts is the ending, .jar for mods and
// .zip for packs, with .disabled allowed behind it. So notes.txt and mods/no.zip drop out, and so
// does folder.jar, which is a directory.
TEST_F(InstalledContentTest, ListsTheMandatoryFirstThenByNameAndOnlyFilesOfTheFoldersKind) {
    for (const char* path :
         {"mods/b.jar", "mods/A.JAR.disabled", "mods/z.jar", "mods/notes.txt", "mods/no.zip",
          "mods/folder.jar/inner.jar", "resourcepacks/c.zip", "shaderpacks/d.zip.disabled"})
        put_file(dir / path, "12345");
    put_file(required_list(), R"(["z.jar"])");
    // A link to a regular file is listed with the size of its target, here the 5 bytes of
    // notes.txt, although the target's own name wouldn't qualify. A link to nothing is left out.
    fs::create_symlink("notes.txt", dir / "mods/link.jar");
    fs::create_symlink("nothing", dir / "mods/dangling.jar");
    // Opening a named pipe for reading normally blocks until somebody opens it for writing, so a
    // listing that tried to hash this one would hang. It must be left out before its content is
    // read.
    ASSERT_EQ(mkfifo((dir / "mods/pipe.jar").c_str(), 0600), 0);

    const Value listed = ask("get_installed_mods_local");
    EXPECT_EQ(rows(listed, {"displayName", "contentType", "enabled", "required", "size"}),
              (Names{"z mod true true 5", "A mod false false 5", "b mod true false 5",
                     "c resourcepack true false 5", "d shader false false 5", "link mod true false 5"}));
    EXPECT_EQ(internet.requests().size(), 0u);
    // Neither waits for the pipe.
    EXPECT_EQ(ask("get_installed_mods"), listed);
    // Neither platform knows these files, yet the six listed ones keep their rows, which say that
    // there is no update.
    EXPECT_EQ(rows(ask("check_mod_updates"), {"hasUpdate"}), Names(6, "false"));
}

TEST_F(InstalledContentTest, SwitchesOffAndOnAndDeletes) {
    put_file(dir / "mods/a.jar", "abc");
    put_file(dir / "shaderpacks/s.zip.disabled");
    // The braces evaluate from left to right, so the switches run in this order. A switch is a
    // change of name: a.jar gains .disabled and s.zip.disabled loses it. The rows already carry
    // the new filename, while displayName stays free of both endings.
    const Array switched{ask("toggle_mod", {{"filename", "a.jar"}}),
                         ask("toggle_content", {{"filename", "s.zip.disabled"}, {"contentType", "shader"}})};
    EXPECT_EQ(rows(switched, {"filename", "enabled", "size", "displayName", "folder"}),
              (Names{"a.jar.disabled false 3 a mods", "s.zip true 1 s shaderpacks"}));
    EXPECT_EQ(files_below(dir), (Names{"mods/a.jar.disabled", "shaderpacks/s.zip"}));

    // A deletion that succeeds answers null, where a refusal answers with its error text. The
    // switched-off file is named as it lies on disk, with .disabled.
    EXPECT_EQ(ask("delete_mod", {{"filename", "a.jar.disabled"}}), Value());
    EXPECT_EQ(ask("delete_content", {{"filename", "s.zip"}, {"contentType", "shader"}}), Value());
    EXPECT_EQ(files_below(dir), Names{});
}

TEST_F(InstalledContentTest, RefusesToSwitchOrDeleteWhatItMustNot) {
    // Each file holds its own path as content, so one that was overwritten by a switch would give
    // itself away even if the set of names stayed the same.
    for (const char* path :
         {"mods/a.jar", "mods/a.jar.disabled", "mods/r.jar", "mods/notes.txt", "outside.jar"})
        put_file(dir / path, path);
    // The link lies inside mods but leads out of it, so a check of the name alone would let it
    // pass.
    fs::create_symlink("../outside.jar", dir / "mods/link.jar");
    put_file(required_list(), R"(["r.jar"])");
    const Names before = files_below(dir);

    // The columns are verb, filename, type and expected error. With a.jar and a.jar.disabled both
    // present, a switch in either direction would land on an existing file. ./r.jar is r.jar
    // written differently, so the required names must be compared with the resolved path and not
    // with the given text. The absolute path is tried because std::filesystem discards the folder
    // when an absolute path is appended to it.
    const std::string cases[][4] = {
        {"toggle", "a.jar", "mod", "Eine Datei mit diesem Namen existiert bereits: a.jar.disabled"},
        {"toggle", "a.jar.disabled", "mod", "Eine Datei mit diesem Namen existiert bereits: a.jar"},
        {"toggle", "r.jar", "mod", "Torvane-Pflicht-Mods können nicht deaktiviert werden."},
        {"toggle", "notes.txt", "mod", "Ungültige Inhaltsdatei: muss .jar oder .jar.disabled sein"},
        {"toggle", "../outside.jar", "mod", "Ungültiger Dateipfad"},
        {"toggle", "a.jar", "world", "Unbekannter Inhaltstyp: world"},
        {"delete", "r.jar", "mod", "Torvane-Pflicht-Mods können nicht gelöscht werden."},
        {"delete", "./r.jar", "mod", "Torvane-Pflicht-Mods können nicht gelöscht werden."},
        {"delete", "../outside.jar", "mod", "Ungültiger Dateipfad"},
        {"delete", dir / "outside.jar", "mod", "Ungültiger Dateipfad"},
        {"delete", "link.jar", "mod", "Ungültiger Dateipfad"},
        {"delete", "a.jar", "shader", "Inhalt nicht gefunden: a.jar"},
        {"delete", "a.jar", "modpack", "Modpacks werden als eigenes Profil installiert."}};
    for (const auto& [verb, filename, type, error] : cases)
        EXPECT_EQ(ask(verb + "_content", {{"filename", filename}, {"contentType", type}}), error) << filename;
    EXPECT_EQ(files_below(dir), before);
    EXPECT_EQ(read_file(dir / "mods/a.jar.disabled"), "mods/a.jar.disabled");
}

// Modrinth has the first word, and CurseForge is asked about what that leaves open. a.jar is
// settled by Modrinth, so own.jar and c.jar remain and make the two fingerprints counted at the
// end. A listing doesn't ask about switched-off files, so off.jar.disabled keeps its nulls
// although Modrinth has been told of it.
TEST_F(InstalledContentTest, AsksModrinthAndThenCurseForgeAboutTheRest) {
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a.jar"});
    place_modrinth({.id = "O1", .project = "off", .filename = "off.jar.disabled"});
    place_curseforge({.id = 1, .project = 7, .filename = "c.jar"});
    put_file(dir / "mods/own.jar", "own");

    // The order follows the title once a file has one: alpha, off, own, Project 7. That puts c.jar
    // last.
    EXPECT_EQ(rows(ask("get_installed_mods"), {"filename", "source", "projectId", "summary", "iconUrl"}),
              (Names{"a.jar modrinth alpha About alpha https://cdn.modrinth.com/alpha.png",
                     "off.jar.disabled null null null null", "own.jar null null null null",
                     "c.jar curseforge 7 About Project 7 https://media.forgecdn.net/7-small.png"}));
    // The index takes what was recognised. own.jar, which neither platform knows, leaves no entry.
    EXPECT_EQ(indexed_in(dir), (Names{"a.jar", "c.jar"}));
    const Value question =
        json::parse(internet.requests(PretendedCurseForge::api, "/v1/fingerprints").at(0).body);
    EXPECT_EQ(question.find("fingerprints")->get<Array>()->size(), 2u);
}

TEST_F(InstalledContentTest, OfAFingerprintTheLowHalfCounts) {
    // MurmurHash2 with the seed 1 of no bytes; white space doesn't count.
    const std::uint64_t fingerprint = 1540447798;
    // These four bytes are all white space, so the file has the fingerprint of an empty one.
    put_file(dir / "mods/c.jar", " \t\r\n");
    curseforge.add_file({.id = 1, .project = 7, .filename = "c.jar"});
    // A complete file entry is taken from the pretended service and altered in one field, so that
    // the match depends on the fingerprint and not on something else that is absent.
    Value file = run("get_curseforge_versions", {{"modId", 7u}}).get<Array>()->at(0);
    // 5 << 32 is 21474836480, which makes the answered number 23015284278. Its low 32 bits are
    // still 1540447798, so the file must match; comparing the full 64 bits would leave it unknown.
    file["fileFingerprint"] = fingerprint + (std::uint64_t(5) << 32);
    const Object matches{{"exactMatches", Array{Object{{"file", file}}}}};
    internet.answer(PretendedCurseForge::api, "/v1/fingerprints",
                    PretendedAnswer{.body = text(Object{{"data", matches}})});
    EXPECT_EQ(rows(ask("get_installed_mods"), {"title"}), Names{"Project 7"});
}

TEST_F(InstalledContentTest, MoreProjectsThanTheGuardAdmitsAtOnceAreAllRecognised) {
    Names projects;
    // Two-digit numbers keep the order by name equal to the order of insertion, so the 80 names
    // can be compared with the listing as they are.
    for (int number = 10; number < 90; ++number) {
        const std::string& name = projects.emplace_back("m" + std::to_string(number));
        place_modrinth({.id = name, .project = name, .filename = name + ".jar"});
    }
    // Three at once want more lookups than one host is given.
    std::vector<std::jthread> calls;
    // The calls overlap and compete for lookups as well as for the index. Each must still return
    // the full list: a lookup that has to wait its turn mustn't show up as a file without a
    // project.
    for (int i = 0; i < 3; ++i)
        calls.emplace_back([&] { EXPECT_EQ(rows(ask("get_installed_mods"), {"projectId"}), projects); });
    // Destroying a jthread joins it, so the index is read after the last call has finished.
    calls.clear();
    EXPECT_EQ(indexed_in(dir, {"projectId"}), projects);
}

TEST_F(InstalledContentTest, ProjectsAreAskedForTogetherAndSinglyOnlyWhenThatCannotBeRead) {
    Names from_modrinth, from_curseforge;
    for (int number = 100; number < 350; ++number) {
        const std::string& name = from_modrinth.emplace_back("m" + std::to_string(number));
        place_modrinth({.id = name, .project = name, .filename = name + ".jar"});
    }
    // Returns the paths that the work asked for. The query is cut off so that batches with
    // different ids count as the same path, and sorting makes the comparison independent of the
    // order in which the requests arrive.
    const auto paths_asked = [&](const std::function<void()>& work) {
        internet.forget_requests();
        work();
        Names paths;
        for (const PretendedRequest& request : internet.requests())
            paths.push_back(request.path.substr(0, request.path.find('?')));
        std::ranges::sort(paths);
        return paths;
    };
    // The 250 files fit into one question by hash and one for updates, while their projects are
    // split into two. Asking for projects singly would add 250 paths here.
    EXPECT_EQ(paths_asked([&] { EXPECT_EQ(ask("check_mod_updates").get<Array>()->size(), 250u); }),
              (Names{"/v2/projects", "/v2/projects", "/v2/version_files", "/v2/version_files/update"}));
    EXPECT_EQ(indexed_in(dir, {"projectId"}), from_modrinth);

    for (int number = 100; number < 350; ++number) {
        from_curseforge.push_back(std::to_string(number));
        // File ids run from 1100 to 1349 and project ids from 100 to 349, so a mix-up of the two
        // can't go unnoticed.
        place_curseforge({.id = number + 1000u,
                          .project = static_cast<std::uint64_t>(number),
                          .filename = "c" + std::to_string(number) + ".jar"});
    }
    // Without the index the files are unknown again, so the next listing repeats the lookup from
    // the start.
    fs::remove(dir / ".torvane/content-index.json");
    // CurseForge now gets one question for the fingerprints and two for its 250 projects. A
    // listing doesn't look for updates, so /v2/version_files/update is absent.
    EXPECT_EQ(paths_asked([&] { ask("get_installed_mods"); }),
              (Names{"/v1/fingerprints", "/v1/mods", "/v1/mods", "/v2/projects", "/v2/projects",
                     "/v2/version_files"}));
    Names all = from_curseforge;
    all.insert(all.end(), from_modrinth.begin(), from_modrinth.end());
    EXPECT_THAT(indexed_in(dir, {"projectId"}), testing::UnorderedElementsAreArray(all));

    fs::remove(dir / ".torvane/content-index.json");
    // Both answers are valid JSON, but their projects lack what is needed: one bears nothing but
    // an id, the other is empty. The projects are then asked for singly, and the index ends up as
    // complete as before.
    internet.answer(PretendedModrinth::api, "/v2/projects", PretendedAnswer{.body = R"([{"id":"m100"}])"});
    internet.answer(PretendedCurseForge::api, "/v1/mods", PretendedAnswer{.body = R"({"data":[{}]})"});
    ask("get_installed_mods");
    EXPECT_THAT(indexed_in(dir, {"projectId"}), testing::UnorderedElementsAreArray(all));

    // A platform that fails isn't asked again for each.
    fs::remove(dir / ".torvane/content-index.json");
    internet.answer(PretendedModrinth::api, "/v2/projects", PretendedAnswer{.status = 500});
    internet.forget_requests();
    ask("get_installed_mods");
    // Single questions after the failure would send some 250 more requests. Three leave room for
    // the question by hash and the two batches.
    EXPECT_LE(internet.requests(PretendedModrinth::api).size(), 3u);
    EXPECT_THAT(indexed_in(dir, {"projectId"}), testing::UnorderedElementsAreArray(from_curseforge));
}

// identify_files is called directly here. Unlike a listing it also asks about switched-off files:
// b.jar.disabled is found and recorded as b.jar, without the ending.
TEST_F(InstalledContentTest, BeforeSomethingComesAllUnknownFilesAreAskedForTogetherAndOnce) {
    for (const std::string name : {"a", "b"})
        place_modrinth({.id = name, .project = name, .filename = name + ".jar"});
    place_curseforge({.id = 1, .project = 7, .filename = "c.jar"});
    place_curseforge({.id = 2, .project = 8, .filename = "d.jar"});
    fs::rename(dir / "mods/b.jar", dir / "mods/b.jar.disabled");
    modrinth.add_project("t", "t", "resourcepack");
    modrinth.add_version({.id = "T1", .project = "t", .filename = "t.zip"});
    put_file(dir / "resourcepacks/t.zip", jar_of("T1"));
    put_file(dir / "mods/own.jar", "own");
    put_file(dir / "mods/notes.txt", "notes");

    content::ContentLookup& lookup = launcher().rooms().content.lookup;
    lookup.identify_files(dir, {});
    EXPECT_EQ(indexed_in(dir, {"filename", "projectId", "title"}),
              (Names{"a.jar a a", "b.jar b b", "c.jar 7 Project 7", "d.jar 8 Project 8", "t.zip t t"}));
    EXPECT_EQ(internet.requests().size(), 4u) << "files and projects, of each platform";
    lookup.identify_files(dir, {});
    // own.jar has no entry, yet it isn't asked about again. That nobody knows a file is an answer
    // too, and it is remembered.
    EXPECT_EQ(internet.requests().size(), 4u);

    internet.unplug();
    // While the network is down no answer comes for new.jar, and that mustn't be remembered as if
    // nobody knew it. Once the service has the file, the next call finds it, which makes six
    // entries.
    put_file(dir / "mods/new.jar", jar_of("new"));
    lookup.identify_files(dir, {});
    internet.unplug(false);
    modrinth.add_version({.id = "new", .project = "n", .filename = "new.jar"});
    lookup.identify_files(dir, {});
    EXPECT_EQ(indexed_in(dir).size(), 6u) << "what wasn't answered is asked again";

    internet.break_down(PretendedModrinth::api, 500);
    // The jar belongs to CurseForge, so its entry, the seventh, must come although the question to
    // Modrinth fails.
    place_curseforge({.id = 3, .project = 9, .filename = "e.jar"});
    lookup.identify_files(dir, {});
    EXPECT_EQ(indexed_in(dir).size(), 7u) << "one platform tells when the other fails";
}

TEST_F(InstalledContentTest, ASilentPlatformIsWaitedForOnceInFiveMinutesAndTheOtherOneCounts) {
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a.jar"});
    place_curseforge({.id = 1, .project = 7, .filename = "c.jar"});
    curseforge.add_file({.id = 2, .project = 7, .filename = "c-2.jar"});
    curseforge.add_file({.id = 3, .project = 7, .filename = "c-3.jar"});
    // The delay is 1000 seconds, far longer than the launcher is willing to wait, so a command
    // ends by giving up and not by a late answer.
    internet.answer(PretendedModrinth::api, "/v2/*", PretendedAnswer{.delay_milliseconds = 1'000'000});
    const auto times_asked = [&] { return internet.requests(PretendedModrinth::api).size(); };

    {
        // The clock moves after the question has gone out. Moved earlier, the 15 seconds would be
        // over before the wait began, and the command would go on waiting. The surrounding braces
        // join the thread before the checks that follow.
        const std::jthread time([&] {
            EXPECT_TRUE(eventually([&] { return times_asked() == 1; }));
            clock().advance(std::chrono::seconds(15));
        });
        EXPECT_EQ(queue_curseforge(2), "completed");
    }
    EXPECT_EQ(mods(), (Names{"a.jar", "c-2.jar"})) << "the old version goes";

    const content::ContentLookup& lookup = launcher().rooms().content.lookup;
    const std::set<content::ProjectKey> projects{{"modrinth", "alpha"}, {"curseforge", "7"}};
    using Titles = std::map<content::ProjectKey, std::string>;
    // Modrinth is still being left alone, so alpha merely lacks its title, and the one from
    // CurseForge is returned without another wait.
    EXPECT_EQ(lookup.titles_of(projects, {}), (Titles{{{"curseforge", "7"}, "Project 7"}}));
    // A new unknown file is a fresh reason to ask Modrinth. The count that stays at 1 shows that
    // the pause holds for this too.
    put_file(dir / "mods/new.jar");
    EXPECT_EQ(queue_curseforge(3), "completed");
    EXPECT_EQ(times_asked(), 1u);

    // After five minutes the platform gets another chance: a second question goes out, is given up
    // after 15 seconds and again yields no title.
    clock().advance(std::chrono::minutes(5));
    const std::jthread time([&] {
        EXPECT_TRUE(eventually([&] { return times_asked() == 2; }));
        clock().advance(std::chrono::seconds(15));
    });
    EXPECT_EQ(lookup.titles_of({{"modrinth", "alpha"}}, {}), Titles{});
}

TEST_F(InstalledContentTest, AMisfiledFileMovesOnlyToWhereItIsListedAndReplacesNothing) {
    for (const std::string name : {"moves", "taken"}) {
        modrinth.add_project(name, name, "shader");
        modrinth.add_version({.id = name, .project = name, .filename = name + ".zip"});
        put_file(dir / "resourcepacks" / (name + ".zip"), jar_of(name));
    }
    put_file(dir / "shaderpacks/taken.zip", "mine");
    modrinth.add_project("stays", "stays", "resourcepack");
    place_modrinth({.id = "stays", .project = "stays", .filename = "stays.jar"});

    const Value listed = ask("get_installed_mods");
    EXPECT_THAT(rows(listed, {"folder", "filename", "contentType", "projectId"}),
                testing::UnorderedElementsAre(
                    "shaderpacks moves.zip shader moves", "mods stays.jar mod stays",
                    "resourcepacks taken.zip resourcepack taken", "shaderpacks taken.zip shader null"));
    // The local listing has to show the same rows, so both the move and the recognised projects
    // must have been saved and not merely returned.
    EXPECT_EQ(ask("get_installed_mods_local"), listed);
    EXPECT_EQ(read_file(dir / "shaderpacks/taken.zip"), "mine");
}

// The loaders decide where the project type misleads. core names vanilla alone, so it stays a
// resource pack; both also names iris, so it moves to shaderpacks.
TEST_F(InstalledContentTest, AResourcePackThatModrinthCallsAShaderStaysWhereTheGameLoadsIt) {
    modrinth.add_project("core", "Core", "shader", {{"loaders", Array{"vanilla"}}});
    modrinth.add_project("both", "Both", "shader", {{"loaders", Array{"iris", "vanilla"}}});
    for (const std::string name : {"core", "both"}) {
        modrinth.add_version({.id = name, .project = name, .filename = name + ".zip"});
        put_file(dir / "resourcepacks" / (name + ".zip"), jar_of(name));
    }
    EXPECT_EQ(rows(ask("get_installed_mods"), {"folder", "filename", "contentType", "projectId"}),
              (Names{"shaderpacks both.zip shader both", "resourcepacks core.zip resourcepack core"}));

    modrinth.add_version(
        {.id = "core-2", .project = "core", .filename = "core-2.zip", .loaders = {"vanilla"}});
    // The project still calls itself a shader, but the new version goes to the folder of the file
    // that it replaces.
    EXPECT_EQ(update("core.zip", "core-2"), "core-2.zip");
    EXPECT_EQ(files_below(dir / "resourcepacks"), Names{"core-2.zip"});

    // Also when the project calls itself something else since: a version of it may be for shader loaders.
    modrinth.add_project("core", "Core", "shader", {{"loaders", Array{"iris", "vanilla"}}});
    modrinth.add_version({.id = "core-3", .project = "core", .filename = "core-3.zip", .loaders = {"iris"}});
    modrinth.add_project("both", "Both", "shader", {{"loaders", Array{"vanilla"}}});
    modrinth.add_version(
        {.id = "both-2", .project = "both", .filename = "both-2.zip", .loaders = {"vanilla"}});
    // core-3 is made for iris and both-2 for vanilla, so the loaders of these versions point to
    // the opposite folders. The installed file decides all the same: core-3.zip stays among the
    // resource packs and both-2.zip among the shaders.
    EXPECT_EQ(update("core-2.zip", "core-3"), "core-3.zip");
    EXPECT_EQ(update("both.zip", "both-2"), "both-2.zip");
    EXPECT_EQ(files_below(dir / "resourcepacks"), Names{"core-3.zip"});
    EXPECT_EQ(files_below(dir / "shaderpacks"), Names{"both-2.zip"});
}

TEST_F(InstalledContentTest, ADamagedIndexIsSetAsideBeforeAnotherIsWritten) {
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a.jar"});
    put_file(dir / ".torvane/content-index.json", "[{damaged");
    // A damaged index costs a new lookup and no more: the listing succeeds, and a fresh index is
    // written.
    EXPECT_EQ(rows(ask("get_installed_mods"), {"title"}), Names{"alpha"});
    EXPECT_EQ(indexed_in(dir), Names{"a.jar"});
    Names kept = files_below(dir / ".torvane");
    std::erase(kept, "content-index.json");
    // Besides the new index exactly one file may be there, the damaged one under another name and
    // with its content untouched. ASSERT stops the test here because kept[0] would be out of range
    // if there were none.
    ASSERT_EQ(kept.size(), 1u);
    EXPECT_EQ(read_file(dir / ".torvane" / kept[0]), "[{damaged");
}

TEST_F(InstalledContentTest, AnswersThatSayNothingLeaveAFileUnknownUntilTheNextTime) {
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a.jar"});
    const std::string hash = digest_hex(DigestKind::sha512, jar_of("V1"));
    // Both platforms get the same body, so neither can make up for the other.
    const auto answer_with = [&](const std::string& body) {
        internet.answer(PretendedModrinth::api, "/v2/version_files*", PretendedAnswer{.body = body});
        internet.answer(PretendedCurseForge::api, "/v1/fingerprints", PretendedAnswer{.body = body});
    };
    // The bodies go from text that isn't JSON, through JSON without the expected fields, to a
    // proper entry that names a project nobody has. The file is listed without a source each time,
    // and the caller gets rows and no error.
    for (const std::string& body :
         Names{"<html>", "", "null", R"({"data":{"exactMatches":null}})", text(Object{{hash, nullptr}}),
               text(Object{{hash, Object{{"project_id", "unknown"}}}})}) {
        answer_with(body);
        EXPECT_EQ(rows(ask("get_installed_mods"), {"filename", "source"}), Names{"a.jar null"}) << body;
    }
    EXPECT_EQ(indexed_in(dir), Names{});
    // Now the hash leads to a project that exists. Had one of the six useless answers been
    // remembered as final, the question wouldn't be put again and the file would stay unknown.
    answer_with(text(Object{{hash, Object{{"project_id", "alpha"}}}}));
    EXPECT_EQ(rows(ask("get_installed_mods"), {"source"}), Names{"modrinth"});
}

TEST_F(InstalledContentTest, ACheckForUpdatesFailsWithItsPlatform) {
    place_modrinth({.id = "V1", .project = "alpha", .filename = "a.jar"});
    modrinth.add_version({.id = "V2", .project = "alpha", .filename = "a-2.jar"});
    place_curseforge({.id = 1, .project = 7, .filename = "c.jar"});
    curseforge.add_file({.id = 2, .project = 7, .filename = "c-2.jar"});
    ask("get_installed_mods");
    const std::string newest = text(Object{
        {digest_hex(DigestKind::sha512, jar_of("V1")), Object{{"id", "V2"}, {"project_id", "alpha"}}}});
    const auto check = [&](const std::string& filename) {
        return ask("check_mod_updates", {{"filenames", Array{filename}}});
    };
    // A check that succeeds returns rows, one that fails returns its error text. get<std::string>
    // gives null for a value that isn't a string, which tells the two apart.
    const auto fails_with = [&](const std::string& filename, const std::string& host, const std::string& path,
                                const PretendedAnswer& answer, const std::string& error) {
        internet.answer(host, path, answer);
        const Value result = check(filename);
        EXPECT_NE(result.get<std::string>(), nullptr) << path << " " << error;
        EXPECT_THAT(text(result), HasSubstr(error)) << path;
    };
    const std::pair<PretendedAnswer, std::string> useless[] = {
        {{.status = 500, .body = "{}"}, "500 Internal Server Error"},
        {{.status = 502}, "502 Bad Gateway"},
        {{.body = "<html>"}, "error decoding response body"},
        {{.body = "null"}, "error decoding response body"}};

    // One project's list is that project's matter, as long as the service isn't refusing.
    const std::string files_of_project = "/v1/mods/7/files*";
    EXPECT_EQ(rows(check("c.jar"), {"hasUpdate"}), Names{"true"});
    // A 500 for one project's files costs just that answer: the row says that there is no update
    // but keeps project 7. A 429 means that the service is turning the launcher away, so the whole
    // check has to fail.
    internet.answer(PretendedCurseForge::api, files_of_project, PretendedAnswer{.status = 500});
    EXPECT_EQ(rows(check("c.jar"), {"hasUpdate", "projectId"}), Names{"false 7"});
    fails_with("c.jar", PretendedCurseForge::api, files_of_project, {.status = 429}, "429 Too Many Requests");

    for (const auto& [answer, error] : useless)
        fails_with("a.jar", PretendedModrinth::api, "/v2/version_files/update", answer, error);
    // The update question gets a usable answer again, so the failures in the next loop can be
    // blamed on /v2/version_files. A check needs both questions, and it fails when either of them
    // does.
    internet.answer(PretendedModrinth::api, "/v2/version_files/update", PretendedAnswer{.body = newest});
    EXPECT_EQ(rows(check("a.jar"), {"hasUpdate"}), Names{"true"});
    for (const auto& [answer, error] : useless)
        fails_with("a.jar", PretendedModrinth::api, "/v2/version_files", answer, error);
    fails_with("a.jar", PretendedModrinth::api, "/v2/version_files", {.status = 429},
               "429 Too Many Requests");
}

TEST_F(InstalledContentTest, ACheckForUpdatesFailsWhenCurseForgeTellsNothing) {
    place_curseforge({.id = 1, .project = 7, .filename = "c.jar"});
    ask("get_installed_mods");
    for (const PretendedAnswer& answer : {PretendedAnswer{.status = 500}, PretendedAnswer{.body = "<html>"},
                                          PretendedAnswer{.body = R"({"data":null})"}}) {
        // The listing above has already recognised c.jar, yet the check asks for fingerprints
        // again and depends on the answer. An error status, a page that isn't JSON and an answer
        // without data count alike: the result is an error text and not a row without an update.
        internet.answer(PretendedCurseForge::api, "/v1/fingerprints", answer);
        EXPECT_NE(ask("check_mod_updates").get<std::string>(), nullptr) << answer.status << answer.body;
    }
}

TEST_F(InstalledContentTest, WhatChangesDuringALookupIsNotRecorded) {
    modrinth.add_project("alpha", "Alpha");
    // The project is fetched before its route is overridden, so the handler can give a proper
    // answer. Then it is the change on disk that keeps the file out of the index.
    const std::string project = call_text("get_modrinth_mod", {{"projectId", "alpha"}});
    // The jar is swapped for another while the answer for its old hash is on the way. Recording
    // that answer would attach alpha to a file that isn't alpha.
    const std::function<void()> changes[] = {[&] { write_file_atomic(dir / "mods/a.jar", "another mod"); },
                                             [&] {
                                                 // The whole profile goes, files included. Writing
                                                 // the index after that would bring the deleted
                                                 // folder back.
                                                 ask("delete_profile", {{"deleteFiles", true}});
                                             }};
    for (const auto& change : changes) {
        // Puts V1 back for the second pass, since the first one has overwritten the jar.
        place_modrinth({.id = "V1", .project = "alpha", .filename = "a.jar"});
        PretendedService service(internet);
        service.answer(PretendedModrinth::api, "/v2/projects", [&](const PretendedRequest&) {
            change();
            return PretendedAnswer{.body = "[" + project + "]"};
        });
        ask("get_installed_mods");
        EXPECT_EQ(indexed_in(dir), Names{});
    }
    EXPECT_FALSE(fs::exists(dir));
}

TEST_F(InstalledContentTest, OffersOnlyUpdatesThatFitTheProfile) {
    place_modrinth({.id = "A1", .project = "a", .filename = "a.jar"});
    modrinth.add_version({.id = "A2", .project = "a", .filename = "a-2.jar"});
    place_modrinth({.id = "B1", .project = "b", .filename = "b.jar"});
    modrinth.add_version({.id = "B2", .project = "b", .filename = "b-2.jar", .loaders = {"forge"}});
    modrinth.add_version({.id = "B3", .project = "b", .filename = "b-3.jar", .game_versions = {"1.21"}});
    place_curseforge({.id = 1, .project = 7, .filename = "c.jar"});
    curseforge.add_file({.id = 2, .project = 7, .filename = "c-2.jar"});
    curseforge.add_file({.id = 3, .project = 7, .filename = "c-3.jar", .game_versions = {"1.20.4", "Forge"}});
    put_file(dir / "mods/off.jar.disabled");
    modrinth.add_project("t", "t", "resourcepack"); // is made for no loader
    for (const char* version : {"T1", "T2"})
        modrinth.add_version({.id = version, .project = "t", .filename = "t.zip", .loaders = {"minecraft"}});
    put_file(dir / "resourcepacks/t.zip", jar_of("T1"));
    ask("get_installed_mods");

    // The profile is for 1.20.4 and fabric. a gets A2. b has two newer versions, but B2 is for
    // forge and B3 for 1.21, so its row says false. Of project 7 the newest file is for Forge, so
    // file 2 is offered. For the resource pack the loader doesn't count. The rows come here with
    // Modrinth's files first, then CurseForge's, then the unknown one.
    EXPECT_EQ(rows(ask("check_mod_updates"),
                   {"filename", "hasUpdate", "updateVersionId", "updateVersionName", "projectId"}),
              (Names{"a.jar true A2 Version A2 a", "b.jar false null null b", "t.zip true T2 Version T2 t",
                     "c.jar true 2 File 2 7", "off.jar.disabled false null null null"}));
    // A name that isn't installed yields neither a row nor an error. currentHash is the SHA-512 of
    // the installed file.
    EXPECT_EQ(rows(ask("check_mod_updates", {{"filenames", Array{"b.jar", "missing.jar"}}}), {"currentHash"}),
              Names{digest_hex(DigestKind::sha512, jar_of("B1"))});
    // What the check has recognised needn't be listed before its update is taken.
    place_modrinth({.id = "N1", .project = "n", .filename = "n.jar"});
    modrinth.add_version({.id = "N2", .project = "n", .filename = "n-2.jar"});
    ASSERT_EQ(rows(ask("check_mod_updates", {{"filenames", Array{"n.jar"}}}), {"updateVersionId"}),
              Names{"N2"});
    EXPECT_EQ(update("n.jar", "N2"), "n-2.jar");
}

TEST_F(InstalledContentTest, TheSameFileInAnotherVersionIsNoUpdate) {
    place_modrinth({.id = "A1", .project = "a", .filename = "a.jar"});
    // A2 has another id but the bytes of A1, so taking it would change nothing.
    modrinth.add_version({.id = "A2", .project = "a", .filename = "a.jar", .bytes = jar_of("A1")});
    place_curseforge({.id = 1, .project = 7, .filename = "c.jar"});
    // The bytes of file 1 are published once more as file 2, labelled for Forge. The fingerprint
    // fits both, so a comparison of ids and labels alone could take one for an update of the
    // other.
    curseforge.add_file({.id = 2,
                         .project = 7,
                         .filename = "c.jar",
                         .bytes = jar_of("1"),
                         .game_versions = {"1.20.4", "Forge"}});
    ask("get_installed_mods");
    EXPECT_EQ(rows(ask("check_mod_updates"), {"filename", "hasUpdate", "updateVersionId", "projectId"}),
              (Names{"a.jar false null a", "c.jar false null 7"}));

    // These versions have bytes of their own, so both platforms now have a real update to offer.
    modrinth.add_version({.id = "A3", .project = "a", .filename = "a.jar"});
    curseforge.add_file({.id = 3, .project = 7, .filename = "c.jar"});
    EXPECT_EQ(rows(ask("check_mod_updates"), {"updateVersionId"}), (Names{"A3", "3"}));
}

TEST_F(InstalledContentTest, AnOlderFileIsAnUpdateOnlyForOneThatWasMadeForAnotherGame) {
    // The older file is offered when the labels of the installed one contradict the profile: Forge
    // names another loader, 1.21 another game. Missing labels are no contradiction, so Client with
    // Java 17 counts as fitting. Fabric doesn't contradict a quilt profile.
    const struct {
        const char* loader;
        Names labels; // of the installed file, which is the newest
        bool is_offered_the_one_before;
    } cases[] = {
        {"fabric", {"1.20.4"}, false},          {"fabric", {"Client", "Java 17"}, false},
        {"fabric", {"1.20.4", "Forge"}, true},  {"fabric", {"Fabric", "1.21"}, true},
        {"quilt", {"1.20.4", "Fabric"}, false}, {"quilt", {"1.20.4", "Forge"}, true},
    };
    std::uint64_t project = 0;
    for (const auto& given : cases) {
        use_new_profile({{"loader", given.loader}});
        // Each case gets a project and file ids of its own: the first has project 1 with files 10
        // and 11, the sixth project 6 with files 60 and 61.
        const std::uint64_t before = 10 * ++project, newest = before + 1;
        curseforge.add_file({.id = before,
                             .project = project,
                             .filename = "c-1.jar",
                             .game_versions = {"1.20.4", "Fabric", "Quilt"},
                             .changes = {{"fileDate", "2025-12-31T23:59:59.99Z"}}});
        place_curseforge(
            {.id = newest, .project = project, .filename = "c-2.jar", .game_versions = given.labels});
        ask("get_installed_mods");
        EXPECT_EQ(rows(ask("check_mod_updates"), {"hasUpdate"}),
                  Names{given.is_offered_the_one_before ? "true" : "false"})
            << given.loader << " " << text(json::to_json_value(given.labels));
    }
}

TEST_F(InstalledContentTest, AFabricModOfAQuiltProfileIsNotReplacedByAnOlderOneForQuilt) {
    use_new_profile({{"loader", "quilt"}});
    const auto add = [&](const std::string& project, const std::string& version, const Names& loaders,
                         const std::string& date) {
        modrinth.add_version({.id = version,
                              .project = project,
                              .filename = version + ".jar",
                              .loaders = loaders,
                              .changes = {{"date_published", date}}});
    };
    // Both projects have their February version installed and a January one that names fabric and
    // quilt. a2 is for fabric, which suits a quilt profile, so going back would be a loss. b2 is
    // for forge and doesn't suit it, so the older b1 is offered.
    for (const std::string project : {"a", "b"}) {
        add(project, project + "1", {"fabric", "quilt"}, "2026-01-01T00:00:00Z");
        add(project, project + "2", {project == "a" ? "fabric" : "forge"}, "2026-02-01T00:00:00Z");
        // The jar has the bytes of version 2 but not that version's filename, so it has to be
        // recognised by its content.
        put_file(dir / "mods" / (project + ".jar"), jar_of(project + "2"));
    }
    EXPECT_EQ(rows(ask("check_mod_updates"), {"filename", "updateVersionId"}),
              (Names{"a.jar null", "b.jar b1"}));
}

} // namespace
