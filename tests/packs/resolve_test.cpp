// From entries to releases and their files.
#include "packs/pack_fixture.h"

#include "core/text/text.h"
#include "packs/resolve/substitutes.h"
#include "stand_ins/pretended_catalog.h"

namespace {

// A project alone, needs("lib"), leaves the version open. needs("lib", "lib-3") fixes it, and
// needs("", "lib-1") gives the release alone, so the resolver has to find out itself which project
// that belongs to.
const auto needs = [](const std::string& project, const std::string& version = {}) {
    return PretendedModrinth::dependency(project, version);
};

// The tests publish releases at the pretended services, put entries into the pack and compare the
// preview or the report of an application word for word. The texts are therefore part of what is
// checked, and so is the order of their lines.
class PackResolveTest : public PackTest {
protected:
    PackResolveTest() {
        // The pack starts with two profiles. One leaves, so each entry gives one line for Anna,
        // and a change of her loader changes the outcome for the whole pack.
        prepare("unlink_profile_from_sync_pack", {{"profileId", ben}, {"keepLocalCopy", false}});
    }

    Names preview() {
        // The lines are views into this text, so it has to stay a named variable until the names
        // have been built from them.
        const std::string text = say("preview_prepared_pack");
        const std::vector<std::string_view> lines = split(text, '\n');
        return {lines.begin(), lines.end()};
    }

    /// The cause, from the report of a failed application.
    std::string cause() {
        const std::string report = say("apply_prepared_pack");
        // The first blank line ends the heading, and the last "Status" paragraph ends the cause,
        // which may hold blank lines itself. For "Title\n\nCause\n\nStatus: x", start is 5 and end
        // is 12, so 5 characters are taken from position 7. Without a status the whole report
        // comes back, and a test that expected a failure then shows it in its mismatch.
        const std::size_t start = report.find("\n\n"), end = report.rfind("\n\nStatus: ");
        return end == report.npos ? report : report.substr(start + 2, end - start - 2);
    }

