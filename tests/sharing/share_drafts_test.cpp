/*
 * Exercises the sharing side of a profile through launcher commands: a scan lists what may be
 * shared, a prepare packs chosen files into a draft, and discard and cancel remove or stop that
 * work. call answers with the result or the error text, so tests compare both alike. Drafts are
 * read back from snapshot.zip and draft.json on disk. Progress events serve as hooks: a listener
 * acts while prepare is still running, which is how cancelling, a second operation and a changing
 * file are tried.
 */
#include "sharing/sharing_fixture.h"

#include "app/launcher.h"
#include "app/rooms.h"
#include "core/archive/archive.h"
#include "stand_ins/interrupted_change.h"

#include <sys/stat.h>

namespace {

const std::string not_allowed = "Diese Datei ist nicht für die Profilfreigabe zugelassen";

class ShareDraftsTest : public SharingTest {
protected:
    json::Value scan() { return call("profile_share_scan", {{"profileId", profile}}); }
    // Keeps the scan's order, so comparing the lines checks the order as well as the choice.
    std::vector<std::string> offered() {
        std::vector<std::string> lines;
        const json::Value files = run("profile_share_scan", {{"profileId", profile}});
        for (const json::Value& file : *files.get<json::Array>()) {
            lines.push_back(file.text_at("path") + " " + file.text_at("category"));
        }
        return lines;
    }
    std::vector<std::pair<std::string, std::string>> entries_of(const json::Value& draft) {
        std::vector<std::pair<std::string, std::string>> entries;
        ArchiveReader reader(drafts / draft.text_at("draftId") / "snapshot.zip");
        while (const auto entry = reader.next()) entries.emplace_back(entry->name, reader.read_all(1 << 20));
        return entries;
    }
    // A missing folder is tested first, as fs::is_empty throws for a path that does not exist.
    bool no_draft_is_left() { return !fs::exists(drafts) || fs::is_empty(drafts); }
    /// Does something as each file has been taken.
    Events::Subscription on_progress(std::function<void()> act) {
        return launcher().events().listen("profile-share-progress", [act](const Event&) { act(); });
    }
};

TEST_F(ShareDraftsTest, OffersWhatMayBeSharedAndNothingThatGivesASecretAway) {
    EXPECT_EQ(scan(), json::parse("[]"));
    // The numbers give the depth: x.cfg below twelve folders, config being the first, is offered,
    // and with the folder 13 added it is not.
    const std::string deepest = "config/2/3/4/5/6/7/8/9/10/11/12/";
    for (const std::string& path : std::vector<std::string>{
             "options.txt", "Zettel.txt", "mods/x.jar", "config/a/b.toml", "shaderpacks/s.zip",
             deepest + "x.cfg",
             // All that follow stay at home.
             deepest + "13/x.cfg", "mods/old/y.jar", "saves/W/level.dat", "logs/latest.log", "run.sh",
             "usercache.json", "hs_err_pid4711.log", "config/auth.json", "config/Auth.JSON",
             "config/my_token.json", ".torvane/session.json", ".torvane-launch-args-1", "config/a\\b.json",
             "config/\xff.json"}) {
        put_file(game / path);
    }
    put_file(folder / "elsewhere/private.zip");
    // Neither link is followed, or private.zip would turn up as a shader pack and again below
    // resourcepacks.
    fs::create_symlink(folder / "elsewhere/private.zip", game / "shaderpacks/linked.zip");
    fs::create_symlink(folder / "elsewhere", game / "resourcepacks");
    put_file(game / "mods/demanded.jar");
    put_file(data_dir / "profiles" / profile / "torvane_required.json", R"(["demanded.jar"])");
    put_file(game / "mods/recommended.jar");
    put_file(data_dir / "profiles" / profile / "torvane_required_game.json",
             R"({"version":"1.20.4","loader":"fabric","laidThere":[],"offered":["recommended.jar"]})");
    // A hard link is an ordinary file with an innocent name, so rules on names and symbolic links
    // do not catch it. prepare must recognise the session data itself, and the scan leaves it out
    // too.
    fs::create_hard_link(game / ".torvane/session.json", game / "harmless.txt");
    EXPECT_EQ(prepare({"harmless.txt"}), "Sitzungs- oder Zugangsdaten werden nicht übertragen");
    EXPECT_EQ(offered(),
              (std::vector<std::string>{"Zettel.txt files", "config/2/3/4/5/6/7/8/9/10/11/12/x.cfg configs",
                                        "config/a/b.toml configs", "mods/x.jar mods", "options.txt options",
                                        "shaderpacks/s.zip shaders"}));
}

TEST_F(ShareDraftsTest, OffersNoMoreThanAShareHolds) {
    for (int number = 0; number < 512; ++number) put_file(game / "mods" / (std::to_string(number) + ".jar"));
    EXPECT_EQ(offered().size(), 512u);
    // This is the 513th file. The scan then fails as a whole instead of offering the first 512.
    put_file(game / "options.txt");
    EXPECT_EQ(scan(), "Mehr als 512 Dateien; Quellprofil bitte eingrenzen");
}

TEST_F(ShareDraftsTest, TheOutfitsOfAllProfilesStandInForItsOwn) {
    const std::string path = ".torvane/cosmetic-outfits.json";
    put_file(game / path, R"({"version":1,"outfits":["own"]})");
    put_file(game / "options.txt", "");
    EXPECT_NE(entries_of(prepare({path})).at(1).second.find("own"), std::string::npos);

    // Once this file exists it is listed and packed in place of the profile's own, which stays on
    // disk.
    put_file(data_dir / "minecraft" / path, R"({"version":1,"outfits":["common"]})");
    // Compared as text, so the order of the keys counts too. The scan leaves sha256 empty, and the
    // outfits come last although a dot sorts before the letter o.
    EXPECT_EQ(
        call_text("profile_share_scan", {{"profileId", profile}}),
        R"([{"path":"options.txt","category":"options","sizeBytes":0,"sha256":""},)"
        R"({"path":".torvane/cosmetic-outfits.json","category":"outfits","sizeBytes":34,"sha256":""}])");
    // Packing writes the JSON anew, indented and with sorted keys, so these 51 bytes differ from
    // the 34 that the scan reported.
    EXPECT_EQ(entries_of(prepare({path})).at(1).second,
              "{\n  \"outfits\": [\n    \"common\"\n  ],\n  \"version\": 1\n}");
}

TEST_F(ShareDraftsTest, PacksTheManifestAndThenTheStoredFormOfEachFile) {
    put_file(game / "options.txt", "fov:1\r\nlastServer:home.example\r\n");
    put_file(game / "saves/W/level.dat", "world");
    const json::Value draft = prepare({"saves/W/level.dat", "options.txt"}, " Insel ");

    // Size and digest describe the packed form, not the file on disk: CRLF becomes LF and the
    // lastServer line is dropped, which leaves 6 bytes. The files are sorted by path, against the
    // order in which they were chosen.
    const std::string manifest =
        R"({"format":"torvane-profile-share","schemaVersion":1,)"
        R"("profile":{"name":" Insel ","version":"1.20.4","loader":"vanilla","loaderVersion":null},"files":[)"
        R"({"path":"options.txt","category":"options","sizeBytes":6,"sha256":")" +
        sha256_hex("fov:1\n") +
        R"("},)"
        R"({"path":"saves/W/level.dat","category":"worlds","sizeBytes":5,"sha256":")" +
        sha256_hex("world") + R"("}]})";
    EXPECT_EQ(entries_of(draft),
              (std::vector<std::pair<std::string, std::string>>{{"manifest.json", manifest},
                                                                {"files/options.txt", "fov:1\n"},
                                                                {"files/saves/W/level.dat", "world"}}));
    const fs::path kept = drafts / draft.text_at("draftId");
    const std::string archive = read_file(kept / "snapshot.zip");
    EXPECT_EQ(draft, json::Value(json::Object{{"draftId", kept.filename().native()},
                                              {"archiveSha256", sha256_hex(archive)},
                                              {"archiveSizeBytes", archive.size()},
                                              {"manifest", json::parse(manifest)}}));
    EXPECT_EQ(json::parse(read_file(kept / "draft.json")), draft);
    EXPECT_EQ(std::distance(fs::directory_iterator(kept), {}), 2);
    // In this phase both numbers count files, not bytes: 1 of 2, then 2 of 2, for files of 6 and 5
    // bytes.
    const std::string told =
        R"(profile-share-progress {"operationId":")" + operation_id + R"(","phase":"Vorbereiten",)";
    EXPECT_EQ(heard(), (std::vector{told + R"("completedBytes":1,"totalBytes":2})",
                                    told + R"("completedBytes":2,"totalBytes":2})"}));

    for (int times = 0; times < 2; ++times) {
        EXPECT_EQ(call("profile_share_discard", {{"draftId", draft.text_at("draftId")}}), nullptr);
    }
    EXPECT_TRUE(no_draft_is_left());
    // An ID must have the right form, or .. would lead out of the drafts folder.
    EXPECT_EQ(call("profile_share_discard", {{"draftId", ".."}}), "Ungültige Vorgangs-ID");
}

