/*
 * Exports a profile into a zip and duplicates profiles, then checks what came along and what
 * stayed behind. The export tests lay files into the selected profile's game directory, write to a
 * zip and read it back, joining the entry names in archive order, so that one comparison covers
 * presence, absence and order. manifest() reads the same zip, so it describes the latest export.
 * The duplicating tests look at the copy's folder and at the store instead.
 */
#include "profiles/profile_export.h"

#include "core/archive/archive.h"
#include "core/crypto/crypto.h"
#include "profiles/duplicate_profile.h"
#include "profiles/folder_archive.h"
#include "profiles/profile_fixture.h"
#include "stand_ins/full_disk.h"
#include "stand_ins/interrupted_change.h"

namespace fs = std::filesystem;

namespace {

class ProfileExportTest : public ProfileTest {
protected:
    const std::string id = profiles.selected_profile().id;
    // Resolved once, before the test body runs. It doesn't follow a gameDir stored later, so
    // ADuplicateGetsTheModsAlone works with its own folder instead.
    const fs::path game = game_dir(profiles.selected_profile());
    const fs::path zip = folder / "profile.zip";

    /// The names of the archive's entries in its order, each ended by "|".
    std::string exported(const ExportOptions& options) {
        export_profile_archive(profiles, id, zip, options);
        std::string names;
        ArchiveReader reader(zip);
        while (const auto entry = reader.next()) names += entry->name + "|";
        return names;
    }
    std::string picked(std::vector<std::string> paths) {
        // An empty list is still a list: picked({}) exports no game file, while ExportOptions()
        // leaves selectedPaths unset and exports the usual folders.
        return exported(ExportOptions{.selectedPaths = std::move(paths)});
    }
    json::Value manifest() {
        ArchiveReader reader(zip);
        EXPECT_TRUE(reader.find("profile.json"));
        return json::parse(reader.read_all(1 << 20));
    }
};

} // namespace

TEST_F(ProfileExportTest, HoldsModsSettingsAndTheFoldersAskedFor) {
    // The default export takes only the jar directly in mods and options.txt from these. b.JAR
    // fails on its capital ending, d.jar on its subfolder, e.txt on its type, and "No world" has
    // no level.dat.
    const char* const files[] = {"mods/a.jar",           "mods/b.JAR",        "mods/c.jar.disabled",
                                 "mods/sub/d.jar",       "mods/e.txt",        "options.txt",
                                 "saves/No world/x",     "screenshots/s.png", "other/x",
                                 ".torvane-launch-args", "logs/latest.log"};
    for (const char* file : files) make_file(game / file, file);
    fs::create_symlink(game / "mods/a.jar", game / "mods/link.jar");
    fs::create_directories(game / "shaderpacks/empty");

    const std::string usual = "mods/a.jar|settings/options.txt|profile.json|";
    // Taken away for the first two exports, because a disabled mod is exported too, as the third
    // one shows.
    fs::remove(game / "mods/c.jar.disabled");
    EXPECT_EQ(exported(ExportOptions()), usual);
    EXPECT_EQ(exported({.includeResourcepacks = true,
                        .includeShaderpacks = true,
                        .includeWorlds = true,
                        .includeScreenshots = true}),
              "mods/a.jar|settings/options.txt|screenshots/s.png|profile.json|");
    // All four were asked for, but the manifest tells what was there: an empty shaderpacks folder
    // counts, while resourcepacks has no folder and no world was found. Parsing and writing again
    // sorts the keys, so the order differs from the file's.
    EXPECT_EQ(json::write_compact_json(*manifest().find("contents")),
              R"({"resourcepacks":false,"screenshots":true,"shaderpacks":true,"worlds":false})");

    make_file(game / "mods/c.jar.disabled");
    make_file(game / "saves/Insel/level.dat");
    fs::remove_all(game / "mods/a.jar");
    EXPECT_EQ(exported({.includeWorlds = true}),
              "mods/c.jar.disabled|settings/options.txt|worlds/Insel/level.dat|profile.json|");
    EXPECT_EQ(*manifest().find({"contents", "worlds"}), json::Value(true));
}

