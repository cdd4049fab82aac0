/*
 * Prepares profiles for launch and checks the files, requests, events and messages that come of
 * it. The fixture sets up a small pretended Minecraft, which a test alters and publishes before it
 * prepares. Most steps then damage files, change answers or change the profile, and prepare again
 * on the same folder, so each test is a sequence whose order matters. Requests pile up until
 * requests() takes them, which is why it is often called just before the step whose traffic
 * counts. Loaders are installed by a hook that writes the version record which the preparation
 * reads next.
 */
#include "core/archive/archive.h"
#include "core/crypto/crypto.h"
#include "core/text/text.h"
#include "versions_fixture.h"

#include <future>

class GamePreparationTest : public VersionsTest {
protected:
    // Puts a Java 17 among the launcher's own, so that tests which don't ask for another one need
    // no download. Nothing is published yet: each test does that itself, after it has added its
    // files and changed the record.
    GamePreparationTest() {
        install_java(data / "java/jre-17", "17.0.2");
        profile.id = profile.name = "p";
        profile.version = minecraft.version;
        minecraft.add_library("org.example:one:1", "first library");
        minecraft.add_library("org.example:two:1", "second library");
        sound = minecraft.add_asset("sound", "a sound");
        minecraft.add_asset("picture", "a picture");
        loaders.is_installed = [](const Profile&) { return true; }; // once its version's record is there
    }

    // Makes a new GamePreparation each time, so a second call can reuse only what is on the disk
    // or held by the services that the fixture shares between calls.
    PreparedGame prepare(const GamePreparation::Options& options = {}) {
        GamePreparation preparation(settings, profiles, versions, java, downloads, events, loaders);
        return preparation.prepare(profile, options, {});
    }
    // Gives the message of what was thrown, or an empty string if the preparation succeeded; tests
    // compare with "" to say that it went well.
    std::string failure() {
        return error_of([&] { prepare(); });
    }
    // Compares digests, where an ordinary launch is content with a file's size. The answer also
    // holds requests that were made earlier and not yet taken, so call requests() first when only
    // the repair's own count.
    std::string repair() {
        prepare({.check = FileCheck::digest, .prepares_only = true, .cause = {}});
        return requests();
    }
    /// Names of the files in the class path.
    static std::string names(const std::vector<std::string>& paths) {
        std::string all;
        for (const std::string& path : paths) all += std::filesystem::path(path).filename().string() + " ";
        return all;
    }

    PretendedMinecraft minecraft{internet};
    Profile profile;
    std::string sound; // an asset's hash
    std::filesystem::path library = shared / "libraries/org.example/one/1.jar";
};

