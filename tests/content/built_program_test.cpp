// The built launcher: mods are fetched, recognised and kept up to date.
#include "app/online_program.h"
#include "content/pretended_platforms.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_loaders.h"

#include <atomic>

namespace {

// A launcher with a Fabric profile against pretended platforms. The base with the internet comes
// before PretendedPlatforms, which needs it when it is built. The launcher is declared after the
// services and the folder and so goes before them.
class BuiltContentTest : public testing::Test, public WithPretendedInternet, protected PretendedPlatforms {
protected:
    BuiltContentTest() : PretendedPlatforms(internet) {
        // Has to be set before the launcher starts, because a process gets its environment at the
        // start.
        setenv("CURSEFORGE_API_KEY", PretendedCurseForge::key.c_str(), 1);
        launcher.emplace(folder, internet);
        make_playable(minecraft);
        minecraft.publish();
        publish_loader(minecraft, ModLoader::fabric, "0.15.7");
        // No mandatory mods at first, so that create_profile leaves the mods folder to the test.
        catalog.set_mandatory_mods({});
    }
    ~BuiltContentTest() override {
        // Each test also checks that the launcher it ends with can be closed properly.
        EXPECT_EQ(launcher->end(), 0);
        unsetenv("CURSEFORGE_API_KEY");
    }

    void create_profile() {
        dir =
            launcher->create_profile("Insel", "1.20.4", {{"loader", "fabric"}, {"loaderVersion", "0.15.7"}});
    }
    std::uint64_t begin(const std::string& command, Object arguments) {
        // The game folder lies inside the folder of the profile, which is named after its id, so
        // the id is the name of the parent.
        arguments["profileId"] = dir.parent_path().filename().string();
        // Returns the id of the call without waiting, so that several calls can be under way at
        // once; answer_to() then waits for the one wanted.
        return launcher->begin(command, arguments);
    }
    /// For the profile: the result, or the text of the error.
    Value call(const std::string& command, const Object& arguments = {}) {
        const Value said = launcher->answer_to(begin(command, arguments));
        // A result of null still counts as "ok", because find() tells whether the field is there
        // and not what it holds. Such a call returns Value().
        return *said.find(said.find("ok") ? "ok" : "error");
    }
    Names mods() const { return files_below(dir / "mods"); }

