// Files on their way into a pack, and from there into profiles.
#include "packs/pack_fixture.h"

#include "core/text/text.h"
#include "packs/data/merge.h"
#include "stand_ins/error_of.h"

namespace fs = std::filesystem;

namespace {

// Most tests follow one path: files are put into Anna's folder, taken into the pack directory by
// add_pack_data or the fixture's add_data, and written to both profiles by apply, whose result
// names the backup that undo takes.
class PackDataTest : public PackTest {
protected:
    const std::string outfits = ".torvane/cosmetic-outfits.json";
};

// Logs, the crash report and the modpack's source note are left out of the scan. A jar that the
// content index knows is named as a catalogue project, while the unknown one counts as the
// profile's own file.
TEST_F(PackDataTest, AProfilesFilesAreStoredAndItsProjectsAreNamed) {
    put_file(anna_dir / "config/torvane-hud/a.json", R"({"hudModules":{}})");
    put_file(anna_dir / "mods/known.jar");
    put_file(anna_dir / "mods/own.jar", "own");
    put_file(anna_dir / "logs/latest.log");
    put_file(anna_dir / "modpack_source.json", "{}"); // another profile is no copy of the modpack
    put_file(anna_dir / "hs_err_pid1.log");
    put_file(anna_dir / ".torvane/content-index.json",
             R"([{"filename":"known.jar","folder":"mods","source":"modrinth",
        "projectId":"alpha","title":"Alpha","contentType":"mod"}])");
    const Value scan = call("scan_pack_source", {{"profileId", anna}});
    EXPECT_EQ(each(scan, "path"), (Names{"config/torvane-hud/a.json", "mods/known.jar", "mods/own.jar"}));
    EXPECT_EQ(each(scan, "origin"), (Names{"Profil", "Katalogprojekt", "Profil"}));
    EXPECT_EQ(call("scan_pack_source", {{"profileId", "@launcher-outfits"}}), Value(Array{}));
    EXPECT_EQ(call("scan_pack_source"), "Quellordner fehlt");

    const Array paths{"config/torvane-hud/a.json", "mods/known.jar", "mods/own.jar"};
    const Value entries = *prepare("add_pack_data", {{"profileId", anna}, {"paths", paths}}).find("entries");
    // On entry the HUD file moves from the folder with a hyphen to the one with an underscore.
    // known.jar is missing here because it joins the pack as the project modrinth:alpha and not as
    // bytes.
    EXPECT_EQ(each(entries, "path"), (Names{"config/torvane_hud/a.json", "mods/own.jar"}));
    EXPECT_EQ(each(entries, "origin"), Names(2, "Minecraft 1.20.4 / fabric"));
    const std::string hud = "{\n  \"hudModules\": {}\n}";
    // The hash belongs to the cleaned, indented text and not to the bytes in the profile. It is
    // also the name of the file in the store, so both have to be made from the same form.
    EXPECT_EQ(each(entries, "hash"), (Names{sha256_hex(hud), sha256_hex("own")}));
    EXPECT_EQ(contents_below(pack_dir / "files"),
              (Files{{sha256_hex(hud), hud}, {sha256_hex("own"), "own"}}));
    EXPECT_EQ(each(*on_pack("get_prepared_pack").find("mods"), "key"), Names{"modrinth:alpha"});

    // The variable keeps the game running during the next call; a temporary would end it before
    // the scan.
    const auto game = start_game(anna);
    EXPECT_EQ(call("scan_pack_source", {{"profileId", anna}}), "Profil zuerst beenden");
}