TEST_F(GamePreparationTest, FetchesWhatIsMissingAndNothingTwice) {
    // The same content gives the same hash, so the index lists three assets that need only two
    // files.
    minecraft.add_asset("same sound", "a sound");
    minecraft.publish();
    const PreparedGame game = prepare({.check = FileCheck::size, .prepares_only = true, .cause = {}});
    EXPECT_EQ(names(game.class_path), "1.jar 1.jar 1.20.4.jar ");
    EXPECT_EQ(game.class_path[0], library);
    EXPECT_EQ(read_file(shared / "versions/1.20.4/1.20.4.jar"), "the game itself");
    EXPECT_EQ(read_file(shared / "assets/objects" / sound.substr(0, 2) / sound), "a sound");
    EXPECT_EQ(game.java.version, 17u);
    EXPECT_EQ(game.main_class, "PretendedGame");
    EXPECT_EQ(internet.requests().size(), 8u); // list, record, client, 2 libraries, index, 2 assets

    // The assets add up to 23 bytes, 7 + 9 + 7: the shared sound counts twice in the progress
    // although it is fetched once. The last stage, ready, comes because of prepares_only; an
    // ordinary launch ends its events with launch.
    const std::vector<std::string> expected = {
        R"({"stage":"init","file":"","downloaded":0,"total":0,"percent":5})",
        R"({"stage":"version","file":"","downloaded":0,"total":0,"percent":15})",
        R"({"stage":"client","file":"1.20.4.jar","downloaded":15,"total":15,"percent":30})",
        R"({"stage":"libraries","file":"","downloaded":0,"total":0,"percent":30})",
        R"({"stage":"libraries","file":"org.example:one:1","downloaded":13,"total":27,"percent":57})",
        R"({"stage":"libraries","file":"org.example:two:1","downloaded":27,"total":27,"percent":85})",
        R"({"stage":"assets","file":"","downloaded":0,"total":23,"percent":86})",
        R"({"stage":"assets","file":"3/3 Dateien","downloaded":23,"total":23,"percent":98})",
        R"({"stage":"launch","file":"","downloaded":0,"total":0,"percent":98})",
        R"({"stage":"ready","file":"","downloaded":0,"total":0,"percent":100})",
    };
    ASSERT_EQ(heard.size(), expected.size()) << join(heard, "\n");
    for (std::size_t i = 0; i < heard.size(); ++i) EXPECT_EQ(heard[i], "download-progress " + expected[i]);

    requests();
    EXPECT_EQ(names(prepare().class_path), names(game.class_path));
    EXPECT_EQ(requests(), "");
    EXPECT_EQ(read_file(data / "profiles/p/.minecraft/logs/latest.log"),
              "[Torvane][launcher] Start Profil 'p' (p) mit 1.20.4\n[Torvane][launcher] Java: " +
                  (data / "java/jre-17/bin/java\n").string());
}

TEST_F(GamePreparationTest, TellsWhichFolderItCannotWriteTo) {
    minecraft.publish();
    std::filesystem::create_directories(shared);
    // A plain file stands where a folder is needed, so nothing can be made below it. The message
    // names the game folder, not the file in the way.
    write_file_atomic(shared / "versions", "in the way");
    EXPECT_EQ(failure(), shared.string() + ": Not a directory (os error 20)");
    LauncherSettings elsewhere = settings.load_settings();
    // Now the game folder itself would lie below that file. The settings are written between two
    // calls, and the second one has to go by the new folder.
    elsewhere.gameDir = shared / "versions/inside";
    settings.write_settings_file(elsewhere);
    EXPECT_EQ(failure(), elsewhere.gameDir + ": Not a directory (os error 20)");
}

TEST_F(GamePreparationTest, FetchesAgainWhatIsDamaged) {
    minecraft.publish();
    prepare();
    requests();
    const std::filesystem::path asset = shared / "assets/objects" / sound.substr(0, 2) / sound;
    // The library gets shorter, but the asset keeps its 7 bytes and changes only in content. A
    // check by size finds the first and misses the second.
    auto damage = [&] {
        std::filesystem::resize_file(library, 5);
        write_file_atomic(asset, "A SOUND");
    };
    damage();
    prepare();
    // The ordinary launch fetches the library alone; the asset stays damaged until the repair
    // below.
    EXPECT_EQ(requests(), "libraries.minecraft.net/org.example/one/1.jar ");
    damage();
    const std::string repaired = repair();
    // Compares lengths, as the two requests may come in either order. The "00/" holds the place of
    // the two characters that name the asset's folder, and 40 is the length of a SHA-1 in hex.
    EXPECT_EQ(repaired.size(), std::string("libraries.minecraft.net/org.example/one/1.jar ").size() +
                                   std::string("resources.download.minecraft.net/00/ ").size() + 40)
        << repaired;
    EXPECT_EQ(read_file(library), "first library");
    EXPECT_EQ(read_file(asset), "a sound");
    EXPECT_EQ(repair(), "");

    // The record and the index, cut off by an earlier crash.
    std::filesystem::resize_file(shared / "versions/1.20.4/1.20.4.json", 40);
    std::filesystem::resize_file(shared / "assets/indexes/12.json", 0);
    prepare();
    // The version list, the record and the index, counted since the repair above took its
    // requests.
    EXPECT_EQ(internet.requests("piston-meta.mojang.com").size(), 3u);
    EXPECT_EQ(repair().find("libraries"), std::string::npos);
}

