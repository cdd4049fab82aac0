// Applying a pack, all or nothing, and undoing that.
#include "packs/pack_fixture.h"
#include "stand_ins/interrupted_change.h"

#include "core/text/text.h"

#include <future>

#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

// The launcher is driven by its commands here, and the tests compare its German answers and the
// files on disk, mostly by taking a snapshot, applying, changing something by hand and undoing.
// The helpers build those snapshots and answers. The answers are compared word for word, so a
// change of wording in the launcher has to be repeated here.
class PackApplyTest : public PackTest {
protected:
    fs::path backup_dir(const std::string& id) const { return pack_dir / "backups" / id; }
    // Maps each path below the profiles folder to its content, so one comparison finds a missing,
    // an added and a changed file in Anna's and Ben's folders alike. A game directory outside of
    // the data folder isn't covered.
    Files both() const { return contents_below(data_dir / "profiles"); }
    /// The same without what the launcher remembers of the files, which no undoing touches.
    Files both_but_index() const {
        // Both files stay behind after an undo, so a plain both() would differ from the snapshot
        // taken before. They are matched by the end of their path and so drop out for every
        // profile.
        Files files = both();
        std::erase_if(files, [](const auto& file) {
            return file.first.ends_with("content-index.json") || file.first.ends_with("replaced-files.json");
        });
        return files;
    }

    // Begins with a line break because it is appended straight to a list of paths. The launcher
    // adds it when something earlier still waits for its place to become free. Where only the way
    // to the folder is missing, as with a link that leads elsewhere, the answer ends without it.
    const std::string how_to_get_it = "\nUm den früheren Stand zurückzuholen, bitte umbenennen oder löschen, "
                                      "was jetzt dort liegt, und dann erneut zurücknehmen.";
    // Puts one path on each line in the order given, and that order is part of what is expected. A
    // world is named as a whole by its folder with a slash at the end, which path.string() keeps,
    // as in "saves/Insel/".
    static std::string left_as_they_are(const std::vector<fs::path>& paths) {
        std::string answer = "Anwendung zurückgenommen.\nSeitdem geändert und darum so geblieben:";
        for (const fs::path& path : paths) answer += "\n" + path.string();
        return answer;
    }

    /// Applies the pack, and goes on while the last of its files is on the way. Gives the application's
    /// answer.
    std::string apply_and_meanwhile(const std::function<void()>& body) {
        // The plans of Anna and Ben are made by the time that a third profile needs a download of its own.
        const std::string other = create_profile("Cleo", {{"loader", "quilt"}});
        prepare("link_profile_to_sync_pack", {{"profileId", other}});
        add_mod("alpha");
        // A fresh id gives each call its own version, content and download path. A second call in
        // the same test therefore stops at a download that nothing has answered before.
        const std::string id = random_uuid();
        publish({.id = id, .project = "alpha", .filename = "q.jar", .loaders = {"quilt"}});
        // Two signals in opposite directions: asked tells this thread that the download has been
        // requested, released lets the answer go out. A promise can be fulfilled only once, so the
        // file must be requested exactly once. Both are declared before the service and the
        // future, and so outlive whatever uses them.
        std::promise<void> asked, released;
        PretendedService slow(internet);
        slow.answer(PretendedModrinth::cdn, "/data/" + id, [&](const PretendedRequest&) {
            asked.set_value();
            released.get_future().wait();
            return PretendedAnswer{.body = jar_of(id)};
        });
        auto application = std::async(std::launch::async, [&] { return say("apply_prepared_pack"); });
        // Without this wait the body might run before the plans are made, and the test would show
        // nothing about changes that come in between. The body has to return, because the download
        // is held back until the release after it.
        asked.get_future().wait();
        body();
        released.set_value();
        return application.get();
    }
};

// Two entries in two profiles make the 4 catalogue contents; lib comes along as a dependency and
// isn't counted. A profile takes 6 steps: two searches, one to reconcile the dependencies, two
// downloads and one to prepare its files. Twice 6 and the final backup and change give the total
// of 13.
TEST_F(PackApplyTest, TellsItsStepsInOrderAndAsksForNothingTwice) {
    publish({.id = "lib-1", .project = "lib", .filename = "lib.jar"});
    add_mod("alpha", {PretendedModrinth::dependency("lib")});
    add_mod("beta", {PretendedModrinth::dependency("lib")});
    const std::string summary = say("apply_prepared_pack");
    EXPECT_EQ(
        summary,
        "Pack auf 2 Profil(e) angewendet. 4 Kataloginhalte aufgelöst; 0 nicht verfügbar. Sicherung: " +
            backup_dir(*on_pack("list_prepared_backups").get<Array>()->at(0).get<std::string>()).string());

    Names steps;
    for (const Value& step : heard("sync-pack-progress")) {
        EXPECT_EQ(*step.find("total"), 13);
        steps.push_back(json::write_compact_json(*step.find("completed")) + " " + step.text_at("phase") +
                        ": " + step.text_at("item"));
    }
    ASSERT_EQ(steps.size(), 19u);
    // Keeps the first 9 and the last 3 of the 19 messages. The 7 dropped ones are Ben's, which
    // repeat Anna's up to his "Dateien vorbereiten" at 11.
    steps.erase(steps.begin() + 9, steps.end() - 3);
    EXPECT_EQ(steps,
              (Names{"0 Vorbereiten: ", "0 Passende Version suchen: Anna · alpha",
                     "1 Passende Version suchen: Anna · beta", "2 Abhängigkeiten aufeinander abstimmen: Anna",
                     "3 Passende Version suchen: Anna · alpha", "3 Dateien und Abhängigkeiten laden: alpha",
                     "4 Passende Version suchen: Anna · beta", "4 Dateien und Abhängigkeiten laden: beta",
                     "5 Dateien vorbereiten: Anna", "11 Dateien vorbereiten: Ben",
                     "12 Sichern und anwenden: ", "13 Abgeschlossen: "}));
    EXPECT_EQ(internet.requests(PretendedModrinth::api).size(), 4u); // the last for the titles
    // Three jars, namely alpha, beta and lib, are loaded once each, although both profiles get all
    // of them.
    EXPECT_EQ(internet.requests(PretendedModrinth::cdn).size(), 3u);
}

TEST_F(PackApplyTest, MoreThanModrinthAnswersAtOnceOnlyTakesLonger) {
    constexpr std::size_t mods = 20;
    const Names games{"1.20.4", "1.21", "1.21.1"};
    // Anna already plays the first of the games, so only the other two need new profiles. With Ben
    // that makes four profiles, and 20 mods in each give the 80 contents expected below.
    for (const std::string& game : {games[1], games[2]}) {
        const std::string id = create_profile(game, {{"loader", "fabric"}, {"version", game}});
        prepare("link_profile_to_sync_pack", {{"profileId", id}});
    }
    for (std::size_t i = 0; i < mods; ++i) {
        const std::string name = "mod" + std::to_string(i);
        publish({.id = name + "-1", .project = name, .filename = name + ".jar", .game_versions = games});
        add_entry(name);
    }
    // The limit is 30 requests, chosen from the number of mods so that the work runs into it. The
    // last check of the test proves that requests were in fact refused; without it the test could
    // pass with a limit that never took hold.
    modrinth.limit_requests(mods * 3 / 2, 0.5);
    // The thread has to live while the preview and the application wait for the limit. As a
    // jthread it is asked to stop and joined when the test ends, even if a check returns early.
    const std::jthread time = modrinth.hurry(clock());
    const std::string preview = say("preview_prepared_pack");
    for (std::size_t i = 0; i < mods; ++i) {
        const std::string name = "mod" + std::to_string(i);
        EXPECT_THAT(preview, HasSubstr("1.21.1 · " + name + " → " + name + " (" + name + "-1)"));
    }
    EXPECT_THAT(
        say("apply_prepared_pack"),
        StartsWith("Pack auf 4 Profil(e) angewendet. 80 Kataloginhalte aufgelöst; 0 nicht verfügbar."));
    EXPECT_GT(modrinth.refusals(), 0u);
}

