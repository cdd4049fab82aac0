// Worlds and profiles on their way out and back: nothing is lost on the quiet, and no token goes along.
#include "core/archive/archive.h"
#include "stand_ins/launcher_fixture.h"

#include <future>
#include <set>
#include <thread>

namespace fs = std::filesystem;

namespace {

using Files = std::vector<std::string>;

// The members are made in their declared order and build on one another: the profile gives id, id
// gives game, and game gives world. Each test thus begins with one profile whose world W holds a
// single level.dat. The helpers return answers as text, so "null" means done without a result, a
// quoted string is a result, and unquoted German text is an error.
class TravelTest : public LauncherTest {
protected:
    const std::string id = create_profile("p");
    const fs::path game = game_dir(id), world = game / "saves/W";
    const std::string zip = folder / "out.zip";

    TravelTest() { put_file(world / "level.dat"); }

    std::string export_profile() {
        return call_text(
            "export_profile_cmd",
            {{"profileId", id}, {"outputPath", zip}, {"options", json::Object{{"includeWorlds", true}}}});
    }
    std::string export_world() {
        return call_text("export_world", {{"profileId", id}, {"worldName", "W"}, {"outputPath", zip}});
    }
    std::string copy_world() {
        return call_text(
            "copy_world_to_profile",
            {{"srcProfileId", id}, {"worldName", "W"}, {"dstProfileId", id}, {"dstName", "Copy"}});
    }
    // The wanted id must exist, because the search result is dereferenced unchecked. The answer is
    // kept in a variable since the array is only pointed to inside it; the profile itself is
    // returned as a copy.
    json::Value profile(const std::string& wanted) {
        const json::Value answer = run("get_profiles"); // the profiles, and which one is selected
        const json::Array& profiles = *answer.get<json::Array>()->front().get<json::Array>();
        return *std::ranges::find_if(
            profiles, [&](const json::Value& profile) { return profile.text_at("id") == wanted; });
    }
    // The names keep the order in which they lie in the archive, so an expectation has to list
    // them in that order too.
    Files exported() {
        Files names;
        for (ArchiveReader reader(zip); const auto entry = reader.next();) names.push_back(entry->name);
        return names;
    }
};

} // namespace

// Everything is compared as whole file lists, so a name that was changed on the way fails the test
// just like a file that is missing.
TEST_F(TravelTest, NamesThatOnlyOtherSystemsDislikeComeBack) {
    // Windows reserves Aux, forbids colons and drops a dot at the end. "a..b" contains two dots
    // but is no step to the parent folder, so a check that merely searches for ".." would lose it.
    for (const std::string name : {"Insel 2.", "Aux", "A: B", "a..b"})
        put_file(game / "saves" / name / "level.dat");
    put_file(game / "config/servers/host:25565.json");
    // Each part stays below the 255 bytes that common Linux file systems allow for a name, but the
    // path from "config" on has 7 + 200 + 1 + 200 = 408 characters, more than the 260 of the
    // classic Windows limit.
    put_file(game / "config" / std::string(200, 'a') / std::string(200, 'b'));
    put_file(world / "a:b");
    ASSERT_EQ(export_profile(), "null");
    EXPECT_EQ(files_below(game_dir(run("import_profile_cmd", {{"zipPath", zip}}).text_at("id"))),
              files_below(game));

    ASSERT_EQ(export_world(), "null");
    // W is still in its place, so the imported world has to take the next free name, "W (2)".
    run("import_world", {{"profileId", id}, {"zipPath", zip}});
    EXPECT_EQ(files_below(game / "saves/W (2)"), files_below(world));
}

