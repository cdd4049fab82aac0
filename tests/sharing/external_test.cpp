/*
 * Builds instance folders as other launchers keep them, scans them and imports what was found,
 * then compares the answers, the copied files and the progress events. An import takes the JSON
 * that a scan has given, so tests either pass it on unchanged or alter single facts to provoke a
 * refusal. The source tree lies under one temporary root, and copies arrive as profiles in the
 * launcher's data folder, where they are looked up by the profile id in each result. Pipes, links,
 * locks and overlong paths stand among the sources to show what is skipped and what fails an
 * instance.
 */
#include "app/launcher.h"
#include "core/files/files.h"
#include "stand_ins/launcher_fixture.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

// Seven trues, one for each category listed in CopiesEachCategoryOnlyWhenItIsChosen; the command
// takes them by position as well as by name. The round brackets matter: braces would make an array
// of the two values 7 and true.
const json::Value everything = json::Array(7, true);

class ExternalTest : public LauncherTest {
protected:
    const fs::path root = folder / "instances";

    json::Array scan(const std::string& kind, const fs::path& path) {
        return *run("scan_external_launcher", {{"kind", kind}, {"customPath", path.native()}})
                    .get<json::Array>();
    }
    /// "name|game|loader|its version", with "-" for what isn't known.
    static std::string facts_of(const json::Value& instance) {
        std::string line = instance.text_at("name");
        for (const char* key : {"mcVersion", "loader", "loaderVersion"}) {
            line += "|" + (instance.find(key)->is_null() ? "-" : instance.text_at(key));
        }
        return line;
    }
    // Writes a vanilla 1.20.4 instance that both prism and multimc can read, and returns the path
    // of its game folder. That folder isn't created here, so a caller can fill it, rename it or
    // put a link in its place.
    fs::path make_instance(const std::string& name) {
        put_file(root / name / "instance.cfg", "name=" + name);
        put_file(root / name / "mmc-pack.json",
                 R"({"components":[{"uid":"net.minecraft","version":"1.20.4"}]})");
        return root / name / ".minecraft";
    }
    // Copies each category unless told otherwise. The answer holds a result for each instance that
    // was dealt with, which is fewer than were passed if the stop token fires.
    json::Array import(const json::Array& instances, const json::Value& categories = everything,
                       std::stop_token stop = {}) {
        return *call("import_external_instances", {{"instances", instances}, {"categories", categories}},
                     stop)
                    .get<json::Array>();
    }
    // The iterator throws if the folder is missing, so a count of 0 also says that the folder is
    // there.
    std::size_t profile_folders() { return std::distance(fs::directory_iterator(data_dir / "profiles"), {}); }
};

TEST_F(ExternalTest, KnowsWhereEachLauncherKeepsItsInstances) {
    // Moved away from its usual place, so that the paths which follow this variable differ from
    // those that are fixed below the home.
    environment.variables["XDG_DATA_HOME"] = folder / "D";
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"multimc", {"D/multimc/instances"}},
        {"prism",
         {"D/PrismLauncher/instances",
          ".var/app/org.prismlauncher.PrismLauncher/data/PrismLauncher/instances"}},
        {"curseforge", {"curseforge/minecraft/Instances", "Documents/curseforge/minecraft/Instances"}},
        {"modrinth",
         {"D/ModrinthApp/profiles", ".var/app/com.modrinth.ModrinthApp/data/ModrinthApp/profiles",
          "D/com.modrinth.theseus/profiles", ".config/com.modrinth.theseus/profiles"}},
    };
    for (const auto& [kind, paths] : cases) {
        json::Array expected;
        for (const std::string& path : paths) expected.push_back((folder / path).native());
        EXPECT_EQ(call("get_external_launcher_default_paths", {{"kind", kind}}), expected);
    }
    // None of the folders exists yet, which gives an empty list and not an error.
    EXPECT_EQ(call("scan_all_external_launchers"), json::Array());

    put_file(folder / "D/com.modrinth.theseus/profiles/one/options.txt");
    // Now D/com.modrinth.theseus/profiles and .config/com.modrinth.theseus/profiles are the same
    // folder. Both are searched, but the instance must be listed once.
    fs::create_symlink(folder / "D", folder / ".config");
    EXPECT_EQ(run("scan_external_launcher", {{"kind", "modrinth"}}).get<json::Array>()->size(), 1u)
        << "by two ways";
}