TEST_F(GamePreparationTest, GoesOnWhereAFailureStoppedIt) {
    minecraft.publish();
    const std::string one = "/org.example/one/1.jar";
    // As long as "first library", 13 bytes, so the size fits and only the digest shows that it is
    // wrong.
    internet.answer("libraries.minecraft.net", one, PretendedAnswer{.body = "worst library"});
    EXPECT_EQ(failure(), "Beschädigte Datei empfangen: 1.jar");
    EXPECT_FALSE(std::filesystem::exists(library));
    internet.answer("libraries.minecraft.net", one, PretendedAnswer{.status = 404});
    EXPECT_EQ(failure(), "HTTP 404 Not Found");
    // One request for each of the two failed calls: neither a wrong digest nor a 404 is worth
    // asking again within the same preparation.
    EXPECT_EQ(internet.requests("libraries.minecraft.net", one).size(), 2u);

    // An answer that is cut off is asked for again, and so is an asset that comes as an error.
    int asked = 0;
    // The first answer breaks off after 5 bytes; from the second on, 0 means that nothing is cut
    // off.
    internet.answer("libraries.minecraft.net", one, [&](const PretendedRequest&) {
        return PretendedAnswer{.body = "first library", .cut_off_after = ++asked == 1 ? 5u : 0u};
    });
    const std::string asset = "/" + sound.substr(0, 2) + "/" + sound;
    // One of the failed calls above may have fetched the asset already, and then it would not be
    // asked for here.
    std::filesystem::remove(shared / "assets/objects" / asset.substr(1));
    int failed = 0;
    internet.answer("resources.download.minecraft.net", asset, [&](const PretendedRequest&) {
        // Four answers fail and the fifth is good. One preparation asks four times and then gives
        // up, so the first call fails and the next one succeeds at once.
        return ++failed < 5 ? PretendedAnswer{.status = 500, .body = "a sound"}
                            : PretendedAnswer{.body = "a sound"};
    });
    EXPECT_EQ(failure(), "HTTP 500 Internal Server Error");
    EXPECT_EQ(failed, 4);
    EXPECT_FALSE(std::filesystem::exists(shared / "assets/objects" / asset.substr(1)));
    requests();
    EXPECT_EQ(failure(), "");
    // The library got through in the failed call and is kept, so the asset is all that is still
    // asked for.
    EXPECT_EQ(requests(), "resources.download.minecraft.net" + asset + " ");
}

TEST_F(GamePreparationTest, SoonGivesUpWithoutANetworkAndGoesOnWithIt) {
    constexpr int count = 500;
    for (int i = 0; i < count; ++i)
        minecraft.add_asset("more " + std::to_string(i), "asset " + std::to_string(i));
    const std::string last = minecraft.add_asset("more 250 and the last", "the last one");
    minecraft.publish();
    // This answer cuts the network off while the other assets are being fetched, so some files are
    // there and others are not.
    internet.answer("resources.download.minecraft.net", "/" + last.substr(0, 2) + "/" + last,
                    [&](const PretendedRequest&) {
                        internet.unplug();
                        return PretendedAnswer{.body = "the last one"};
                    });
    const auto start = std::chrono::steady_clock::now();
    EXPECT_NE(failure(), "");
    // Hundreds of files are still to come at that point. If each of them went through its own
    // round of attempts, the time would grow with their number.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));

    internet.unplug(false);
    // Has to be replaced, or the second preparation would cut the network off again.
    internet.answer("resources.download.minecraft.net", "/" + last.substr(0, 2) + "/" + last,
                    PretendedAnswer{.body = "the last one"});
    internet.forget_requests();
    EXPECT_EQ(failure(), "");
    const std::size_t fetched = internet.requests("resources.download.minecraft.net").size();
    EXPECT_GT(fetched, 0u);
    // More than none, because the first call failed, but fewer than 500, because it must not start
    // from the beginning.
    EXPECT_LT(fetched, static_cast<std::size_t>(count));
}

