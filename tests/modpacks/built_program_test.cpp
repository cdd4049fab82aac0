// The built launcher: modpacks from the site, an archive or a platform
// to the running game, and past its death.
#include "app/online_program.h"
#include "modpacks/pretended_packs.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/pretended_loaders.h"

#include <gmock/gmock.h>

#include <future>

namespace fs = std::filesystem;

namespace {

// Drives the launcher as a process of its own, through its commands and events. The pretended
// internet is a base that comes before the packs, because bases are built in this order and the
// packs are given it.
class BuiltModpacksTest : public testing::Test, public WithPretendedInternet, protected PretendedPacks {
protected:
    BuiltModpacksTest() : PretendedPacks(internet) {
        // Set before start(), because a process gets its environment when it begins.
        setenv("CURSEFORGE_API_KEY", PretendedCurseForge::key.c_str(), 1);
        start();
    }
    // Held requests are let go first. Otherwise one of them could still be waiting while the
    // launcher is asked to end.
    ~BuiltModpacksTest() override {
        release();
        EXPECT_EQ(launcher->end(), 0);
        unsetenv("CURSEFORGE_API_KEY");
    }

    // Replaces a launcher that is already there by a new one on the same folder, so that profiles,
    // queue and records carry over. The listener belongs to the launcher object and has to be set
    // again.
    void start() {
        launcher.emplace(folder, internet);
        launcher->listener = [this](const std::string& event, const Value& payload) {
            // A phase is noted when it differs from the one before, so many events of one phase
            // give one entry.
            if (event == "torvane-modpack-install-progress" &&
                (phases.empty() || phases.back() != payload.text_at("phase")))
                phases.push_back(payload.text_at("phase"));
            if (event == "download-progress" && payload.text_at("stage") == "init")
                steps.push_back(payload.text_at("file"));
        };
    }
    // Waits for the process to be gone before another one opens the same folder. After release()
    // the held files are answered at once, so the new launcher can fetch what the old one was
    // waiting for.
    void kill_and_start_again() {
        launcher->process().kill();
        launcher->process().wait();
        release();
        start();
    }
    /// Requests for this file of the content service wait until the launcher is killed.
    void hold_up(const std::string& name, const std::string& bytes) {
        // The name is matched as it stands in the address, so a slash within it has to be given as
        // %2F. Requests other than GET are answered at once.
        held.answer(PretendedCatalog::content, "/files/" + name,
                    [this, bytes](const PretendedRequest& request) {
                        if (request.method == "GET") released.wait();
                        return PretendedAnswer{.body = bytes};
                    });
    }
    void release() {
        // A promise can be fulfilled once and throws the second time. Both kill_and_start_again()
        // and the destructor come through here, so it looks first whether that has been done.
        if (released.wait_for(std::chrono::seconds(0)) != std::future_status::ready) releasing.set_value();
    }

    Value for_profile(const std::string& command) { return launcher->run(command, {{"profileId", id}}); }
    /// The test goes on with the newest profile.
    Array profiles() {
        // The list is the first element of the command's result. It is copied, because the value
        // that run() returns is gone after this statement.
        const Array all = *launcher->run("get_profiles").get<Array>()->front().get<Array>();
        id = all.back().text_at("id");
        dir = data_dir / "profiles" / id / ".minecraft";
        return all;
    }
    // Asks again until the newest task has completed or failed; any other status counts as still
    // running. Afterwards id and dir belong to the newest profile, which may be the one that the
    // task has made.
    Value last_task_when_ended() {
        Value task;
        EXPECT_TRUE(eventually([&] {
            task = launcher->run("get_downloads").find("tasks")->get<Array>()->back();
            return task.text_at("status") == "completed" || task.text_at("status") == "failed";
        }));
        profiles();
        return task;
    }
    Value queue(const Object& request) {
        launcher->run("enqueue_download", {{"request", request}});
        return last_task_when_ended();
    }
    // Each call writes to the same path, so a second archive replaces the first.
    std::string on_disk(const std::string& archive) {
        put_file(folder / "pack", archive);
        return folder / "pack";
    }