// gamma fails at once and beta only after 300 ms, yet the report must name beta, which stands
// earlier in the list. Otherwise the same broken pack would give a different message from one
// attempt to the next. Only the cause in the middle is left open. A failure while loading must
// leave neither profile files nor a backup.
TEST_F(PackApplyTest, TheFirstFailureOfTheListIsToldNotTheQuickest) {
    for (const char* project : {"alpha", "beta", "gamma"}) add_mod(project);
    internet.answer(PretendedModrinth::cdn, "/data/beta-1",
                    PretendedAnswer{.status = 404, .delay_milliseconds = 300});
    internet.answer(PretendedModrinth::cdn, "/data/gamma-1", PretendedAnswer{.status = 404});
    const std::string report = say("apply_prepared_pack");
    EXPECT_THAT(
        report,
        StartsWith(
            "Pack konnte nicht angewendet werden.\nPack: Unser Pack\nProfil: Anna\nZiel: Minecraft 1.20.4 / "
            "fabric\nPack-Eintrag: beta\nSchritt: Abhängigkeiten prüfen und Dateien laden\n\nDownload "
            "fehlgeschlagen (Modrinth).\nDatei: beta.jar\nVersion: beta-1\nUrsache: "));
    EXPECT_THAT(
        report,
        EndsWith(
            "\n\nStatus: Die Vorbereitung wurde abgebrochen. Es wurden noch keine Profildateien verändert."));
    EXPECT_EQ(both(), Files{});
    EXPECT_EQ(on_pack("list_prepared_backups"), Value(Array{}));
}

// The backup stores the replaced jar under the hash of its content, next to undo.json. Its link
// count above 1 shows that it shares its bytes with another name instead of being a second copy.
// The restored jar must have a count of 1, or writing to it in the game folder would change the
// stored file too.
TEST_F(PackApplyTest, AnUpdateReplacesThePacksJarAndIsUndoneByteForByte) {
    add_mod("alpha");
    put_file(anna_dir / "mods/own.jar");
    apply();
    const Files before = both_but_index();
    publish({.id = "alpha-2", .project = "alpha", .filename = "alpha-2.jar"});
    const std::string backup = apply();
    EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"alpha-2.jar", "own.jar"}));
    EXPECT_EQ(files_below(backup_dir(backup)), (Names{sha256_hex(jar_of("alpha-1")), "undo.json"}));
    EXPECT_GT(fs::hard_link_count(backup_dir(backup) / sha256_hex(jar_of("alpha-1"))), 1u);

    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(both_but_index(), before);
    EXPECT_EQ(fs::hard_link_count(anna_dir / "mods/alpha.jar"), 1u);
    // A finished undo can be asked for again: it gives the same answer and changes nothing. A word
    // such as "latest" isn't accepted in place of a backup's id.
    EXPECT_EQ(undo(backup), undone) << "there is nothing left to do";
    EXPECT_EQ(both_but_index(), before);
    EXPECT_EQ(undo("latest"), "Ungültige Sicherung");
}

TEST_F(PackApplyTest, WhatThePlayerHasChangedIsNotUndoneAndComesBackWhenItWasReplaced) {
    add_mod("alpha");
    apply();
    publish({.id = "alpha-2", .project = "alpha", .filename = "alpha.jar"});
    const std::string backup = apply();
    {
        // The game runs as long as this handle lives, so the braces end it before the files are
        // changed below.
        const auto game = start_game(ben);
        EXPECT_EQ(undo(backup), "Zielprofil zuerst beenden");
        EXPECT_EQ(say("apply_prepared_pack"), "Bitte Ben zuerst beenden");
    }
    put_file(ben_dir / "mods/alpha.jar", "patched");
    const Files before = both();
    // The damaged copy must be found before the first file is restored, which is why both folders
    // have to be exactly as before. Once the copy is mended the same undo goes through: Anna gets
    // alpha-1 back, while Ben's patched jar stays and is named in the answer.
    const fs::path copy = backup_dir(backup) / sha256_hex(jar_of("alpha-1"));
    put_file(copy, "damaged");
    EXPECT_EQ(undo(backup), "Beschädigte Sicherung; keine Dateien wiederhergestellt");
    EXPECT_EQ(both(), before);
    put_file(copy, jar_of("alpha-1"));
    EXPECT_EQ(undo(backup), left_as_they_are({ben_dir / "mods/alpha.jar"}) + how_to_get_it);
    EXPECT_EQ(read_file(ben_dir / "mods/alpha.jar"), "patched");
    EXPECT_EQ(read_file(anna_dir / "mods/alpha.jar"), jar_of("alpha-1"));
    // The next application does replace the patched jar, but puts it into its own backup first.
    // Undoing that one therefore brings back "patched" and not a version from the pack.
    const std::string next = apply();
    EXPECT_EQ(read_file(ben_dir / "mods/alpha.jar"), jar_of("alpha-2"));
    EXPECT_EQ(undo(next), undone);
    EXPECT_EQ(read_file(ben_dir / "mods/alpha.jar"), "patched");

    // A link inside a game directory is refused, since writing through it would change files in
    // another place. The game directory itself may be a link, as a later test shows.
    fs::rename(ben_dir / "mods", folder / "elsewhere");
    fs::create_directory_symlink(folder / "elsewhere", ben_dir / "mods");
    EXPECT_EQ(say("apply_prepared_pack"),
              "Verknüpfter Pfad wird nicht verändert: " + (ben_dir / "mods").string());
}

// mine.zip holds exactly the bytes of look-1, so it is recognised as an older version of the same
// project and gives way to look-2.zip instead of lying beside it. The undo has to bring back the
// player's file name as well as the content.
TEST_F(PackApplyTest, AnotherVersionIsKnownByItsContentWhateverItIsCalled) {
    modrinth.add_project("look", "Look", "resourcepack");
    for (const char* version : {"look-1", "look-2"})
        publish({.id = version,
                 .project = "look",
                 .filename = std::string(version) + ".zip",
                 .loaders = {"minecraft"}});
    put_file(anna_dir / "resourcepacks/mine.zip", jar_of("look-1"));
    add_entry("look", "modrinth", "resourcepack");
    const std::string backup = apply();
    EXPECT_EQ(files_below(anna_dir / "resourcepacks"), Names{"look-2.zip"});
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(files_below(anna_dir / "resourcepacks"), Names{"mine.zip"});
}