    // Anna's profile is replaced by a new one instead of being changed. Both anna and anna_dir
    // have to follow, as commands go by the id and the file checks by the folder. The old profile
    // leaves first, so the pack still has exactly one.
    void switch_to_forge() {
        prepare("unlink_profile_from_sync_pack", {{"profileId", anna}, {"keepLocalCopy", false}});
        anna = create_profile("Anna", {{"loader", "forge"}});
        anna_dir = game_dir(anna);
        prepare("link_profile_to_sync_pack", {{"profileId", anna}});
    }
};

TEST_F(PackResolveTest, ThePreviewTellsWhatEachEntryBecomes) {
    EXPECT_EQ(preview(), Names{"Inhalte hinzufügen und Profile verknüpfen, um die Auflösung zu prüfen."});
    add_mod("alpha");
    publish({.id = "alpha-2", .project = "alpha", .filename = "alpha-2.jar"});
    // It is published last but is for 1.21 only, so for 1.20.4 the preview has to stop at alpha-2.
    publish({.id = "alpha-3", .project = "alpha", .filename = "alpha-3.jar", .game_versions = {"1.21"}});
    // Neither has a release for this game. Only "old" gets an alternative below, so the same lack
    // leads to a replacement for one and to a skipped entry for the other.
    for (const char* project : {"old", "gone"}) {
        publish({.id = project, .project = project, .filename = "old.jar", .game_versions = {"1.8"}});
        add_entry(project);
    }
    curseforge.add_file({.id = 42, .project = 7, .filename = "new.jar"});
    prepare("add_prepared_mod", {{"source", "curseforge"},
                                 {"projectId", "7"},
                                 {"name", "Neu"},
                                 {"contentType", "mod"},
                                 {"alternativeFor", "modrinth:old"}});
    // CurseForge's project ids are numbers. A bad one spoils only its own line of the preview, and
    // the other entries are still resolved.
    add_entry("x7", "curseforge");
    add_template("a.toml", "a");
    add_entry("off");
    prepare("set_prepared_mod_options", {{"key", "modrinth:off"}, {"enabled", false}, {"required", false}});

    // The lines follow the order of the entries. The alternative has no line of its own but stands
    // as the result of "old", and a disabled entry is named without a profile.
    EXPECT_EQ(preview(), (Names{"Anna · alpha → alpha (alpha-2)", "Anna · old → Neu (42)",
                                "Anna · gone → Nicht verfügbar; wird übersprungen",
                                "Anna · x7 → Ungültige CurseForge-ID",
                                "Anna · a.toml → feste Konfigurationsdatei", "off: deaktiviert"}));

    prepare("remove_prepared_mod", {{"key", "curseforge:x7"}});
    const std::string summary = say("apply_prepared_pack");
    // The two that were resolved are alpha and the alternative for old, and the missing one is
    // gone. The configuration file and the disabled entry count as neither.
    EXPECT_THAT(
        summary,
        StartsWith("Pack auf 1 Profil(e) angewendet. 2 Kataloginhalte aufgelöst; 1 nicht verfügbar."));
    EXPECT_THAT(
        summary,
        EndsWith(
            "\nDateibericht:\nAnna · old → Neu\nNICHT VERFÜGBAR: Anna · gone — keine Veröffentlichung für "
            "Minecraft 1.20.4 / fabric gefunden. Unter Pack-Inhalt eine passende Alternative zuordnen."));
    // Being required outweighs being disabled: the entry is still looked for, and its lack now
    // stops the application that only reported it before.
    prepare("set_prepared_mod_options", {{"key", "modrinth:gone"}, {"enabled", false}, {"required", true}});
    EXPECT_EQ(cause(), "Pflichtinhalt gone ist fuer 1.20.4 / fabric nicht verfuegbar");
}

TEST_F(PackResolveTest, SubstitutesAreKnownOrFound) {
    switch_to_forge();
    publish({.id = "S", .project = "sodium", .filename = "s.jar"});
    // Nothing here ties this id to sodium or gives it the title that is expected below, so both
    // come from the launcher's own knowledge of substitutes.
    publish({.id = "E", .project = "sk9rgfiA", .filename = "e.jar", .loaders = {"forge"}});
    add_entry("sodium");
    modrinth.add_project("maps", "Maps (Fabric)", "mod", {{"source_url", "https://code.example/maps"}});
    // The source addresses differ in case, in ".git" and in the closing slash, and still have to
    // count as the same repository.
    modrinth.add_project("twin", "Maps (Fabric) Forge Port", "mod",
                         {{"source_url", "https://code.example/Maps.git/"}});
    // The name matches exactly and there is a file for Forge, yet the source is another one. A
    // name alone must not make a project a substitute, so this one may not win over "twin".
    modrinth.add_project("fake", "Maps (Fabric)", "mod", {{"source_url", "https://code.example/fake"}});
    publish({.id = "F", .project = "fake", .filename = "f.jar", .loaders = {"forge"}});
    publish({.id = "T", .project = "twin", .filename = "t.jar", .loaders = {"forge"}});
    add_entry("maps");
    // The CurseForge project has no file at all. The way to Modrinth leads over the source address
    // that both state.
    curseforge.add_project(9, "Zoom", 6, {{"links", Object{{"sourceUrl", "https://code.example/zoom"}}}});
    modrinth.add_project("zoom", "Zoom", "mod", {{"source_url", "https://code.example/zoom"}});
    publish({.id = "Z", .project = "zoom", .filename = "z.jar", .loaders = {"forge"}});
    add_entry("9", "curseforge");

    EXPECT_EQ(preview(), (Names{"Anna · sodium → Embeddium (Sodium-Port) (E)",
                                "Anna · maps → Maps (Fabric) Forge Port (passendes Loader-Projekt) (T)",
                                "Anna · 9 → Zoom (gleiches Projekt, Modrinth) (Z)"}));
    // The addition in brackets, spaces, the apostrophe and the hyphen are dropped, letters become
    // small, umlauts included, and the digit stays, so that "Map 2" does not turn into "Map".
    EXPECT_EQ(packs::project_name_key("Xaero's Über-Map 2 (NeoForge)"), "xaerosübermap2");
}

TEST_F(PackResolveTest, ASubstituteFromCurseForgeStaysWhileThatIsDown) {
    modrinth.add_project("zoom", "Zoom", "mod", {{"source_url", "https://code.example/zoom"}});
    curseforge.add_project(9, "Zoom", 6, {{"links", Object{{"sourceUrl", "https://code.example/zoom"}}}});
    curseforge.add_file({.id = 90, .project = 9, .filename = "zoom.jar"});
    add_entry("zoom");
    apply();

    // A search that fails is not the same as one that finds nothing. If it were taken for "not
    // available", the application would go on without an answer, so it has to stop here and leave
    // zoom.jar where it is.
    internet.answer(PretendedCurseForge::api, "/v1/mods/search", PretendedAnswer{.status = 500});
    EXPECT_THAT(say("apply_prepared_pack"),
                HasSubstr("Pack-Eintrag: zoom\nSchritt: Passende Version ermitteln"));
    EXPECT_EQ(files_below(anna_dir / "mods"), Names{"zoom.jar"});

    quit();
    // Without a key CurseForge is no source at all. That is no failure, so the entry is reported
    // as not available and the preview goes on.
    environment.variables.erase("CURSEFORGE_API_KEY");
    EXPECT_EQ(preview(), Names{"Anna · zoom → Nicht verfügbar; wird übersprungen"});
}

TEST_F(PackResolveTest, AFixedDependencyWinsAndTwoContradict) {
    add_mod("lib");
    // The project "none" exists but has no release. As lib-2 is the newest lib, its unmet need
    // stops the application even though alpha asks for lib-1.
    publish({.id = "lib-2", .project = "lib", .filename = "lib-2.jar", .dependencies = {needs("none")}});
    modrinth.add_project("none", "None");
    add_mod("alpha", {needs("", "lib-1")});
    EXPECT_EQ(cause(), "Keine passende Pflichtabhängigkeit: Projekt none, Minecraft 1.20.4 / fabric");

    // lib-3 needs alpha, and alpha needs lib-1, so following the dependencies has to end although
    // they lead back to their start. The newest, lib-3, then gives way to lib-1, whose file is
    // lib.jar, and the report says why.
    publish({.id = "lib-3",
             .project = "lib",
             .filename = "lib-3.jar",
             .dependencies = {needs("alpha")}}); // a circle
    EXPECT_THAT(say("apply_prepared_pack"),
                EndsWith("\nAnna · lib: Version lib-1 durch feste Abhängigkeitsvorgabe gewählt"));
    EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"alpha.jar", "lib.jar"}));

    // Two fixed demands for one project cannot both be met. Neither wins by its order, and the
    // message names both sides.
    add_mod("beta", {needs("lib", "lib-3")});
    EXPECT_EQ(cause(),
              "Unvereinbare feste Abhängigkeiten für Version lib-1: Version beta-1 benötigt Version lib-3, "
              "Version alpha-1 benötigt Version lib-1.");
    // The project and the version contradict each other, as lib-1 is a release of lib and not of
    // alpha. The dependency is refused as a whole, and neither half is preferred.
    publish(
        {.id = "beta-2", .project = "beta", .filename = "b.jar", .dependencies = {needs("alpha", "lib-1")}});
    EXPECT_EQ(cause(),
              "Ungültige Abhängigkeit von Version beta-2: Version lib-1 gehört zu einem anderen Projekt");
}