TEST_F(ShareDraftsTest, RefusesAFileAndLeavesNoDraft) {
    // About 40 KB as written, but about 180 KB once indented, as each zero then takes nine bytes:
    // six blanks, the digit, a comma and the line end.
    std::string grows_when_indented = R"({"version":1,"outfits":[[0)";
    for (int number = 0; number < 20'000; ++number) grows_when_indented += ",0";
    // Path, content and expected text. For secrets the name of a field decides, not its value or a
    // comment: name=secret and # token=1 pass. The search reaches into nested JSON and goes on
    // after a list in angle brackets, and the message names the field without quotes or the prefix
    // S:.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"config/b.json", R"({"a":[{"apiToken":1}]})", "Nicht übertragbares Feld: apiToken"},
        {"config/b.toml", "[web]\napi_key = 'x'", "Nicht übertragbares Feld: api_key"},
        {"config/b.cfg", "# token=1\nname=secret\r\n  \"db.Password\" : x",
         "Nicht übertragbares Feld: db.Password"},
        {"config/rcon.cfg", "general {\n    # S:token=x\n    S:words <\n     >\n    S:rcon.password=x\n}",
         "Nicht übertragbares Feld: rcon.password"},
        {"config/c.json", "{", "EOF while parsing an object at line 1 column 1"},
        {"config/c.bin", "\xff", "Konfiguration ist kein UTF-8-Text"},
        {"config/large.txt", std::string((1 << 20) + 1, 'x'), "Konfiguration größer als 1 MiB"},
        {".torvane/cosmetic-outfits.json", grows_when_indented + "]]}",
         "Outfitformat oder Limit nicht unterstützt"},
        {"config/auth.json", "{}", not_allowed},
        {"hs_err_pid1.log", "--accessToken", not_allowed},
        {".torvane-launch-args-1", "--accessToken", not_allowed},
        {"x.jar", "", not_allowed},
        {"../x.txt", "", "Unsicherer relativer Pfad"},
        {"mods/x.jar", "mod", "Datei doppelt ausgewählt"},
        {"mods/X.jar", "mod", "Ungültige oder doppelte Datei im Profilmanifest"},
    };
    // Chosen in every case below, ahead of the file under test. Naming it again makes the
    // duplicate, and X.jar clashes with it once case is ignored.
    put_file(game / "mods/x.jar", "mod");
    for (const auto& [path, content, text] : cases) {
        put_file(game / path, content);
        EXPECT_EQ(prepare({"mods/x.jar", path}), text) << path;
        EXPECT_TRUE(no_draft_is_left()) << path;
    }

    // config/b.json holds an apiToken, but reached through this link it is refused for the link
    // first, and the message names the link, not the file.
    fs::create_symlink(game / "config", game / "saves");
    EXPECT_EQ(prepare({"saves/b.json"}),
              "Verknüpfter Pfad wird nicht verändert: " + (game / "saves").native());
    EXPECT_EQ(prepare({"mods"}), "Is a directory (os error 21)");
    // Opening a pipe that has no writer normally blocks, so prepare has to turn it away without
    // waiting.
    mkfifo((game / "pipe").c_str(), 0600);
    EXPECT_EQ(prepare({"pipe"}), "Invalid argument (os error 22)");
    fs::resize_file(game / "mods/x.jar", (64 << 20) + 1);
    EXPECT_TRUE(prepare({"mods/x.jar"})
                    .get<std::string>()
                    ->starts_with("x.jar: Datei ist 64.00 MiB groß; erlaubt sind 64.00 MiB"));
    // The count is checked before duplicates, or the same path 513 times would give the other
    // message.
    EXPECT_EQ(prepare(json::Array(513, "options.txt")), "Zu viele Dateien");
    EXPECT_TRUE(no_draft_is_left());
}

