/*
 * Imports modpack archives of two formats, directly and through the download queue, against a
 * pretended internet, and checks what lands in the profile, what the answer says and which
 * requests were made. A test builds an archive in memory, sets how the hosts answer, runs the
 * import and hands the result or the newest profile to go_on_with, after which dir and id are used
 * for that profile. A refused import answers with a text in place of an object, so many tests
 * compare the answer with the message itself. One hook replaces a system function for the whole
 * test program.
 */
#include "modpacks/pretended_packs.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <future>

namespace fs = std::filesystem;

static std::function<void()> at_flush; // set while nothing runs
/// Stands before the system's own, to look at what is there when the disk is flushed.
extern "C" int syncfs(int descriptor) noexcept {
    // The function is noexcept, so an exception from the hook would end the whole test program.
    if (at_flush) at_flush();
    // Goes to the kernel directly, since a call of syncfs by name would come back to this
    // function.
    return static_cast<int>(syscall(SYS_syncfs, descriptor));
}

namespace {

const std::string import_event = "modpack-import-progress";

class PackImportTest : public ModpackTest {
protected:
    // Writes the archive to disk first, because the command takes a path. The answer is an object
    // on success and the error text on failure.
    Value import_mrpack(const std::string& archive) {
        return call("import_modrinth_pack", {{"mrpackPath", on_disk(archive)}});
    }
    Value import_zip(const std::string& archive) {
        return call("import_curseforge_pack", {{"zipPath", on_disk(archive)}});
    }

    /// Overwrites a number in what the archive's directory says of an entry.
    static void patch_directory(std::string& archive, const std::string& name, std::size_t offset,
                                std::uint32_t number) {
        // In a ZIP file's central directory an entry has 46 fixed bytes in front of its name, so a
        // field's place is counted back from the name.
        constexpr std::size_t fixed_size = 46;
        // The directory stands behind the files' data, so the last mention of the name is the one
        // in the directory. The name must occur, and no later entry may begin with it. The four
        // bytes are copied in the machine's order, and ZIP wants the lowest first.
        archive.replace(archive.rfind(name) - fixed_size + offset, 4, reinterpret_cast<const char*>(&number),
                        4);
    }
};

TEST_F(PackImportTest, AnOverrideWinsOverADownloadAndEventsKeepTheirOrder) {
    const Object slow = listed("mods\\a.jar", "listed");
    // The delay makes the download the slowest part. If the overrides did not wait for it,
    // "listed" would be written last and win.
    internet.answer(PretendedCatalog::content, "/files/" + sha256_hex("listed"),
                    PretendedAnswer{.body = "listed", .delay_milliseconds = 100});
    const std::string file = on_disk(mrpack({slow}, {{"client-overrides/mods/a.jar", "client"},
                                                     {"overrides/mods/a.jar", "both"},
                                                     {"server-overrides/b", "server"}}));
    // Compared as raw text, so the order of the keys counts as well. Two overrides are counted
    // because both go to mods/a.jar, and the one meant for the server is left out.
    const std::string answer = call_text("import_modrinth_pack", {{"mrpackPath", file}, {"profileName", ""}});
    go_on_with(json::parse(answer));
    EXPECT_EQ(answer, R"({"profileId":")" + id +
                          R"(","profileName":"","modsInstalled":1,"overridesCopied":2,)"
                          R"("manualDownloads":[],"failedFiles":[]})");
    EXPECT_EQ(game_files_below(dir), Names{"mods/a.jar"});
    EXPECT_EQ(read_file(dir / "mods/a.jar"), "client");
    // The backslash in the listed path has become a separator, so the event shows just "a.jar".
    EXPECT_EQ(progress(import_event),
              (Names{"metadata 0/1 Modrinth-Dateien werden vorbereitet...", "files 1/1 a.jar",
                     "overrides 1/1 Overrides werden kopiert...", "done 1/1 Abgeschlossen"}));
}