TEST_F(PackResolveTest, OnForgeTheFabricApiIsExchangedUnlessThePlayerHasIt) {
    switch_to_forge();
    publish({.id = "A",
             .project = "alpha",
             .filename = "a.jar",
             .loaders = {"forge"},
             .dependencies = {needs("P7dR8mSH")}});
    // alpha asks for a project that has no release here. This other one is delivered in its place,
    // although neither alpha nor the pack mentions it.
    publish({.id = "F", .project = "Aqlf1Shp", .filename = "ffapi.jar", .loaders = {"forge"}});
    add_entry("alpha");
    apply();
    EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"a.jar", "ffapi.jar"}));

    // The player's own jar provides the mod. The next application has to take back the ffapi.jar
    // that the first one brought, or the mod would be there twice.
    put_file(anna_dir / "mods/forgified-fabric-api-1.jar",
             zip_of({{"META-INF/mods.toml", "[[mods]]\nmodId=\"fabric_api\""}}));
    apply();
    EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"a.jar", "forgified-fabric-api-1.jar"}));
}

TEST_F(PackResolveTest, CurseForgeAndTheCatalogueDeliverOnce) {
    PretendedCatalog catalog(internet);
    catalog.add_release("look", "R1", "look.zip");
    // Project 8 is known but has no file yet, so the message can give its title as well as its id
    // and source.
    curseforge.add_file({.id = 42, .project = 7, .filename = "a.jar", .needs = {8}});
    curseforge.add_project(8, "Library");
    add_entry("look", "torvane", "resourcepack");
    add_entry("7", "curseforge");
    EXPECT_THAT(cause(), HasSubstr("Fehlende Abhängigkeit: Library\nProjekt-ID: 8 · Quelle: CurseForge"));

    curseforge.add_file({.id = 43, .project = 8, .filename = "lib.jar"});
    // The files are delivered, taken back and, after a restart, delivered again. Together with the
    // counts of requests below, this shows that the second delivery comes from what was kept on
    // the disk.
    EXPECT_EQ(undo(apply()), undone);
    quit();
    apply();
    EXPECT_EQ(read_file(anna_dir / "resourcepacks/look.zip"), jar_of("R1"));
    EXPECT_EQ(contents_below(anna_dir / "mods"), (Files{{"a.jar", jar_of("42")}, {"lib.jar", jar_of("43")}}));
    EXPECT_EQ(internet.requests(PretendedCurseForge::cdn).size(), 2u);
    EXPECT_EQ(internet.requests(PretendedCatalog::content, "/files/*").size(), 1u);
    // The library counts as installed content with a project of its own, although it came only as
    // a dependency.
    EXPECT_EQ(each(call("get_installed_mods_local", {{"profileId", anna}}), "projectId").size(), 3u);
    const Value index = json::parse(read_file(anna_dir / ".torvane/content-index.json"));
    EXPECT_THAT(each(index, "projectId"), testing::UnorderedElementsAre("7", "8", "look"));
    // The titles are those of the services. The entry itself was only called "7", and no entry
    // names the library.
    EXPECT_THAT(each(index, "title"), testing::UnorderedElementsAre("Project 7", "Library", "Pack look"));
}