TEST_F(GamePreparationTest, MakesOldVersionsPlayable) {
    // The archive is read back only after finish(), since a zip's directory is written at its end.
    const std::string jar = [&] {
        ZipWriter archive(folder / "natives.jar");
        archive.add_bytes("libgl.so", "library");
        archive.finish();
        return read_file(folder / "natives.jar");
    }();
    json::Value& gl = minecraft.add_library("org.example:gl:2", "gl");
    // Old records lead to native files in two steps: the system's name gives a classifier, and the
    // classifier gives the download.
    gl["natives"]["linux"] = "natives-linux";
    json::Object natives = minecraft.serve(minecraft.library_host, "/gl-natives.jar", jar);
    natives["path"] = "org/gl-natives.jar";
    gl["downloads"]["classifiers"]["natives-linux"] = natives;
    // The old form is one string that has to be split at its spaces. The double space must not
    // become an empty argument, and the placeholders come through unfilled.
    minecraft.record["minecraftArguments"] = "--username ${auth_player_name}  --userType ${user_type}";
    minecraft.record["javaVersion"]["majorVersion"] = 8u;
    json::Object logging =
        minecraft.serve(minecraft.file_host, "/log.xml",
                        "<Console><XMLLayout /></Console><PatternLayout pattern=\"%msg\" />");
    logging["id"] = "client-1.12.xml";
    minecraft.record["logging"]["client"]["file"] = logging;
    minecraft.record["logging"]["client"]["argument"] = "-Dlog4j.configurationFile=${path}";
    minecraft.publish();

    const PreparedGame game = prepare();
    EXPECT_EQ(read_file(game.natives_dir / "libgl.so"), "library");
    EXPECT_EQ(names(game.class_path), "1.jar 1.jar 2.jar 1.20.4.jar ");
    // The old string holds the game's whole command line, unlike the loader's list in the next
    // test, for which this is false.
    EXPECT_TRUE(game.names_all_game_arguments);
    EXPECT_EQ(join(game.game_arguments, "|"), "--username|${auth_player_name}|--userType|${user_type}");
    const std::filesystem::path file = shared / "assets/log_configs/plain-client-1.12.xml";
    EXPECT_EQ(join(game.jvm_arguments, "|"), "-Dlog4j.configurationFile=" + file.string());
    // The XML layout has become the pattern that the file's other layout uses, so that the game
    // writes plain lines. The changed copy has a name of its own, with "plain-" in front, and
    // ${path} in the argument leads to it.
    EXPECT_EQ(read_file(file),
              "<Console><PatternLayout pattern=\"%msg\" /></Console><PatternLayout pattern=\"%msg\" />");
    requests();
    // The changed file no longer matches the size and digest in the record, and still must not be
    // fetched at every launch.
    prepare();
    EXPECT_EQ(requests(), "");
}

