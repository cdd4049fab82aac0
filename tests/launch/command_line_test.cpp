/*
 * Checks, as plain text, the command line that is built from a prepared game, the profile, the
 * launcher's settings and the request. The fixture fills these with short known values and each of
 * its tests changes a few; `line()` and `end()` join the arguments with bars, so that their order
 * and borders show. The last two tests take the helpers for environment variables and argument
 * files by themselves. No game is started here.
 */
#include "launch/command_line.h"

#include "core/text/text.h"

#include <gtest/gtest.h>

namespace {

class CommandLineTest : public testing::Test {
protected:
    CommandLineTest() {
        request.profile.id = "p";
        request.profile.version = "1.20.1";
        request.accessToken = "secret";
        request.username = "anna";
        request.uuid = "id-of-anna";
        game.version_id = "fabric-loader-1-1.20.1";
        game.main_class = "Main";
        game.class_path = {"/libraries/a.jar", "/client.jar"};
        game.assets_name = "5";
        game.assets_dir = "/assets";
        game.libraries_dir = "/libraries";
        game.natives_dir = "/natives";
    }

    std::string line() {
        const GameChoices choices = choices_for(request.profile, settings);
        return join(build_command_line(game, choices, request, "/game dir"), "|");
    }
    /// What follows the arguments that every game gets.
    std::string end() {
        // Works only for games that get the usual arguments, because the cut is made behind the
        // last of these.
        const std::string whole = line(), last_usual = "--versionType|Torvane|";
        return whole.substr(whole.find(last_usual) + last_usual.size());
    }

    LaunchRequest request;
    LauncherSettings settings;
    PreparedGame game;
};

} // namespace

TEST_F(CommandLineTest, HoldsAllInItsOrder) {
    game.jvm_arguments = {"-Dlauncher=${launcher_name}/${launcher_version}", "-cp", "${classpath}",
                          "-Dlibraries=${library_directory}${classpath_separator}${unknown}"};
    // Names are replaced inside an argument, which is not split afterwards: this one becomes the
    // single argument `5 {}`.
    game.game_arguments = {"--loader", "${assets_index_name} ${user_properties}"};
    // Blanks and tabs split this into two arguments. The launcher's own `-cp` comes after them,
    // and Java takes the last one given.
    settings.gameJavaArgs = " -Dmine=1\t-Dmore ";
    EXPECT_EQ(line(),
              "-Xms0m|-Xmx4096m|-Djava.library.path=/natives|-Dtorvane.profile=p|"
              "-Dlauncher=Torvane/0.7.13|-cp|/libraries/a.jar:/client.jar|-Dlibraries=/libraries:${unknown}|"
              "-Dmine=1|-Dmore|-cp|/libraries/a.jar:/client.jar|Main|"
              "--username|anna|--version|fabric-loader-1-1.20.1|--gameDir|/game dir|--assetsDir|/assets|"
              "--assetIndex|5|--uuid|id-of-anna|--accessToken|secret|--userType|msa|--versionType|Torvane|"
              "--loader|5 {}|--width|854|--height|480");
}

TEST_F(CommandLineTest, OldGamesNameTheirArgumentsThemselves) {
    // The usual arguments from `--username` on are left out then, but the window size is still
    // added.
    game.names_all_game_arguments = true;
    game.game_arguments = {"${auth_player_name}", "${auth_session}"};
    EXPECT_TRUE(line().ends_with("|Main|anna|token:secret:id-of-anna|--width|854|--height|480")) << line();
}