    /// With a mod with a direct link unless it is dropped, and one from Modrinth that needs a library.
    void publish_site_pack(bool dropped, const Array& more_files = {}) {
        // M1 brings lib.jar along as its library, so the whole pack has three jars and
        // config/a.toml. With dropped set, first.jar is missing from the list and an update has to
        // delete it.
        Array mods{platform_mod("modrinth", "M1")}, files = more_files;
        if (!dropped) mods.push_back(linked_mod("first", "first.jar"));
        files.push_back(site.modpack_file("config/a.toml", "a"));
        site.set_modpack("p", mods, files);
    }
    void publish_mods() {
        modrinth.add_version({.id = "L1", .project = "lib", .filename = "lib.jar"});
        modrinth.add_version({.id = "M1",
                              .project = "m",
                              .filename = "m.jar",
                              .dependencies = {PretendedModrinth::dependency("lib")}});
    }
    Object ready_to_play() {
        make_playable(minecraft);
        minecraft.publish();
        publish_loader(minecraft, ModLoader::fabric, "0.15.7");
        return launcher->sign_in();
    }
    // Returns when the game has exited, so a test can change the folder right after it. The steps
    // are cleared before, and then tell about this launch alone.
    void play(const Object& player) {
        for_profile("select_profile");
        put_file(dir / "end", "0"); // the game ends as soon as it runs
        steps.clear();
        launcher->run("launch_game", player);
        launcher->wait_for("game-status", "status", "exited");
    }
    // Exactly once: a step that is repeated counts as not told.
    bool told(const std::string& step) const { return std::count(steps.begin(), steps.end(), step) == 1; }