// A setting that the archive or one of the copies forgets would be lost without an error.
TEST_F(TravelTest, EachSettingOfAProfileComesAlong) {
    // Each value has to differ from what a profile without settings has. Otherwise a forgotten
    // setting would come back as the default and look as if it had travelled.
    const std::string all = create_profile("Alles", {{"version", "1.21.1"},
                                                     {"loader", "fabric"},
                                                     {"loaderVersion", "0.16.9"},
                                                     {"minRamMb", 1111},
                                                     {"maxRamMb", 7777},
                                                     {"useCustomMemorySettings", true},
                                                     {"useCustomJavaArgs", true},
                                                     {"jvmArgs", "-Xss4M"},
                                                     {"javaVersion", 21},
                                                     {"useCustomWindowSettings", true},
                                                     {"gameFullscreen", true},
                                                     {"gameWindowWidth", 1000},
                                                     {"gameWindowHeight", 700},
                                                     {"useCustomEnvironmentVariables", true},
                                                     {"gameEnvironmentVariables", "A=1"},
                                                     {"useCustomHooks", true},
                                                     {"gamePreLaunchHook", "before"},
                                                     {"gameWrapperHook", "around"},
                                                     {"gamePostExitHook", "after"},
                                                     {"icon", "tnt"}});
    // These keys are left out of the comparison. A key that is new in profiles and not listed here
    // is compared at once, and the test fails until the profile above gives it a value of its own.
    const std::set<std::string> stays_here{"id",    "gameDir",           "createdAt",  "lastPlayed",
                                           "group", "totalPlaytimeSecs", "accountUuid"};
    run("export_profile_cmd", {{"profileId", all}, {"outputPath", zip}, {"options", json::Object{}}});
    const json::Value preview = run("preview_import_profile_cmd", {{"zipPath", zip}});
    // The hooks are among the compared settings, so the import is asked to keep the commands.
    const json::Value imported = run("import_profile_cmd", {{"zipPath", zip}, {"keepCommands", true}});
    // The profile "p" was created without settings and therefore shows the defaults.
    const json::Value plain = profile(id), original = profile(all);
    for (const auto& [key, value] : *original.get<json::Object>()) {
        if (stays_here.contains(key)) continue;
        EXPECT_NE(value, *plain.find(key)) << key << " is to be changed above";
        EXPECT_EQ(*imported.find(key), value) << key;
        // The preview may leave a key out: the value is then compared with itself and passes. A
        // key that it does show must be right.
        EXPECT_EQ(preview.find(key) ? *preview.find(key) : value, value) << key;
    }
}

TEST_F(TravelTest, WhatCannotTravelFailsWithItsName) {
    // The first name ends with a backslash, which archives from Windows use as a separator; the
    // second is a byte that is not valid UTF-8.
    for (const std::string name : {"ends\\", "\xff"}) {
        put_file(world / ("odd " + name));
        for (const std::string& error : {export_profile(), export_world()})
            EXPECT_TRUE(error.starts_with("Datei kann nicht exportiert werden: ") &&
                        error.find("W/odd ") != error.npos)
                << error;
        // Each odd file goes before the next one comes, so that every name has to cause the
        // failure by itself.
        fs::remove(world / ("odd " + name));
    }
    // The link leads nowhere. Leaving it out silently would lose a part of the world, so all three
    // ways have to name it.
    fs::create_symlink("/unplugged/region", world / "region");
    for (const std::string& error : {export_profile(), export_world(), copy_world()})
        EXPECT_NE(error.find("region"), std::string::npos) << error;
    EXPECT_FALSE(fs::exists(zip));
    // The link itself counts as a file here, and no "Copy" may be left by the failed copying.
    EXPECT_EQ(files_below(game / "saves"), (Files{"W/level.dat", "W/region"}));
}

TEST_F(TravelTest, WhatGoesDuringTheExportFailsItWithItsName) {
    const fs::path slow = game / "mods/slow.jar"; // mods are read first
    const json::Object named{{"profileId", id}, {"worldName", "W"}, {"newName", "New"}};
    // The first round renames W away and the second deletes it, which is why W is put in place
    // anew in each round.
    for (const char* command : {"rename_world", "delete_world"}) {
        put_file(world / "level.dat");
        put_file(slow);
        // The file has 500 * 2^30 bytes but is sparse and takes up hardly any disk space. Reading
        // it lasts long enough to act on the world in the meantime.
        fs::resize_file(slow, 500ull << 30);
        std::future<std::string> exporting = std::async(std::launch::async, [&] { return export_profile(); });
        // Once this process holds the jar open, the export is under way but has not reached the
        // worlds.
        EXPECT_TRUE(eventually([&] { return has_open("/proc/self", slow); }));
        run(command, named);
        // Cutting the file to nothing ends the long reading. This must follow the command, or the
        // export could reach the world while it is still there.
        fs::resize_file(slow, 0);
        const std::string error = exporting.get();
        EXPECT_TRUE(error.starts_with("Datei kann nicht exportiert werden: worlds/W ")) << error;
        EXPECT_FALSE(fs::exists(zip));
    }
}

