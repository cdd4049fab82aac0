/*
 * Imports profiles from zips and previews such zips. make_archive builds a zip from a list of
 * names, each file holding its own name as content, so a test can tell which entry ended up where;
 * patch then damages single bytes of it. import() stores the new profile and unpacks its files,
 * which files_of lists for comparison. A failed import must leave the store as it was and no
 * profile folder behind.
 */
#include "profiles/profile_import.h"

#include "core/archive/archive.h"
#include "core/crypto/crypto.h"
#include "core/text/text.h"
#include "profiles/profile_export.h"
#include "profiles/profile_fixture.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace {

using Files = std::vector<std::string>;

class ProfileImportTest : public ProfileTest {
protected:
    const fs::path zip = folder / "profile.zip";
    // Tests replace or cut parts of this text by exact match, such as "unknown":0} at its end, so
    // a new spelling here changes their manifests too. A format version other than the exported v3
    // is accepted, and the unknown key is ignored.
    const std::string plain_manifest =
        R"({"format":"torvane-pack-v9","name":"N","version":"1.21","loader":"quilt","minRamMb":1,"maxRamMb":2,
            "jvmArgs":"","unknown":0})";

    /// An archive with these files, each with its name as its content.
    void make_archive(const Files& names, const std::string& manifest) {
        ZipWriter writer(zip);
        // Stored without compression, so the content can be found and changed in the zip's bytes.
        // A name ending in / makes a folder entry, which has no content.
        for (const std::string& name : names)
            writer.add_bytes(name, name.ends_with('/') ? "" : name, ZipWriter::Method::stored);
        if (!manifest.empty()) writer.add_bytes("profile.json", manifest);
        writer.finish();
    }
    void make_archive(const Files& names) { make_archive(names, plain_manifest); }

    Profile import(std::optional<std::string> name = {}, bool keeps_commands = false) {
        return import_profile_archive(profiles, log, zip, name, keeps_commands);
    }
    Files files_of(const Profile& profile) const {
        Files files;
        for (const auto& entry : fs::recursive_directory_iterator(game_dir(profile))) {
            if (entry.is_regular_file()) files.push_back(entry.path().lexically_relative(game_dir(profile)));
        }
        // Directory iteration has no fixed order, so the lists that tests compare with must be
        // sorted by bytes too.
        std::sort(files.begin(), files.end());
        return files;
    }
    /// Changes bytes of the archive that stand `after` the text's last appearance.
    void patch(std::string_view text, std::ptrdiff_t after, std::string_view bytes) {
        std::string archive = read_file(zip);
        // The last appearance of an entry's name is in the central directory at the zip's end,
        // where a 46-byte header stands before it; a negative `after` reaches that header's
        // fields. The length stays the same, so the offsets stored in the zip remain valid.
        archive.replace(archive.rfind(text) + after, bytes.size(), bytes);
        make_file(zip, archive);
    }
};

} // namespace

TEST_F(ProfileImportTest, BringsBackWhatWasExported) {
    Profile source = profiles.selected_profile();
    source.name = "Höhle";
    source.loader = ModLoader::neoforge;
    source.loaderVersion = "21.1";
    source.javaVersion = 21;
    source.useCustomHooks = true;
    source.gamePreLaunchHook = "sync";
    source.icon.kind = ProfileIcon::Kind::tnt;
    profiles.replace_profile(source);
    // config/config checks that an inner folder isn't mistaken for the archive's own prefix and
    // dropped.
    const Files files = {"config/config/nested.json", "config/mod.json", "mods/a.jar",
                         "mods/b.jar.disabled",       "options.txt",     "saves/Insel/level.dat",
                         "saves/Insel/region/r.mca",  "servers.dat"};
    for (const std::string& file : files)
        make_file(game_dir(source) / file, std::string(300'000, 'x') + file);

    ExportOptions picked{.selectedPaths = files};
    // Both ways must give the same profile, though the first stores the world under worlds/ and
    // the second keeps its path below game/.
    for (const ExportOptions& options : {ExportOptions{.includeWorlds = true}, picked}) {
        export_profile_archive(profiles, source.id, zip, options);
        const Profile copy = import({}, true);
        Profile expected = source;
        expected.id = copy.id;
        expected.createdAt = copy.createdAt;
        EXPECT_EQ(copy, expected);
        EXPECT_EQ(profiles.load_profile_store().profiles.back(), copy);
        ASSERT_EQ(files_of(copy), files);
        for (const std::string& file : files) {
            EXPECT_EQ(read_file(game_dir(copy) / file), read_file(game_dir(source) / file)) << file;
        }
    }
    // An empty name counts as given. Without a name the manifest's is used, as in the loop.
    EXPECT_EQ(import("").name, "");
}

TEST_F(ProfileImportTest, RunsNothingOfAStrangersUnlessTheUserAgrees) {
    const std::string theirs =
        R"("useCustomJavaArgs":true,"useCustomEnvironmentVariables":true,"gameEnvironmentVariables":"LD_PRELOAD=x",
           "useCustomHooks":true,"gamePreLaunchHook":"a","gameWrapperHook":"b","gamePostExitHook":"c"})";
    make_archive({}, replace_all(replace_all(plain_manifest, R"("unknown":0})", theirs), R"("jvmArgs":"")",
                                 R"("jvmArgs":"-javaagent:x")"));
    const auto told = [](const Profile& profile) {
        return std::tuple(profile.useCustomJavaArgs, profile.useCustomEnvironmentVariables,
                          profile.useCustomHooks,
                          profile.jvmArgs + "|" + profile.gameEnvironmentVariables + "|" +
                              profile.gamePreLaunchHook + profile.gameWrapperHook + profile.gamePostExitHook);
    };
    // Without consent the texts are emptied as well as the switches, so turning a switch on later
    // would run nothing of theirs.
    EXPECT_EQ(told(import()), std::tuple(false, false, false, "||"));
    EXPECT_EQ(told(import({}, true)), std::tuple(true, true, true, "-javaagent:x|LD_PRELOAD=x|abc"));
}