    PretendedMicrosoft microsoft{internet};
    PretendedMinecraft minecraft{internet};
    // One signal lets all held requests go, which is why they wait on a shared future.
    std::promise<void> releasing;
    const std::shared_future<void> released = releasing.get_future();
    PretendedService held{internet};
    TemporaryFolder folder;
    const fs::path data_dir = folder / "data/torvane-launcher";
    // Declared after the folder, so that it is destroyed before the folder is.
    std::optional<OnlineProgram> launcher;
    Names phases, steps;
    std::string id;
    fs::path dir;
};

// Goes through the same installation and update three times, each time in a new profile. The
// update comes from the command, from the queue with a profileId, or by itself when the game is
// launched.
TEST_F(BuiltModpacksTest, TheSitesPackIsInstalledAndUpdatedByCommandByQueueAndBeforeALaunch) {
    publish_mods();
    const Object player = ready_to_play();
    // A path that leads out of the game folder is reported among the failed files and doesn't stop
    // the rest.
    const Array unsafe{site.modpack_file("../x", "x")};
    for (const std::string way : {"command", "queue", "launch"}) {
        SCOPED_TRACE(way);
        publish_site_pack(false, unsafe);
        phases.clear();
        const Value installed = way == "queue"
                                    ? queue({{"kind", "modpack"}, {"modpackId", "p"}})
                                    : launcher->run("install_torvane_modpack", {{"modpackId", "p"}});
        profiles();
        // The queue's task and the command's result name the failed files under the same member,
        // so one check fits both.
        EXPECT_EQ(texts(installed, "failedFiles"), Names{"../x: ungültiger Dateipfad"});
        EXPECT_EQ(game_files_below(dir), (Names{"config/a.toml", "mods/first.jar", "mods/lib.jar",
                                                "mods/m.jar", "torvane_pack.json"}));
        EXPECT_EQ(phases, (Names{"profile", "metadata", "dependencies", "mods", "files", "done"}));

        publish_site_pack(true, unsafe);
        // The pack's record doesn't know this jar, so the update that deletes first.jar has to
        // leave it.
        put_file(dir / "mods/own.jar", jar_of("own"));
        if (way == "command") for_profile("update_torvane_modpack");
        if (way == "queue") queue({{"kind", "modpack"}, {"modpackId", "p"}, {"profileId", id}});
        if (way == "launch") play(player);
        EXPECT_EQ(files_below(dir / "mods"), (Names{"lib.jar", "m.jar", "own.jar"}));
    }
    // The last way was the launch, and play() cleared the steps before it, so these are the first
    // six of that launch. Checking comes before repairing, and both before Minecraft is prepared.
    EXPECT_EQ(Names(steps.begin(), steps.begin() + 6),
              (Names{"Microsoft-Sitzung wird geprüft…", "Pflicht-Mods werden synchronisiert…",
                     "Modpack wird geprüft…", "Modpack wird repariert…", "Minecraft wird vorbereitet…",
                     "Launcher wird gestartet…"}));
}

TEST_F(BuiltModpacksTest, BeforeALaunchBrokenModsComeAgainAndTheSiteIsAskedOnceBesideTheOthers) {
    publish_mods();
    publish_site_pack(false);
    const Object player = ready_to_play();
    launcher->run("install_torvane_modpack", {{"modpackId", "p"}});
    profiles();
    const auto asked = [this] { return internet.requests(PretendedCatalog::site, "/api/modpacks/p").size(); };
    // The list of mandatory mods comes only when the site has been asked too.
    held.answer(PretendedCatalog::content, "/api/mandatory-mods", [asked](const PretendedRequest&) {
        EXPECT_TRUE(eventually([&] { return asked() > 0; }));
        return PretendedAnswer{.status = 503};
    });

    put_file(dir / "mods/lib.jar", "cut");
    // None of these is an active jar: one is disabled, one is a text, and one is a folder with a
    // jar's name. They are no archives either, but the launch must neither complain nor touch
    // them.
    for (const char* name : {"off.jar.disabled", "notes.txt", "folder.jar/a"})
        put_file(dir / "mods" / name, "no archive");
    internet.forget_requests();
    play(player);
    EXPECT_EQ(files_below(dir / "mods"),
              (Names{"first.jar", "folder.jar/a", "lib.jar", "m.jar", "notes.txt", "off.jar.disabled"}));
    EXPECT_EQ(read_file(dir / "mods/lib.jar"), jar_of("L1"));
    // Both the check and the repair need the pack's details, and they have to share one answer.
    EXPECT_EQ(asked(), 1u);

    // The ending is recognised in capitals too. No source is known for this jar, so the launch
    // stops and names it.
    put_file(dir / "mods/OWN.JAR", "still being copied");
    EXPECT_EQ(json::parse(launcher->call("launch_game", player)).text_at("error"),
              "Beschädigt oder noch nicht vollständig kopiert: OWN.JAR. Bitte im Ordner „mods“ ersetzen oder "
              "entfernen, sonst fehlen Teile deiner Welten.");
    fs::remove(dir / "mods/OWN.JAR");
    // A pack's mod that the player has switched off isn't missing, so the launch checks the pack
    // but doesn't repair it.
    fs::rename(dir / "mods/first.jar", dir / "mods/first.jar.disabled");
    play(player);
    EXPECT_TRUE(told("Modpack wird geprüft…") && !told("Modpack wird repariert…"));

    // A site that is down doesn't keep a sound pack from being played. Once a file is missing a
    // repair is needed, and then the site's error ends the launch.
    internet.answer(PretendedCatalog::site, "/api/modpacks/p",
                    PretendedAnswer{.status = 503, .body = "down"});
    play(player);
    fs::remove(dir / "config/a.toml");
    internet.forget_requests();
    EXPECT_EQ(json::parse(launcher->call("launch_game", player)).text_at("error"),
              "Modpack konnte nicht repariert werden: Modpack-API: HTTP 503 Service Unavailable für p: down");
    EXPECT_EQ(asked(), 1u);
}

TEST_F(BuiltModpacksTest, APackThatMovesToAnotherLoaderBeforeALaunchGetsThatOnesMandatoryMods) {
    const Object player = ready_to_play();
    publish_loader(minecraft, ModLoader::quilt, "0.26.0");
    const Object lists{{"fabric", Array{site.mandatory_file("fabric.jar", jar_of("f"))}},
                       {"quilt", Array{site.mandatory_file("quilt.jar", jar_of("q"))}}};
    // Answers by the loader in the request, so the jar in the mods folder shows which loader the
    // launcher asked for.
    internet.answer(
        PretendedCatalog::content, "/api/mandatory-mods", [lists](const PretendedRequest& request) {
            return PretendedAnswer{
                .body = json::write_compact_json(Object{{"mods", lists.at(request.parameter("loader"))}})};
        });
    site.set_modpack("p", {});
    launcher->run("install_torvane_modpack", {{"modpackId", "p"}});
    profiles();
    // The launch has to move the profile to Quilt before it settles the mandatory mods; otherwise
    // fabric.jar would be there.
    site.set_modpack("p", {}, {}, {{"version", "2"}, {"loader", "Quilt"}, {"loaderVersion", "0.26.0"}});
    play(player);
    EXPECT_EQ(files_below(dir / "mods"), Names{"quilt.jar"});
    EXPECT_NE(read_file(dir / "logs/latest.log").find("loader: quilt"), std::string::npos);
}

TEST_F(BuiltModpacksTest, APackThatWasKilledOnItsWayToAnotherLoaderGetsThereBeforeTheGameStarts) {
    const Object player = ready_to_play();
    publish_loader(minecraft, ModLoader::quilt, "0.26.0");
    site.set_modpack("p", {linked_mod("a", "a.jar")});
    launcher->run("install_torvane_modpack", {{"modpackId", "p"}});
    profiles();
    // The mod keeps its id and name but has other bytes, so its content shows how far the update
    // has got.
    site.set_modpack("p", {site.modpack_mod("a", "a.jar", jar_of("for quilt"))},
                     {site.modpack_file("config/a.toml", "a")},
                     {{"version", "2"}, {"loader", "Quilt"}, {"loaderVersion", "0.26.0"}});
    hold_up("config%2Fa.toml", "a");
    // Sent without waiting for an answer, because the held file keeps the update from ending.
    launcher->send(R"({"id":2,"command":"update_torvane_modpack","args":{"profileId":")" + id + "\"}}\n");
    // The kill has to come after the mod was replaced and before the update ends. An assertion,
    // because the rest means nothing otherwise.
    ASSERT_TRUE(eventually([&] { return read_file(dir / "mods/a.jar") == jar_of("for quilt"); }));
    kill_and_start_again();
    // The profile still says Fabric although its mod is already the one for Quilt. From here the
    // profile alone can't tell whether the game may start.
    EXPECT_EQ(profiles().back().text_at("loader"), "fabric");

