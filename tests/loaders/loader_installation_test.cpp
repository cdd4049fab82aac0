/*
 * Installs mod loaders from a pretended internet into the shared game folder and checks the
 * answers, the files left and the requests made. Fabric and Quilt come as a record with libraries,
 * while Forge and NeoForge come as an installer that is run with Java. choose() sets the loader of
 * the profile, on which install(), status() and record() then work; install() answers with the
 * version id or with the text of the error. requests() tells what was asked for since its last
 * call, so a bare call empties it before a step that is measured. After a failure the status must
 * be false, even where a record was already written.
 */
#include "loaders/loader_installation.h"

#include "core/tasks/tasks.h"
#include "loaders_fixture.h"

namespace {

class LoaderInstallationTest : public LoadersTest {
protected:
    // Worked out anew at each call, so it follows choose(): Forge 49 gives
    // versions/1.20.4-forge-49/1.20.4-forge-49.json.
    std::filesystem::path record() const {
        const std::string id = installed_version_id(profile);
        return shared / "versions" / id / (id + ".json");
    }
    // Fixed to Forge 49 and, unlike record(), not moved by choose().
    const std::filesystem::path installer = shared / "tmp/forge-1.20.4-49-installer.jar";
};

} // namespace

TEST_F(LoaderInstallationTest, KeepsTheRecordAsItsServiceHasIt) {
    const json::Value served = publish_loader(minecraft, ModLoader::fabric, "0.15.7");
    choose(ModLoader::fabric, "0.15.7");
    EXPECT_EQ(status(), "false");
    EXPECT_EQ(install(), R"("fabric-loader-0.15.7-1.20.4")");
    EXPECT_EQ(read_file(record()), json::write_pretty_json(served));
    EXPECT_EQ(status(), "true");

    requests();
    // Everything is on disk by now, so a second installation asks for nothing.
    EXPECT_EQ(install(), R"("fabric-loader-0.15.7-1.20.4")");
    EXPECT_EQ(requests(), "");
    std::filesystem::remove_all(shared / "libraries");
    install();
    const std::string library =
        "maven.fabricmc.net/org/example/fabric-loader/0.15.7/fabric-loader-0.15.7.jar";
    // The record was kept, so only the missing library is fetched, its checksum first.
    EXPECT_EQ(requests(), library + ".sha1 " + library + " ");
}

TEST_F(LoaderInstallationTest, RefusesWhatIsNoLoader) {
    // Publishes the text as the record of Quilt 1, chooses that loader and gives the answer of
    // install().
    auto install_answer = [&](const std::string& record_text, int code = 200) {
        internet.answer("meta.quiltmc.org", "/v3/versions/loader/1.20.4/1/profile/json",
                        PretendedAnswer{.status = code, .body = record_text});
        choose(ModLoader::quilt, "1");
        return install();
    };
    EXPECT_EQ(install_answer("<html>"), "expected value at line 1 column 1");
    EXPECT_EQ(install_answer("{}", 404), "HTTP 404 Not Found");
    // A path in a record may not lead out of the library folder, as this one would by two levels.
    EXPECT_EQ(install_answer(R"({"libraries":[{"name":"a:b:1","url":"https://x",
                                 "downloads":{"artifact":{"path":"../../b.jar","sha1":"","size":0,"url":""}}}]})"),
              "Ungültiger Pfad in den Spieldaten: ../../b.jar");
    EXPECT_EQ(status(), "false");

    const std::string with_library = R"({"libraries":[{"name":"a:b:1","url":"https://x/"}]})";
    internet.answer("x", "/a/b/1/b-1.jar", PretendedAnswer{.body = "library"});
    // This is no checksum at all, so the error names the .sha1 file and not the library.
    internet.answer("x", "/a/b/1/b-1.jar.sha1", PretendedAnswer{.body = "<html>"});
    EXPECT_EQ(install_answer(with_library), "Beschädigte Datei empfangen: b-1.jar.sha1");
    // Forty hex digits have the form of a SHA-1, and a file name may follow them. They do not
    // match the bytes of "library", so now the jar itself is refused.
    internet.answer("x", "/a/b/1/b-1.jar.sha1", PretendedAnswer{.body = std::string(40, 'a') + "  b-1.jar"});
    EXPECT_EQ(install(), "Beschädigte Datei empfangen: b-1.jar");
    EXPECT_FALSE(std::filesystem::exists(shared / "libraries/a/b/1/b-1.jar"));
    // A checksum that the server does not have is no error: the library is then taken unchecked.
    internet.answer("x", "/a/b/1/b-1.jar.sha1", PretendedAnswer{.status = 404});
    EXPECT_EQ(install(), R"("quilt-loader-1-1.20.4")");

    // From here on nothing may be requested, which is checked at the end: a bad or absent version
    // fails before any download, and the plain game has no loader to fetch.
    requests();
    choose(ModLoader::fabric, "..");
    EXPECT_EQ(install(), "Ungültige Version: ..");
    choose(ModLoader::fabric, {});
    EXPECT_EQ(install(), "Keine Loader-Version im Profil gesetzt");
    write_file_atomic(record(), "{}"); // the plain game's
    // With no loader version set, record() names the file of the plain game, which must not pass
    // for an installed loader.
    EXPECT_EQ(status(), "false");
    choose(ModLoader::vanilla, {});
    EXPECT_EQ(install(), R"("1.20.4")");
    EXPECT_EQ(status(), "true");
    EXPECT_EQ(requests(), "");
    profile.id = "none";
    EXPECT_EQ(install(), "Profil nicht gefunden");
}