TEST_F(PackImportTest, TheProfileIsAsTheArchiveSays) {
    const auto loaders = [](const Array& list) {
        return Object{{"name", nullptr}, {"minecraft", Object{{"version", "1.20.1"}, {"modLoaders", list}}}};
    };
    // A braced list is evaluated from left to right, so the profiles are made in the order of the
    // cases. With no name the format's own title is used, and its brackets stay empty when no game
    // version is given. "neoforge-1-beta" is split at its first dash into "neoforge" and "1-beta",
    // and "Forge-2" with a capital counts as no known loader.
    const std::pair<Value, std::string> cases[] = {
        {import_mrpack(mrpack({}, {}, {{"name", nullptr}, {"dependencies", Object()}})),
         "Modrinth Pack (), , vanilla, "},
        {import_mrpack(mrpack({}, {}, {{"dependencies", Object{{"forge", "1"}, {"quilt-loader", "2"}}}})),
         "Insel, , quilt, 2"},
        {import_zip(curseforge_zip({})), "Insel, 1.20.4, fabric, 0.15.7"},
        {import_zip(
             curseforge_zip({}, {}, loaders({Object{{"id", "neoforge-1-beta"}}, Object{{"id", "forge-2"}}}))),
         "CurseForge Pack (1.20.1), 1.20.1, neoforge, 1-beta"},
        {import_zip(curseforge_zip({}, {}, loaders({Object{{"id", "Forge-2"}}}))),
         "CurseForge Pack (1.20.1), 1.20.1, vanilla, "},
    };
    const Array made = profiles();
    ASSERT_EQ(made.size(), 1 + std::size(cases));
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        // The profile at index 0 was there before the imports, so case i made the one at i + 1.
        const Value& p = made[i + 1];
        EXPECT_EQ(
            join({p.text_at("name"), p.text_at("version"), p.text_at("loader"), p.text_at("loaderVersion")},
                 ", "),
            cases[i].second);
    }
}

TEST_F(PackImportTest, AFileWhoseUseForTheClientIsUnknownComes) {
    Object names_none = listed("d", "d");
    names_none["env"] = Object{{"client", nullptr}};
    // "unknown" and null both let the file come switched on, "optional" brings it switched off,
    // and "unsupported" is the one value here that keeps it away.
    go_on_with(import_mrpack(mrpack({listed("a", "a", "unknown"), listed("b", "b", "optional"),
                                     listed("c", "c", "unsupported"), names_none})));
    EXPECT_EQ(game_files_below(dir), (Names{"a", "b.disabled", "d"}));
}

TEST_F(PackImportTest, WhatIsNoPackMakesNoProfile) {
    EXPECT_EQ(import_mrpack(curseforge_zip({})), "Keine modrinth.index.json in der .mrpack-Datei gefunden");
    EXPECT_EQ(import_zip(mrpack({})), "Keine manifest.json in der ZIP-Datei gefunden");
    // The byte 0xff cannot occur in UTF-8, so the index is refused before it is read as JSON.
    EXPECT_EQ(import_mrpack(zip_of({{"modrinth.index.json", "\xff"}})), "stream did not contain valid UTF-8");
    EXPECT_EQ(call("import_modrinth_pack", {{"mrpackPath", "missing"}}),
              "No such file or directory (os error 2)");
    // Here it matters only that the answer is a text, since get gives null for a value of another
    // type. The last archive spells its keys "projectId" and "fileId", where the manifest has
    // "projectID" and "fileID".
    for (const Value& refused :
         {import_mrpack("<html>"), import_mrpack(mrpack({listed("a", "a")}, {}, {{"files", "a"}})),
          import_zip(curseforge_zip({Object{{"projectId", 1}, {"fileId", 1}}}))})
        EXPECT_NE(refused.get<std::string>(), nullptr);

    quit();
    environment.variables.erase("CURSEFORGE_API_KEY");
    // The text is no archive, yet the complaint is about the key: that check comes before the
    // contents are looked at.
    EXPECT_EQ(import_zip("never opened"),
              "CurseForge API-Key nicht konfiguriert. Bitte in den Einstellungen hinterlegen.");
    // The one profile is the one from before. A refusal leaves neither a half-made profile nor a
    // progress event behind.
    EXPECT_EQ(profiles().size(), 1u);
    EXPECT_EQ(heard(import_event).size(), 0u);
}