    for_profile("select_profile");
    // Without the site the move can't be finished, and the launch is refused instead of starting
    // Fabric with Quilt's mod.
    internet.break_down(site.site, 503);
    EXPECT_THAT(json::parse(launcher->call("launch_game", player)).text_at("error"),
                testing::StartsWith("Modpack konnte nicht repariert werden: "));
    // An empty host with status 0 ends the breakdown.
    internet.break_down("", 0);
    play(player);
    EXPECT_NE(read_file(dir / "logs/latest.log").find("loader: quilt"), std::string::npos);
    EXPECT_TRUE(fs::exists(dir / "config/a.toml"));
}

TEST_F(BuiltModpacksTest, AMandatoryModThatAPackTakesAwayBeforeALaunchIsThereInTheGame) {
    const Object player = ready_to_play();
    site.set_modpack("p", {linked_mod("core", "core.jar")});
    launcher->run("install_torvane_modpack", {{"modpackId", "p"}});
    profiles();
    // The mandatory mod has the same name and bytes as the pack's. The pack's new version deletes
    // its core.jar in the same launch, so the mandatory one has to be there after that.
    site.set_mandatory_mods({site.mandatory_file("core.jar", read_file(dir / "mods/core.jar"))});
    site.set_modpack("p", {}, {}, {{"version", "2"}});
    play(player);
    EXPECT_EQ(files_below(dir / "mods"), Names{"core.jar"});
}