TEST_F(GamePreparationTest, InstallsALoaderBeforeItReadsItsRecord) {
    // The second entry has rules but no value, and has to pass without adding an argument.
    minecraft.record["arguments"]["jvm"] = json::Array{"-Dgame", json::Object{{"rules", json::Array()}}};
    minecraft.record["arguments"]["game"] = json::Array{"--game"};
    json::Object logging = minecraft.serve(minecraft.file_host, "/log.xml", "<Console />");
    logging["id"] = "log.xml";
    minecraft.record["logging"]["client"] = json::Object{{"file", logging}, {"argument", "-Dlog"}};
    minecraft.publish();
    // Not even when the plain game is there.
    const std::string unknown = "Keine Loader-Version im Profil gesetzt. Bitte Loader-Version auswählen.";
    for (int i = 0; i < 2; ++i) {
        profile.loader = ModLoader::fabric;
        EXPECT_EQ(failure(), unknown);
        profile.loader = ModLoader::vanilla;
        prepare();
    }
    profile.loader = ModLoader::fabric;
    profile.loaderVersion = "0.15";

    // Runs before the loader's record is read, as this is what writes it. By then a Java must have
    // been found, because an installer may need one to run.
    loaders.install = [&](const Profile& installed, const JavaRuntimeInfo& program, std::stop_token) {
        EXPECT_EQ(installed.loaderVersion, "0.15");
        EXPECT_EQ(program.path, data / "java/jre-17/bin/java");
        write_file_atomic(shared / "versions/fabric-loader-0.15-1.20.4/fabric-loader-0.15-1.20.4.json",
                          R"({"id":"f","mainClass":"Loader","inheritsFrom":"1.20.4","logging":{},
                              "arguments":{"jvm":["-Dloader"],"game":["--loader"]},
                              "libraries":[{"name":"org.example:one:2","url":"https://maven.fabricmc.net/"}]})");
    };
    // The record gives only a name and a repository, so the path follows from Maven's layout: the
    // dots of the group become folders, and org.example:one:2 ends in one-2.jar.
    const std::string own = "/org/example/one/2/one-2.jar";
    internet.answer("maven.fabricmc.net", own, PretendedAnswer{.body = "loader"});
    // The record has no digest for this library, so the one that the repository keeps beside the
    // file takes its place.
    internet.answer("maven.fabricmc.net", own + ".sha1",
                    PretendedAnswer{.body = digest_hex(DigestKind::sha1, "loader")});
    const PreparedGame game = prepare();
    EXPECT_EQ(game.main_class, "Loader");
    // The loader's one:2 takes the place of the game's one:1, as two versions of a library must
    // not meet in one class path. The loader's libraries come before the game's.
    EXPECT_EQ(names(game.class_path), "one-2.jar 1.jar 1.20.4.jar ");
    // First the game's arguments, then the loader's, then the one for logging. The loader's empty
    // "logging" does not hide the game's.
    EXPECT_EQ(join(game.jvm_arguments, " "), "-Dgame -Dloader -Dlog");
    // The game's own "--game" is not in the list, and the flag below tells the caller that these
    // are not all the arguments.
    EXPECT_EQ(join(game.game_arguments, " "), "--loader");
    EXPECT_FALSE(game.names_all_game_arguments);
    EXPECT_EQ(game.natives_dir, shared / "versions/fabric-loader-0.15-1.20.4/natives");

    requests();
    std::filesystem::resize_file(shared / "versions/fabric-loader-0.15-1.20.4/fabric-loader-0.15-1.20.4.json",
                                 9);
    EXPECT_EQ(prepare().main_class, "Loader"); // installed anew
    // From here on no record can be written any more, so the launch has to do with what is on the
    // disk.
    loaders.install = nullptr;
    prepare();
    EXPECT_EQ(requests(), "");
    // The same 6 bytes in length, so only the repair notices. It asks for the digest first and
    // then for the file.
    write_file_atomic(game.class_path[0], "LOADER");
    EXPECT_EQ(repair(), "maven.fabricmc.net" + own + ".sha1 maven.fabricmc.net" + own + " ");
    EXPECT_EQ(read_file(game.class_path[0]), "loader");
}

TEST_F(GamePreparationTest, RepairsWhatAnInstallerMade) {
    minecraft.publish();
    profile.loader = ModLoader::forge;
    profile.loaderVersion = "49";
    const std::filesystem::path made = shared / "libraries/made.jar";
    int runs = 0;
    loaders.install = [&](const Profile&, const JavaRuntimeInfo&, std::stop_token) {
        ++runs;
        write_file_atomic(made, "made");
        write_file_atomic(
            shared / "versions/1.20.4-forge-49/1.20.4-forge-49.json",
            R"({"id":"f","mainClass":"Loader","inheritsFrom":"1.20.4"})"); // which doesn't tell of it
    };
    prepare();
    // The game's own jar is missing from the class path here, while with Fabric it stands at the
    // end.
    EXPECT_EQ(names(prepare().class_path), "1.jar 1.jar ");
    EXPECT_EQ(runs, 1);
    // The record doesn't name this file and no address leads to it, so the repair can get it back
    // only by running the installer again.
    std::filesystem::resize_file(made, 2);
    repair();
    EXPECT_EQ(read_file(made), "made");
    EXPECT_EQ(runs, 2);
}