TEST_F(ExternalTest, ReadsWhatEachKindOfFileTells) {
    struct Case {
        std::string kind;
        std::map<std::string, std::string> files;
        std::string facts;
    };
    // The loader comes last, behind an unrelated component without a version and the game itself,
    // so it has to be found by its uid and not by its place.
    auto pack = [](const std::string& uid) {
        return R"({"components":[{"uid":"org.lwjgl3"},{"uid":"net.minecraft","version":"1.20.1"},{"uid":")" +
               uid + R"(","version":"4.2"}]})";
    };
    // The byte order mark must be skipped, and the 2 MiB of add-ons mustn't make the file too
    // large to read. A loader of null means vanilla, while a file without the key leaves the
    // loader unknown.
    auto curseforge = [](const std::string& loader) {
        return std::map<std::string, std::string>{
            {"minecraftinstance.json", "\xEF\xBB\xBF"
                                       R"({"baseModLoader":)" +
                                           loader +
                                           R"(,"name":"Ä","gameVersion":"1.20.1","installedAddons":[")" +
                                           std::string(2 << 20, 'x') + R"("]})"}};
    };
    // A loader version may carry the game's version in front: "1.20.1-47.2.0" for game 1.20.1 is
    // reported as 47.2.0.
    auto modrinth = [](const std::string& rest) {
        return std::map<std::string, std::string>{
            {"profile.json", R"({"metadata":{"name":"M","game_version":"1.20.1",)" + rest + "}}"}};
    };
    // The name ends before the line break and is split at the first "=" only, so "name=A = B"
    // gives "A = B". A name under [UI] or a key such as lastname doesn't count, and quoted text
    // loses its escapes. An empty name or one that isn't text gives way to the folder's, and a bad
    // byte becomes U+FFFD. "fabric-0.15.7-1.20.1" loses the game's version at its end, but "-beta"
    // stays, as it belongs to the loader.
    for (const Case& c : std::vector<Case>{
             {"multimc",
              {{"instance.cfg", "\xEF\xBB\xBFname=A = B\r\n"}, {"mmc-pack.json", pack("net.minecraftforge")}},
              "A = B|1.20.1|forge|4.2"},
             {"prism",
              {{"instance.cfg", "[UI]\nname=no\n[General]\nlastname=no\nname=\"\\\"A\\\", \\\\\""},
               {"mmc-pack.json", pack("net.neoforged")}},
              R"("A", \|1.20.1|neoforge|4.2)"},
             {"prism",
              {{"instance.cfg", "name="}, {"mmc-pack.json", pack("org.quiltmc.quilt-loader")}},
              "folder|1.20.1|quilt|4.2"},
             {"prism",
              {{"instance.cfg", "name=\xff"}, {"mmc-pack.json", pack("net.fabricmc.intermediary")}},
              "\uFFFD|1.20.1|vanilla|-"},
             {"prism", {{"instance.cfg", ""}, {"mmc-pack.json", "no JSON"}}, "folder|-|-|-"},
             {"curseforge", curseforge(R"({"name":"fabric-0.15.7-1.20.1"})"), "Ä|1.20.1|fabric|0.15.7"},
             {"curseforge", curseforge(R"({"name":"neoforge-21.1.77-beta"})"),
              "Ä|1.20.1|neoforge|21.1.77-beta"},
             {"curseforge", curseforge("null"), "Ä|1.20.1|vanilla|-"},
             {"curseforge",
              {{"minecraftinstance.json", R"({"name":7,"gameVersion":"1.8"})"}},
              "folder|1.8|-|-"},
             {"curseforge", {{"minecraftinstance.json", ""}}, "folder|-|-|-"},
             {"modrinth", modrinth(R"("loader":"forge","loader_version":{"id":"1.20.1-47.2.0"})"),
              "M|1.20.1|forge|47.2.0"},
             {"modrinth", modrinth(R"("loader":"vanilla","loader_version":null)"), "M|1.20.1|vanilla|-"},
             {"modrinth", {{"mods/a.jar", ""}}, "folder|-|-|-"},
         }) {
        // Clears the case before, so that exactly one instance can be found.
        fs::remove_all(root);
        for (const auto& [name, content] : c.files) put_file(root / "folder" / name, content);
        // The slash at the end must not leave the instance without a folder name to fall back on.
        const json::Array found = scan(c.kind, root / "folder/");
        ASSERT_EQ(found.size(), 1u) << c.facts;
        EXPECT_EQ(facts_of(found[0]), c.facts);
    }
}