TEST_F(PackApplyTest, AModsNameMayBeAsLongAsTheDiskTakes) {
    // 251 letters and ".jar" make 255 bytes, the longest file name that common file systems allow.
    // Any name made by adding something to it, for a temporary file or a backup, would be too
    // long. Applying, undoing and applying again takes the name through both directions.
    const std::string name = std::string(251, 'a') + ".jar";
    publish({.id = "alpha-1", .project = "alpha", .filename = name});
    add_entry("alpha");
    EXPECT_EQ(undo(apply()), undone);
    apply();
    EXPECT_EQ(files_below(anna_dir / "mods"), Names{name});
}

TEST_F(PackApplyTest, AStoredFileThatIsDamagedIsFetchedAgain) {
    add_mod("alpha");
    apply();
    // Files in the store are named by the hash of their content, so damage shows when the two are
    // compared. Ben's jar is removed to make the application need the stored copy, which must be
    // loaded again and not handed on as it is.
    put_file(pack_dir / "files" / sha256_hex(jar_of("alpha-1")), "damaged");
    fs::remove(ben_dir / "mods/alpha.jar");
    apply();
    EXPECT_EQ(read_file(ben_dir / "mods/alpha.jar"), jar_of("alpha-1"));
}

TEST_F(PackApplyTest, AProjectHasOneFileAndNothingOfSomebodyElsesGoes) {
    // The jars share the mod id "alpha" but differ in their bytes. They count as the same mod for
    // the game, while only the published one has the content that the catalogue knows.
    const auto jar = [](const std::string& version) {
        return zip_of({{"fabric.mod.json", R"({"id":"alpha"})"}, {"version", version}});
    };
    publish({.id = "alpha-1", .project = "alpha", .filename = "alpha-1.jar", .bytes = jar("1")});
    add_entry("alpha");
    add_data("mods/own-1.jar", "own 1", "keep");
    add_mod("beta");
    // Anna has a build of her own of alpha, and a beta.jar with the very bytes that the pack
    // brings. The build is switched off by its name, as build.jar.disabled, because two jars of
    // one mod can't be loaded together. beta.jar stays hers even though the pack lists it too.
    put_file(anna_dir / "mods/build.jar", jar("the player's"));
    put_file(anna_dir / "mods/beta.jar", jar_of("beta-1"));
    const std::string first = apply();
    const Names with_build{"alpha-1.jar", "beta.jar", "build.jar.disabled", "own-1.jar"};
    EXPECT_EQ(files_below(anna_dir / "mods"), with_build);

    // All leave the pack, but Ben's modpack has one of them, and Anna had another before.
    put_file(ben_dir / "modpack_source.json", R"({"managedPaths":["mods/alpha-1.jar"]})");
    for (const char* key : {"modrinth:alpha", "modrinth:beta"})
        prepare("remove_prepared_mod", {{"key", key}});
    prepare("update_pack_data", {{"path", "mods/own-1.jar"}});
    add_data("mods/own-2.jar", "own 2", "keep");
    const std::string second = apply();
    // beta.jar goes from Ben's folder but not from Anna's, who had it before the pack came.
    // own-1.jar gives way to own-2.jar in both, and Ben's alpha-1.jar stays because his modpack
    // lists it among its files.
    EXPECT_EQ(files_below(anna_dir / "mods"),
              (Names{"alpha-1.jar", "beta.jar", "build.jar.disabled", "own-2.jar"}));
    EXPECT_EQ(files_below(ben_dir / "mods"), (Names{"alpha-1.jar", "own-2.jar"}));

    EXPECT_EQ(undo(second), undone);
    EXPECT_EQ(files_below(anna_dir / "mods"), with_build);

    // While another version is there, the player's build stays switched off.
    const std::string with_the_modpacks =
        "Anwendung zurückgenommen.\nGeblieben, weil auch etwas anderes sie braucht:\n" +
        (ben_dir / "mods/alpha-1.jar").string();
    // Undoes the first application while a third build of alpha lies in Anna's folder, and removes
    // that build afterwards. The way is then free for a second undo of the same backup to finish
    // what the first had to leave.
    const auto undo_beside = [&](const char* name) {
        const fs::path other = anna_dir / "mods" / name;
        put_file(other, jar("9"));
        const std::string answer = undo(first);
        fs::remove(other);
        return answer;
    };
    EXPECT_EQ(undo_beside("alpha-9.jar"), with_the_modpacks +
                                              "\nNicht zurückgeholt, weil eine andere Version da ist:\n" +
                                              (anna_dir / "mods/build.jar").string() + how_to_get_it);
    EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"beta.jar", "build.jar.disabled"}));
    // With the other version gone, the repeated undo switches build.jar on again. The line about
    // Ben's jar comes again as well, since his modpack still needs it.
    EXPECT_EQ(undo(first), with_the_modpacks);
    EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"beta.jar", "build.jar"}));
    EXPECT_EQ(files_below(ben_dir / "mods"), Names{"alpha-1.jar"}) << "the modpack's";
}

// The two files differ in name and bytes and have only the mod id "map" in common, which is how
// they are known to be the same mod. The file from CurseForge is the one that stays. The second
// round makes sure that applying again neither adds the other one nor switches between them.
TEST_F(PackApplyTest, AModThatThePackHasFromBothPlatformsComesOnce) {
    const auto jar = [](const std::string& platform) {
        return zip_of({{"fabric.mod.json", R"({"id":"map"})"}, {"from", platform}});
    };
    publish({.id = "M1", .project = "map", .filename = "map-fabric-1.jar", .bytes = jar("modrinth")});
    curseforge.add_file({.id = 42, .project = 7, .filename = "map-1.jar", .bytes = jar("curseforge")});
    add_entry("map");
    add_entry("7", "curseforge");
    for (int applications = 0; applications < 2; ++applications) {
        apply();
        EXPECT_EQ(files_below(anna_dir / "mods"), Names{"map-1.jar"});
    }
}

TEST_F(PackApplyTest, AFailureInTheSecondProfileLeavesBothAsTheyWere) {
    add_data("servers.dat", "pack", "replace");
    add_mod("alpha");
    put_file(anna_dir / "servers.dat", "mine");
    // A plain file where the mods folder should be makes it impossible to place the jar at Ben's.
    // Anna's servers.dat must come out as "mine" all the same. The comparison uses both(), so not
    // even an index file may be left over.
    put_file(ben_dir / "mods", "no folder");
    const Files before = both();
    EXPECT_THAT(say("apply_prepared_pack"), HasSubstr("). Rücknahme aller Profile: Ok(()). Sicherung: " +
                                                      (pack_dir / "backups").string()));
    EXPECT_EQ(both(), before);
}