TEST_F(GamePreparationTest, LeavesTheLineToAnInstaller) {
    std::map<std::string, std::string> assets;
    for (int i = 0; i < 40; ++i) {
        const std::string content = "asset " + std::to_string(i),
                          hash = minecraft.add_asset(content, content);
        assets["/" + hash.substr(0, 2) + "/" + hash] = content;
    }
    minecraft.publish();
    // The answers may be given on several threads at once while the test's own thread reads the
    // counts. These and the assets are declared before the service, since its answers hold
    // references to them.
    std::atomic<int> under_way = 0, most = 0, asked = 0;
    PretendedService slow(internet);
    for (const auto& [path, content] : assets) {
        slow.answer("resources.download.minecraft.net", path, [&](const PretendedRequest&) {
            most = std::max<int>(most, ++under_way);
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            --under_way;
            ++asked;
            return PretendedAnswer{.body = content};
        });
    }
    profile.loaderVersion = "49";
    for (const ModLoader loader : {ModLoader::forge, ModLoader::neoforge, ModLoader::fabric}) {
        profile.loader = loader;
        // Each loader has to start without assets, or there would be no downloads for its
        // installer to compete with.
        std::filesystem::remove_all(shared / "assets");
        most = asked = 0;
        loaders.install = [&](const Profile&, const JavaRuntimeInfo&, std::stop_token) {
            while (asked < 20) std::this_thread::yield();
            // Half of the 40 assets have come by now, so downloads are really under way during the
            // installation. Forge and NeoForge leave just one running at a time, while Fabric lets
            // several go on.
            EXPECT_EQ(most == 1, loader != ModLoader::fabric) << most;
            const std::string id = installed_version_id(profile);
            write_file_atomic(shared / "versions" / id / (id + ".json"),
                              R"({"id":"f","mainClass":"Loader","inheritsFrom":"1.20.4"})");
        };
        prepare();
        // Once the installer is done the rest is fetched side by side again, with Forge and
        // NeoForge too.
        EXPECT_GT(most, 1);
    }
}

TEST_F(GamePreparationTest, StartsTheOldestGamesWithJava8Only) {
    minecraft.record["mainClass"] = "net.minecraft.launchwrapper.Launch";
    minecraft.record["javaVersion"]["majorVersion"] = 8u;
    PretendedMinecraft old(internet, "1.5.2");
    old.record = minecraft.record;
    old.publish();
    profile.version = old.version;
    install_java(data / "java/jre-8", "1.8.0_301");
    install_java(folder / "home", "17.0.2");
    // A Java from JAVA_HOME goes before the launcher's own if it fits, as the next test shows.
    // Here 17 is too new for a game that starts through launchwrapper, so 8 must win.
    environment.variables["JAVA_HOME"] = folder / "home";
    EXPECT_EQ(prepare().java.version, 8u);
}

TEST_F(GamePreparationTest, PlaysWithTheJavaThatTheUserChose) {
    minecraft.publish();
    install_java(folder / "home", "21.0.2");
    environment.variables["JAVA_HOME"] = folder / "home";
    // Both 17 and 21 suit this version, and JAVA_HOME decides between them. The profile's own
    // choice, set next, goes before both.
    EXPECT_EQ(prepare().java.version, 21u);
    profile.javaVersion = 17;
    EXPECT_EQ(prepare().java.version, 17u);

    // Also where a loader would rather have another.
    profile.loader = ModLoader::fabric;
    profile.loaderVersion = "0.15";
    write_file_atomic(shared / "versions/fabric-loader-0.15-1.20.4/fabric-loader-0.15-1.20.4.json",
                      R"({"id":"f","mainClass":"Loader","inheritsFrom":"1.20.4"})");
    profile.javaVersion = 21;
    EXPECT_EQ(prepare().java.version, 21u);
    // Without a choice the loader gets the lowest Java that fits, 17, although the plain game took
    // 21 from the same two.
    profile.javaVersion.reset();
    EXPECT_EQ(prepare().java.version, 17u);
}

