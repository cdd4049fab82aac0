/*
 * Puts logs and crash reports into a profile's game directory, then asks the launcher for an
 * analysis or an upload and compares the answers. The first test drives the built program; the
 * others use the launcher of LaunchTest. Uploads go to a pretended log service, and last_upload
 * reads back what that service would have kept. Within a test the files stay in place from step to
 * step, so later expectations build on earlier files.
 */
#include "accounts/vault.h"
#include "app/launcher.h"
#include "app/online_program.h"
#include "app/rooms.h"
#include "launch/launch_fixture.h"

#include <sys/stat.h>

#include <fstream>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// Has to run before the first upload. The id in this answer comes back in the link that the upload
// commands return.
void accept_logs(PretendedInternet& internet) {
    internet.answer("api.mclo.gs", "/1/log", {.body = R"({"success":true,"id":"abc123","lines":2})"});
}

/// What the service has kept of it: it says nothing of the rest.
std::string last_upload(const PretendedInternet& internet) {
    // The service keeps 10 MiB and 25,000 lines. back() needs at least one request to have been
    // made.
    std::string text = internet.requests("api.mclo.gs").back().parameter("content").substr(0, 10 << 20);
    std::size_t end = 0;
    // From the second round on the search starts one past the last line break, or it would find
    // the same one again. After 25,000 rounds end is the 25,000th break, which is cut off too, so
    // 24,999 remain. A shorter text ends with npos and is kept whole.
    for (int line = 0; line < 25'000 && end != text.npos; ++line) end = text.find('\n', end + (line > 0));
    return text.substr(0, end);
}

class CrashTest : public LaunchTest {
protected:
    CrashTest() { accept_logs(internet); }

    // The default is a JSON null, which stands for an exit code that is not known.
    json::Value analyze(json::Value exit_code = {}) {
        return run("analyze_crash_log", {{"profileId", id}, {"exitCode", exit_code}});
    }
    std::string upload() {
        EXPECT_EQ(call("upload_crash_log", {{"profileId", id}}), "https://mclo.gs/abc123");
        return last_upload(internet);
    }
    // Sets the time of the file back by age. Tests use this to place a report before or after the
    // start of a game.
    void put_report(const std::string& name, std::string_view text, std::chrono::hours age = {}) {
        put_file(dir / "crash-reports" / name, text);
        fs::last_write_time(dir / "crash-reports" / name, fs::file_time_type::clock::now() - age);
    }

    // Each of these initial values uses the one before it, so id, dir and log must keep this
    // order.
    const std::string id = create_profile("Insel");
    const fs::path dir = game_dir(id), log = dir / "logs/latest.log";
};

} // namespace

TEST(BuiltCrashHelp, NamesTheCauseAndSharesTheLogWithoutItsToken) {
    TemporaryFolder folder;
    PretendedInternet internet;
    accept_logs(internet);
    OnlineProgram launcher(folder, internet);
    const fs::path dir = launcher.create_profile("Insel", "1.20.4");
    // The game directory lies in a folder that has the profile's id as its name.
    const json::Object profile{{"profileId", dir.parent_path().filename().string()}};
    put_file(dir / "logs/latest.log", "java --accessToken abc --demo\r\njava.lang.OutOfMemoryError\r\n");

    // The two lines end with \r\n, and the last line end does not begin a third line, hence a
    // count of 2.
    EXPECT_EQ(launcher.call("analyze_crash_log", profile),
              R"({"id":1,"ok":{"category":"outOfMemory","title":"Minecraft hatte zu wenig RAM",)"
              R"("description":"Das Spiel ist abgestürzt, weil der Java-Heap-Speicher erschöpft war. Erhöhe )"
              R"(den maximalen RAM in den Profileinstellungen.","suggestions":[{"label":"RAM erhöhen",)"
              R"("detail":"Öffne die Profileinstellungen und erhöhe den maximalen RAM auf mindestens 4 GB.",)"
              R"("action":"open_profile_settings"},{"label":"Profil reparieren","detail":"Fehlende oder )"
              R"(beschädigte Spieldateien werden neu heruntergeladen.","action":"repair_profile"}],)"
              R"("logLineCount":2}})");
    EXPECT_EQ(launcher.run("upload_crash_log", profile), "https://mclo.gs/abc123");
    // Besides the token, the upload changes \r\n to \n, drops the last line end and puts a heading
    // on top.
    EXPECT_EQ(last_upload(internet),
              "----- latest.log -----\njava --accessToken [REDACTED] --demo\njava.lang.OutOfMemoryError");
}