TEST_F(ShareDraftsTest, RefusesFilesThatAreTooLargeTogether) {
    put_file(game / "large");
    // One file of 64 MiB under eight names makes exactly 512 MiB without eight copies on the disk.
    // The ninth file adds the single byte that is too much.
    fs::resize_file(game / "large", 64 << 20);
    json::Array paths;
    for (int number = 0; number < 8; ++number) {
        paths.push_back(std::to_string(number));
        fs::create_hard_link(game / "large", game / std::to_string(number));
    }
    put_file(game / "one-more", "x");
    paths.push_back("one-more");
    EXPECT_EQ(prepare(paths), "Profil ist größer als 512 MiB");
    EXPECT_EQ(heard("profile-share-progress").size(), 8u) << "exactly the limit passes";
}

TEST_F(ShareDraftsTest, RefusesASourceThatCanNotBeShared) {
    const std::string invalid = "Profilname, Minecraft- oder Loader-Version ist ungültig/unvollständig";
    for (const std::string& name : {std::string(" "), std::string("a\nb"), std::string(65, 'x')}) {
        EXPECT_EQ(prepare({}, name), invalid);
    }
    EXPECT_EQ(call("profile_share_prepare",
                   {{"operationId", operation_id},
                    {"paths", json::Array()},
                    {"name", "N"},
                    {"profileId", create_profile("Ohne Version", {{"loader", "fabric"}})}}),
              invalid);
    EXPECT_EQ(call("profile_share_scan", {{"profileId", "Insel"}}), "Ungültige Vorgangs-ID");
    EXPECT_EQ(call("profile_share_scan", {{"profileId", operation_id}}), "Profil nicht gefunden");
    {
        // The profile counts as starting while this object lives, so it needs a name and a block
        // of its own.
        const auto starting = launcher().rooms().profiles.games.begin_profile_launch(profile);
        EXPECT_EQ(prepare({}), "Das Quellprofil bitte zuerst beenden");
    }
}