TEST_F(PackResolveTest, AResourcePackBringsTheModThatItNeedsWhereThereIsOne) {
    modrinth.add_project("look", "Look", "resourcepack");
    for (const char* project : {"shine", "gone"}) modrinth.add_project(project, project);
    publish({.id = "lib-1", .project = "lib", .filename = "lib.jar"});
    publish({.id = "shine-1", .project = "shine", .filename = "shine.jar", .dependencies = {needs("lib")}});
    // The release is for "minecraft" and no mod loader, so it suits the Fabric profile and the one
    // without a loader alike.
    publish({.id = "look-1",
             .project = "look",
             .filename = "look.zip",
             .loaders = {"minecraft"},
             .dependencies = {needs("shine"), needs("gone")}});
    add_entry("look", "modrinth", "resourcepack");
    const std::string bare = create_profile("Ohne");
    prepare("link_profile_to_sync_pack", {{"profileId", bare}});

    const std::string without = " — keine Veröffentlichung für Minecraft 1.20.4 / ",
                      comes = " gefunden. look wird ohne diese Abhängigkeit übernommen.";
    // What a resource pack lacks is only reported, while a mod's missing dependency stops
    // everything. For "Ohne" there is no line about lib: shine was left out, so its own needs are
    // not followed.
    EXPECT_THAT(say("apply_prepared_pack"),
                EndsWith("\nDateibericht:\nNICHT VERFÜGBAR: Anna · gone" + without + "fabric" + comes +
                         "\nNICHT VERFÜGBAR: Ohne · shine" + without + "vanilla" + comes +
                         "\nNICHT VERFÜGBAR: Ohne · gone" + without + "vanilla" + comes));
    EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"lib.jar", "shine.jar"}));
    EXPECT_EQ(files_below(anna_dir / "resourcepacks"), Names{"look.zip"});
    EXPECT_EQ(files_below(game_dir(bare) / "resourcepacks"), Names{"look.zip"});

    // The pack's own entry decides which version of the mod there is.
    add_mod("lib", {});
    publish({.id = "lib-2", .project = "lib", .filename = "lib-2.jar"});
    // lib is now wanted three times: by its entry, by shine without a version and by alpha as
    // lib-1. The fixed demand decides for all, so lib.jar stays and lib-2.jar does not come beside
    // it.
    add_mod("alpha", {needs("lib", "lib-1")});
    apply();
    EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"alpha.jar", "lib.jar", "shine.jar"}));
}