TEST_F(CrashTest, TheFirstCauseThatFitsDecides) {
    // Where two causes fit, the row shows which one wins: the first has a mixin failure and a full
    // heap, and memory decides. Other rows hold near misses. The JVM flag contains
    // "OutOfMemoryError" without being one, and "already present" counts only when mods are
    // mentioned too. The last row shows that bytes that are no UTF-8, and capitals, do not hide a
    // cause.
    const std::pair<const char*, const char*> cases[] = {
        {"Mixin apply failed\nJava heap space", "outOfMemory open_profile_settings repair_profile"},
        {"JVM Flags: -XX:+HeapDumpOnOutOfMemoryError", "unknown repair_profile"},
        {"UnsupportedClassVersionError", "wrongJavaVersion open_settings_java"},
        {"Incompatible mods found!\n - Replace 'OpenJDK 64-Bit Server VM' (java) 17 with version 21 or "
         "later.",
         "wrongJavaVersion open_settings_java"},
        {"# There is insufficient memory for the Java Runtime Environment to continue.\n"
         "# An error report file with more information is saved as:\n# hs_err_pid7.log",
         "unknown repair_profile"},
        {"NoSuchMethodError\nFailed to apply mixin", "mixinConflict open_mods repair_profile"},
        {"InjectionError: Critical injection failure: @Inject annotation on tick could not find any targets",
         "mixinConflict open_mods repair_profile"},
        {"Duplicate ModId", "modConflict open_mods"},
        {"already present\n3 Mods", "modConflict open_mods"},
        {"already present", "unknown repair_profile"},
        {"ModLoadingException: ClassNotFoundException", "missingDependency open_mods repair_profile"},
        {"[main/ERROR]: Incompatible mods found!\nMod 'Sodium' (sodium) 0.5.8 requires any version of "
         "fabric-api, which is missing!",
         "missingDependency open_mods repair_profile"},
        {"Incompatible mod set found!", "missingDependency open_mods repair_profile"},
        {"java.lang.NoSuchMethodError: "
         "sun.security.util.ManifestEntryVerifier.<init>(Ljava/util/jar/Manifest;)V",
         "loaderError reinstall_loader repair_profile"},
        {"Missing or unsupported mandatory dependencies:\n\tMod ID: 'jei', Requested by: 'jer'",
         "missingDependency open_mods repair_profile"},
        {"Mod jer requires jei 9 or above\n\tCurrently, jei is not installed",
         "missingDependency open_mods repair_profile"},
        {"Error loading class: com/example/Optional (java.lang.ClassNotFoundException: com.example.Optional)",
         "unknown repair_profile"},
        {"java.lang.NoClassDefFoundError: Could not initialize class com.example.Needed",
         "unknown repair_profile"},
        {"net.minecraftforge.fml.common.LoaderException", "loaderError reinstall_loader repair_profile"},
        {"Mod Loading Error", "loaderError reinstall_loader repair_profile"},
        {"Loading errors encountered: [", "loaderError reinstall_loader repair_profile"},
        {"3 mods\nFailed to load model: net.minecraftforge.client.model.ModelLoaderRegistry$LoaderException\n"
         "Loading error",
         "unknown repair_profile"},
        {"\xff\xfe Größe: SEGMENTATION FAULT", "nativeCrash repair_profile open_external_gpu_drivers"},
    };
    for (const auto& [text, expected] : cases) {
        put_file(log, text);
        json::Value analysis = analyze();
        // Category and actions are joined in the order of the answer, so a changed order of
        // suggestions fails as well.
        std::string found = analysis.text_at("category");
        for (const json::Value& suggestion : *analysis["suggestions"].get<json::Array>())
            found += " " + suggestion.text_at("action");
        EXPECT_EQ(found, expected) << text;
    }
    // The log still holds the last row, a native crash. Its title stays without the exit code,
    // which only the title for an unknown cause shows.
    EXPECT_EQ(analyze(1)["title"], "JVM-Absturz (nativer Fehler)");
}

TEST_F(CrashTest, TheReportDecidesWhatHarmlessWarningsMayHoldToo) {
    // Stays the same for all cases while the report changes. The first case must give "unknown"
    // although the log holds phrases that name a cause when there is no report.
    put_file(log, "WARN java.lang.ClassNotFoundException: net.example.Optional\nWARN ModLoadingException");
    const std::pair<const char*, const char*> cases[] = {
        {"java.lang.IllegalStateException", "unknown"},
        {"java.lang.NoClassDefFoundError: net/example/Needed", "missingDependency"},
        {"net.minecraftforge.fml.ModLoadingException: Example", "loaderError"},
    };
    for (const auto& [report, category] : cases) {
        // Has the same name each time, so it replaces the report of the previous case.
        put_report("crash.txt", report);
        EXPECT_EQ(analyze()["category"], category) << report;
    }
}