TEST_F(ExternalTest, ListsAFolderOfInstancesByNameWithWhatTheyHold) {
    // Made first and, by bytes, sorted first, yet expected second: the list ignores case.
    make_instance("Zebra");
    // Here the game lies in "minecraft" without the dot, which prism instances may use as well.
    const fs::path game = make_instance("ameise").replace_filename("minecraft");
    // Only a.jar counts as a mod: b is disabled and c.jar is a folder.
    for (const char* path :
         {"mods/a.jar", "mods/b.jar.disabled", "mods/c.jar/d.jar", "saves/W/level.dat", "options.txt"})
        put_file(game / path);
    // An empty folder is reported as no config.
    fs::create_directory(game / "config");
    // Without an instance.cfg this folder isn't an instance, so the scan finds two and not three.
    put_file(root / "no instance/options.txt");

    const json::Array found = scan("prism", root);
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[1].text_at("name"), "Zebra");
    // When the chosen path is an instance itself, it is the only answer, and one nested inside it
    // isn't listed.
    put_file(game.parent_path() / "inner/instance.cfg");
    EXPECT_EQ(
        call_text("scan_external_launcher", {{"kind", "prism"}, {"customPath", game.parent_path().native()}}),
        R"([{"kind":"prism","launcherLabel":"Prism Launcher","instancePath":")" +
            game.parent_path().native() + R"(","gameDir":")" + game.native() +
            R"(","name":"ameise","mcVersion":"1.20.4","loader":"vanilla","loaderVersion":null,"modsCount":1,)"
            R"("hasConfig":false,"hasResourcepacks":false,"hasShaderpacks":false,"hasWorlds":true,)"
            R"("hasScreenshots":false,"hasOptions":true}])");
    // An empty path, a missing folder and a plain file each give an empty list.
    for (const fs::path& nothing : {fs::path(), root / "missing", game / "options.txt"})
        EXPECT_EQ(scan("prism", nothing), json::Array());
}

TEST_F(ExternalTest, AnswersWhateverTheInstanceFileIs) {
    const std::string text = R"({"name":"was read"})";
    put_file(folder / "outside.json", text);
    for (const char* name : {"huge", "link", "pipe"}) fs::create_directories(root / name);
    // Valid JSON followed by 32 MiB of blanks, so it is the size that keeps it from being read.
    put_file(root / "huge/minecraftinstance.json", text + std::string(32 << 20, ' '));
    fs::create_symlink(folder / "outside.json", root / "link/minecraftinstance.json");
    // Opening a pipe for reading waits for a writer, and none comes. A scan that didn't look at
    // the file's type first would hang here.
    mkfifo((root / "pipe/minecraftinstance.json").c_str(), 0600);
    std::vector<std::string> lines;
    for (const json::Value& instance : scan("curseforge", root)) lines.push_back(facts_of(instance));
    // The three are still listed, under their folder names and with nothing known. "was read"
    // would show that a file had been opened after all.
    EXPECT_EQ(lines, (std::vector<std::string>{"huge|-|-|-", "link|-|-|-", "pipe|-|-|-"}));
}

TEST_F(ExternalTest, CopiesEachCategoryOnlyWhenItIsChosen) {
    // Paths are sorted as files_below gives them, since the lists are compared whole. Names that
    // merely look like secrets or options, such as gold_token.png and optionsof.txt, belong to the
    // configs.
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"mods", {"mods/sub/a.jar"}},
        {"configs",
         {"config/a.toml", "kubejs/assets/gold_token.png", "local/ftb: chunks/.hidden", "optionsof.txt",
          "resources/a", "scripts/a.zs"}},
        {"options", {"options.txt", "servers.dat"}},
        {"worlds", {"backups/A.zip", "saves/A: B/level.dat"}},
        {"resourcepacks", {"resourcepacks/a.zip"}},
        {"shaderpacks", {"shaderpacks/a.zip"}},
        {"screenshots", {"screenshots/a.png"}},
    };
    const fs::path game = make_instance("Alt");
    // These belong to no category. Because each copy is compared with its exact list, one of them
    // turning up anywhere fails the test.
    for (const char* stays :
         {"launcher_accounts.json", "logs/latest.log", ".mixin.out/a", "torvane_pack.json",
          "modpack_source.json", "libraries/a.jar", "hs_err_pid1.log"})
        put_file(game / stays);
    mkfifo((game / "pipe").c_str(), 0600);
    // The files of all categories must be in place before the first import, or a copy couldn't
    // show that the others were left out. Each file contains its category's name.
    for (const auto& [category, paths] : cases) {
        for (const std::string& path : paths) put_file(game / path, category);
    }
    for (const auto& [category, paths] : cases) {
        const fs::path copy = game_dir(
            import(scan("multimc", root), json::Object{{category, true}}).at(0).text_at("profileId"));
        EXPECT_EQ(files_below(copy), paths);
        for (const std::string& path : paths) EXPECT_EQ(read_file(copy / path), category);
    }
}