TEST_F(PackResolveTest, AWithdrawnProjectGivesWayToItsAlternativeAndElseItsFileStays) {
    add_mod("alpha");
    curseforge.add_file({.id = 42, .project = 7, .filename = "seven.jar"});
    add_entry("7", "curseforge");
    apply();
    const PretendedAnswer gone{.status = 404, .body = "{}"};
    modrinth.withdraw("alpha");
    for (const char* path : {"/v1/mods/7", "/v1/mods/7/*"})
        internet.answer(PretendedCurseForge::api, path, gone);
    // The second round works with the records that the first one left. A file that was kept must
    // still be known as the pack's, and still be reported as not available.
    for (int time = 0; time < 2; ++time) {
        EXPECT_THAT(say("apply_prepared_pack"), HasSubstr("0 Kataloginhalte aufgelöst; 2 nicht verfügbar."));
        EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"alpha.jar", "seven.jar"}));
    }

    publish({.id = "beta-1", .project = "beta", .filename = "beta.jar"});
    prepare("add_prepared_mod", {{"source", "modrinth"},
                                 {"projectId", "beta"},
                                 {"name", "Beta"},
                                 {"contentType", "mod"},
                                 {"alternativeFor", "modrinth:alpha"}});
    // alpha.jar was kept only for want of anything else. Once the alternative can be had, it goes,
    // while seven.jar has none and stays.
    apply();
    EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"beta.jar", "seven.jar"}));

    // For another game it would be of no use.
    const Value profiles = run("get_profiles").get<Array>()->front();
    Value profile = *std::ranges::find_if(*profiles.get<Array>(),
                                          [&](const Value& each) { return each.text_at("id") == anna; });
    profile["version"] = "1.21";
    run("update_profile", {{"profile", profile}});
    apply();
    EXPECT_EQ(files_below(anna_dir / "mods"), Names{});
}

TEST_F(PackResolveTest, AFileThatCannotBeTrustedIsRefused) {
    add_mod("alpha");
    add_entry("beta");
    // Each case changes one thing about a file that would otherwise do. "ALPHA.jar" differs from
    // alpha's file only in case, and where a file system ignores case the two would be one.
    const std::pair<Object, std::string> cases[] = {
        {{{"hashes", Object{{"sha1", std::string(40, '0')}}}}, "Mod-Prüfsumme stimmt nicht"},
        {{{"filename", "../b.jar"}}, "CurseForge hat einen ungültigen Dateinamen geliefert."},
        {{{"filename", "b.zip"}}, "Ungültiger Dateityp für diesen Inhalt"},
        {{{"filename", "ALPHA.jar"}}, "Widersprüchliche Dateien: mods/ALPHA.jar"},
    };
    for (const auto& [changes, text] : cases) {
        publish({.id = random_uuid(), .project = "beta", .filename = "b.jar", .file_changes = changes});
        EXPECT_EQ(cause(), text);
    }
    // alpha has nothing wrong with it but is not delivered either: one refused file stops the
    // whole application. The check covers the whole game folder, as "../b.jar" would land beside
    // mods.
    EXPECT_EQ(files_below(anna_dir), Names{});
}

TEST_F(PackResolveTest, AnOldEntrysCachedFileIsChecked) {
    publish({.id = "V1", .project = "alpha", .filename = "a.jar"});
    // An entry of the old kind keeps its former fields under "legacy", and these lead to the
    // project. The preview puts the entry's key in the brackets where other entries have the
    // release.
    put_file(pack_dir / "pack.json",
             R"({"gameVersion":"","loader":"","mods":[{"key":"old","source":"legacy","name":"Alt",
        "legacy":{"key":"old","name":"Alt","source":"modrinth-project","sourceId":"alpha"}}]})");
    // The name is right and the content is not. The file has to be measured against the release's
    // checksum and fetched again, which mends the cache too.
    put_file(data_dir / "mod_cache/a.jar", "cut off");
    EXPECT_EQ(preview(), Names{"Anna · Alt → Alt (old)"});
    apply();
    EXPECT_EQ(read_file(anna_dir / "mods/a.jar"), jar_of("V1"));
    EXPECT_EQ(read_file(data_dir / "mod_cache/a.jar"), jar_of("V1"));

    // Another release under the same file name: whoever went by the name would deliver V1 from the
    // cache again.
    publish({.id = "V1b",
             .project = "alpha",
             .filename = "a.jar",
             .file_changes = {{"hashes", Object{{"sha1", digest_hex(DigestKind::sha1, jar_of("V1b"))}}}}});
    apply();
    EXPECT_EQ(read_file(anna_dir / "mods/a.jar"), jar_of("V1b"))
        << "a SHA-1 alone tells that the cache is old";

    publish({.id = "V2", .project = "alpha", .filename = ".hidden.jar"});
    EXPECT_EQ(cause(), "Unbrauchbarer Dateiname: .hidden.jar");
}

} // namespace