// The index alone does not prove that a file is still what the catalogue offers. The content is
// compared with the published file: equal bytes enter as a project, edited ones as a file, so that
// the user's changes are not lost.
TEST_F(PackDataTest, AnEditedResourcePackEntersAsAFile) {
    publish({.id = "L", .project = "look", .filename = "look.zip", .loaders = {"minecraft"}});
    curseforge.add_file({.id = 42, .project = 7, .filename = "seven.zip"});
    const auto origin = [](const char* name, const char* source, const char* project) {
        return Object{{"filename", name}, {"folder", "resourcepacks"},
                      {"source", source}, {"projectId", project},
                      {"title", name},    {"contentType", "resourcepack"}};
    };
    put_file(anna_dir / ".torvane/content-index.json",
             json::write_compact_json(
                 Array{origin("look.zip", "modrinth", "look"), origin("seven.zip", "curseforge", "7")}));
    const Array paths{"resourcepacks/look.zip", "resourcepacks/seven.zip"};
    // Returns the paths of the files that the pack holds after taking both resource packs, so
    // projects show up only by their absence.
    const auto add = [&] {
        return each(*prepare("add_pack_data", {{"profileId", anna}, {"paths", paths}}).find("entries"),
                    "path");
    };
    put_file(anna_dir / "resourcepacks/look.zip", jar_of("L"));
    put_file(anna_dir / "resourcepacks/seven.zip", jar_of("42"));
    EXPECT_EQ(add(), Names{});
    EXPECT_EQ(each(*on_pack("get_prepared_pack").find("mods"), "key"),
              (Names{"modrinth:look", "curseforge:7"}));

    for (const char* name : {"look.zip", "seven.zip"})
        put_file(anna_dir / "resourcepacks" / name, jar_of("edited"));
    EXPECT_EQ(add(), (Names{"resourcepacks/look.zip", "resourcepacks/seven.zip"}));

    // Earlier requests are forgotten first, because the thread below waits for the first new one
    // and would otherwise move the clock too soon.
    internet.forget_requests();
    internet.answer(PretendedModrinth::api, "*", PretendedAnswer{.delay_milliseconds = 1'000'000});
    // The clock may advance only once the request is under way, or the waiting would begin after
    // the jump and not run out. The 15 seconds are far short of the answer's 1,000, so it is the
    // caller that gives up.
    const std::jthread time([&] {
        EXPECT_TRUE(eventually([&] { return !internet.requests(PretendedModrinth::api).empty(); }));
        clock().advance(std::chrono::seconds(15));
    });
    // Without an answer from Modrinth the index is believed and look.zip is a project again.
    // CurseForge still answers, so seven.zip is recognised as edited.
    EXPECT_EQ(add(), Names{"resourcepacks/seven.zip"}) << "it isn't waited for any longer";
}

// Taking a path again removes its old entry and appends the new one. In the second call b moves
// behind c, and A.toml replaces a.toml because the two differ only in case; the last spelling is
// the one that stays.
TEST_F(PackDataTest, WhatIsTakenAgainStandsOnceAndLast) {
    const auto take = [&](const Array& paths) {
        for (const Value& path : paths) put_file(anna_dir / *path.get<std::string>());
        return each(*prepare("add_pack_data", {{"profileId", anna}, {"paths", paths}}).find("entries"),
                    "path");
    };
    EXPECT_EQ(take({"config/a.toml", "config/b.toml", "config/c.toml"}),
              (Names{"config/a.toml", "config/b.toml", "config/c.toml"}));
    EXPECT_EQ(take({"config/b.toml", "config/a.toml", "config/A.toml"}),
              (Names{"config/c.toml", "config/b.toml", "config/A.toml"}));
}