TEST_F(CrashTest, WithoutLogsThereIsOnlyTheExitCode) {
    EXPECT_EQ(analyze()["title"], "Minecraft ist abgestürzt");
    EXPECT_EQ(analyze(-1)["title"], "Minecraft ist abgestürzt (Exit-Code -1)");
    EXPECT_EQ(call("analyze_crash_log", {{"profileId", "none"}}), "Profil nicht gefunden");

    // What follows looks like logs and reports but is none: a folder with the name of a report, a
    // link that leads to another file, and a pipe. If the link were followed, the one line of this
    // file would show up in the count.
    put_file(dir / ".torvane/session.json", "an old session");
    fs::create_directories(dir / "logs");
    fs::create_directories(dir / "crash-reports/folder.txt");
    fs::create_symlink(dir / ".torvane/session.json", dir / "logs/android-runtime.log");
    // Opening a pipe to read waits for a writer, so a launcher that tried it would hang here.
    // Without the pipe the rest would prove nothing, hence ASSERT.
    ASSERT_EQ(mkfifo(log.c_str(), 0600), 0);
    EXPECT_EQ(analyze()["logLineCount"], json::Value(0));
    EXPECT_EQ(call("upload_crash_log", {{"profileId", id}}), "Kein Protokoll für dieses Profil gefunden.");
    EXPECT_TRUE(internet.requests("api.mclo.gs").empty());
}

TEST_F(CrashTest, TakesBothLogsAndTheNewestReportOfTheLastGame) {
    // The two files with "Segmentation fault" are the newest of the four but must not count: one
    // ends in capitals, the other is nothing but the ending. Of the remaining two the younger
    // wins, at 2 hours against 3.
    put_report("older.txt", "Duplicate mod", 3h);
    put_report("newer.txt", "Java heap space\r\nat line 2\n", 2h);
    put_report("other.TXT", "Segmentation fault");
    put_report(".txt", "Segmentation fault");
    EXPECT_EQ(upload(), "----- crash-report -----\nJava heap space\nat line 2");

    put_file(dir / "logs/android-runtime.log", "one\n");
    put_file(log, "two \xff\nthree");
    EXPECT_EQ(analyze()["category"], "outOfMemory");
    // The logs make four lines, "one", an empty one, "two" and "three", and the report adds two.
    // The headings and the empty line before the report are not counted.
    EXPECT_EQ(analyze()["logLineCount"], json::Value(6));
    EXPECT_EQ(upload(), "----- latest.log -----\none\n\ntwo \uFFFD\nthree\n\n"
                        "----- crash-report -----\nJava heap space\nat line 2");

    // The game now began after newer.txt was written, so that report belongs to an earlier game
    // and drops out. The logs carry no such condition.
    launcher().rooms().profiles.store.touch_profile_last_played(id);
    EXPECT_EQ(analyze()["category"], "unknown");
    EXPECT_EQ(upload(), "----- latest.log -----\none\n\ntwo \uFFFD\nthree");
    put_report("today.txt", "NoClassDefFoundError");
    EXPECT_EQ(analyze()["category"], "missingDependency");

    // The clock was an hour ahead when the game began, and was set right since.
    const auto now = std::chrono::system_clock::now();
    // The start is noted an hour ahead, then the clock goes back. By those times today.txt is
    // older than the game, but a start that lies in the future must not rule it out.
    clock().set(now + 1h);
    launcher().rooms().profiles.store.touch_profile_last_played(id);
    clock().set(now);
    EXPECT_EQ(analyze()["category"], "missingDependency");
}

TEST_F(CrashTest, OneEmptyLineStandsBetweenLogAndReport) {
    put_report("today.txt", "report");
    // All line ends after the last text are dropped before the gap is added, so the five logs give
    // the same upload.
    for (const char* text : {"end", "end\n", "end\r\n", "end\n\n", "end\r\n\r\n"}) {
        put_file(log, text);
        EXPECT_EQ(upload(), "----- latest.log -----\nend\n\n----- crash-report -----\nreport");
    }
}

TEST_F(CrashTest, OfAHugeLogTakesTheWholeLinesOfItsEnd) {
    const auto write_huge_log = [&](const std::string& end) {
        put_file(log, "OutOfMemoryError\n");
        // Fills the file with zeros up to 2 GiB. The cause in the first line is then far from the
        // end and must not be found.
        fs::resize_file(log, 2ull << 30); // takes no room on the disk
        std::ofstream(log, std::ios::app) << end;
    };
    // The token follows the zeros without a line break, so the beginning of its line is out of
    // reach. The whole line must go, not just a part of it.
    write_huge_log("--accessToken half-a-line\nDuplicate mod\n");
    EXPECT_EQ(upload(), "----- latest.log -----\nDuplicate mod");

    std::string last_stretch = "Duplicate mod\n";
    // Exactly 8 MiB, made of "Duplicate mod" and one long line of dots. The stretch that is read
    // thus begins right at the start of a line, which must be kept as whole, while "Java heap
    // space" just before it stays unseen. That gives the count of 2.
    last_stretch.resize(8 << 20, '.');
    write_huge_log("Java heap space\n" + last_stretch);
    json::Value analysis = analyze();
    EXPECT_EQ(analysis["category"], "modConflict");
    EXPECT_EQ(analysis["logLineCount"], json::Value(2));
}