    PretendedMicrosoft microsoft{internet};
    PretendedMinecraft minecraft{internet};
    TemporaryFolder folder;
    std::optional<OnlineProgram> launcher;
    fs::path dir;
};

TEST_F(BuiltContentTest, AFileThatCurseForgeWithholdsIsFetchedByHand) {
    create_profile();
    curseforge.add_file(
        {.id = 42, .project = 7, .filename = "a.jar", .address = PretendedCurseForge::Address::withheld});
    EXPECT_EQ(call("download_curseforge_mod", {{"fileId", 42u}}),
              "CurseForge gibt für a.jar keine Download-URL frei");
    EXPECT_EQ(call("prepare_curseforge_manual_download", {{"fileId", 42u}}),
              Value(Object{{"fileId", 42u},
                           {"projectId", 7u},
                           {"fileName", "a.jar"},
                           {"displayName", "File 42"},
                           {"expectedSize", jar_of("42").size()},
                           {"pageUrl", "https://www.curseforge.com/minecraft/mc-mods/project-7/files/42"}}));

    // The name differs from a.jar, as when a browser saves a second copy, but the content is the
    // one expected.
    const fs::path picked = folder / "Downloads/a (1).jar";
    put_file(picked, jar_of("42"));
    EXPECT_EQ(call("import_curseforge_manual_file", {{"fileId", 42u}, {"localPath", picked.string()}}),
              Value());
    // With the picked file gone, the download below can work only from what the launcher kept at
    // the import.
    fs::remove(picked);
    // Null now, as there is nothing left to fetch by hand.
    EXPECT_EQ(call("prepare_curseforge_manual_download", {{"fileId", 42u}}), Value());
    EXPECT_EQ(call("download_curseforge_mod", {{"fileId", 42u}}).text_at("filename"), "a.jar");
    EXPECT_EQ(read_file(dir / "mods/a.jar"), jar_of("42"));
    // The file came in without one request to the file host.
    EXPECT_EQ(internet.requests(PretendedCurseForge::cdn).size(), 0u);
}

TEST_F(BuiltContentTest, TheKeyGoesToCurseForgesFileHostAndToNoOther) {
    create_profile();
    curseforge.add_file({.id = 1, .project = 7, .filename = "own.jar"});
    // CurseForge lists this file too, but its address is on another host, which must get the
    // request without the key.
    curseforge.add_file({.id = 2,
                         .project = 8,
                         .filename = "other.jar",
                         .changes = {{"downloadUrl", "https://files.example.net/2"}}});
    internet.answer("files.example.net", "/2", PretendedAnswer{.body = jar_of("2")});
    for (const unsigned id : {1u, 2u}) call("download_curseforge_mod", {{"fileId", id}});
    EXPECT_EQ(mods(), (Names{"other.jar", "own.jar"}));
    EXPECT_EQ(internet.requests("edge.forgecdn.net").at(0).header("x-api-key"), PretendedCurseForge::key);
    // A header that wasn't sent reads as empty text.
    EXPECT_EQ(internet.requests("files.example.net").at(0).header("x-api-key"), "");
}

TEST_F(BuiltContentTest, AJarIsRecognisedAndUpdated) {
    create_profile();
    modrinth.add_project("alpha", "Alpha");
    modrinth.add_version({.id = "V1", .project = "alpha", .filename = "a.jar"});
    modrinth.add_version(
        {.id = "bad", .project = "alpha", .filename = "bad.jar", .file_changes = wrong_sha512()});
    modrinth.add_version({.id = "V2", .project = "alpha", .filename = "a-2.jar"});
    // Put there by hand and not by the launcher, so it can be recognised only by its content.
    put_file(dir / "mods/a.jar", jar_of("V1"));

    const Value listed = call("get_installed_mods");
    EXPECT_EQ(rows(listed, {"filename", "displayName"}), Names{"a.jar Alpha"});
    // The second listing must give the same result from what the launcher remembers, without a
    // single request.
    internet.forget_requests();
    EXPECT_EQ(call("get_installed_mods"), listed);
    EXPECT_EQ(internet.requests().size(), 0u);
    EXPECT_EQ(rows(call("check_mod_updates"), {"filename", "updateVersionId"}), Names{"a.jar V2"});

    // The content doesn't match the SHA-512 that was announced. The update must fail and leave the
    // old jar alone, with nothing of bad.jar in the folder.
    EXPECT_EQ(call("update_installed_content", {{"filename", "a.jar"}, {"versionId", "bad"}}),
              "Download-Prüfsumme stimmt nicht mit Modrinth überein.");
    EXPECT_EQ(mods(), Names{"a.jar"});
    EXPECT_EQ(call("update_installed_content", {{"filename", "a.jar"}, {"versionId", "V2"}}), "a-2.jar");
    EXPECT_EQ(mods(), Names{"a-2.jar"});
    EXPECT_EQ(read_file(dir / "mods/a-2.jar"), jar_of("V2"));
}

// Thirty updates run side by side in one profile. None may fail, and none may lose the entry
// another one wrote to the index.
TEST_F(BuiltContentTest, ThirtyModsAreUpdatedAtOnce) {
    create_profile();
    Names projects, expected;
    // 10 to 39 have two digits each, so the names sort in the same order as the numbers and the
    // lists can be compared directly.
    for (int number = 10; number < 40; ++number) {
        // The reference holds only until projects grows again, that is for this round.
        const std::string& name = projects.emplace_back("m" + std::to_string(number));
        modrinth.add_version({.id = name + "-old", .project = name, .filename = name + "-old.jar"});
        modrinth.add_version({.id = name + "-new", .project = name, .filename = name + "-new.jar"});
        put_file(dir / "mods" / (name + "-old.jar"), jar_of(name + "-old"));
        expected.push_back(name + "-new.jar");
    }
    call("get_installed_mods");

    std::vector<std::uint64_t> calls;
    for (const std::string& name : projects)
        calls.push_back(begin("update_installed_content",
                              {{"filename", name + "-old.jar"}, {"versionId", name + "-new"}}));
    // All calls were begun before the first answer is awaited. Without an error the text is empty.
    for (const std::uint64_t id : calls) EXPECT_EQ(launcher->answer_to(id).text_at("error"), "");
    EXPECT_EQ(mods(), expected);
    EXPECT_EQ(rows(call("get_installed_mods_local"), {"projectId"}), projects); // as the index has them
}

// Installing r2 must take r1.zip away, so there is one pack after each round and one entry at the
// end.
TEST_F(BuiltContentTest, ANewerReleaseOfTheCatalogueReplacesTheOlder) {
    create_profile();
    for (const std::string release : {"r1", "r2"}) {
        catalog.add_release("faithful", release, release + ".zip");
        EXPECT_EQ(call("install_torvane_content",
                       {{"projectId", "faithful"}, {"releaseId", release}, {"contentType", "resourcepack"}}),
                  Value());
        EXPECT_EQ(files_below(dir / "resourcepacks"), Names{release + ".zip"});
    }
    EXPECT_EQ(rows(call("get_installed_mods"), {"title", "source"}), Names{"Pack faithful torvane"});
}

// The launcher ends when one of two mandatory mods is in place and the other still on its way. The
// next launcher must know that quick-1.jar was its own and replace it, but must not claim a
// slow-1.jar that the user put there. It is tried with a proper end and with a kill.
TEST_F(BuiltContentTest, MandatoryModsThatCameBeforeTheLauncherEndedAreReplacedLater) {
    const auto demand = [&](const Names& names) {
        Array list;
        for (const std::string& name : names) list.push_back(catalog.mandatory_file(name, jar_of(name)));
        catalog.set_mandatory_mods(list);
    };
    for (const bool is_killed : {false, true}) {
        SCOPED_TRACE(is_killed);
        // Nothing is demanded while the profile is made, or the mods would be fetched then and not
        // in the interrupted call below.
        demand({});
        create_profile();
        demand({"quick-1.jar", "slow-1.jar"});
        // Declared before the service, whose handler uses it by reference.
        std::atomic<bool> released = false;
        PretendedService service(internet);
        service.answer(PretendedCatalog::content, "/files/slow-1.jar", [&](const PretendedRequest&) {
            // Holds the slow file back until the launcher has ended, so that it can't get into the
            // folder before.
            eventually([&] { return released.load(); });
            return PretendedAnswer{.status = 503};
        });
        begin("inject_mandatory_mods", {});
        // Waits for the moment the test is about: one mod there, the other not.
        EXPECT_TRUE(eventually([&] { return mods() == Names{"quick-1.jar"}; }));
        if (is_killed) {
            launcher->process().kill();
            launcher->process().wait();
        } else {
            EXPECT_EQ(launcher->end(), 0);
        }
        released = true;

        // A file of the user's with the name of the mod that never came. It has to stay as it is
        // and be listed as not required.
        put_file(dir / "mods/slow-1.jar", "mine");
        launcher.emplace(folder, internet);
        demand({"quick-2.jar", "slow-2.jar"});
        // Two mods are put in: quick-2.jar in place of quick-1.jar, and slow-2.jar.
        EXPECT_EQ(call("inject_mandatory_mods"), Value(2));
        EXPECT_EQ(rows(call("get_installed_mods_local"), {"filename", "required"}),
                  (Names{"quick-2.jar true", "slow-2.jar true", "slow-1.jar false"}));
        EXPECT_EQ(read_file(dir / "mods/slow-1.jar"), "mine");
    }
}

TEST_F(BuiltContentTest, MandatoryModsComeWithTheProfileAndBeforeEachLaunch) {
    const Object player = launcher->sign_in();
    const auto play = [&] {
        put_file(dir / "end", "0"); // the game ends as soon as it runs
        launcher->run("launch_game", player);
        // The game must have ended before the next play() launches again.
        launcher->wait_for("game-status", "status", "exited");
    };
    // Demanded before the profile exists, so it must come with the profile, without a launch.
    catalog.set_mandatory_mods({catalog.mandatory_file("core-1.jar", jar_of("1"))});
    create_profile();
    EXPECT_EQ(mods(), Names{"core-1.jar"});

    catalog.set_mandatory_mods({catalog.mandatory_file("core-2.jar", jar_of("2"))});
    // The launch fetches the new list and swaps core-1.jar for core-2.jar.
    play();
    EXPECT_EQ(mods(), Names{"core-2.jar"});

    // When the list can't be fetched, the game must still start, and the mods already there stay
    // and remain required.
    internet.answer(PretendedCatalog::content, "/api/mandatory-mods", PretendedAnswer{.status = 503});
    play();
    EXPECT_EQ(rows(call("get_installed_mods_local"), {"filename", "required"}), Names{"core-2.jar true"});
}

} // namespace