TEST_F(BuiltModpacksTest, APacksModForWhichTheModpacksStoodIsThereWhenThatGoes) {
    const Object player = ready_to_play();
    modrinth.add_version({.id = "A1", .project = "a", .filename = "a-1.jar"});
    // The later date makes A2 the newest version, which the prepared mod takes because it names
    // none. The pack itself asks for A1.
    modrinth.add_version({.id = "A2",
                          .project = "a",
                          .filename = "a-2.jar",
                          .changes = {{"date_published", "2027-01-01T00:00:00Z"}}});
    site.set_modpack("p", {platform_mod("modrinth", "A1")});
    launcher->run("install_torvane_modpack", {{"modpackId", "p"}});
    profiles();
    const Value pack = launcher->run("create_sync_pack", {{"name", "Pack"}, {"profileIds", Array{id}}});
    Object entry{{"packId", pack.text_at("id")}, {"source", "modrinth"}, {"projectId", "a"}, {"name", "a"}};
    entry["contentType"] = "mod";
    launcher->run("add_prepared_mod", entry);
    launcher->run("set_prepared_auto_apply", {{"packId", pack.text_at("id")}, {"enabled", true}});
    play(player);
    EXPECT_EQ(files_below(dir / "mods"), Names{"a-1.jar"}) << "the modpack's stands";
    // Once the pack no longer lists the project, nothing stands in the prepared mod's way, and
    // a-2.jar comes at the same launch.
    site.set_modpack("p", {}, {}, {{"version", "2"}});
    play(player);
    EXPECT_EQ(files_below(dir / "mods"), Names{"a-2.jar"});
}

TEST_F(BuiltModpacksTest, ImportsAModrinthPack) {
    // The optional mod comes switched off and the unsupported one not at all. Both override
    // folders bring options.txt, and the client's wins.
    const std::string file =
        on_disk(mrpack({listed("mods/a.jar", "a"), listed("mods/b.jar", "b", "optional"),
                        listed("mods/c.jar", "c", "unsupported")},
                       {{"client-overrides/options.txt", "client"}, {"overrides/options.txt", "both"}}));
    launcher->run("import_modrinth_pack", {{"mrpackPath", file}});
    profiles();
    EXPECT_EQ(game_files_below(dir), (Names{"mods/a.jar", "mods/b.jar.disabled", "options.txt"}));
    EXPECT_EQ(read_file(dir / "options.txt"), "client");
}

TEST_F(BuiltModpacksTest, ImportsACurseForgePack) {
    // One file for each outcome: a.jar is installed, b.jar is optional and comes switched off,
    // c.jar is withheld and left to the user, and 4 is named by the pack but not offered. The two
    // that came count as installed.
    const std::string file = on_disk(
        curseforge_zip({offered(1, "a.jar"), offered(2, "b.jar", false),
                        offered(3, "c.jar", true, PretendedCurseForge::Address::withheld), named(4)}));
    const Value result = launcher->run("import_curseforge_pack", {{"zipPath", file}});
    profiles();
    EXPECT_EQ(game_files_below(dir), (Names{"mods/a.jar", "mods/b.jar.disabled"}));
    EXPECT_EQ(*result.find("modsInstalled"), 2);
    const Array by_hand = *result.find("manualDownloads")->get<Array>();
    ASSERT_EQ(by_hand.size(), 1u);
    EXPECT_EQ(by_hand[0].text_at("fileName"), "c.jar");
    EXPECT_EQ(texts(result, "failedFiles"), Names{"Datei-ID 4: Metadaten konnten nicht geladen werden"});
}

TEST_F(BuiltModpacksTest, AUsersFileOutlivesTheVersionsThatBringAndDropIt) {
    publish_mrpack("V1", mrpack({listed("mods/a1.jar", "a1")}));
    queue({{"kind", "modrinthMod"}, {"versionId", "V1"}, {"contentType", "modpack"}});
    // The user's file is there before any version has one of that name. V2 brings the same path
    // and V3 no longer has it, and neither may overwrite or delete it.
    put_file(dir / "config/own.toml", "mine");
    for (const auto& [version, archive] :
         {std::pair("V2", mrpack({listed("mods/a2.jar", "a2")}, {{"overrides/config/own.toml", "pack"}})),
          std::pair("V3", mrpack({listed("mods/a3.jar", "a3")}))}) {
        // Nothing new is published yet, so the last update must have recorded its own version as
        // the current one.
        EXPECT_EQ(*for_profile("check_profile_modpack_update").find("updateAvailable"), false);
        publish_mrpack(version, archive);
        EXPECT_EQ(*for_profile("check_profile_modpack_update").find("updateAvailable"), true);
        for_profile("update_profile_modpack");
    }
    EXPECT_EQ(game_files_below(dir), (Names{"config/own.toml", "modpack_source.json", "mods/a3.jar"}));
    EXPECT_EQ(read_file(dir / "config/own.toml"), "mine");
}