TEST_F(GamePreparationTest, PlaysWithALoaderInTheLowestJava) {
    PretendedMinecraft newer(internet, "26.2");
    newer.record["javaVersion"]["majorVersion"] = 97u; // which no machine has
    newer.publish();
    install_java(folder / "home", "99.0.2");
    environment.variables["JAVA_HOME"] = folder / "home";
    profile.version = newer.version;
    // 97 is the least that the record allows, so 99 will do, and the plain game takes it without a
    // download. With a loader the preparation wants 97 itself and keeps 99 for the case that it
    // can't be had.
    EXPECT_EQ(prepare().java.version, 99u) << "without a loader";
    profile.loader = ModLoader::fabric;
    profile.loaderVersion = "0.17";
    write_file_atomic(shared / "versions/fabric-loader-0.17-26.2/fabric-loader-0.17-26.2.json",
                      R"({"id":"f","mainClass":"Loader","inheritsFrom":"26.2"})");

    // Java's service accepts and says nothing, or stops before the file.
    const std::string service = "api.adoptium.net", address = "/v3/assets/latest/97/hotspot";
    // A Java that fits is at hand, so a failed download must be neither an error nor a long wait:
    // nine seconds at most, where the slow answers take a hundred.
    const auto falls_back = [&] {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(prepare().java.version, 99u);
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(9));
    };
    internet.answer(service, address, PretendedAnswer{.delay_milliseconds = 100'000});
    falls_back();
    {
        // Somebody else may have more patience with it.
        const std::jthread page(
            [&](std::stop_token stop) { EXPECT_THROW(java.download_java_runtime(97, stop), Stopped); });
        while (internet.requests(service).size() < 2) std::this_thread::yield();
        falls_back();
    }
    publish_java(internet, 97);
    // Now the service answers at once and only the archive keeps the launch waiting. Publishing
    // again below takes this delay away.
    internet.answer("files.example.net", "/jre-97.tar.gz", PretendedAnswer{.delay_milliseconds = 100'000});
    falls_back();

    publish_java(internet, 97);
    const std::filesystem::path own = data / "java/jre-97/jdk";
    // The first round downloads it and the second finds it in place.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(prepare().java.path, own / "bin/java");
    // It can't run here any more, and would be no better if it were fetched again.
    install_program(own, "exit 1");
    requests();
    falls_back();
    EXPECT_EQ(requests(), "");

    // The service wants to be left alone.
    std::filesystem::remove_all(own);
    // Waiting the 30 seconds that the service asks for would break the limit of nine, so the
    // launch has to go on with 99 right away.
    internet.answer(service, address, PretendedAnswer{.status = 429, .headers = {{"Retry-After", "30"}}});
    falls_back();
}

TEST_F(GamePreparationTest, DownloadsTheJavaThatTheRecordAsksFor) {
    minecraft.record["javaVersion"]["majorVersion"] = 98u;
    minecraft.publish();
    // The script tells its version until a file named java.damaged lies beside it. That breaks the
    // program without changing a byte of it.
    const std::string archive = pack_tar_gz(
        {{"jdk/bin/java", "#!/bin/sh\n[ ! -e \"$0.damaged\" ] || exit 1\necho 'openjdk version \"98\"' >&2\n",
          true}});
    internet.answer(
        "api.adoptium.net", "/v3/assets/latest/98/hotspot",
        PretendedAnswer{
            .body = R"([{"binary":{"package":{"link":"https://x/jdk","name":"j.tar.gz","checksum":")" +
                    sha256_hex(archive) + R"("}}}])"});
    internet.answer("x", "/jdk", PretendedAnswer{.body = archive, .delay_milliseconds = 200});
    EXPECT_EQ(prepare().java.version, 98u);
    std::string stages;
    for (const std::string& event : heard) {
        if (event.starts_with("download-progress"))
            stages += json::parse(std::string_view(event).substr(18)).text_at("stage") + " ";
    }
    EXPECT_EQ(stages, "init java version client libraries libraries libraries assets assets launch ");

    // Only running the program again can show this damage, so the repair must not rely on the
    // version that it heard before. It ends with the archive being fetched once more.
    write_file_atomic(data / "java/jre-98/jdk/bin/java.damaged", "");
    requests();
    EXPECT_TRUE(repair().ends_with("x/jdk ")) << "it told its version before";

    std::filesystem::remove_all(data / "java/jre-98");
    internet.answer("x", "/jdk", PretendedAnswer{.status = 500});
    // The only other Java here is 17, too old for a record that asks for 98. With nothing to fall
    // back on, the failed download stops the launch.
    EXPECT_EQ(failure(), "Java 98 konnte nicht heruntergeladen werden: HTTP 500 Internal Server Error");
    EXPECT_TRUE(
        read_file(data / "profiles/p/.minecraft/logs/latest.log")
            .ends_with("[Torvane][launcher] Java 98 nicht gefunden, Download wird gestartet.\n"
                       "[Torvane][launcher] Java 98 konnte nicht heruntergeladen werden: HTTP 500 Internal "
                       "Server Error\n"));
}