TEST_F(ShareDraftsTest, TheProfileAndTheOutfitsMayLieBehindALink) {
    const std::string outfits = ".torvane/cosmetic-outfits.json";
    put_file(folder / "larger disk/config/a.toml", "a = 1");
    put_file(folder / "larger disk" / outfits, R"({"version":1,"outfits":[]})");
    fs::create_directories(game.parent_path());
    // A link inside a profile is refused, but the game folder itself may be one. The profile's
    // folder and the configured one both lead to the same place here.
    for (const fs::path& link : {game, folder / "Spiele"})
        fs::create_directory_symlink(folder / "larger disk", link);
    json::Value settings = run("get_settings");
    settings["gameDir"] = (folder / "Spiele").string();
    run("save_settings", {{"settings", settings}});
    EXPECT_EQ(offered(), (std::vector<std::string>{"config/a.toml configs", outfits + " outfits"}));
    EXPECT_EQ(entries_of(prepare({"config/a.toml", outfits})).size(), 3u);
}

TEST_F(ShareDraftsTest, OneOperationRunsAtATimeAndCanBeCancelledToItsEnd) {
    put_file(game / "mods/x.jar");
    {
        // Runs in the middle of the prepare below, which must still deliver its draft: neither the
        // refused calls nor the cancel for another ID may disturb it.
        const auto listening = on_progress([&] {
            EXPECT_EQ(prepare({}), "Ein Profiltransfer läuft bereits");
            EXPECT_EQ(call("profile_share_discard", {{"draftId", operation_id}}),
                      "Laufenden Vorgang zuerst beenden");
            EXPECT_EQ(call("profile_share_cancel", {{"operationId", random_uuid()}}), nullptr);
        });
        // The draft has to go, or the next block would find it when it checks that none is left.
        run("profile_share_discard", {{"draftId", prepare({"mods/x.jar"}).text_at("draftId")}});
    }
    {
        // With a single file the cancel arrives after the last one has been taken, and still
        // counts.
        const auto listening = on_progress([&] { cancel(); });
        EXPECT_EQ(prepare({"mods/x.jar"}), "Vorgang abgebrochen");
        EXPECT_TRUE(no_draft_is_left());
    }
    EXPECT_EQ(cancel(), nullptr);
    EXPECT_NE(prepare({"mods/x.jar"}).text_at("draftId"), "") << "a cancel that came too late is forgotten";
    EXPECT_EQ(call("profile_share_cancel", {{"operationId", "1"}}), "Ungültige Vorgangs-ID");
}