TEST_F(BuiltModpacksTest, WhatAKilledUpdateWroteIsStillThePacks) {
    publish_mrpack("V1", mrpack({listed("mods/a1.jar", "a1")}));
    queue({{"kind", "modrinthMod"}, {"versionId", "V1"}});
    publish_mrpack("V2",
                   mrpack({listed("mods/a2.jar", "a2"), listed("mods/b.jar", "b")}, {{"overrides/o", "o"}}));
    // This file's address on the content service is the digest of its bytes, not its name.
    hold_up(sha256_hex("b"), "b");
    launcher->send(R"({"id":2,"command":"update_profile_modpack","args":{"profileId":")" + id + "\"}}\n");
    // When this is told, a2.jar is being dealt with and b.jar is still held. The kill leaves a
    // half-written V2.
    launcher->wait_for("torvane-modpack-install-progress", "currentFile", "mods/a2.jar");
    kill_and_start_again();
    // The archive of the broken-off update is cleared away by the new launcher, which may take a
    // moment after the start.
    EXPECT_TRUE(eventually([&] {
        return std::distance(fs::directory_iterator(data_dir / "imports"), {}) == 1;
    })) << "only the first version's archive stays";

    publish_mrpack("V3", mrpack({listed("mods/a3.jar", "a3")}));
    // The killed update didn't become the current version. Still, V3 must delete what it wrote,
    // such as a2.jar and the file o, and not take that for the user's.
    EXPECT_EQ(for_profile("check_profile_modpack_update").text_at("currentVersion"), "V1");
    for_profile("update_profile_modpack");
    EXPECT_EQ(game_files_below(dir), (Names{"modpack_source.json", "mods/a3.jar"}));
}

TEST_F(BuiltModpacksTest, AKilledImportGoesOnInItsProfile) {
    const std::string file =
        on_disk(mrpack({listed("mods/a.jar", "a"), listed("mods/b.jar", "b")}, {{"overrides/o", "o"}}));
    hold_up(sha256_hex("b"), "b");
    launcher->run("enqueue_download", {{"request", Object{{"kind", "mrpackImport"}, {"mrpackPath", file}}}});
    // One profile was there before, so two mean that the import has made its own. The kill then
    // finds a.jar in place and b.jar still held.
    ASSERT_TRUE(eventually([&] { return profiles().size() == 2 && fs::exists(dir / "mods/a.jar"); }));
    kill_and_start_again();

    // The queue outlives the kill and goes on by itself. A third profile would mean that it had
    // started the import anew.
    const Value task = last_task_when_ended();
    EXPECT_EQ(task.text_at("status"), "completed");
    EXPECT_EQ(profiles().size(), 2u);
    EXPECT_EQ(game_files_below(dir), (Names{"mods/a.jar", "mods/b.jar", "o"}));

    launcher->run("retry_download", {{"taskId", task.text_at("id")}});
    last_task_when_ended();
    EXPECT_EQ(profiles().size(), 3u) << "whoever asks for it again wants another profile";
}

TEST_F(BuiltModpacksTest, AKilledInstallationGoesOnInItsProfile) {
    publish_mods();
    publish_site_pack(false);
    hold_up("first.jar", jar_of("first.jar"));
    launcher->run("enqueue_download", {{"request", Object{{"kind", "modpack"}, {"modpackId", "p"}}}});
    ASSERT_TRUE(eventually([&] { return profiles().size() == 2 && fs::exists(dir / "mods/lib.jar"); }));
    const Value list = launcher->run("get_downloads");
    // Asked for while the task is still running, this must not lead to a second profile after the
    // restart.
    launcher->run("retry_download", {{"taskId", list.find("tasks")->get<Array>()->back().text_at("id")}});
    kill_and_start_again();

    const Value task = last_task_when_ended();
    EXPECT_EQ(task.text_at("targetProfileId"), id);
    EXPECT_EQ(profiles().size(), 2u);
    EXPECT_EQ(files_below(dir / "mods"), (Names{"first.jar", "lib.jar", "m.jar"}));
    // With an empty pack, the update deletes each jar that the record holds. So the mods from
    // before the kill and the library must all have been recorded.
    site.set_modpack("p", {});
    for_profile("update_torvane_modpack");
    EXPECT_EQ(files_below(dir / "mods"), Names());
}

} // namespace