TEST_F(ProfileExportTest, TakesItsOptionsInEveryForm) {
    // A missing key, a null and an array that is too short leave selectedPaths unset, which is not
    // the same as an empty pick. Unknown keys are passed over.
    for (const char* none : {"{}", "[]", "[null]", R"({"selectedPaths":null,"more":1})"}) {
        EXPECT_FALSE(json::read_record_text<ExportOptions>(none).selectedPaths) << none;
    }
    // In an array the position decides: the third value reaches includeShaderpacks, and
    // includeWorlds lies past the end and keeps its default.
    const auto in_order = json::read_record_text<ExportOptions>(R"([["a"],false,true])");
    EXPECT_EQ(in_order.selectedPaths, std::vector<std::string>{"a"});
    EXPECT_TRUE(in_order.includeShaderpacks);
    EXPECT_FALSE(in_order.includeWorlds);
}

TEST_F(ProfileExportTest, LeavesSecretsOutButNeverAWholeWorld) {
    // In config, a telling word in a file's or folder's name is enough to leave it out, whatever
    // its case. In a world, neither the world's own name nor token_mod.dat in its data folder
    // counts, but session.lock and accounts.json still stay out.
    const std::pair<const char*, bool> files[] = {
        {"config/mod.json", true},
        {"config/auth.json", false},
        {"config/My_Token.txt", false},
        {"config/credentials/x.txt", false},
        {"config/.env", false},
        {"config/hs_err_pid1.log", false},
        {"saves/Secret Session/level.dat", true},
        {"saves/Secret Session/session.lock", false},
        {"saves/Secret Session/data/token_mod.dat", true},
        {"saves/Secret Session/accounts.json", false},
    };
    for (auto [file, is_exported] : files) make_file(game / file);
    // The leading bar gives the first entry a bar on both sides too, so searching for "|entry|"
    // matches whole names and not parts of longer ones.
    const std::string names = "|" + exported({.includeWorlds = true});
    for (auto [file, is_exported] : files) {
        const std::string path = file;
        const std::string entry = path.starts_with("saves") ? "worlds" + path.substr(5) : path;
        EXPECT_EQ(names.find("|" + entry + "|") != names.npos, is_exported) << file;
    }
}

TEST_F(ProfileExportTest, TellsTheSettingsAndChecksums) {
    Profile profile = profiles.selected_profile();
    profile.name = "Höhle";
    profile.version = "1.21";
    profile.loader = ModLoader::fabric;
    profile.useCustomHooks = true;
    profile.gamePreLaunchHook = "sync";
    // The launcher's own, which it doesn't use.
    profile.jvmArgs = "-Dpassword=x";
    profile.gameEnvironmentVariables = "PASSWORD=x";
    profile.icon = {ProfileIcon::Kind::custom, "/x.png"};
    profiles.replace_profile(profile);
    clock.set(std::chrono::sys_seconds(std::chrono::seconds(1767000000)));
    make_file(game / "options.txt", "fov:1");
    exported(ExportOptions());
    ArchiveReader reader(zip);
    ASSERT_TRUE(reader.find("profile.json"));
    // Compared as whole text, so key order, indentation and defaults count too. The Java arguments
    // and environment variables come out empty because their switches are off; the hook stays
    // because useCustomHooks is on. The checksum stands under the entry's name in the archive.
    EXPECT_EQ(reader.read_all(1 << 20), R"({
  "format": "torvane-pack-v3",
  "name": "Höhle",
  "version": "1.21",
  "loader": "fabric",
  "loaderVersion": null,
  "minRamMb": 512,
  "maxRamMb": 4096,
  "useCustomMemorySettings": false,
  "useCustomJavaArgs": false,
  "jvmArgs": "",
  "useCustomWindowSettings": false,
  "gameFullscreen": false,
  "gameWindowWidth": 854,
  "gameWindowHeight": 480,
  "useCustomEnvironmentVariables": false,
  "gameEnvironmentVariables": "",
  "useCustomHooks": true,
  "gamePreLaunchHook": "sync",
  "gameWrapperHook": "",
  "gamePostExitHook": "",
  "exportedAt": "1767000000",
  "icon": "custom:/x.png",
  "contents": {
    "resourcepacks": false,
    "shaderpacks": false,
    "worlds": false,
    "screenshots": false
  },
  "checksums": {
    "settings/options.txt": ")" + sha256_hex("fov:1") +
                                            R"("
  }
})");
}