TEST_F(PackImportTest, AFailedFileFailsAModrinthPackWhenAllOthersHaveCome) {
    // No address to fetch it from. It is listed twice below but named once in the error, so six
    // failing entries make five failures.
    const Object twice = with(listed("none", "x"), {{"downloads", Array()}});
    EXPECT_EQ(
        import_mrpack(
            mrpack({listed("..\\x", "x"), listed("mods/C:x", "x", "optional"), listed("/x", "x"), twice,
                    twice, with(listed("sha1", "x"), {{"hashes", Object{{"sha1", std::string(40, 'a')}}}}),
                    listed("mods/a.jar", "a")},
                   {{"overrides/options.txt", "o"}})),
        "5 Modrinth-Datei(en) konnten nicht installiert werden: Keine Download-URL für none; "
        "Prüfsumme stimmt nicht für sha1; Unsicherer Pfad in Modpack abgelehnt: ../x; "
        "Unsicherer Pfad in Modpack abgelehnt: /x; Unsicherer Pfad in Modpack abgelehnt: mods/C:x.disabled");
    go_on_with(profiles().back(), "id");
    // Looks from the folder above the game's, where "../x" would have landed. options.txt is
    // missing too: the overrides are not copied once a listed file has failed.
    EXPECT_EQ(files_below(dir.parent_path()), Names{".minecraft/mods/a.jar"});
    // All seven entries count towards the total, the repeated one included, and just the file that
    // came sends an event.
    EXPECT_EQ(progress(import_event).back(), "files 1/7 a.jar");
}

TEST_F(PackImportTest, AStrangersPackReachesOnlyThePublicInternet) {
    const auto from = [&](const std::string& address) {
        return with(listed("mods/a.jar", "a"), {{"downloads", Array{address}}});
    };
    // Each address breaks one rule: a file scheme, no encryption, a loopback address, an unusual
    // port, and a host of the game's own services.
    for (const std::string& address :
         {"file://" + on_disk("a"), std::string("http://mirror.example.net/a"),
          std::string("https://127.0.0.1/a"), std::string("https://mirror.example.net:8443/a"),
          std::string("https://api.minecraftservices.com/minecraft/profile")})
        EXPECT_EQ(import_mrpack(mrpack({listed("b", "b"), from(address)})),
                  "mods/a.jar: Unsichere Download-Adresse abgelehnt: " + address);
    // The harmless "b" is listed first, yet nothing was requested and no profile made, so the
    // addresses are checked before the first download.
    EXPECT_EQ(profiles().size(), 1u);
    EXPECT_EQ(internet.requests().size(), 0u);

    // The address in the pack is acceptable and only the redirect leads into a private network.
    // That shows up during the download, so the targets of redirects have to be checked as well.
    internet.answer("mirror.example.net", "/a",
                    PretendedAnswer{.status = 302, .headers = {{"Location", "https://10.0.0.1/a"}}});
    const std::string error =
        *import_mrpack(mrpack({from("https://mirror.example.net/a")})).get<std::string>();
    EXPECT_NE(error.find("mods/a.jar konnte nicht heruntergeladen werden: Unsichere"), std::string::npos)
        << error;
}

TEST_F(PackImportTest, AHostThatFailsHalfOfTheFilesIsAskedThriceForThose) {
    Array files;
    for (const std::string name : {"a", "b", "c", "d"}) files.push_back(listed(name, name));
    // This answer stays the same for each request, so all attempts for "b" fail.
    internet.answer(PretendedCatalog::content, "/files/" + sha256_hex("b"), PretendedAnswer{.status = 500});
    internet.answer(PretendedCatalog::content, "/files/" + sha256_hex("d"),
                    PretendedAnswer{.body = "cut off", .cut_off_after = 2});
    const std::string error = *import_mrpack(mrpack(files)).get<std::string>();
    // The first text also proves the count and that b is named first, the second that d follows it
    // after a semicolon.
    for (const std::string name : {"2 Modrinth-Datei(en) konnten nicht installiert werden: b", "; d"})
        EXPECT_NE(error.find(name + " konnte nicht heruntergeladen werden: "), std::string::npos) << error;
    go_on_with(profiles().back(), "id");
    EXPECT_EQ(game_files_below(dir), (Names{"a", "c"}));
    // Three requests are the limit for one file, and the good files beside it have come all the
    // same.
    EXPECT_EQ(internet.requests(PretendedCatalog::content, "/files/" + sha256_hex("b")).size(), 3u);
}