// Covers the rules of an undo side by side. A file that is still as applied goes back or
// disappears, and a changed file stays and is named. A world counts as one thing: Alt is untouched
// and vanishes, while Insel stays complete, with its unchanged files, because of one new file in
// it.
TEST_F(PackApplyTest, AnUndoTakesBackWhatIsStillAsTheApplicationLeftIt) {
    const Names paths{"config/a.toml",         "config/b.toml",         "options.txt",
                      "saves/Alt/level.dat",   "saves/Insel/level.dat", "saves/Insel/r.mca",
                      "saves/Andere/level.dat"};
    for (const std::string& path : paths) add_data(path, "fov:1\n", "replace");
    for (const char* path : {"config/a.toml", "config/b.toml", "options.txt"})
        put_file(anna_dir / path, "fov:0\n");
    // The pack changes nothing in Ben's options.txt, as it has the same content already. His later
    // edit to fov:2 is therefore none of the undo's business: it stays, and the answer doesn't
    // mention it.
    put_file(ben_dir / "options.txt", "fov:1\n"); // as the pack has it
    const std::string backup = apply();
    put_file(ben_dir / "options.txt", "fov:2\n");
    put_file(anna_dir / "options.txt", "fov:1\nmusic:0\n");
    put_file(anna_dir / "config/a.toml", "by the mod");
    put_file(anna_dir / "saves/Insel/new.mca");
    put_file(anna_dir / "saves/Andere/level.dat", "played");

    // options.txt is treated differently from other changed files. The earlier settings come back
    // in spite of the change, and the present ones are put into the backup under the hash of their
    // content, where the answer says they can be found.
    const fs::path options = backup_dir(backup) / sha256_hex("fov:1\nmusic:0\n");
    // sizeof counts the terminating null of the literal too, so the cut removes the first sentence
    // and also the line break after it. What is left begins with the heading of the list and can
    // follow the line about the settings.
    EXPECT_EQ(undo(backup), "Anwendung zurückgenommen.\nDie bisherigen Einstellungen liegen in " +
                                options.string() + "\n" +
                                left_as_they_are({anna_dir / "config/a.toml", anna_dir / "saves/Andere/",
                                                  anna_dir / "saves/Insel/"})
                                    .substr(sizeof "Anwendung zurückgenommen.") +
                                how_to_get_it);
    EXPECT_EQ(contents_below(anna_dir),
              (Files{{"config/a.toml", "by the mod"},
                     {"config/b.toml", "fov:0\n"},
                     {"options.txt", "fov:0\n"},
                     {"saves/Andere/level.dat", "played"},
                     {"saves/Insel/level.dat", "fov:1\n"},
                     {"saves/Insel/new.mca", read_file(anna_dir / "saves/Insel/new.mca")},
                     {"saves/Insel/r.mca", "fov:1\n"}}));
    EXPECT_EQ(contents_below(ben_dir), (Files{{"options.txt", "fov:2\n"}}));
    EXPECT_EQ(read_file(options), "fov:1\nmusic:0\n");
}

// An undo may be finished in several rounds. Whatever finds its place taken waits in the backup
// and comes back in a later round, once the player has cleared that place. What has already come
// back must not be touched a second time.
TEST_F(PackApplyTest, WhatWasReplacedComesBackOnceTheNewIsOutOfTheWay) {
    publish({.id = "alpha-1", .project = "alpha", .filename = "alpha.jar"});
    add_entry("alpha");
    const Files mine{{"config/a.toml", "mine"},        {"mods/alpha.jar", "my own build"},
                     {"saves/Burg/level.dat", "mine"}, {"saves/Insel/level.dat", "mine"},
                     {"saves/Insel/region/r", "mine"}, {"saves/Turm/level.dat", "mine"}};
    for (const auto& [path, content] : mine) {
        put_file(anna_dir / path, content);
        if (!path.starts_with("mods/")) add_data(path, "pack", "replace");
    }
    add_data("options.txt", "fov:1\n", "replace");
    put_file(anna_dir / "options.txt", "fov:0\n");
    const std::string backup = apply();
    // Leaves out paths that begin with a dot, which are the launcher's own records in the game
    // directory.
    const auto files = [&] {
        Files found = contents_below(anna_dir);
        std::erase_if(found, [](const auto& file) { return file.first.starts_with("."); });
        return found;
    };
    for (const auto& [path, content] : mine) put_file(anna_dir / path, "used");
    // Turm is removed altogether after the others were overwritten. It is the one world whose
    // place is free, so it comes back in the first round while the rest is left as "used".
    fs::remove_all(anna_dir / "saves/Turm");
    prepare("set_prepared_auto_apply", {{"enabled", true}});

    Files expected;
    for (const auto& [path, content] : mine)
        expected[path] = path.starts_with("saves/Turm/") ? "mine" : "used";
    expected["options.txt"] = "fov:0\n";
    // The player's build was moved aside when the pack's jar took its name. As mods/alpha.jar is
    // occupied by changed content, the build has to stay under the other name, switched off.
    expected["mods/alpha (2).jar.disabled"] = "my own build";
    EXPECT_EQ(undo(backup), left_as_they_are({anna_dir / "config/a.toml", anna_dir / "mods/alpha.jar",
                                              anna_dir / "saves/Burg/", anna_dir / "saves/Insel/"}) +
                                how_to_get_it + "\nBeim nächsten Start wird das Pack wieder angewendet.");
    EXPECT_EQ(files(), expected);

    // Until the second time, the days go on.
    prepare("set_prepared_auto_apply", {{"enabled", false}});
    // The assignment gives back the new text, so the file and the expectation get the same content
    // in one line. options.txt and Turm were settled in the first round and have been used since,
    // so the second must leave them alone. The same goes for the pack's record.
    put_file(anna_dir / "options.txt", expected["options.txt"] = "fov:2\n");
    put_file(anna_dir / (".torvane-pack-" + pack + ".json"), "{ }");
    put_file(anna_dir / "saves/Turm/level.dat", expected["saves/Turm/level.dat"] = "played");
    for (const char* path :
         {"config/a.toml", "mods/alpha.jar", "saves/Insel/level.dat", "saves/Insel/region"})
        fs::remove_all(anna_dir / path);
    // The game keeps this lock file in each world it has opened. A folder with nothing else in it
    // must count as free, so that Insel can come back, and the lock file stays beside the restored
    // files.
    put_file(anna_dir / "saves/Insel/session.lock", expected["saves/Insel/session.lock"] = "☃");
    for (const auto& [path, content] : mine) {
        if (!path.starts_with("saves/Turm/") && !path.starts_with("saves/Burg/")) expected[path] = content;
    }
    expected.erase("mods/alpha (2).jar.disabled");
    EXPECT_EQ(undo(backup), left_as_they_are({anna_dir / "saves/Burg/"}) + how_to_get_it);
    EXPECT_EQ(files(), expected);
    EXPECT_EQ(read_file(anna_dir / (".torvane-pack-" + pack + ".json")), "{ }");

    // Renaming the new world is what the answer advises. The old Burg then gets its name back, and
    // with nothing left waiting the answer is the plain one.
    fs::rename(anna_dir / "saves/Burg", anna_dir / "saves/Neue Burg");
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(read_file(anna_dir / "saves/Burg/level.dat"), "mine");

    // An older launcher didn't note what it had left.
    put_file(backup_dir(backup) / "undone", "");
    // With an empty note nothing says which paths were settled before, so the undo treats them all
    // afresh. The settings are put aside once more, and the removed Turm comes back from the
    // backup.
    fs::remove_all(anna_dir / "saves/Turm");
    EXPECT_THAT(undo(backup),
                StartsWith("Anwendung zurückgenommen.\nDie bisherigen Einstellungen liegen in "));
    EXPECT_EQ(read_file(anna_dir / "saves/Turm/level.dat"), "mine");
}