TEST_F(PackDataTest, OneBadFileKeepsAllOut) {
    put_file(anna_dir / "a.txt");
    put_file(anna_dir / "config/torvane_core/preferences.json", R"({"token":1})");
    // Small enough as it is, but not once it is indented.
    put_file(anna_dir / "config/torvane_hud/a.json",
             json::write_compact_json(Object{{"hudModules", Object{{"a", Array(50'000, 1)}}}}));
    // The folder behind the link holds a HUD file, but a link on the way is refused by itself and
    // the message names the link.
    fs::create_directory_symlink("config", anna_dir / "linked");
    // Each of these is added together with a.txt, which is fine on its own and stands first. The
    // HUD row is about 100,000 bytes as written; indented, each of its 50,000 numbers takes nine
    // bytes, 450,000 in all, which is more than 256 KiB.
    const std::pair<std::string, std::string> cases[] = {
        {"../a.txt", "Unsicherer relativer Pfad"},
        {"config/torvane_core/preferences.json", "Nicht übertragbares Feld: token"},
        {"config/torvane_hud/a.json", "HUD-Profil überschreitet 256 KiB"},
        {"linked/torvane_hud/a.json",
         "Verknüpfter Pfad wird nicht verändert: " + (anna_dir / "linked").string()},
        {"missing.txt", "No such file or directory (os error 2)"},
    };
    for (const auto& [path, text] : cases)
        EXPECT_EQ(
            on_pack("add_pack_data", {{"directory", anna_dir.string()}, {"paths", Array{"a.txt", path}}}),
            text);
    // Not even the pack directory exists, so the files are all checked before the first one is
    // stored. This has to be asked before data.json is put there below.
    EXPECT_FALSE(fs::exists(pack_dir));

    // The target a.txt sounds harmless, but the refusal concerns the source. Both ways of adding a
    // single file have to apply it.
    for (const char* secret : {".torvane/session.json", "hs_err_pid1.log"}) {
        const std::string file = anna_dir / secret;
        put_file(file, "--accessToken");
        EXPECT_EQ(on_pack("add_pack_file",
                          {{"file", file}, {"target", "a.txt"}, {"gameVersion", ""}, {"loader", ""}}),
                  "Sitzungs- oder Zugangsdaten werden nicht übertragen");
        EXPECT_EQ(on_pack("add_prepared_config", {{"path", file}}),
                  "Sitzungs- oder Zugangsdaten werden nicht übertragen");
    }
    // A strategy can be changed only for a file that the pack already has, and a.txt was kept out
    // above.
    EXPECT_EQ(on_pack("update_pack_data", {{"path", "a.txt"}, {"strategy", "keep"}}), "Datei fehlt");
    // A field that this program does not know is an error and is not skipped, since rewriting the
    // list would silently lose it. The message names the pack, the file and the field.
    put_file(pack_dir / "data.json", R"({"schemaVersion":1,"entries":[],"more":1})");
    EXPECT_THAT(say("apply_prepared_pack"),
                StartsWith("Pack Unser Pack: " + (pack_dir / "data.json").string() +
                           " kann nicht gelesen werden: unknown field `more`"));
}

// The pack's options come from 1.21 and the profiles run 1.20.4. Anna has a file of her own for
// each entry and Ben has none, so every strategy is seen both with and without something to
// respect.
TEST_F(PackDataTest, EachStrategyIsPreviewedAndApplied) {
    add_data("options.txt", "fov:1\nnew:1\nversion:9\n", "replace", "1.21");
    add_data("config/kept.toml", "pack", "keep", "1.21");
    add_data("servers.dat", "pack", "replace");
    const Files own{{"config/kept.toml", "mine"},
                    {"options.txt", "version:3\nfov:0\nlastServer:a\n"},
                    {"servers.dat", "mine"}};
    for (const auto& [path, content] : own) put_file(anna_dir / path, content);

    const std::string foreign = "config/kept.toml: Konfiguration unverändert übertragen; Modschema wird "
                                "nicht automatisch konvertiert";
    EXPECT_EQ(say("preview_pack_data"),
              join({"Profil " + anna + " · 1.20.4 / fabric",
                    "options.txt: bekannte Zieloptionen zusammenführen (Zielversion bleibt erhalten)",
                    foreign, "config/kept.toml: lokale Datei behalten", "servers.dat: übernehmen",
                    "Profil " + ben + " · 1.20.4 / fabric", "options.txt: übernehmen", foreign,
                    "config/kept.toml: übernehmen", "servers.dat: übernehmen"},
                   "\n"));
    // The preview goes through the same decisions but must leave the profile untouched.
    EXPECT_EQ(contents_below(anna_dir), own);

    const std::string backup = apply();
    // Despite "replace" the options are merged: fov takes the pack's 1, new:1 is dropped because
    // this older game does not have it, and version and lastServer stay Anna's. The lines come out
    // sorted by key.
    EXPECT_EQ(read_file(anna_dir / "options.txt"), "fov:1\nlastServer:a\nversion:3\n");
    EXPECT_EQ(read_file(anna_dir / "config/kept.toml"), "mine");
    EXPECT_EQ(read_file(anna_dir / "servers.dat"), "pack");
    EXPECT_EQ(read_file(ben_dir / "config/kept.toml"), "pack");

    // Without a strategy the command takes the entry out of the pack.
    prepare("update_pack_data", {{"path", "servers.dat"}});
    apply();
    EXPECT_EQ(read_file(anna_dir / "servers.dat"), "pack")
        << "data that leaves the pack stays in the profile";

    // The stored bytes no longer match their name, but have the same length, so only the hash can
    // tell. Both profiles already have kept.toml and keep it, so applying succeeds without opening
    // the store.
    put_file(pack_dir / "files" / sha256_hex("pack"), "PACK");
    apply(); // nobody reads what stays as it is
    // Now Ben needs the file again, it has to be read, and the damage comes to light.
    fs::remove(ben_dir / "config/kept.toml");
    EXPECT_EQ(say("apply_prepared_pack"), "Beschädigte Packdatei: config/kept.toml");
}

// In the mod's own preferences, key bindings and physics values belong to the installation and
// survive even "replace", while hud is taken from the pack. The same keys in another mod's file
// have no such meaning, so there physics.g becomes 9.
TEST_F(PackDataTest, WhatBelongsToTheInstallationAndWhatSaysTheSameStays) {
    const std::string preferences = "config/torvane_core/preferences.json", other = "config/other.json";
    const std::string own = R"({"settings":{"hud":1,"keys.key.torvane_physics.a":"K","physics.g":2}})";
    const std::string pack_file = R"({"settings":{"hud":3,"physics.g":9}})";
    // Every round writes the profile's files anew, so the second strategy does not start from the
    // result of the first.
    for (const char* strategy : {"replace", "merge"}) {
        for (const std::string& path : {preferences, other}) {
            put_file(anna_dir / path, own);
            add_data(path, pack_file, strategy);
        }
        // The first two are written by each launch.
        const std::string options = "narrator:0\nfullscreen:false\nsound:1\nfov:2\n";
        // The lines are deliberately not sorted. A merge would write them in order of their keys,
        // so the equality below shows that the file was not rewritten when the pack adds nothing
        // but a different fullscreen.
        put_file(anna_dir / "options.txt", options);
        add_data("options.txt", "fov:2\nsound:1\nfullscreen:true\n", strategy);
        apply();
        EXPECT_EQ(json::parse(read_file(anna_dir / preferences)),
                  json::parse(R"({"settings":{"hud":3,"keys.key.torvane_physics.a":"K","physics.g":2}})"))
            << strategy;
        EXPECT_EQ(*json::parse(read_file(anna_dir / other)).find("settings")->find("physics.g"), 9)
            << "somebody else's setting is the pack's";
        EXPECT_EQ(read_file(anna_dir / "options.txt"), options);
    }
}

// A world's files depend on each other, so the strategy is decided for the whole folder. With
// "keep" Anna's world does not even receive the region file that it lacks, while Ben, who has no
// such world, gets it complete.
TEST_F(PackDataTest, AWorldComesWholeOrNotAtAll) {
    const auto add_world = [&](const char* strategy) {
        for (const char* file : {"level.dat", "region/r.mca"})
            add_data("saves/Insel/" + std::string(file), "pack", strategy);
    };
    add_world("keep");
    const fs::path world = anna_dir / "saves/Insel";
    // The second name has a colon and ends in .jar, which would be refused on entering a pack. In
    // a player's world it must be saved and brought back all the same.
    const Files players{{"level.dat", "mine"}, {"data/token:1.jar", "mine"}},
        packs{{"level.dat", "pack"}, {"region/r.mca", "pack"}};
    for (const auto& [path, content] : players) put_file(world / path, content);
    const std::string first = apply();
    EXPECT_EQ(contents_below(world), players);
    EXPECT_EQ(contents_below(ben_dir / "saves/Insel"), packs);
    // Undoing removes what was created as well, so Ben's world is gone, and the next run may
    // create it again.
    EXPECT_EQ(undo(first), undone);
    EXPECT_EQ(contents_below(ben_dir / "saves/Insel"), Files{});
    apply();
    EXPECT_EQ(contents_below(ben_dir / "saves/Insel"), packs);

    add_world("replace");
    const std::string backup = apply();
    // The player's extra file is gone too: the folder is replaced and not written over. The undo
    // below has to bring it back from the backup.
    EXPECT_EQ(contents_below(world), packs);
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(contents_below(world), players);
}

// A take that contains level.dat starts the world anew, so old.mca leaves the pack with the
// earlier state. A take without it, such as more.mca alone, adds to the world that is there.
TEST_F(PackDataTest, AWorldThatIsTakenAgainStandsAloneInThePack) {
    const auto take = [&](const Names& files) {
        for (const std::string& file : files) put_file(anna_dir / "saves" / file);
        Array paths;
        for (const std::string& file : files) paths.emplace_back("saves/" + file);
        prepare("add_pack_data", {{"profileId", anna}, {"paths", paths}});
        return each(*on_pack("get_pack_data").find("entries"), "path");
    };
    take({"Insel/level.dat", "Insel/old.mca"});
    fs::remove_all(anna_dir / "saves");
    take({"Insel/level.dat", "Insel/new.mca"});
    EXPECT_EQ(take({"Insel/more.mca"}),
              (Names{"saves/Insel/level.dat", "saves/Insel/new.mca", "saves/Insel/more.mca"}));
    // "insel" and "Insel" count as the same world, so the new spelling displaces all three earlier
    // files.
    EXPECT_EQ(take({"insel/level.dat"}), Names{"saves/insel/level.dat"});
}

// Outfits are shared between profiles and live in the main game directory from the settings, not
// in the profile that is being written.
TEST_F(PackDataTest, OutfitsGoToTheMainDirectoryWhileNoGameRuns) {
    const fs::path main_dir = run("get_settings").text_at("gameDir");
    add_data(outfits, R"({"version":1,"outfits":[{"name":"Neu"}]})", "merge");
    put_file(main_dir / outfits, R"({"version":1,"outfits":[{"name":"Alt"}]})");
    EXPECT_THAT(say("preview_pack_data"),
                HasSubstr("Gemeinsame Outfits für Launcher und Mods: " + main_dir.string() + " · 1 Dateien"));
    {
        // This profile is not linked to the pack, yet its game blocks the run, because any game
        // may be using the shared file. It ends with the block, before the next attempt.
        const auto game = start_game(create_profile("Fremd"));
        EXPECT_EQ(say("apply_prepared_pack"),
                  "Für gemeinsame Outfits bitte alle laufenden Minecraft-Profile beenden");
    }
    apply();
    // Outfits are joined by name: the existing one stays in front and the new one is appended.
    EXPECT_EQ(each(*json::parse(read_file(main_dir / outfits)).find("outfits"), "name"),
              (Names{"Alt", "Neu"}));
    EXPECT_FALSE(fs::exists(anna_dir / outfits));
}

// Objects are merged key by key with the incoming value winning, plain lists are replaced whole,
// and a file that is no object stays as it is. Waypoints are matched by name and dimension, so the
// "b" in "end" is added beside the other "b".
TEST(PackMerge, ListsByNameAndObjectsByKey) {
    // Twenty-four outfits are exactly the limit. A known name replaces an entry and still fits; a
    // new name would be the twenty-fifth and is refused.
    const std::string full = json::write_compact_json(Object{{"outfits", Array(24, Object{{"name", "a"}})}});
    const struct {
        std::string path, current, incoming, expected;
    } cases[] = {
        {"config/x.json", R"({"a":{"y":[2],"z":3},"b":true})", R"({"a":{"x":1,"y":[1]}})",
         R"({"a":{"x":1,"y":[1],"z":3},"b":true})"},
        {"config/x.json", "[1]", R"({"a":1})", "[1]"},
        {"waypoints.json", R"({"waypoints":[{"name":"a","x":1},{"name":"b"}]})",
         R"({"waypoints":[{"name":"a","x":2},{"name":"b","dimension":"end"}],"more":1})",
         R"({"waypoints":[{"name":"a","x":2},{"name":"b"},{"dimension":"end","name":"b"}]})"},
        {"waypoints.json", "[]", R"({"waypoints":[]})", "Ungültige bestehende Sammlung"},
        {"waypoints.json", R"({"waypoints":[]})", "{}", "Ungültige Sammlung"},
        {"cosmetic-outfits.json", full, R"({"outfits":[{"name":"a"}]})", full},
        {"cosmetic-outfits.json", full, R"({"outfits":[{"name":"b"}]})",
         "Zusammenführen überschreitet das Limit von 24"},
    };
    for (const auto& given : cases) {
        std::string merged;
        const std::string error = error_of([&] {
            // The result is parsed and written compactly, so the table compares content and not
            // indentation.
            merged = json::write_compact_json(
                json::parse(packs::merge_json(given.path, given.current, given.incoming)));
        });
        EXPECT_EQ(merged + error, given.expected);
    }
    // A line is split at its first colon, so the value "x:y" survives, and a line without one is
    // dropped. resourcePacks is not taken over, whereas the unknown c:3 is, because the last
    // argument is true.
    EXPECT_EQ(packs::merge_options("b:1\r\nno colon\na:x:y", "c:3\nresourcePacks:[]\nb:2", true),
              "a:x:y\nb:2\nc:3\n");
}

} // namespace