TEST_F(PackImportTest, NoOverrideLeavesTheProfileAndThoseThatFailAreNamed) {
    // The first four names try to leave the game folder by "..", by backslashes or by a drive
    // letter. The link's contents are the path it would point to, and the next entry tries to
    // write through it.
    std::string archive = mrpack({}, {{"overrides/../up", "x"},
                                      {"overrides/a\\..\\..\\up", "x"},
                                      {"overrides\\..\\up", "x"},
                                      {"overrides/C:/drive", "x"},
                                      {"overrides/link", folder.path()},
                                      {"overrides/link/through", "x"},
                                      {"overrides/bomb", std::string(4 << 20, '0')},
                                      {"overrides/config\\sound", "x"}});
    // The entry unpacks to 4 << 20 = 4194304 bytes, but the directory now promises 4096. Unpacking
    // has to stop at the promise and report the entry.
    patch_directory(archive, "overrides/bomb", 24, 4096); // its size
    // Cut off in front of the longer name, because patch_directory takes the last match and would
    // otherwise hit "overrides/link/through".
    std::string as_link = archive.substr(0, archive.rfind("overrides/link/through"));
    // The Unix mode is in the upper 16 bits of this field, and 0120777 marks a symbolic link.
    patch_directory(as_link, "overrides/link", 38, 0120777u << 16); // its mode
    // The patch swaps four bytes for four, so the length is unchanged and the rest of the
    // directory still fits behind it.
    archive.replace(0, as_link.size(), as_link);

    const Value task = queue({{"kind", "mrpackImport"}, {"mrpackPath", on_disk(archive)}});
    // The four escaping names are skipped without being reported, which leaves bomb and
    // link/through as the two failures.
    EXPECT_EQ(task.text_at("detail"), "Modpack importiert · 0 manuelle Nachträge · 2 weitere Fehler");
    const Names failed = texts(task, "failedFiles");
    ASSERT_EQ(failed.size(), 2u);
    EXPECT_TRUE(failed[0].starts_with("bomb konnte nicht gespeichert werden: ")) << failed[0];
    EXPECT_TRUE(failed[1].starts_with("link/through konnte nicht gespeichert werden: ")) << failed[1];
    // The link has become a plain file with the path as its text. That is why link/through fails:
    // a file stands where its folder would have to be.
    EXPECT_EQ(files_below(dir.parent_path()), (Names{".minecraft/config/sound", ".minecraft/link"}));
    EXPECT_FALSE(fs::is_symlink(dir / "link"));
    // This is where the entry would have landed if the link had been followed.
    EXPECT_FALSE(fs::exists(folder / "through"));
}

TEST_F(PackImportTest, ACurseForgePackGoesOnPastEveryFileThatFails) {
    // The project's type decides the folder: a file of type 17 goes to saves, and 4471 has no
    // folder and is reported.
    curseforge.add_project(1002, "World", 17);
    curseforge.add_project(1003, "Another pack", 4471);
    Array files = {offered(1, "a.jar", true, PretendedCurseForge::Address::on_request), offered(2, " w.zip "),
                   offered(3, "pack.zip"), named(6, false), named(1)};
    // The file name is unfit for use, so the error calls the file by its display name instead.
    curseforge.add_file(
        {.id = 4, .project = 1004, .filename = "../x.jar", .changes = {{"displayName", "X"}}});
    curseforge.add_file(
        {.id = 5,
         .project = 1005,
         .filename = "e.jar",
         .changes = {{"hashes", Array{Object{{"algo", 1}, {"value", std::string(40, '0')}}}}}});
    files.insert(files.end(), {named(4), named(5)});
    // Fills the list up to 120 entries with optional files that CurseForge does not know. None of
    // them may appear among the failures.
    for (std::uint64_t unknown = 100; files.size() < 120; ++unknown) files.push_back(named(unknown, false));

    // The manifest names its own overrides folder, and the slashes around it do not matter:
    // data/config/a becomes config/a. The entry below "overrides" is then not copied.
    const Value result = go_on_with(import_zip(
        curseforge_zip(files, {{"data/config/a", "a"}, {"overrides/b", "b"}}, {{"overrides", "/data//"}})));
    EXPECT_EQ(texts(result, "failedFiles"),
              (Names{"X: CurseForge hat einen ungültigen Dateinamen geliefert.",
                     "e.jar: SHA-1-Prüfung der CurseForge-Datei fehlgeschlagen.",
                     "pack.zip: CurseForge-Projekttyp 4471 hat keinen unterstützten Installationsordner"}));
    EXPECT_EQ(game_files_below(dir), (Names{"config/a", "mods/a.jar", "saves/w.zip"}));
    // The files are looked up in batches: three requests serve 120 entries.
    EXPECT_EQ(internet.requests(PretendedCurseForge::api, "/v1/mods/files").size(), 3u);
    EXPECT_EQ(internet.requests(PretendedCurseForge::api, "/v1/mods/1001/*").size(), 1u)
        << "its address is asked for once";
    const Names told = progress(import_event);
    ASSERT_EQ(told.size(), 5u);
    // The 2 matches a.jar and w.zip, the files that have come; the second listing of a.jar adds
    // nothing.
    EXPECT_EQ(told[3], "overrides 2/120 Overrides werden kopiert...");
}

