/*
 * Sends the output of two games through the log, one that ends well and one that crashes, and
 * checks what latest.log holds afterwards.
 */
#include "core/files/files.h"
#include "stand_ins/temporary_folder.h"
#include "versions/game_log_file.h"

#include <gtest/gtest.h>

TEST(GameLogFile, AddsAfterACrashWhatTheGamesOwnLogLacks) {
    TemporaryFolder folder;
    const std::filesystem::path latest = folder / "logs/latest.log";
    write_file_atomic(latest, "the last game's\n");
    for (const bool has_crashed : {false, true}) {
        GameLogFile log(folder);
        log.write_game_log_line("launcher", "Start Profil 'p' (p) mit 1.20.4");
        log.begin_game(7);
        for (int number = 0; number < 300; ++number)
            log.write_game_log_line("stdout", "tick " + std::to_string(number) + ".");
        log.write_game_log_line("stdout", "[12:00:00] [main/INFO]: Loading");
        log.write_game_log_line("stderr", "# A fatal error has been detected");
        write_file_atomic(latest, "[01May 12:00:00.123] [main/INFO]: Loading\ntick 298.\n[main/INF");
        log.end_game("The end", has_crashed);

        // The line that was cut off gets its line end before anything is added.
        std::string expected = "[01May 12:00:00.123] [main/INFO]: Loading\ntick 298.\n[main/INF\n";
        // Of the game's 302 lines the last 200 count: ticks 102 to 299, the loading line and the
        // error. Tick 298 and the loading line are left out because the game's own log has them,
        // the loading line with a different time stamp.
        for (int number = 102; has_crashed && number < 300; ++number) {
            if (number != 298) expected += "[Torvane][stdout] tick " + std::to_string(number) + ".\n";
        }
        if (has_crashed) expected += "[Torvane][stderr] # A fatal error has been detected\n";
        EXPECT_EQ(read_file(latest), expected + "[Torvane][launcher] The end\n");
        EXPECT_FALSE(std::filesystem::exists(folder / "logs/game-7.log"));
    }
}