TEST_F(ProfileImportTest, PutsEachFileInItsPlaceAndNamesTheRest) {
    // The first folder decides the place: worlds/ goes to saves/, settings/ to the game directory
    // itself, and game/ keeps the rest of the path. mods/mods/a.jar and game/mods/a.jar both end
    // as mods/a.jar. Entries without a place, such as options.txt or /abs, are passed over and not
    // counted in the log.
    make_archive({"mods/mods/a.jar",
                  "mods/a..b.jar",
                  "mods/sub/c.jar",
                  "mods/con.jar",
                  "settings/servers.dat",
                  "settings/a/b.dat",
                  "config/../x",
                  "config/..\\x\n",
                  "config/a:b",
                  "config/empty/",
                  "worlds/W/level.dat",
                  "saves/V/level.dat",
                  "options.txt",
                  "game/config/",
                  "game/saves/U/level.dat",
                  "/abs",
                  "C:/x",
                  "game/mods/a.jar",
                  "game/hs_err_pid1.log",
                  "config/A",
                  "config/a",
                  "screenshots/line\nfeed.png"});
    const Profile profile = import();
    EXPECT_EQ(profile.loader, ModLoader::quilt);
    EXPECT_EQ(files_of(profile), (Files{"config/A", "config/a", "config/a:b", "hs_err_pid1.log",
                                        "mods/a..b.jar", "mods/a.jar", "mods/con.jar", "saves/U/level.dat",
                                        "saves/W/level.dat", "screenshots/line\nfeed.png", "servers.dat"}));
    EXPECT_EQ(read_file(game_dir(profile) / "mods/a.jar"), "game/mods/a.jar"); // the last one counts
    EXPECT_TRUE(fs::is_directory(game_dir(profile) / "config/empty"));
    // The names are logged as JSON, so a line break in one is written as \n and can't start a new
    // log line.
    EXPECT_NE(
        read_file(data / "logs/launcher.log")
            .find(R"(ohne die unzulässigen Einträge (4): ["mods/sub/c.jar","settings/a/b.dat","config/../x",)"
                  R"("config/..\\x\n"])"),
        std::string::npos);
}