TEST_F(PackApplyTest, AnOwnBuildThatHasComeBackIsStillThePlayers) {
    add_mod("alpha");
    const std::string build = jar_of("my own build");
    put_file(anna_dir / "mods/alpha.jar", build);
    // The second round matters because the launcher remembers what it replaced. The same bytes
    // must not count as the pack's just because an earlier application moved them aside and an
    // undo brought them back.
    for (int applications = 0; applications < 2; ++applications) {
        const std::string backup = apply();
        EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"alpha (2).jar.disabled", "alpha.jar"}));
        EXPECT_EQ(undo(backup), undone);
        EXPECT_EQ(contents_below(anna_dir / "mods"), (Files{{"alpha.jar", build}}));
    }
}

TEST_F(PackApplyTest, ABuildOfThePlayersInThePlaceOfThePacksFileIsKeptBesideIt) {
    add_mod("alpha");
    apply();
    const std::string build = jar_of("my own build");
    // The path belongs to the pack since the first application, but the content no longer does.
    // Going by the path alone would overwrite the player's build, so the application must compare
    // the content and move the build aside.
    put_file(anna_dir / "mods/alpha.jar", build);
    const std::string backup = apply();
    EXPECT_EQ(files_below(anna_dir / "mods"), (Names{"alpha (2).jar.disabled", "alpha.jar"}));
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(contents_below(anna_dir / "mods"), (Files{{"alpha.jar", build}}));
}

TEST_F(PackApplyTest, ThePacksFileStaysSwitchedOffBesideAnotherOfItsName) {
    add_mod("alpha");
    apply();
    // The player has switched the pack's jar off and put a build of their own under its old name.
    // The pack's file is still there, if only switched off, so neither the application nor its
    // undo may change anything.
    const Files mods{{"alpha.jar", jar_of("my own build")},
                     {"alpha.jar.disabled", read_file(anna_dir / "mods/alpha.jar")}};
    for (const auto& [name, content] : mods) put_file(anna_dir / "mods" / name, content);
    const std::string backup = apply();
    EXPECT_EQ(contents_below(anna_dir / "mods"), mods);
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(contents_below(anna_dir / "mods"), mods);
}

TEST_F(PackApplyTest, AModThatAFriendsWorldHasSwitchedOnIsOffAgainUntilTheUndo) {
    add_mod("alpha");
    apply();
    const std::string mod = read_file(anna_dir / "mods/alpha.jar");
    put_file(anna_dir / ".torvane/server-pack.json", R"({"files":[{"path":"mods/alpha.jar"}]})");
    // The note says that the jar was off before the friend's world needed it, and its sha256
    // matches the bytes lying there now. Applying the pack goes back to that state and switches
    // the mod off. The undo restores what was found, so the mod is on again.
    const Object note{{"path", "mods/alpha.jar"},  {"by", "mods/alpha.jar"}, {"sha1", ""}, {"sha512", ""},
                      {"sha256", sha256_hex(mod)}, {"wasOff", true}};
    put_file(anna_dir / ".torvane/replaced-files.json", json::write_compact_json(Array{note}));
    const std::string backup = apply();
    EXPECT_EQ(files_below(anna_dir / "mods"), Names{"alpha.jar.disabled"});
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(contents_below(anna_dir / "mods"), (Files{{"alpha.jar", mod}}));
}

TEST_F(PackApplyTest, WhatIsReplacedTakesNoRoomOnceItsBackupIsDeleted) {
    for (const char* path : {"saves/Insel/level.dat", "options.txt"}) {
        put_file(anna_dir / path, "fov:0\n");
        add_data(path, "fov:1\n", "replace");
    }
    // Replaced content must go to the backup alone. If some of it went to the pack's store,
    // deleting the backup wouldn't free the space, so the store has to look the same before and
    // after.
    const Names stored = files_below(pack_dir / "files");
    const std::string backup = apply();
    put_file(anna_dir / "options.txt", "fov:2\n");
    EXPECT_THAT(undo(backup), HasSubstr("\nDie bisherigen Einstellungen liegen in "));
    EXPECT_EQ(files_below(pack_dir / "files"), stored);
    // Both files began as "fov:0\n" and share one copy. With the settings put aside as "fov:2\n",
    // undo.json and the note of what was undone, that makes four files.
    EXPECT_EQ(files_below(backup_dir(backup)).size(), 4u);
    for (const char* content : {"fov:0\n", "fov:2\n"})
        EXPECT_EQ(read_file(backup_dir(backup) / sha256_hex(content)), content);
}

// The outfits lie in the game directory from the settings, not in a profile. The undo merges this
// file instead of replacing it: Herbst from the pack stays and the missing Sommer is added. Names
// are compared without regard to case, so the newly saved "winter" keeps "Winter" from coming back
// as a double.
TEST_F(PackApplyTest, MissingOutfitsComeBackByTheirNames) {
    const fs::path file = fs::path(run("get_settings").text_at("gameDir")) / ".torvane/cosmetic-outfits.json";
    const auto outfits = [](const Names& names) {
        Array all;
        for (const std::string& name : names) all.push_back(Object{{"name", name}, {"slots", Object{}}});
        return json::write_compact_json(Object{{"version", 1}, {"outfits", all}});
    };
    put_file(file, outfits({"Sommer", "Winter"}));
    add_data(".torvane/cosmetic-outfits.json", outfits({"Herbst"}), "replace");
    const std::string backup = apply();
    run("cosmetic_outfits_save", {{"name", "winter"}, {"slots", Object{}}});
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(each(*json::parse(read_file(file)).find("outfits"), "name"),
              (Names{"Herbst", "Sommer", "winter"}));
}

TEST_F(PackApplyTest, WhatNoPackCanHaveLeftCountsAsChangedAndHoldsNothingElseUp) {
    const Names paths{"config/a.toml",        "config/b.toml",         "config/c/d.toml",
                      "saves/Burg/level.dat", "saves/Insel/level.dat", "servers.dat"};
    for (const std::string& path : paths) {
        add_data(path, "pack", "replace");
        for (const fs::path& dir : {anna_dir, ben_dir}) put_file(dir / path, "mine");
    }
    const std::string backup = apply();
    put_file(anna_dir / "saves/Insel/DistantHorizons.sqlite");
    // One byte above 512 MiB, which is more than a file of a pack can have. The size alone must be
    // enough to see that the world has changed. Growing the file this way usually takes no real
    // room on the disk.
    fs::resize_file(anna_dir / "saves/Insel/level.dat", (512 << 20) + 1);
    for (const char* path : {"config/a.toml", "config/b.toml", "config/c"}) fs::remove_all(anna_dir / path);
    // Each path gets something of the wrong kind: a link in place of a file, a folder in place of
    // a file, and a file in place of the folder that a path leads through. The undo must neither
    // follow, remove nor stumble over them, and has to carry on with the rest.
    fs::create_symlink("../servers.dat", anna_dir / "config/a.toml");
    put_file(anna_dir / "config/b.toml/inside");
    put_file(anna_dir / "config/c", "a file");
    // The pack's record in Ben's folder becomes a link, so what the pack owns there can't be
    // relied on. Ben's whole folder is left and named as one entry, and his servers.dat still says
    // "pack" afterwards.
    const fs::path record = ben_dir / (".torvane-pack-" + pack + ".json");
    fs::rename(record, folder / "record");
    fs::create_symlink(folder / "record", record);

    EXPECT_EQ(undo(backup), left_as_they_are({ben_dir, anna_dir / "config/a.toml", anna_dir / "config/b.toml",
                                              anna_dir / "config/c/d.toml", anna_dir / "saves/Insel/"}) +
                                how_to_get_it);
    EXPECT_EQ(read_file(anna_dir / "servers.dat"), "mine");
    EXPECT_EQ(read_file(anna_dir / "saves/Burg/level.dat"), "mine");
    EXPECT_EQ(read_file(ben_dir / "servers.dat"), "pack");

    fs::rename(folder / "record", record);
    // This time the game directory itself is moved and replaced by a link to its new place, which
    // is allowed. The repeated undo restores everything of Ben's and removes the record, which
    // didn't exist before the application.
    fs::rename(ben_dir, folder / "larger disk");
    fs::create_directory_symlink(folder / "larger disk", ben_dir);
    EXPECT_THAT(undo(backup), testing::Not(HasSubstr(ben_dir.string())));
    for (const std::string& path : paths) EXPECT_EQ(read_file(ben_dir / path), "mine");
    EXPECT_FALSE(fs::exists(record));
}