TEST_F(LoaderInstallationTest, RunsAnInstallerToItsEnd) {
    publish_loader(minecraft, ModLoader::forge, "49");
    choose(ModLoader::forge, "49");
    EXPECT_EQ(install(), R"("1.20.4-forge-49")");
    EXPECT_EQ(status(), "true");
    EXPECT_EQ(read_file(shared / "launcher_profiles.json"), R"({"profiles":{},"settings":{},"version":3})");
    // The installer is deleted only after success; while it is there, the installation counts as
    // unfinished.
    EXPECT_FALSE(std::filesystem::exists(installer));

    // An installer that fails has written its record by then.
    std::filesystem::remove_all(shared / "libraries");
    // A plain file where the folder belongs makes the installer fail late, after its record is
    // written. That record must be removed again, or it would look like a finished installation.
    write_file_atomic(shared / "libraries", "in the way");
    EXPECT_TRUE(install().starts_with("Forge installer fehlgeschlagen:\nException in thread"));
    EXPECT_FALSE(std::filesystem::exists(record()));
    EXPECT_EQ(status(), "false");

    minecraft.serve("maven.neoforged.net", "/releases/net/neoforged/neoforge/20/neoforge-20-installer.jar",
                    "no archive");
    // With no checksum to compare, the false archive gets as far as Java, whose own error is then
    // passed on.
    internet.answer("maven.neoforged.net",
                    "/releases/net/neoforged/neoforge/20/neoforge-20-installer.jar.sha1",
                    PretendedAnswer{.status = 404});
    choose(ModLoader::neoforge, "20");
    // Each Java has its own words for it.
    EXPECT_TRUE(install().starts_with("NeoForge installer fehlgeschlagen:\nError: "));
    EXPECT_EQ(status(), "false");
}

TEST_F(LoaderInstallationTest, GivesAnInstallerAWholeGame) {
    publish_loader(minecraft, ModLoader::forge, "49");
    choose(ModLoader::forge, "49");
    const std::string whole = read_file(pretended_jar("game"));
    const std::filesystem::path game_folder = shared / "versions/1.20.4";
    for (const bool has_record : {false, true}) {
        if (has_record)
            write_file_atomic(game_folder / "1.20.4.json", json::write_compact_json(minecraft.record));
        // The first damage changes the size. The second keeps it and changes only the bytes, so a
        // comparison of sizes would miss it.
        for (const std::string& damaged : {whole.substr(0, 1000), std::string(whole.size(), '0')}) {
            write_file_atomic(game_folder / "1.20.4.jar", damaged);
            EXPECT_EQ(install(), R"("1.20.4-forge-49")");
            EXPECT_TRUE(read_file(game_folder / "1.20.4.jar") == whole);
        }
    }
    // Two downloads from this host in all, for four damaged jars.
    EXPECT_EQ(internet.requests("piston-data.mojang.com").size(), 2u);
}

TEST_F(LoaderInstallationTest, RunsAnInstallerWithItsOwnJavaWhereAnotherPacksOtherBytes) {
    publish_loader(minecraft, ModLoader::forge, "49");
    choose(ModLoader::forge, "49");
    // Takes away the launcher's own Java, so that the one in JAVA_HOME is used.
    std::filesystem::remove_all(data / "java");
    environment.variables["JAVA_HOME"] = folder / "home";
    install_java(folder / "home", "17.0.2");
    write_file_atomic(shared / "libraries", "in the way");
    EXPECT_TRUE(install().starts_with("Forge installer fehlgeschlagen:\n"));
    // Another Java is fetched only when the outputs differ, not for every failure of the
    // installer.
    EXPECT_EQ(internet.requests("api.adoptium.net").size(), 0u) << "another failure";
    std::filesystem::remove(shared / "libraries");

    install_java(folder / "home", "21.0.2", "-DpacksOtherBytes=true");
    // The outputs of this Java 21 do not match, so the launcher wants a Java 17 of its own. With
    // the service down, the error is about that download.
    internet.break_down("api.adoptium.net", 500);
    EXPECT_EQ(install(),
              "Java 17 konnte nicht heruntergeladen werden: Java-jdk-Manifest konnte nicht geladen "
              "werden: 500 Internal Server Error");
    EXPECT_EQ(status(), "false");
    internet.break_down("", 0);
    // Once the service answers again, the same installation fetches Java 17 and succeeds with it.
    EXPECT_EQ(install(), R"("1.20.4-forge-49")");
    EXPECT_EQ(status(), "true");

    // It fails with the launcher's own, too.
    install_java(data / "java/jre-17", "17.0.2", "-DpacksOtherBytes=true");
    // Now the launcher's own Java 17 gives wrong outputs too. There is no other to turn to, so the
    // installer's error is the answer.
    EXPECT_TRUE(install().ends_with("Processor failed, invalid outputs:\n"));
    EXPECT_EQ(status(), "false");
}

