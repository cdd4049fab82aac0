/*
 * Checks the log file: the form of its lines, the change to a fresh file, writing from many
 * threads, and silence on failure. The fixture gives each test its own folder and a clock it can
 * set, so that the times in the file can be known beforehand.
 */
#include "core/diagnostic_log.h"
#include "core/files/files.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <sstream>
#include <thread>

namespace {

constexpr std::size_t threshold = 512 * 1024;

struct DiagnosticLogTest : testing::Test {
    TemporaryFolder folder;
    Clock clock;
    DiagnosticLog log{folder / "data", clock};
    std::filesystem::path file = folder / "data/logs/launcher.log";
    std::filesystem::path previous = folder / "data/logs/launcher.log.1";

    void set_clock(std::int64_t seconds) {
        clock.set(std::chrono::sys_seconds(std::chrono::seconds(seconds)));
    }
};

TEST_F(DiagnosticLogTest, WritesOneLineForEachEventWithItsTime) {
    set_clock(1772694249);
    log.write_diagnostic_log("microsoft-login", "Microsoft-Anmeldung gestartet");
    set_clock(1835395200); // 2028 has a 29th of February
    log.write_diagnostic_log("", "");
    // A time before 1970 is written as the very start of 1970, and a line break in the text stays
    // as it is.
    set_clock(-5);
    log.write_diagnostic_log("session", "two\nlines");
    EXPECT_EQ(read_file(file), "[2026-03-05 07:04:09 UTC] [microsoft-login] Microsoft-Anmeldung gestartet\n"
                               "[2028-02-29 00:00:00 UTC] [] \n"
                               "[1970-01-01 00:00:00 UTC] [session] two\nlines\n");
}

TEST_F(DiagnosticLogTest, StartsAFreshFileWhenTheOldOneHasGrownPastItsSize) {
    write_file_atomic(previous, "oldest");
    // Just at the threshold the file still takes a line. Only the next call finds it larger and
    // moves it to previous, over "oldest".
    write_file_atomic(file, std::string(threshold, 'x'));
    log.write_diagnostic_log("a", "still fits");
    EXPECT_GT(read_file(file).size(), threshold);
    EXPECT_EQ(read_file(previous), "oldest");

    log.write_diagnostic_log("a", "fresh");
    EXPECT_TRUE(read_file(file).ends_with("] [a] fresh\n"));
    EXPECT_LT(read_file(file).size(), 50u);
    EXPECT_TRUE(read_file(previous).ends_with("] [a] still fits\n"));
}

TEST_F(DiagnosticLogTest, KeepsTheLinesOfManyThreadsWhole) {
    {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 8; ++thread) {
            threads.emplace_back([this] {
                for (int i = 0; i < 50; ++i) log.write_diagnostic_log("a", std::string(500, 'm'));
            });
        }
    }
    // The block above has joined all threads. Their 400 lines of 531 bytes stay below the
    // threshold, so none has moved to previous.
    std::istringstream text(read_file(file));
    int lines = 0;
    for (std::string line; std::getline(text, line); ++lines) {
        EXPECT_TRUE(line.ends_with("UTC] [a] " + std::string(500, 'm'))) << line;
    }
    EXPECT_EQ(lines, 400);
}

TEST_F(DiagnosticLogTest, NeverFailsTowardsItsCaller) {
    // With a file in the place of data, the folder for the logs can't be made.
    write_file_atomic(folder / "data", "a file where the folder should be");
    EXPECT_NO_THROW(log.write_diagnostic_log("a", "lost"));
}

} // namespace