TEST_F(GamePreparationTest, ReadsTheRecordWhereTheNameTellsNoJava) {
    PretendedMinecraft newer(internet, "26.1");
    newer.record["javaVersion"]["majorVersion"] = 25u;
    newer.publish();
    GamePreparation preparation(settings, profiles, versions, java, downloads, events, loaders);
    profile.version = "1.20.4";
    // For this version the name alone gives the range, 17 to 21, and the empty list of requests
    // proves that no record was read.
    EXPECT_EQ(preparation.suitable_java(profile, {}), (JavaRange{17, 21}));
    EXPECT_EQ(requests(), "");
    profile.version = "26.1";
    // This name gives no range, so the record's 25 becomes the lowest, with no upper end.
    EXPECT_EQ(preparation.suitable_java(profile, {}), (JavaRange{25, {}}));
}

TEST_F(GamePreparationTest, TwoLaunchesShareTheirDownloads) {
    minecraft.publish();
    auto first = std::async(std::launch::async, [&] { return prepare().class_path.size(); });
    auto second = std::async(std::launch::async, [&] { return prepare().class_path.size(); });
    // Three entries in the class path of each launch. Both have to be finished before the requests
    // are counted.
    EXPECT_EQ(first.get() + second.get(), 6u);
    std::map<std::string, int> asked;
    for (const PretendedRequest& request : internet.requests()) ++asked[request.path];
    // The version list is left out of the count, as each launch may ask for it; everything else is
    // fetched once for both.
    asked.erase("/mc/game/version_manifest_v2.json");
    for (const auto& [path, times] : asked) EXPECT_EQ(times, 1) << path;
}

TEST_F(GamePreparationTest, RefusesNamesThatLeadElsewhere) {
    // A copy of the unchanged record, so that each case starts from it and the changes don't add
    // up.
    const json::Value record = minecraft.record;
    auto failure_with = [&](auto change) {
        minecraft.record = record;
        minecraft.publish();
        change(minecraft.record);
        // The changed record goes straight to the place where the preparation looks first, so it
        // is read from there and not fetched.
        write_file_atomic(shared / "versions/1.20.4/1.20.4.json", json::write_compact_json(minecraft.record));
        return failure();
    };
    EXPECT_EQ(failure_with([](json::Value& r) { r["inheritsFrom"] = "../../x"; }),
              "Ungültiger Pfad in den Spieldaten: ../../x");
    EXPECT_EQ(failure_with([](json::Value& r) { r["assetIndex"]["id"] = "../x"; }),
              "Ungültiger Pfad in den Spieldaten: ../x.json");
    // A record that names itself as its parent must not be followed for ever; it is read as if it
    // had none.
    EXPECT_EQ(failure_with([](json::Value& r) { r["inheritsFrom"] = "1.20.4"; }), ""); // from itself
    profile.version = "../1.20.4";
    EXPECT_EQ(failure(), "Ungültiger Pfad in den Spieldaten: ../1.20.4");
    profile.version = "";
    EXPECT_EQ(failure(), "Im Profil ist keine Minecraft-Version gesetzt");
}