TEST_F(PackApplyTest, AProfilesGameDirectoryMayBeALinkButNoOtherThatThePageNames) {
    const fs::path disk = folder / "larger disk";
    const std::string path = "config/a.toml";
    put_file(disk / path, "hers");
    fs::create_directories(anna_dir.parent_path());
    fs::create_directory_symlink(disk, anna_dir);
    EXPECT_EQ(each(call("scan_pack_source", {{"profileId", anna}}), "path"), Names{path});
    prepare("add_pack_data", {{"profileId", anna}, {"paths", Array{path}}});
    // The pack took up "hers" when the path was added, and the file is changed only afterwards.
    // Applying writes "hers" through the link, and the undo brings back "changed", so both
    // directions reach the files behind it.
    prepare("update_pack_data", {{"path", path}, {"strategy", "replace"}});
    put_file(disk / path, "changed");
    const std::string backup = apply();
    EXPECT_EQ(read_file(disk / path), "hers");
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(read_file(disk / path), "changed");

    // These commands are given the directory itself as an argument. Here the same link is refused,
    // although it is accepted when it is reached through the profile.
    const std::pair<const char*, Object> strict[] = {
        {"profile_file_tree", {}},
        {"scan_pack_source", {}},
        {"add_pack_data", {{"paths", Array{path}}}},
        {"apply_pack_directory", {{"gameVersion", "1.20.4"}, {"loader", "fabric"}, {"preview", false}}}};
    // The array is const, so each entry is copied to be able to add the directory to its
    // arguments.
    for (auto [command, arguments] : strict) {
        arguments.emplace("directory", anna_dir.string());
        EXPECT_EQ(say(command, arguments), "Verknüpfter Pfad wird nicht verändert: " + anna_dir.string());
    }
}

TEST_F(PackApplyTest, AnUndoWaitsUntilTheLinkLeadsToItsGameDirectoryAgain) {
    const fs::path disk = folder / "larger disk", other = folder / "other";
    // Removing the path deletes only the link and never what it leads to. The first call finds
    // nothing to remove, which is no error.
    const auto lead_to = [&](const fs::path& place) {
        fs::remove(anna_dir);
        fs::create_directory_symlink(place, anna_dir);
    };
    put_file(disk / "config/a.toml", "hers");
    fs::create_directory(other);
    fs::create_directories(anna_dir.parent_path());
    lead_to(disk);
    add_data("config/a.toml", "pack", "replace");
    const std::string backup = apply();

    // The folder behind the link isn't the one that was changed. Nothing may be written there, and
    // the whole game directory is named as left. The undo stays open, and goes through as soon as
    // the link leads back.
    lead_to(other);
    EXPECT_EQ(undo(backup), left_as_they_are({anna_dir}));
    EXPECT_EQ(files_below(other), Names());
    lead_to(disk);
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(read_file(disk / "config/a.toml"), "hers");
}

// The second backup describes a state that already contains the first application. Undoing them in
// the other order would mix the two, so the older one is refused with the id of the one to undo
// first.
TEST_F(PackApplyTest, TheNewestApplicationIsUndoneFirst) {
    add_mod("alpha");
    const std::string first = apply();
    add_mod("beta");
    const std::string second = apply();
    EXPECT_EQ(undo(first), "Bitte zuerst die neuere Anwendung " + second + " zurücknehmen.");
    EXPECT_EQ(undo(second), undone);
    EXPECT_EQ(undo(first), undone);
    EXPECT_EQ(both_but_index(), Files{});
}

// Deleting a pack must not take away the way back: its backups are still listed and can be undone.
// Only when the pack's folder itself is gone does the launcher no longer know it.
TEST_F(PackApplyTest, WhatADeletedPackHasReplacedComesBack) {
    put_file(anna_dir / "saves/Insel/level.dat", "mine");
    const Files before = both();
    add_data("saves/Insel/level.dat", "pack", "replace");
    const std::string backup = apply();
    prepare("delete_sync_pack");
    EXPECT_EQ(on_pack("list_prepared_backups"), Value(Array{backup}));
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(both(), before);
    fs::remove_all(pack_dir);
    EXPECT_EQ(undo(backup), "Pack nicht gefunden");
    EXPECT_EQ(say("list_prepared_backups"), "Pack nicht gefunden");
}

TEST_F(PackApplyTest, AfterAMoveOfTheDataFolderTheProfilesThatAreLeftAreUndone) {
    add_mod("alpha");
    const std::string backup = apply();
    const fs::path record = backup_dir(backup) / "undo.json";
    // Writing another data folder into the record gives the state after a move. The undo has to
    // find the profiles below the present folder, and names Ben's missing one by its present path.
    // One missing profile doesn't keep Anna's from being undone.
    put_file(record, replace_all(read_file(record), data_dir.string(), "/home/before/torvane"));
    run("delete_profile", {{"profileId", ben}, {"deleteFiles", true}});
    EXPECT_EQ(undo(backup), "Anwendung zurückgenommen.\nÜbersprungen, weil es den Ordner nicht mehr gibt: " +
                                ben_dir.string());
    EXPECT_EQ(both_but_index(), Files{});
}

TEST_F(PackApplyTest, AnUndoGoesWhereTheFilesAreNotWhereTheProfilePlaysNow) {
    put_file(anna_dir / "servers.dat", "mine");
    add_data("servers.dat", "pack", "replace");
    const Files before = contents_below(anna_dir);
    const std::string backup = apply();
    // The answer is kept in a variable because the loop runs over a part of it, which would be
    // gone with a temporary. The profiles are the first element of the answer. Each is copied, so
    // that the changed one can be sent back.
    const Value stored = run("get_profiles");
    for (Value profile : *stored.get<Array>()->front().get<Array>()) {
        if (profile.text_at("id") != anna) continue;
        profile["gameDir"] = (folder / "disk").string();
        run("update_profile", {{"profile", profile}});
    }
    // The same content as the pack's lies in the folder where Anna plays now. An undo that
    // followed the profile would take it for the applied file and change it.
    put_file(folder / "disk/servers.dat", "pack");
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(contents_below(anna_dir), before);
    EXPECT_EQ(read_file(folder / "disk/servers.dat"), "pack");
}