TEST_F(ExternalTest, WhatOnlyThePlayerMayReadStaysSo) {
    const fs::path game = make_instance("Alt");
    // Read and write for the owner alone, mode 0600. A copy made with default permissions could be
    // open to others.
    const fs::perms only_his = fs::perms::owner_read | fs::perms::owner_write;
    const char* const secrets[] = {"essential/microsoft_accounts.json", "sign-in.json"};
    for (const char* secret : secrets) {
        put_file(game / secret, "secret");
        fs::permissions(game / secret, only_his);
    }
    const fs::path copy = game_dir(import(scan("multimc", root)).at(0).text_at("profileId"));
    for (const char* secret : secrets) EXPECT_EQ(fs::status(copy / secret).permissions(), only_his) << secret;
}

TEST_F(ExternalTest, FollowsNoLinkOutOfAnInstance) {
    // The links cover a whole category, a single file, a world, a file within a world and one
    // whose target is missing. The pipe stands in the world as well.
    const fs::path outside = folder / "outside", game = make_instance("a");
    put_file(outside / "mods/private.jar");
    put_file(game / "saves/W/level.dat");
    fs::create_symlink(outside / "mods", game / "mods");
    fs::create_symlink(outside / "mods/private.jar", game / "options.txt");
    fs::create_symlink(outside, game / "saves/linked");
    fs::create_symlink(outside / "mods/private.jar", game / "saves/W/icon.png");
    fs::create_symlink(outside / "missing", game / "saves/W/nowhere");
    mkfifo((game / "saves/W/pipe").c_str(), 0600);
    // The game folder of b is itself a link, so there is nothing of its own to copy.
    fs::create_symlink(outside, make_instance("b"));

    const json::Array found = scan("prism", root);
    // Linked mods and options aren't even counted, so the scan promises nothing that the import
    // would leave out.
    for (const json::Value& instance : found) {
        EXPECT_EQ(*instance.find("modsCount"), 0);
        EXPECT_EQ(*instance.find("hasOptions"), false);
    }
    const json::Array results = import(found);
    // Within a the links are passed over silently and the rest is copied; b as a whole fails with
    // a message.
    EXPECT_EQ(files_below(game_dir(results.at(0).text_at("profileId"))),
              std::vector<std::string>{"saves/W/level.dat"});
    EXPECT_EQ(results.at(1).text_at("error"),
              "Der Spielordner ist verknüpft oder liegt außerhalb der Instanz: " +
                  (root / "b/.minecraft").native());
}

TEST_F(ExternalTest, AnInstanceThatFailsLeavesNothingAndHoldsUpNoOther) {
    make_instance("Alt");
    const json::Value sound = scan("prism", root).at(0);
    // Each row alters facts of a sound vanilla instance and gives the error expected, where no
    // text means success. An unknown loader is refused only if there are mods that would need one:
    // with a modsCount of 1 it fails, with 0 it is imported.
    const std::pair<json::Object, std::string> cases[] = {
        {{{"loader", "liteloader"}}, "Der Mod-Loader der Instanz wird nicht unterstützt: liteloader"},
        {{{"mcVersion", nullptr}}, "Die Minecraft-Version der Instanz ist nicht bekannt"},
        {{{"mcVersion", "../1"}}, "Die Minecraft-Version der Instanz ist ungültig: ../1"},
        {{{"loader", "fabric"}}, "Die Loader-Version der Instanz ist nicht bekannt"},
        {{{"instancePath", "/gone"}}, "Instanz nicht gefunden: /gone"},
        {{{"loader", nullptr}, {"modsCount", 1}}, "Der Mod-Loader der Instanz ist nicht bekannt"},
        {{{"loader", nullptr}}, ""},
        {{{"modsCount", 1}}, ""}, // vanilla, which the scan or the user has said
    };
    json::Array instances;
    for (const auto& [changes, text] : cases) {
        instances.push_back(sound);
        // Overwrites the named facts in the copy just added, so each row starts from the sound
        // instance.
        for (const auto& [key, value] : changes) instances.back()[key] = value;
    }
    const json::Array results = import(instances);
    ASSERT_EQ(results.size(), 8u);
    for (std::size_t at = 0; at < results.size(); ++at) {
        const bool succeeds = cases[at].second.empty();
        EXPECT_EQ(results[at].text_at("error"), cases[at].second);
        EXPECT_EQ(*results[at].find("success"), succeeds);
        // A profile id is given exactly when the import succeeded.
        EXPECT_EQ(results[at].find("profileId")->is_null(), !succeeds);
    }
    // Only the last two rows succeed, and the six failures leave no folder behind.
    EXPECT_EQ(profile_folders(), 2u);
    // One event at the start of each of the eight instances and a closing one, which has no name
    // and is marked finished.
    ASSERT_EQ(heard().size(), 9u);
    EXPECT_EQ(
        heard()[0],
        R"(external-import-progress {"current":1,"total":8,"currentName":"Alt","finished":false,"cancelled":false})");
    EXPECT_EQ(
        heard()[8],
        R"(external-import-progress {"current":8,"total":8,"currentName":"","finished":true,"cancelled":false})");
}