TEST_F(PackImportTest, ACurseForgePackMissesNothingWhenCurseForgeStumbles) {
    Array files;
    for (std::uint64_t number = 1; number <= 60; ++number)
        files.push_back(offered(number, std::to_string(number) + ".jar"));
    curseforge.stumble(2);
    const Value result = go_on_with(import_zip(curseforge_zip(files)));
    // A gap would show as a name here or as a count below 60 in the next check, so a lost batch
    // cannot pass unnoticed.
    EXPECT_EQ(texts(result, "failedFiles"), Names());
    EXPECT_EQ(files_below(dir / "mods").size(), 60u);
}

TEST_F(PackImportTest, AnImportThatFailedGoesOnInItsProfile) {
    const std::string archive = mrpack({listed("mods/a.jar", "a"), listed("mods/b.jar", "b")});
    const std::string missing = "/files/" + sha256_hex("b");
    publish_mrpack("V1", archive);
    for (const Object& request : {Object{{"kind", "mrpackImport"}, {"mrpackPath", on_disk(archive)}},
                                  Object{{"kind", "modrinthMod"}, {"versionId", "V1"}}}) {
        internet.answer(PretendedCatalog::content, missing, PretendedAnswer{.status = 404});
        const std::size_t before = profiles().size();
        const Value failed = queue(request);
        // The two texts are joined to check both at once. The failed task still has to know its
        // profile, because the retry goes on in it.
        EXPECT_EQ(failed.text_at("status") + failed.text_at("targetProfileId"), "failed" + id);
        internet.answer(PretendedCatalog::content, missing, PretendedAnswer{.body = "b"});
        // Forgets what the first attempt fetched, so the count at the end covers the retry alone.
        internet.forget_requests();
        run("retry_download", {{"taskId", failed.text_at("id")}});
        EXPECT_EQ(wait_for_task(failed.text_at("id")).text_at("status"), "completed");
        // One more than before the first attempt: the retry has made no second profile.
        EXPECT_EQ(profiles().size(), before + 1);
        EXPECT_EQ(files_below(dir / "mods"), (Names{"a.jar", "b.jar"}));
        EXPECT_EQ(internet.requests(PretendedCatalog::content).size(), 1u) << "what has come stays";
    }
}