TEST_F(PackApplyTest, AnApplicationThatWasCutShortIsUndoneFromHalfWay) {
    add_data("servers.dat", "pack", "replace");
    for (const fs::path& dir : {anna_dir, ben_dir}) put_file(dir / "servers.dat", "mine");
    const Files before = both();
    const std::string backup = apply();
    // What a launcher leaves that is killed between the two profiles.
    put_file(ben_dir / "servers.dat", "mine");
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(both(), before);
}

TEST_F(PackApplyTest, AWorldThatAKilledLauncherHasHalfReplacedIsWholeAtTheNextStart) {
    // The repair must not depend on a profile that still points to the folder, so the second round
    // uses a directory that belongs to none.
    for (const fs::path& game_dir : {anna_dir, folder / "no profile's"}) {
        const fs::path world = game_dir / "saves/Insel";
        // level.dat has been replaced already, while the new r.mca still waits under its temporary
        // name. Finishing the change is right here: going by the old r.mca would leave a world
        // made of two states.
        put_file(world / "level.dat", "new");
        put_file(world / "r.mca", "old");
        put_file(world / "r.mca.torvane-tmp", "new");
        // The launcher has to be down while the unfinished change is laid out, since it is picked
        // up at a start. The command below starts it again, and the check waits because the repair
        // needn't be done when that command answers.
        quit();
        interrupt_change(data_dir, game_dir, {"saves/Insel/r.mca"});
        run("get_profiles");
        EXPECT_TRUE(eventually([&] { return !fs::exists(world / "r.mca.torvane-tmp"); }));
        EXPECT_EQ(contents_below(world), (Files{{"level.dat", "new"}, {"r.mca", "new"}}));
    }
}

TEST_F(PackApplyTest, AnUndoLeavesNoFolderInTheWayOfTheGamesOptions) {
    // A path below "options.txt" makes a folder of that name. If the undo removed only the file in
    // it, the empty folder would keep the game from writing its settings.
    add_data("options.txt/x", "pack", "replace");
    const std::string backup = apply();
    EXPECT_TRUE(fs::is_directory(anna_dir / "options.txt"));
    EXPECT_EQ(undo(backup), undone);
    EXPECT_FALSE(fs::exists(anna_dir / "options.txt"));
}