TEST_F(ExternalTest, AWorldThatCanNotBeCopiedWholeFailsItsInstance) {
    const fs::path game = make_instance("Alt");
    // Something that can be copied without trouble, so the failure has to clear away more than the
    // world.
    put_file(game / "mods/a.jar");
    // As long as a path may be, so that its copy, which lies deeper, is too long.
    fs::path deep = game / "saves";
    while (deep.native().size() < 4060) deep /= "region-of-a-world";
    // Each step adds 18 characters, so the folder ends between 4060 and 4077, and with "/r.mca"
    // the path has at most 4083. That is within the 4095 Linux allows, but leaves too little for
    // the longer path of the copy.
    put_file(deep / "r.mca");
    EXPECT_EQ(import(scan("prism", root)).at(0).text_at("error"),
              "saves konnte nicht kopiert werden: File name too long (os error 36)");
    // No half-copied profile remains.
    EXPECT_EQ(profile_folders(), 0u);
}

TEST_F(ExternalTest, AWorldThatIsPlayedRefusesItsInstance) {
    const fs::path game = make_instance("Alt");
    // The file alone doesn't mean the world is played; what counts is a lock held on it.
    put_file(game / "saves/Ruhe/session.lock"); // left by a game that has ended
    put_file(game / "saves/Insel/session.lock");
    put_file(game / "config/a.toml");
    // As the game of another launcher holds it.
    const Descriptor lock(open((game / "saves/Insel/session.lock").c_str(), O_RDWR | O_CLOEXEC));
    // All fields are zero, so the lock starts at 0 and, with length 0, covers the whole file. This
    // kind of lock also needs a process id of 0.
    struct flock whole {};
    const auto set_lock = [&](short type) {
        whole.l_type = type;
        // The lock belongs to the open file and not to the process. An ordinary record lock
        // wouldn't conflict with a check made from this same process.
        ASSERT_EQ(fcntl(lock.number(), F_OFD_SETLK, &whole), 0);
    };
    const json::Array found = scan("prism", root);
    const auto error = [&](const json::Value& categories) {
        return import(found, categories).at(0).text_at("error");
    };
    const std::string refusal = "Die Welt 'Insel' wird gerade gespielt. Bitte zuerst beenden.";
    set_lock(F_WRLCK);
    EXPECT_EQ(error(everything), refusal);
    EXPECT_EQ(profile_folders(), 0u);
    // Only worlds that are to be copied need to be at rest, so with configs alone the lock is no
    // obstacle.
    EXPECT_EQ(error(json::Object{{"configs", true}}), "") << "its world stays where it is";
    // The same scan result is used again: the lock is looked at during the import and not
    // remembered from the scan.
    set_lock(F_UNLCK);
    EXPECT_EQ(error(everything), "");
}

TEST_F(ExternalTest, TheLaunchersEndCancelsTheInstanceInHand) {
    for (const char* name : {"a", "b", "c"}) put_file(make_instance(name) / "mods/a.jar");
    std::stop_source quitting;
    // The event that names b is sent before b is done, so the stop arrives while b is in hand.
    const auto listening = launcher().events().listen("external-import-progress", [&](const Event& event) {
        if (json::parse(event.payload).text_at("currentName") == "b") quitting.request_stop();
    });
    // Only a has a result: b is given up and c is never begun.
    EXPECT_EQ(import(scan("prism", root), everything, quitting.get_token()).size(), 1u);
    // The closing event counts the one finished instance but names the one that was interrupted.
    EXPECT_EQ(
        heard().back(),
        R"(external-import-progress {"current":1,"total":3,"currentName":"b","finished":true,"cancelled":true})");
    // What had been made for b is gone again, while the finished profile of a stays.
    EXPECT_EQ(profile_folders(), 1u);
}

} // namespace