TEST_F(PackImportTest, WhatIsCompletedIsOnTheDisk) {
    publish_mrpack("V1", mrpack({listed("mods/a1.jar", "a")}, {{"overrides/o", "o"}}));
    site.set_modpack("p", {linked_mod("1", "first.jar")}, {site.modpack_file("o", "o")});
    Names flushed;
    // Notes what the newest profile holds at the moment of a flush. The first two notes are what
    // the records say about the installed version, and they are empty as long as a record is
    // missing.
    at_flush = [&] {
        const fs::path newest = game_dir(profiles().back().text_at("id"));
        for (const char* record : {"modpack_source.json", "torvane_pack.json"}) {
            const Value stored = json::parse(read_file_if_present(newest / record).value_or("{}"));
            flushed.push_back(stored.text_at("versionId") + stored.text_at("packCatalogHash"));
        }
        for (const std::string& file : files_below(newest)) {
            // The launcher's own files are left out, so that the lists below name just what the
            // pack has brought.
            if (!file.ends_with(".json") && !file.starts_with(".torvane/")) flushed.push_back(file);
        }
    };
    const auto flushed_during = [&](const std::function<void()>& work) {
        flushed.clear();
        work();
        return flushed;
    };
    // The mods and overrides are already there at the flush and the records are not, so a record
    // that says "installed" can reach the disk only after the files it speaks of. A second flush
    // would add further notes and fail the comparison.
    EXPECT_EQ(flushed_during([&] {
                  queue({{"kind", "modrinthMod"}, {"versionId", "V1"}});
              }),
              (Names{"", "", "mods/a1.jar", "o"}));
    EXPECT_EQ(flushed_during([&] {
                  queue({{"kind", "modpack"}, {"modpackId", "p"}});
              }),
              (Names{"", "", "mods/first.jar", "o"}));
    // A flush would leave at least the two notes for the records, so an empty list proves that
    // there was none.
    EXPECT_EQ(flushed_during([&] { for_profile("repair_torvane_modpack"); }), Names())
        << "nothing was written";
    // The hook refers to variables of this test, and later tests in the same program flush too.
    at_flush = nullptr;
}

TEST_F(PackImportTest, AHostsPageIsNotTakenForAFile) {
    const std::string page = "\n<!DOCTYPE html><html>try again</html>";
    // These take away, one after the other, what a download can be checked against: first the
    // digest, then the length as well.
    const Object no_digest{{"hashes", Array()}}, no_length{{"hashes", Array()}, {"fileLength", 0}};
    const auto file = [&](std::uint64_t number, const std::string& name, const Object& changes = {}) {
        curseforge.add_file({.id = number, .project = number + 1000, .filename = name, .changes = changes});
        return named(number);
    };
    const Array files{file(1, "once.jar"), file(2, "digest.jar"), file(3, "length.jar", no_digest),
                      file(4, "page.jar", no_length), file(5, "half.jar", no_length)};
    const auto answer_of = [&](std::uint64_t number, const PretendedAnswer& answer) {
        internet.answer(PretendedCurseForge::cdn, "/files/" + std::to_string(number), answer);
    };
    // Counts requests inside the answering function, which may run on another thread than the
    // test.
    std::atomic<int> asked = 0;
    // The first request gets the page and the next one the real jar, so this file comes at the
    // second attempt.
    internet.answer(PretendedCurseForge::cdn, "/files/1", [&](const PretendedRequest&) {
        return PretendedAnswer{.body = ++asked == 1 ? page : jar_of("1")};
    });
    // The same page is caught by a different check each time: by the digest for 2, by the length
    // for 3, and for 4, where neither is known, because it is no archive.
    for (const std::uint64_t number : {2, 3, 4}) answer_of(number, {.body = page});
    // The first 40 bytes of a real jar. The beginning looks right, so only a check for
    // completeness finds it out.
    answer_of(5, {.body = jar_of("5").substr(0, 40)});

    const Value result = go_on_with(import_zip(curseforge_zip(files)));
    EXPECT_EQ(texts(result, "failedFiles"),
              (Names{"digest.jar: SHA-1-Prüfung der CurseForge-Datei fehlgeschlagen.",
                     "half.jar konnte nicht heruntergeladen werden: keine vollständige JAR/ZIP-Datei",
                     "length.jar konnte nicht heruntergeladen werden: the file isn't " +
                         std::to_string(jar_of("3").size()) + " bytes long",
                     "page.jar konnte nicht heruntergeladen werden: keine vollständige JAR/ZIP-Datei"}));
    EXPECT_EQ(game_files_below(dir), Names{"mods/once.jar"});

    const Object nothing_known{{"hashes", Object()}, {"fileSize", "unknown"}};
    const auto listed_page = [&](const std::string& path) { return with(listed(path, page), nothing_known); };
    // With no digest and no length the path decides: a page is welcome as help.html and refused as
    // a.toml. b.txt has one byte where five are promised, and the size alone is enough to refuse
    // it.
    EXPECT_EQ(import_mrpack(mrpack({listed_page("config/help.html"), listed_page("config/a.toml"),
                                    with(listed("b.txt", "b"), {{"hashes", Object()}, {"fileSize", 5}})})),
              "2 Modrinth-Datei(en) konnten nicht installiert werden: Prüfsumme stimmt nicht für b.txt; "
              "config/a.toml konnte nicht heruntergeladen werden: eine Webseite statt der Datei");
    go_on_with(profiles().back(), "id");
    EXPECT_EQ(game_files_below(dir), Names{"config/help.html"});
}