TEST_F(CommandLineTest, KeepsMemoryWithinItsBounds) {
    struct Case {
        std::uint32_t least;
        std::optional<std::uint32_t> own;
        std::uint32_t launcher;
        const char* expected;
    };
    // The profile's own limit goes before the launcher's, and neither falls below the least: 2048
    // with a least of 4096 gives 4096. The launcher's 100000 is cut to 49152, while the profile's
    // own 100000 stays.
    for (const Case& c :
         {Case{2048, {}, 0, "-Xms2048m|-Xmx2048m|"}, Case{512, {}, 100000, "-Xms512m|-Xmx49152m|"},
          Case{512, {}, 100, "-Xms512m|-Xmx512m|"}, Case{4096, 2048, 1, "-Xms4096m|-Xmx4096m|"},
          Case{1, 100000, 1, "-Xms1m|-Xmx100000m|"}}) {
        request.profile.minRamMb = c.least;
        request.profile.useCustomMemorySettings = c.own.has_value();
        // Without custom settings the 7 must have no effect.
        request.profile.maxRamMb = c.own.value_or(7);
        settings.gameMemoryMb = c.launcher;
        EXPECT_TRUE(line().starts_with(c.expected)) << line();
    }
}

TEST_F(CommandLineTest, LeadsToAServerOrAWorld) {
    const std::string window = "--width|854|--height|480";
    // With both given, the server wins over the world. An IPv6 address needs brackets before its
    // port, but not a second pair.
    request.serverJoin = ServerAddress{"::1", 25565};
    request.world = "My World";
    EXPECT_EQ(end(), "--quickPlayMultiplayer|[::1]:25565|" + window);
    request.serverJoin->host = "[::1]";
    EXPECT_EQ(end(), "--quickPlayMultiplayer|[::1]:25565|" + window);
    request.serverJoin->host = "example.net";
    EXPECT_EQ(end(), "--quickPlayMultiplayer|example.net:25565|" + window);
    request.profile.version = "1.19.4";
    EXPECT_EQ(end(), "--server|example.net|--port|25565|" + window);
    // 1.19.4 has no argument for a world, so the world is dropped silently.
    request.serverJoin.reset();
    EXPECT_EQ(end(), window);
    request.profile.version = "23w14a";
    EXPECT_EQ(end(), "--quickPlaySingleplayer|My World|" + window);

    for (const char* version : {"1.20", "1.20.1", "2.0", "26.1", "26.1-snapshot-1", "23w14a", "24w03b"})
        EXPECT_TRUE(supports_quick_play(version)) << version;
    for (const char* version : {"1.19.4", "23w13a", "1.20-pre1", "2", "", "b1.7.3", "22w45a"})
        EXPECT_FALSE(supports_quick_play(version)) << version;
}

TEST_F(CommandLineTest, TheUsersWindowHolds) {
    // Each spelling of the window arguments has to go, with its value if it has one, even a last
    // `--height` without any. Only `--x` is left.
    game.game_arguments = {"--width",           "1",       "--x", "--height=2", "--fullscreen",
                           "--fullscreen=true", "--height"};
    request.profile.gameWindowWidth = 9999;
    settings.gameWindowWidth = 0;
    settings.gameWindowHeight = 9999;
    EXPECT_EQ(end(), "--x|--width|320|--height|4320");
    // Now the profile's own size counts: 9999 is cut to 7680, and the untouched height is 480.
    // Before, the launcher's 0 was raised to 320.
    request.profile.useCustomWindowSettings = request.profile.gameFullscreen = true;
    EXPECT_EQ(end(), "--x|--width|7680|--height|480|--fullscreen");
}

TEST(GameChoices, ReadsVariables) {
    // The no-break space separates as well, so `C` is `2=3` and `word` is dropped for want of an
    // equals sign. `=x` has no name and goes too; the later `A` replaces the earlier.
    std::string all;
    for (const auto& [name, value] : parse_environment_variables("A=1 B= =x\r\nC=2=3\u00a0word A=4"))
        all += name + "<" + value + ">";
    EXPECT_EQ(all, "A<4>B<>C<2=3>");
}

TEST(ArgumentFile, KeepsEachArgumentOnItsLine) {
    EXPECT_EQ(argument_file_text({"C:\\Games\\\"x\"", "", "a\nb"}),
              "\"C:\\\\Games\\\\\\\"x\\\"\"\n\"\"\n\"a\\nb\"\n");
}
