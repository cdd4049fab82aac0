/*
 * Covers what a user does with a profile's logs and screenshots: listing them newest first,
 * reading lines by text and level, reading gzip files, deleting a screenshot, and preparing a log
 * for sharing. Sharing cuts a huge log down to its end and replaces session tokens. Files are made
 * in the game directory of the selected profile, and their age is set by hand where the order
 * matters.
 */
#include "profiles/log_upload.h"
#include "profiles/logs_and_screenshots.h"
#include "profiles/profile_fixture.h"

namespace fs = std::filesystem;

namespace {

class LogsTest : public ProfileTest {
protected:
    const std::string id = profiles.selected_profile().id;
    const fs::path game = game_dir(profiles.selected_profile());

    std::string names(const std::vector<ProfileFileEntry>& files) {
        std::string names;
        for (const ProfileFileEntry& file : files) names += file.filename + " ";
        return names;
    }
    std::vector<std::string> lines(const std::string& name, std::optional<std::string> text = {},
                                   std::optional<std::string> level = {}) {
        return read_profile_log_lines(profiles, id, name, text, level);
    }
    // Files made right after each other may carry nearly the same time, so the order is fixed by
    // setting some of them back by hours.
    void age(const fs::path& file, int hours) {
        fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::hours(hours));
    }
};

using Lines = std::vector<std::string>;

} // namespace

TEST_F(LogsTest, AreListedNewestFirst) {
    EXPECT_EQ(names(list_profile_logs(profiles, id)), "");
    for (const char* name : {"latest.log", "2024-05-01-1.log.gz", "debug.txt", "OLD.LOG", "x.log/inner"}) {
        make_file(game / "logs" / name);
    }
    age(game / "logs/latest.log", 2);
    // Only plain files ending in .log or .log.gz in lower case appear; x.log is a folder here.
    EXPECT_EQ(names(list_profile_logs(profiles, id)), "2024-05-01-1.log.gz latest.log ");
}