TEST_F(ProfileImportTest, LeavesNothingBehindWhenItFails) {
    // The manifest up to its last key, so that a case can append checksums and both closing
    // braces.
    const std::string start = plain_manifest.substr(0, plain_manifest.find("\"unknown\""));
    const std::string no_format = "Keine gültige Torvane-Pack-Datei (Format-ID fehlt).";
    struct Case {
        const char* what;
        std::function<void()> make;
        std::string text; // that the error begins with
    };
    // Each case writes the zip anew. Several put a good entry before the bad one, so files may
    // already be unpacked when the error comes.
    const Case cases[] = {
        {"no archive", [&] { make_file(zip, "no archive"); }, "invalid Zip archive"},
        {"no manifest", [&] { make_archive({"mods/a"}, ""); }, "specified file not found in archive"},
        {"other format",
         [&] { make_archive({}, replace_all(plain_manifest, "torvane-pack-v9", "other-pack-v1")); },
         no_format},
        {"damaged manifest", [&] { make_archive({}, "{"); }, "EOF while parsing"},
        {"a name without end",
         [&] { make_archive({}, replace_all(plain_manifest, "\"N", "\"" + std::string(1 << 20, 'N'))); },
         "Keine gültige Torvane-Pack-Datei (die Angaben zum Profil sind zu groß)."},
        {"checksums",
         [&] {
             // mods/a has its right checksum and isn't told. mods/b and x have wrong ones and
             // mods/gone isn't in the archive; the error lists these three sorted.
             make_archive({"mods/b", "mods/a", "x"}, start + R"("checksums":{"mods/gone":"","mods/a":")" +
                                                         sha256_hex("mods/a") +
                                                         R"(","x":"1","mods/b":"2"}})");
         },
         "Prüfsummen stimmen nicht überein, Paket ist möglicherweise beschädigt: mods/b, mods/gone, x"},
        {"secrets",
         [&] {
             make_archive({"game/a", "game/auth.json"});
         },
         "Sitzungs- oder Zugangsdaten werden nicht übertragen"},
        {"leads out", [&] { make_archive({"game/../../x"}); }, "Unsicherer relativer Pfad"},
        {"a folder where a file is",
         [&] {
             make_archive({"config/a", "config/a/b"});
         },
         "config/a"},
        {"cut off",
         [&] {
             make_archive({"mods/a"});
             // The closing record of a zip without a comment has 22 bytes, so taking 30 removes it
             // whole.
             fs::resize_file(zip, fs::file_size(zip) - 30);
         },
         "invalid Zip archive"},
        {"changed content",
         [&] {
             make_archive({"mods/a", "mods/content"});
             std::string archive = read_file(zip);
             const std::size_t name = archive.find("mods/content");
             // The first find hits the name in the entry's header, the second the content, which
             // is the same text. Flipping one bit turns its m into an l, and the CRC-32 no longer
             // fits.
             archive[archive.find("mods/content", name + 1)] ^= 1;
             make_file(zip, archive);
         },
         "mods/content: i/o error: Invalid checksum"},
        {"more than it claims",
         [&] {
             make_archive({"mods/a", "mods/long"});
             // The uncompressed size starts 22 bytes before the name, little-endian: it now claims
             // 1 byte where 9 follow. The length 4 is passed because the literal holds zero bytes.
             patch("mods/long", -22, std::string("\x01\0\0\0", 4));
         },
         "mods/long: Archiv überschreitet das Größenlimit"},
        {"a link",
         [&] {
             make_archive({"game/link"});
             // The Unix mode starts 6 bytes before the name. The bytes ff a1 read as 0xa1ff, a
             // symbolic link with rights 777.
             patch("game/link", -6, std::string("\xff\xa1", 2));
         },
         "Verknüpfungen werden nicht übertragen"},
    };
    const ProfileStore before = profiles.load_profile_store();
    for (const Case& one : cases) {
        one.make();
        const std::string text = error_of([&] { import(); });
        EXPECT_TRUE(!text.empty() && text.starts_with(one.text)) << one.what << ": " << text;
        EXPECT_EQ(profiles.load_profile_store(), before) << one.what;
        EXPECT_TRUE(!fs::exists(data / "profiles") || fs::is_empty(data / "profiles")) << one.what;
    }
    EXPECT_FALSE(fs::exists(data / "x"));
}

TEST_F(ProfileImportTest, LeavesNothingBehindWhenTheProfileCannotBeStored) {
    make_archive({"mods/a"});
    fs::create_directories(data / "profiles.json"); // where the list should be
    EXPECT_NE(error_of([&] { import(); }), "");
    // is_empty throws for a folder that doesn't exist, so this also shows that data/profiles had
    // been created and then cleared.
    EXPECT_TRUE(fs::is_empty(data / "profiles"));
}

TEST_F(ProfileImportTest, ShowsWhatAnArchiveHoldsAndRuns) {
    const std::string manifest =
        R"({"format":"torvane-pack","name":"N","version":"1.21","loader":"Fabric","minRamMb":1,
                     "maxRamMb":2,"jvmArgs":"-javaagent:x","useCustomHooks":true,"gamePreLaunchHook":"rm",
                     "gameEnvironmentVariables":"A=1","checksums":{"x":"","config/x":"1"}})";
    make_archive({"mods/a.jar", "game/mods/sub/b.jar", "mods/sub/", "config/x", "resourcepacks/r.zip",
                  "game/shaderpacks/s.zip", "saves/V/level.dat", "worlds/W/level.dat", "worlds/W/x",
                  "screenshots/s.png"},
                 manifest);
    // The 140 is the sum of the files' name lengths, as each holds its own name; the folder entry
    // adds 0. b.jar counts as a mod even in a subfolder, and the two W entries are one world.
    // Wrong checksums are told here and not thrown as in the import, and texts are shown even
    // where their switch is off.
    EXPECT_EQ(json::write_compact_json(preview_profile_archive(zip)),
              R"({"name":"N","version":"1.21","loader":"Fabric","loaderVersion":null,"minRamMb":1,)"
              R"("maxRamMb":2,"jvmArgs":"-javaagent:x","javaVersion":null,"useCustomWindowSettings":false,)"
              R"("gameFullscreen":false,"gameWindowWidth":854,"gameWindowHeight":480,)"
              R"("useCustomEnvironmentVariables":false,"useCustomHooks":true,"exportedAt":null,)"
              R"("modCount":2,"hasConfig":true,"resourcepackCount":1,"shaderpackCount":1,)"
              R"("worldNames":["V","W"],"screenshotCount":1,"totalSizeBytes":)" +
                  std::to_string(140 + manifest.size()) +
                  R"(,"checksumOk":false,"checksumMismatches":["config/x","x"],)"
                  R"("useCustomMemorySettings":false,"useCustomJavaArgs":false,)"
                  R"("gameEnvironmentVariables":"A=1","gamePreLaunchHook":"rm","gameWrapperHook":"",)"
                  R"("gamePostExitHook":""})");
}