TEST_F(LoaderInstallationTest, RunsAnInstallerInAFolderOfAnyNameWithoutAUtf8Locale) {
    // The ß is two bytes in UTF-8. Java on Linux reads file names by the locale, so such a path
    // can be garbled where the locale is not UTF-8.
    settings.change([&](LauncherSettings& changed) { changed.gameDir = folder / "Spaß"; });
    publish_loader(minecraft, ModLoader::forge, "49");
    choose(ModLoader::forge, "49");
    EXPECT_EQ(install(), R"("1.20.4-forge-49")");
}

TEST_F(LoaderInstallationTest, IsUnfinishedAsLongAsItsInstallerIsThere) {
    publish_loader(minecraft, ModLoader::forge, "49");
    choose(ModLoader::forge, "49");
    // Writes the record as a real installer does before it is done, so that the timeout strikes
    // with the record in place.
    const std::string script = "mkdir -p " + record().parent_path().string() + "; touch " + record().string();
    install_program(folder / "hangs", script + "; sleep 1000");
    // Works on the same folders with a limit of 300 ms; the message names five minutes all the
    // same, as its text is fixed.
    LoaderInstallation hasty(settings, downloads, java, web, environment, std::chrono::milliseconds(300));
    auto install_with = [&](const std::string& program) {
        return error_of([&] { hasty.install(profile, {true, folder / program, 17, "system"}, {}); });
    };
    EXPECT_EQ(install_with("hangs/bin/java"),
              "Forge installer Timeout (5 Minuten überschritten — Netzwerkproblem oder JAR-Fehler)");
    EXPECT_FALSE(std::filesystem::exists(record()));
    // The installer stays after a timeout. It marks the installation as unfinished and spares the
    // next attempt a download.
    EXPECT_TRUE(std::filesystem::exists(installer));

    // As after a launcher that was killed meanwhile.
    write_file_atomic(record(), "{}");
    // The record alone would say installed; the installer beside it says otherwise.
    EXPECT_EQ(status(), "false");
    EXPECT_EQ(install_with("none"),
              "Forge installer konnte nicht gestartet werden: " + (folder / "none").string() +
                  ": No such file or directory (os error 2)");

    requests();
    EXPECT_EQ(install(), R"("1.20.4-forge-49")");
    EXPECT_EQ(status(), "true");
    // The space after the name keeps a request for installer.jar.sha1 from matching.
    EXPECT_EQ(requests().find("installer.jar "), std::string::npos) << "it was there";

    install_program(folder / "lazy", "exit 0");
    // Otherwise the finished installation above would be found. An exit status of 0 is not enough
    // without a record.
    std::filesystem::remove(record());
    EXPECT_EQ(install_with("lazy/bin/java"),
              "Forge installer abgeschlossen, aber versions/1.20.4-forge-49/1.20.4-forge-49.json wurde nicht "
              "erstellt. Mögliche Ursachen: Netzwerkfehler, fehlende Schreibrechte oder incompatible "
              "Java-Version.");
}

TEST_F(LoaderInstallationTest, IsDoneOnceForAllAndAloneInItsFolder) {
    std::vector<Profile> chosen;
    for (const ModLoader loader : {ModLoader::forge, ModLoader::neoforge}) {
        publish_loader(minecraft, loader, "49");
        choose(loader, "49");
        // Keeps a copy, because the next choose() changes profile.
        chosen.push_back(profile);
        // All installers write the same tools, and fail over those that another has half-written.
        install_program(folder / loader_name(loader),
                        "mkdir tools || exit 1; echo run >> runs; sleep 0.2; mkdir -p " +
                            record().parent_path().string() + "; touch " + record().string() +
                            "; rmdir tools");
    }
    // Six calls for two loaders, so each loader is asked for three times at once. Two scripts that
    // overlapped would meet at mkdir, and one would fail with status 1.
    run_parallel(6, 6, {}, [&](std::size_t number, std::stop_token stop) {
        const Profile& one = chosen[number % chosen.size()];
        const JavaRuntimeInfo slow{true, folder / loader_name(one.loader) / "bin/java", 17, "system"};
        EXPECT_EQ(installation.install(one, slow, stop), installed_version_id(one));
    });
    // One run for each loader: the calls that had to wait found the work done and did not repeat
    // it.
    EXPECT_EQ(read_file(shared / "runs"), "run\nrun\n");
}