TEST_F(LogsTest, AreReadByLineAndFilter) {
    std::string text = "[WARN] first\r\n";
    for (int i = 0; i < 12'000; ++i) text += "[INFO] Größe\n";
    text += "Warn last\nno WARNing\n";
    make_file(game / "logs/latest.log", text);
    // At most 5000 lines come back, although the file has more than 12,000.
    EXPECT_EQ(lines("latest.log").size(), 5000u);
    // The matches stand before and after the 12,000 other lines, so the filter sees the whole file
    // before the limit applies. The carriage return of the first line is gone.
    EXPECT_EQ(lines("latest.log", "", "warn"), (Lines{"[WARN] first", "Warn last", "no WARNing"}));
    EXPECT_EQ(lines("latest.log", "LAST", "warn"), Lines{"Warn last"});
    // Case is ignored beyond ASCII, so Ö finds ö, but ß is not treated as SS.
    EXPECT_EQ(lines("latest.log", "GRÖSSE").size(), 0u);
    EXPECT_EQ(lines("latest.log", "GRÖße").size(), 5000u);
    EXPECT_EQ(error_of([&] { lines("../options.txt"); }), "Ungültiger Dateiname.");
    // An empty name is not refused as such; it leads to the logs folder itself, which can't be
    // read as a file.
    EXPECT_EQ(error_of([&] { lines(""); }), "Is a directory (os error 21)");
}

TEST_F(LogsTest, AreReadPackedAsFarAsTheyAreWhole) {
    make_file(game / "logs/a.log", "one\ntwo\n");
    const std::string file = game / "logs/a.log";
    ASSERT_EQ(std::system(("gzip -k '" + file + "'").c_str()), 0);
    EXPECT_EQ(lines("a.log.gz"), (Lines{"one", "two"}));
    const std::string packed = read_file(file + ".gz");
    // A gzip file ends with eight bytes, four of checksum and four of length. Cutting six damages
    // only these, so the packed text is still whole.
    make_file(game / "logs/cut.gz", packed.substr(0, packed.size() - 6));
    EXPECT_EQ(lines("cut.gz"), (Lines{"one", "two"}));
    std::string wrong_checksum = packed;
    // The sixth byte from the end is the third of the checksum.
    wrong_checksum[packed.size() - 6] ^= 1;
    make_file(game / "logs/wrong.gz", wrong_checksum);
    EXPECT_EQ(lines("wrong.gz"), (Lines{"one", "two"}));
    make_file(game / "logs/none.gz", "text");
    // Without a gzip header there is nothing to unpack, which gives no lines rather than an error.
    EXPECT_EQ(lines("none.gz"), Lines{});
}

TEST_F(LogsTest, StandBesideScreenshots) {
    // Unlike for logs, the case of the extension doesn't matter. The name .png has no extension
    // and is left out like the gif.
    for (const char* name : {"a.PNG", "b.jpg", "c.JPEG", "d.gif", "e.png.txt", ".png"}) {
        make_file(game / "screenshots" / name);
    }
    age(game / "screenshots/a.PNG", 1);
    age(game / "screenshots/b.jpg", 2);
    EXPECT_EQ(names(list_profile_screenshots(profiles, id)), "c.JPEG a.PNG b.jpg ");
    delete_screenshot_file(profiles, id, "a.PNG");
    EXPECT_EQ(error_of([&] { delete_screenshot_file(profiles, id, "a.PNG"); }),
              "No such file or directory (os error 2)");
    EXPECT_EQ(error_of([&] { delete_screenshot_file(profiles, id, "../options.txt"); }),
              "Ungültiger Dateiname.");
}

TEST(LogUpload, KeepsTokensBack) {
    // The value after an option is replaced up to the next white space, the no-break space
    // included. It is replaced even if it looks like an option, and the secret behind that one is
    // replaced too. Options written with = stay as they are, as does one with nothing after it,
    // not even a space.
    const std::pair<const char*, const char*> cases[] = {
        {"java --accessToken abc.def --version 1", "java --accessToken [REDACTED] --version 1"},
        {"--session a --accessToken b --session c",
         "--session [REDACTED] --accessToken [REDACTED] --session [REDACTED]"},
        {"--session --accessToken secret", "--session [REDACTED] [REDACTED]"},
        {"--accessToken ", "--accessToken [REDACTED]"},
        {"--accessToken a\u00a0b", "--accessToken [REDACTED]\u00a0b"},
        {"--accessToken=abc --sessionx y", "--accessToken=abc --sessionx y"},
        {"--accessToken", "--accessToken"},
        {"[INFO]: (Session ID is token:abc.def:0123) --session x",
         "[INFO]: (Session ID is [REDACTED]) --session [REDACTED]"},
        {"Session ID is a Session ID is b\tc", "Session ID is [REDACTED] Session ID is [REDACTED]\tc"},
        {"", ""},
    };
    for (auto [line, redacted] : cases) EXPECT_EQ(redact_log_line(line), redacted);
    // Only the final line break is dropped; the empty line in between stays.
    EXPECT_EQ(normalize_line_endings("a\r\n\n--session x\r\n"), "a\n\n--session [REDACTED]");
    EXPECT_EQ(normalize_line_endings("\r\n"), "");
}

TEST_F(LogsTest, OfAHugeOneTheEndIsShared) {
    std::string text;
    for (int number = 0; text.size() < (32 << 20); ++number)
        text += std::to_string(number) + std::string(1000, 'x') + "\n";
    make_file(game / "logs/latest.log", text);
    // Leaves the last 32 MiB, which the shared part must be shorter than.
    text.erase(0, text.size() - (32 << 20));
    const auto shared = [&] { return read_log_text(profiles, game / "logs/latest.log"); };
    EXPECT_TRUE(shared().size() > (15 << 20) && shared().size() < (32 << 20));
    // The line break in front shows that the shared text starts with a whole line, and that it
    // runs to the very end of the log.
    EXPECT_TRUE(text.ends_with("\n" + shared()));
}

TEST_F(LogsTest, OneWithoutEndDoesNotHoldUpQuitting) {
    fs::create_directories(game / "logs");
    // This file never ends and never has a line break, so the stop has to be noticed while
    // reading, not just between lines.
    fs::create_symlink("/dev/zero", game / "logs/latest.log");
    std::stop_source quitting;
    std::jthread user([&] { quitting.request_stop(); });
    EXPECT_THROW(read_profile_log_lines(profiles, id, "latest.log", {}, {}, quitting.get_token()), Stopped);
}