TEST_F(TravelTest, AWorldThatIsBeingDeletedIsNotExportedInHalf) {
    // With level.dat and the witness the file has 20,002 names. The loop below waits until at most
    // 20,000 are left, so at least two files of the world are gone when the export is tried.
    constexpr std::size_t files = 20'000;
    for (std::size_t number = 0; number < files; ++number)
        fs::create_hard_link(world / "level.dat", world / std::to_string(number));
    // A second name outside shows how far the deletion has come.
    fs::create_hard_link(world / "level.dat", folder / "witness");
    const json::Object named{{"profileId", id}, {"worldName", "W"}};
    std::jthread deleting([&] { run("delete_world", named); });
    while (fs::hard_link_count(folder / "witness") > files) std::this_thread::yield();
    EXPECT_EQ(export_world(), "Welt 'W' nicht gefunden.");
    // A new world takes the old name while the deletion may still be running. It must survive, so
    // the deletion may not go on by the path of W.
    put_file(world / "level.dat", "new");
    deleting.join();
    EXPECT_EQ(files_below(game / "saves"), Files{"W/level.dat"});
}

TEST_F(TravelTest, TokensStayWhateverLeadsToThem) {
    put_file(game / ".torvane/session.json", "a token");
    put_file(game / ".torvane-launch-args-1", "a token");
    sign_in("anna");
    fs::create_symlink(game / ".torvane", world / "folder");
    fs::create_symlink(game / ".torvane-launch-args-1", world / "arguments");
    // A hard link is an equal second name and has no target to follow, so a check that only
    // resolves paths would not recognise the session file here.
    fs::create_hard_link(game / ".torvane/session.json", world / "second name");
    fs::create_symlink(data_dir / "vault.dat", world / "accounts");
    fs::create_directories(game / "logs");
    fs::create_symlink(game / ".torvane/session.json", game / "logs/a.log");

    ASSERT_EQ(export_profile(), "null");
    // The links are left out without an error, unlike the broken link in the test above, and the
    // rest of the world still travels.
    EXPECT_EQ(exported(), (Files{"worlds/W/level.dat", "profile.json"}));
    ASSERT_EQ(export_world(), "null");
    EXPECT_EQ(exported(), Files{"W/level.dat"});
    ASSERT_EQ(copy_world(), "\"Copy\"");
    EXPECT_EQ(files_below(game / "saves/Copy"), Files{"level.dat"});

    const json::Value refusal = "Sitzungs- oder Zugangsdaten werden nicht übertragen";
    // The paths reach a token directly, through a linked folder and through a second name.
    for (const char* path : {".torvane/session.json", ".torvane-launch-args-1", "saves/W/folder/session.json",
                             "saves/W/second name"})
        EXPECT_EQ(call("read_profile_file", {{"profileId", id}, {"relativePath", path}}), refusal) << path;
    EXPECT_EQ(call("read_profile_log", {{"profileId", id}, {"filename", "a.log"}}), refusal);
    EXPECT_EQ(call("import_profile_files", {{"profileId", id},
                                            {"relativePath", ""},
                                            {"sources", json::Array{(world / "second name").string()}}}),
              refusal);
}

TEST_F(TravelTest, WhatAKilledImportLeftIsNeverSeenAndGoesAtTheNextStart) {
    // The tree is taken before the leftovers exist, so the comparison below shows whether they
    // appear in it.
    const std::string before = call_text("profile_file_tree", {{"profileId", id}});
    const fs::path left[] = {game / "saves/.torvane-in-making-1", data_dir / "profiles/.torvane-in-making-2"};
    for (const fs::path& hidden : left) put_file(hidden / "folder/level.dat");
    EXPECT_EQ(call_text("profile_file_tree", {{"profileId", id}}), before);
    quit();
    launcher();
    // The new start may clear up in the background, hence the waiting.
    EXPECT_TRUE(eventually([&] { return !fs::exists(left[0]) && !fs::exists(left[1]); }));
}

TEST_F(TravelTest, AProfileInsideSomethingElseTakesNothingAlong) {
    // A game folder may lie in another profile's world or among shared versions and Java
    // installations. Deleting it with its files would take those along, so it has to be refused as
    // a whole.
    for (const fs::path& inside : {world, data_dir / "minecraft/versions/1.20.4", data_dir / "java/jre-21"}) {
        put_file(inside / "kept");
        const std::string lodger = create_profile("lodger", {{"gameDir", inside.string()}});
        const std::string error = call_text("delete_profile", {{"profileId", lodger}, {"deleteFiles", true}});
        EXPECT_TRUE(error.starts_with("Der Spielordner wird nicht gelöscht")) << error;
        EXPECT_TRUE(fs::exists(inside / "kept"));
    }
}