TEST_F(ShareDraftsTest, ACancelThatOvertakesItsOperationCounts) {
    put_file(game / "mods/x.jar");
    json::Object arguments = {{"operationId", operation_id}};
    // Tells the command of the call before its work begins, so the ID is known when the cancel
    // arrives. Otherwise this would be like the late cancel in the test above, which is forgotten.
    launcher().commands().find("profile_share_prepare").when_called(arguments);
    cancel();
    EXPECT_EQ(prepare({"mods/x.jar"}), "Vorgang abgebrochen");
}

TEST_F(ShareDraftsTest, AFileThatChangesMeanwhileIsNotPackedUnderItsOldDigest) {
    put_file(game / "mods/x.jar", "old");
    // Both contents have three bytes, so comparing sizes would miss the change. The event comes
    // once the digest is taken but before the file is packed.
    const auto listening = on_progress([&] { put_file(game / "mods/x.jar", "new"); });
    EXPECT_EQ(prepare({"mods/x.jar"}), "Datei wurde während der Vorbereitung geändert: mods/x.jar");
    EXPECT_TRUE(no_draft_is_left());
}

TEST_F(ShareDraftsTest, WhatAKilledLauncherHadBegunIsFinishedBeforeItIsShared) {
    quit();
    // Leaves the swap of the two jars half done. The launcher that offered() starts must finish it
    // before it scans.
    interrupt_replacement(data_dir, game, "a-1.jar", "a-2.jar");
    EXPECT_EQ(offered(), (std::vector<std::string>{"mods/a-2.jar mods"}));
}

TEST_F(ShareDraftsTest, AnUnfinishedDraftGoesAtTheNextStart) {
    const std::string whole = prepare({}).text_at("draftId");
    // Unlike the whole draft, this folder has no draft.json. Starting the launcher is enough to
    // remove it; no sharing command has to run.
    put_file(drafts / operation_id / "snapshot.zip");
    quit();
    launcher();
    EXPECT_EQ(files_below(drafts), (std::vector{whole + "/draft.json", whole + "/snapshot.zip"}));
}

} // namespace