TEST_F(ProfileExportTest, HoldsExactlyTheFilesPicked) {
    for (const char* file : {"a.txt", "A.txt", "saves/World/level.dat"}) make_file(game / file, file);
    EXPECT_EQ(picked({}), "profile.json|");
    // With one such file on disk, a spelling that differs only in case counts as the same file, so
    // three picks give one entry.
    EXPECT_EQ(picked({"saves/World/level.dat", "SAVES/World/level.dat", "saves/World/level.dat"}),
              "game/saves/World/level.dat|profile.json|");
    EXPECT_EQ(*manifest().find({"contents", "worlds"}), json::Value(true));
    // Where the disk tells them apart they are two files.
    EXPECT_EQ(picked({"a.txt", "A.txt", "a.txt", "A.txt"}), "game/a.txt|game/A.txt|profile.json|");
}

TEST_F(ProfileExportTest, RefusesBeforeItTouchesTheTarget) {
    // The game directory itself may be a link.
    fs::create_directories(folder / "larger disk");
    // The link must be made before the first make_file, which would otherwise create game as a
    // real directory in its place.
    fs::create_directories(game.parent_path());
    fs::create_directory_symlink(folder / "larger disk", game);
    make_file(game / "a.txt");
    make_file(game / "config/x");
    make_file(game / ".torvane-launch-args", "--accessToken x");
    // Inside the game directory a link is refused, even though link/x would lead to the existing
    // config/x.
    fs::create_directory_symlink(game / "config", game / "link");
    const std::pair<const char*, std::string> refused[] = {
        {"../a.txt", "Unsicherer relativer Pfad"},
        {"logs/latest.log", "Laufzeit-, Cache- oder Protokolldaten"},
        {".torvane-launch-args", "Sitzungs- oder Zugangsdaten werden nicht übertragen"},
        {"hs_err_pid1.log", "Sitzungs- oder Zugangsdaten werden nicht übertragen"},
        {"config", "Ausgewählte Datei fehlt: config"},
        {"gone.txt", "Ausgewählte Datei fehlt: gone.txt"},
        {"link/x", "Verknüpfter Pfad wird nicht verändert: " + (game / "link").string()},
    };
    EXPECT_EQ(error_of([&] { export_profile_archive(profiles, id, "", {}); }), "Ungültiger Pfad");
    make_file(zip, "an older archive");
    for (const auto& [path, text] : refused) {
        // a.txt comes first and could be exported, so a refusal of the second pick must still
        // leave the older archive as it was.
        EXPECT_EQ(error_of([&] { picked({"a.txt", path}); }), text);
    }
    EXPECT_EQ(error_of([&] { export_profile_archive(profiles, "p1", zip, {}); }),
              "Profil 'p1' nicht gefunden");
    EXPECT_EQ(read_file(zip), "an older archive");

    const std::string itself = "Die Exportdatei darf nicht selbst ausgewählt sein";
    // The target may not be one of its own sources. Here it is a picked file; the next call names
    // a new zip inside config, a folder that the usual export collects.
    EXPECT_EQ(error_of([&] {
                  export_profile_archive(profiles, id, game / "a.txt",
                                         {.selectedPaths = std::vector<std::string>{"a.txt"}});
              }),
              itself);
    EXPECT_EQ(error_of([&] { export_profile_archive(profiles, id, game / "config/new.zip", {}); }), itself);
    EXPECT_EQ(read_file(game / "a.txt"), "x");
    EXPECT_FALSE(fs::exists(game / "config/new.zip"));
}