TEST_F(PackApplyTest, AVeryLongRecordIsUndoneToo) {
    add_mod("alpha");
    // The record in Anna's folder has 500,002 bytes, and undo.json, which has to keep it, grows
    // beyond 4 MiB. A limit on the size when reading that file would make the undo fail. The
    // blanks must come back exactly as well.
    const std::string ownership = "{" + std::string(500'000, ' ') + "}";
    put_file(anna_dir / (".torvane-pack-" + pack + ".json"), ownership);
    const std::string backup = apply();
    EXPECT_GT(fs::file_size(backup_dir(backup) / "undo.json"), 4u << 20);
    EXPECT_EQ(undo(backup), undone);
    // Compared inside EXPECT_TRUE so that a failure doesn't print half a megabyte.
    EXPECT_TRUE(read_file(anna_dir / (".torvane-pack-" + pack + ".json")) == ownership);
}

TEST_F(PackApplyTest, ATemplateReplacesOnlyWhatNobodyHasChanged) {
    add_template("a.toml", "first");
    add_template("token.toml", "first");
    apply();
    put_file(ben_dir / "config/a.toml", "by the game");
    put_file(ben_dir / "config/token.toml", "by the game");
    add_template("a.toml", "second");
    prepare("remove_prepared_mod", {{"key", "local:token.toml"}});

    EXPECT_THAT(say("apply_prepared_pack"), EndsWith("\nDateibericht:\nconfig/a.toml: lokale Datei "
                                                     "behalten\nconfig/token.toml: lokale Datei behalten"));
    EXPECT_EQ(contents_below(anna_dir / "config"), (Files{{"a.toml", "second"}}));
    EXPECT_EQ(contents_below(ben_dir / "config"),
              (Files{{"a.toml", "by the game"}, {"token.toml", "by the game"}}));
    EXPECT_EQ(read_file(ben_dir / (".torvane-pack-" + pack + ".json")), "{}");

    // The path differs from the template's only in the case of one letter. It must count as the
    // same file, since the two couldn't exist side by side on every file system.
    add_data("config/A.toml", "data", "keep");
    EXPECT_EQ(say("apply_prepared_pack"), "Mehrere Packquellen beanspruchen config/A.toml");
    // The conflict from above is still there, but the damaged template is reported, so its content
    // is checked first.
    put_file(pack_dir / "files" / sha256_hex("second"), "damaged");
    EXPECT_EQ(say("apply_prepared_pack"), "Beschädigte Konfigurationsvorlage");
}

TEST_F(PackApplyTest, DuringItsDownloadsNobodyWaitsAndAGameThatStartsIsNoticed) {
    // Declared outside of the body so that the game still runs when the download is done. The
    // check for running games has to be made again at that point, because none was running when
    // the application began. The list of packs must be answered while the download is still held
    // back.
    std::shared_ptr<void> game;
    EXPECT_EQ(apply_and_meanwhile([&] {
                  EXPECT_EQ(each(call("get_sync_packs"), "id"), Names{pack});
                  game = start_game(ben);
              }),
              "Bitte Ben zuerst beenden");
    EXPECT_EQ(both(), Files{});
}

TEST_F(PackApplyTest, DuringItsDownloadsAnotherPackIsAppliedToTheSameProfile) {
    add_data("options.txt", "fov:1\n", "merge");
    put_file(anna_dir / "options.txt", "fov:0\nlang:de\nsound:1\n");
    const std::string other =
        run("create_sync_pack", {{"name", "Anderes"}, {"profileIds", Array{anna}}}).text_at("id");
    EXPECT_THAT(apply_and_meanwhile([&] {
                    // The helpers work on the pack named by this member, so it is switched to the
                    // other one and back again. The long application was started for the first
                    // pack and goes on with that.
                    std::string first = std::exchange(pack, other);
                    EXPECT_THAT(say("get_prepared_pack"), StartsWith("{"));
                    add_data("options.txt", "lang:en\n", "merge");
                    apply();
                    pack = std::move(first);
                }),
                StartsWith("Pack auf 3 Profil(e) angewendet."));
    // fov comes from the first pack, lang from the other and sound from Anna. The first
    // application must read the file again after its downloads: merging into what it saw at the
    // start would bring lang:de back.
    EXPECT_EQ(read_file(anna_dir / "options.txt"), "fov:1\nlang:en\nsound:1\n");
}

// The plans are made before the downloads, so the pack has to be compared with them again before
// anything is written. Both a profile that has left and a deleted pack lead to the same refusal,
// and no profile gets a file, not even those that are still linked.
TEST_F(PackApplyTest, AProfileThatLeavesOrAPackThatGoesDuringTheDownloadsGetsNothing) {
    const std::string refusal = "Pack Unser Pack wurde inzwischen geändert. Bitte erneut versuchen.";
    EXPECT_EQ(apply_and_meanwhile([&] {
                  prepare("unlink_profile_from_sync_pack", {{"profileId", ben}});
              }),
              refusal);
    EXPECT_EQ(apply_and_meanwhile([&] { prepare("delete_sync_pack"); }), refusal);
    EXPECT_EQ(both(), Files{});
}

TEST_F(PackApplyTest, ProfilesThatShareADirectoryGetItOnce) {
    add_mod("alpha");
    // The slash at the end spells the directory differently from Anna's. It must still be known as
    // the same one, or the second profile would find the first one's files there and treat them as
    // already present.
    const std::string twin =
        create_profile("Zwilling", {{"loader", "fabric"}, {"gameDir", anna_dir.string() + "/"}});
    prepare("link_profile_to_sync_pack", {{"profileId", twin}});
    const std::string backup = apply();
    EXPECT_EQ(files_below(anna_dir / "mods"), Names{"alpha.jar"});
    EXPECT_EQ(undo(backup), undone);
    EXPECT_EQ(both_but_index(), Files{});
}

TEST_F(PackApplyTest, AFreeDirectoryIsPreviewedAppliedAndUndone) {
    add_mod("alpha");
    modrinth.add_project("gone", "Gone");
    add_entry("gone");
    add_template("a.toml", "a");
    add_data("servers.dat", "pack", "keep");
    const fs::path directory = folder / "server";
    const auto to_directory = [&](Object arguments) {
        // insert leaves keys alone that are already there, so whatever a call passes in wins over
        // these defaults.
        arguments.insert({{"directory", directory.string()},
                          {"gameVersion", "1.20.4"},
                          {"loader", "fabric"},
                          {"preview", false}});
        return say("apply_pack_directory", arguments);
    };
    // The folder must exist, as it isn't made for a mistyped path. The next check shows that the
    // loader's name has to be in lower case. Both cases get the same answer.
    EXPECT_EQ(to_directory({}), "Spielordner, Minecraft-Version und Loader angeben");
    fs::create_directory(directory);
    EXPECT_EQ(to_directory({{"loader", "Fabric"}}), "Spielordner, Minecraft-Version und Loader angeben");

    const std::string notes = "alpha: passende Version alpha-1\ngone: keine passende Version, "
                              "übersprungen\nservers.dat: übernehmen\n";
    EXPECT_EQ(
        to_directory({{"preview", true}}),
        notes +
            "Vorschau: Projektdownloads und deren Dateikonflikte werden beim Anwenden abschließend geprüft.");
    EXPECT_EQ(files_below(directory), Names{});
    EXPECT_EQ(internet.requests(PretendedModrinth::cdn).size(), 0u);

    const std::string answer = to_directory({});
    EXPECT_THAT(answer, StartsWith(notes + "Angewendet. Sicherung: " + (pack_dir / "backups").string()));
    const std::string index = ".torvane/content-index.json";
    EXPECT_EQ(files_below(directory), (Names{".torvane-pack-" + pack + ".json", index, "config/a.toml",
                                             "mods/alpha.jar", "servers.dat"}));
    // The answer ends with the backup's id, a UUID of 36 characters. The undo leaves only the
    // index behind, just as it does in a profile.
    EXPECT_EQ(undo(answer.substr(answer.size() - 36)), undone);
    EXPECT_EQ(files_below(directory), Names{index});

    to_directory({});
    prepare("update_pack_data", {{"path", "servers.dat"}});
    to_directory({});
    EXPECT_EQ(read_file(directory / "servers.dat"), "pack") << "data that leaves the pack is the player's";

    // Until now the mod without a fitting version was merely skipped. As a required one it stops
    // the application.
    prepare("set_prepared_mod_options", {{"key", "modrinth:gone"}, {"enabled", true}, {"required", true}});
    EXPECT_EQ(to_directory({}), "Pflichtinhalt gone ist nicht verfuegbar");
    put_file(anna_dir / "options.txt");
    const auto game = start_game(anna);
    // The path is spelled with "/." at the end, and the running game must be noticed even so.
    EXPECT_EQ(to_directory({{"directory", anna_dir.string() + "/."}}), "Zielprofil zuerst beenden");
}

// A folder of his own, which lies on a disk that isn't there.
TEST_F(PackApplyTest, NobodyMakesAPlayedFolderAnewWhereItsDiskIsMissing) {
    const fs::path disk = folder / "disk", dir = disk / "games/Anna", world = folder / "world.zip";
    // Sends the whole profile back with one value changed, since update_profile takes a complete
    // profile.
    const auto change_anna = [&](const std::string& key, const std::string& value) {
        const Value store = run("get_profiles");
        for (Value profile : *store.get<Array>()->front().get<Array>()) {
            if (profile.text_at("id") != anna) continue;
            profile[key] = value;
            run("update_profile", {{"profile", profile}});
        }
    };
    change_anna("gameDir", dir);
    // Anna has never played, so her folder can be made without hiding a loss. From the moment that
    // lastPlayed is set below, a missing folder means that her files are somewhere else.
    fs::remove_all(disk);
    add_mod("alpha");
    apply();
    EXPECT_EQ(files_below(dir / "mods"), Names{"alpha.jar"}) << "nothing of hers can be missing yet";

    change_anna("lastPlayed", "1700000000");
    put_file(ben_dir / "saves/Insel/level.dat");
    run("export_world", {{"profileId", ben}, {"worldName", "Insel"}, {"outputPath", world.string()}});
    // Moving the disk away stands for one that isn't connected. A new folder in its place would
    // look like an empty profile, and would be in the way when the disk returns.
    fs::rename(disk, folder / "elsewhere");
    const Object at_anna{{"profileId", anna}};
    const auto with = [](Object arguments, const Object& more) {
        arguments.insert(more.begin(), more.end());
        return arguments;
    };
    // Different commands that would write to Anna's folder or read from it. Each must refuse by
    // itself, and the missing disk is checked after each one, so that the command which made it
    // again is named in the failure.
    const std::pair<std::string, Object> ways_in[] = {
        {"download_modrinth_mod", with(at_anna, {{"versionId", "alpha-1"}})},
        {"inject_mandatory_mods", at_anna},
        {"import_world", with(at_anna, {{"zipPath", world.string()}})},
        {"copy_world_to_profile", {{"srcProfileId", ben}, {"worldName", "Insel"}, {"dstProfileId", anna}}},
        {"apply_prepared_pack", {{"packId", pack}}},
        {"export_profile_cmd", with(at_anna, {{"outputPath", (folder / "profile.zip").string()}})}};
    for (const auto& [command, arguments] : ways_in) {
        EXPECT_THAT(json::write_compact_json(call(command, arguments)),
                    HasSubstr("Der Spielordner fehlt: " + dir.string()))
            << command;
        EXPECT_FALSE(fs::exists(disk)) << command;
    }
    // Deleting the profile must still work while its folder is missing, or she could never get rid
    // of it.
    run("delete_profile", {{"profileId", anna}, {"deleteFiles", true}});
}

} // namespace