TEST_F(PackImportTest, AnIndexOfAHundredThousandFilesCanBeStopped) {
    std::string index = R"({"files":[)";
    const std::string url = site.host_file("x", "x");
    for (int i = 0; i < 100'000; ++i)
        index += R"({"path":"f)" + std::to_string(i) + R"(","downloads":[")" + url + R"("]},)";
    // Each entry ends in a comma, and the last one is turned into the closing bracket.
    index.back() = ']';
    const std::string file = on_disk(zip_of({{"modrinth.index.json", index + "}"}}));
    std::stop_source stop;
    // The call returns only when the import ends, so it needs a thread of its own for the test to
    // stop it midway.
    auto running = std::async(std::launch::async, [&] {
        return call("import_modrinth_pack", {{"mrpackPath", file}}, stop.get_token());
    });
    // Waits until the downloads have begun. Before that the stop might come too early, and there
    // would be no profile to look into.
    wait_for(R"("phase":"files")");
    stop.request_stop();
    EXPECT_EQ(running.get(), "Vorgang abgebrochen");
    // A stopped import must leave no working files behind in the profile.
    EXPECT_TRUE(fs::is_empty(game_dir(profiles().back().text_at("id")) / ".torvane"));
}

TEST_F(PackImportTest, EveryKindOfQueuedPackBecomesAProfile) {
    // The leading "./" is dropped and "optional" adds the suffix, so the path is recorded as
    // mods/a.jar.disabled.
    const std::string modrinth_pack =
        mrpack({listed("./mods/a.jar", "a", "optional")}, {{"client-overrides/o", "o"}});
    const std::string curseforge_pack = curseforge_zip({offered(1, "a.jar", false)}, {{"overrides/o", "o"}});
    publish_mrpack("V1", modrinth_pack);
    publish_curseforge_zip(90, curseforge_pack);
    const std::string paths = R"("packName":"Insel","managedPaths":["mods/a.jar.disabled","o"],)"
                              R"("versionDate":"2026-01-01T00:00:00Z"})";
    // An empty source means that no record is expected: a pack from the player's disk has no
    // published version to be updated from.
    const struct {
        Object request;
        bool names_profile;
        std::string source;
    } cases[] = {
        {{{"kind", "mrpackImport"}, {"mrpackPath", on_disk(modrinth_pack)}}, false, ""},
        {{{"kind", "curseforgeImport"}, {"zipPath", on_disk(curseforge_pack)}}, true, ""},
        {{{"kind", "modrinthMod"}, {"versionId", "V1"}},
         false,
         R"({"source":"modrinth","projectId":"insel","versionId":"V1",)" + paths},
        {{{"kind", "curseforgeMod"}, {"fileId", 90}},
         true,
         R"({"source":"curseforge","projectId":"9","versionId":"90",)" + paths},
    };
    for (const auto& each : cases) {
        const Value task = queue(each.request);
        EXPECT_EQ(task.text_at("detail"),
                  each.names_profile ? "Modpack vollständig importiert" : "Download abgeschlossen")
            << task.text_at("error");
        EXPECT_EQ(task.text_at("targetProfileId"), each.names_profile ? id : "");
        EXPECT_TRUE(fs::exists(dir / "mods/a.jar.disabled") && fs::exists(dir / "o"));
        // A missing record reads as "null", the same value that an empty source is turned into.
        EXPECT_EQ(json::parse(read_file_if_present(dir / "modpack_source.json").value_or("null")),
                  json::parse(each.source.empty() ? "null" : each.source));
    }
    // The profile from the start and one for each of the four cases.
    EXPECT_EQ(profiles().size(), 5u);
}

} // namespace