TEST_F(ProfileExportTest, TellsWhatGoesBetweenItsListingAndItsTurn) {
    // Each file is paired with the path that the error names; an empty one means no error.
    // level2024.dat is told as lost, while the name with 19 digits passes as a temporary file.
    const std::pair<const char*, const char*> cases[] = {
        {"file", "saves/file"},
        {"folder/file", "saves/folder"},
        {"level2024.dat", "saves/level2024.dat"},
        // A running game makes and removes these all the time.
        {"options.txt.tmp", ""},
        {"map.sqlite-journal", ""},
        {"level4862919839293484329.dat", ""},
    };
    for (auto [file, told] : cases) {
        make_file(game / "saves" / file);
        ZipWriter archive(zip);
        FolderArchive files(archive, TokenFiles(profiles), nullptr, {});
        const std::string error = error_of([&] {
            // Called after the folder was listed, so deleting here puts the loss between listing
            // and reading. Returning false lets the entry go on to its turn, where the loss is
            // noticed. For folder/file the first name is "folder", so the error tells the folder.
            files.add_folder_to_archive(game / "saves", "saves", [&](std::string_view name) {
                fs::remove_all(game / "saves" / name);
                return false;
            });
        });
        const std::string expected = "Datei kann nicht exportiert werden: " + std::string(told) +
                                     " (inzwischen gelöscht oder umbenannt)";
        EXPECT_EQ(error, *told ? expected : "") << file;
    }
}

TEST_F(ProfileExportTest, ADuplicateTellsAModThatItCannotCopy) {
    make_file(game / "mods/a.jar");
    std::string error;
    {
        // Writing fails as long as this object lives, so its scope holds just the duplicating.
        // Error 27 is EFBIG.
        const FullDisk full;
        error = error_of([&] { duplicate_profile(profiles, id, "copy"); });
    }
    EXPECT_EQ(error, "mods/a.jar: File too large (os error 27)");
    EXPECT_EQ(profiles.load_profile_store().profiles.size(), 1u);
    const auto left = fs::directory_iterator(data / "profiles");
    EXPECT_EQ(std::distance(begin(left), end(left)), 1);
}

TEST_F(ProfileExportTest, ADuplicateGetsTheModsAlone) {
    make_file(folder / "own/mods/a.jar", "mod");
    make_file(folder / "own/mods/sub/b.jar");
    make_file(folder / "own/options.txt");
    fs::create_symlink(folder / "own/mods/a.jar", folder / "own/mods/link.jar");
    Profile source = profiles.selected_profile();
    source.gameDir = folder / "own";
    source.group = "Freunde";
    source.lastPlayed = "1";
    source.totalPlaytimeSecs = 7;
    profiles.replace_profile(source);

    const Profile copy = duplicate_profile(profiles, source.id, " Zwei ");
    // Built from the source, so a field not changed here, such as the group, must be carried over.
    // The id and createdAt are the copy's own, and gameDir is cleared because both profiles would
    // otherwise share one directory.
    Profile expected = source;
    expected.id = copy.id;
    expected.name = " Zwei ";
    expected.gameDir.reset();
    expected.lastPlayed.reset();
    expected.totalPlaytimeSecs = 0;
    expected.createdAt = copy.createdAt;
    EXPECT_EQ(copy, expected);
    EXPECT_EQ(profiles.load_profile_store().profiles, (std::vector<Profile>{source, copy}));
    EXPECT_EQ(read_file(game_dir(copy) / "mods/a.jar"), "mod");
    const auto mods = fs::directory_iterator(game_dir(copy) / "mods");
    EXPECT_EQ(std::distance(begin(mods), end(mods)), 1);

    fs::remove_all(folder / "own/mods");
    // Without a mods folder to copy, not even the new profile's folder is created.
    EXPECT_FALSE(fs::exists(game_dir(duplicate_profile(profiles, source.id, "")).parent_path()));
}