TEST_F(CrashTest, OfALongLogTheServiceKeepsTheEndAndTheWholeReport) {
    const std::string report = "\n\n----- crash-report -----\nthe first line\nthe last line";
    put_report("today.txt", "the first line\nthe last line");
    // Each pair runs into another limit. Two logs of 30,000 short lines have too many lines but
    // well under 1 MiB. Two of 9,000 lines with 1,001 bytes each stay below 25,000 lines but come
    // to about 18 MB.
    for (const auto& [count, length] : {std::pair(30'000, 10), std::pair(9'000, 1'000)}) {
        std::string text, last_line;
        for (int number = 0; number < count; ++number) {
            last_line = std::to_string(number);
            last_line.resize(static_cast<std::size_t>(length), '.');
            text += last_line + "\n";
        }
        put_file(log, text);
        put_file(dir / "logs/android-runtime.log", text);
        const std::string kept = upload();
        EXPECT_TRUE(kept.starts_with("----- latest.log -----\n"));
        // The last line of latest.log and the report must both survive, so whatever is too much
        // has to go from the front.
        EXPECT_TRUE(kept.ends_with(last_line + report)) << kept.substr(kept.size() - 100);
        // The room must be used up as well: either there are 24,999 line breaks, which is 25,000
        // lines, or less than one more line of 1,001 bytes would fit into the 10 MiB.
        const bool is_full = std::ranges::count(kept, '\n') == 24'999 || kept.size() > (10 << 20) - 1'001;
        EXPECT_TRUE(is_full) << kept.size();

        run("upload_log_by_filename", {{"profileId", id}, {"filename", "latest.log"}});
        EXPECT_TRUE(last_upload(internet).ends_with(last_line));
    }
}

TEST_F(CrashTest, NoTokenIsUploadedThatIsHeldOrWasGivenToAGame) {
    Rooms& rooms = launcher().rooms();
    // Adds a command that answers with the token of the request itself. This is how the test
    // learns which token the running game was given.
    rooms.bridge.requests.add("capability",
                              [](const auto& request, const auto&, auto) { return request.token; });
    internet.answer("social.torvane.example", "*", {.status = 503});
    rooms.social.session.store_social_tokens({"first-session", "first-renewal"});
    run("launch_game", player("anna"));
    const std::string capability = *game_asks(dir, {{"cmd", "capability"}}).get<std::string>();
    leave_game(dir);
    wait_for("Minecraft wurde beendet");

    // From here on anna's token, the first session and the game's token are no longer the current
    // ones. They must be blacked out all the same, as an old log may still hold them.
    run("clear_saved_microsoft_account");
    sign_in("annabel");
    rooms.social.session.store_social_tokens({"second-session", "second-renewal"});
    // Written straight into the vault. The first account exists because of the sign-in just above.
    rooms.accounts.vault.change([](SavedAccounts& saved) {
        saved.microsoftAccounts[0].refreshToken = "microsoft-renewal";
        saved.socialRefreshToken = "stored-renewal";
        saved.spotifyCredentials = {"music", "more-music", 0};
    });
    std::string text, expected;
    // Some tokens are part of others: "token-of-anna" begins "token-of-annabel", and "music" ends
    // "more-music". Replacing the short one first would leave "[REDACTED]bel". The name "anna"
    // after the colon is no token and must stay.
    for (const std::string token :
         {"token-of-anna", "token-of-annabel", "microsoft-renewal", "stored-renewal", "first-session",
          "first-renewal", "second-session", "second-renewal", "music", "more-music", capability.c_str()}) {
        text += "(token:" + token + ":anna)";
        expected += "(token:[REDACTED]:anna)";
    }
    // One from before the last renewal is known by nothing but its form.
    text += R"({"accessToken":"eyJraWQiOiIx.eyJzdWIiOiIy.c2ln-bmF_dHVyZQ"} eyJust a word.)";
    // "eyJust" begins like such a token but lacks the parts divided by dots, so it stays.
    expected += R"({"accessToken":"[REDACTED]"} eyJust a word.)";
    put_file(log, text);
    EXPECT_EQ(upload(), "----- latest.log -----\n" + expected);
    // The upload of a single file hides the same tokens but adds no heading.
    run("upload_log_by_filename", {{"profileId", id}, {"filename", "latest.log"}});
    EXPECT_EQ(last_upload(internet), expected);
}