TEST_F(ProfileExportTest, ACopyKnowsItsModsAndAnotherPlayerGetsHisOwnMandatoryOnes) {
    const fs::path own = game.parent_path();
    make_file(game / "mods/demanded.jar");
    make_file(game / "mods/own.jar");
    // The index lies inside the game directory, the three torvane_required files beside it in the
    // profile's folder. Copying the mods folder alone would bring none of them along.
    make_file(game / ".torvane/content-index.json", "[]");
    make_file(game / "torvane_pack.json", "{}");
    make_file(own / "torvane_required.json", R"(["demanded.jar"])");
    make_file(own / "torvane_required_owners.json", R"({"demanded.jar":"modrinth:d"})");
    make_file(own / "torvane_required_game.json",
              R"({"version":"1.20.1","loader":"","laidThere":[],"offered":["offered.jar","off.jar"]})");
    make_file(game / "mods/offered.jar");

    const fs::path copy = game_dir(duplicate_profile(profiles, id, "copy"));
    EXPECT_EQ(read_file(copy / ".torvane/content-index.json"), "[]");
    for (const char* name :
         {"torvane_required.json", "torvane_required_owners.json", "torvane_required_game.json"})
        EXPECT_EQ(read_file(copy.parent_path() / name), read_file(own / name));
    EXPECT_FALSE(fs::exists(copy / "torvane_pack.json"));

    EXPECT_EQ(exported(ExportOptions()), "mods/own.jar|profile.json|");
    // Demanded and offered mods are dropped from a pick silently, not refused with an error.
    EXPECT_EQ(picked({"mods/own.jar", "mods/demanded.jar", "mods/offered.jar"}),
              "game/mods/own.jar|profile.json|");
    make_file(game / "mods/off.jar.disabled");
    EXPECT_EQ(picked({"mods/off.jar.disabled"}), "game/mods/off.jar.disabled|profile.json|");
    // Must come after the pick above: once a modpack manages mods/offered.jar as well, the same
    // pick is exported and no longer dropped.
    make_file(game / "modpack_source.json", R"({"managedPaths":["mods/offered.jar"]})");
    EXPECT_EQ(picked({"mods/offered.jar"}), "game/mods/offered.jar|profile.json|") << "a modpack has it, too";
}

TEST_F(ProfileExportTest, WhatAKilledLauncherHadBegunIsFinishedBeforeItIsCopied) {
    interrupt_replacement(data, game, "a-1.jar", "a-2.jar");
    {
        // New journals and Profiles over the same data folder act as the launcher's next start;
        // the fixture's own were built before the interruption. The begun change must be completed
        // before the files are read, so a-2.jar is exported and a-1.jar is not.
        ChangeJournals left(data);
        Profiles next(folders, settings, clock, log, left, games);
        export_profile_archive(next, id, zip, {});
        EXPECT_TRUE(ArchiveReader(zip).find("mods/a-2.jar"));
        EXPECT_FALSE(ArchiveReader(zip).find("mods/a-1.jar"));
    }
    // This round starts from the a-2.jar that the first one put in place, and repeats the check
    // for duplicating.
    interrupt_replacement(data, game, "a-2.jar", "a-3.jar");
    ChangeJournals left(data);
    Profiles next(folders, settings, clock, log, left, games);
    const fs::path copy = game_dir(duplicate_profile(next, id, "copy"));
    EXPECT_FALSE(fs::exists(copy / "mods/a-2.jar"));
    EXPECT_TRUE(fs::exists(copy / "mods/a-3.jar"));
}
