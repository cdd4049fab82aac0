/*
 * Checks what the launcher shows in Discord by running its commands against a PretendedDiscord
 * that listens on a Unix socket in the test's folder. Commands go in through the launcher, and the
 * tests read back the activities that the socket's other end has recorded. Activities after
 * set_discord_presence, a game's start or its end arrive in the background, so the tests wait for
 * them with comes_to_show or eventually. After enable() they read the outcome at once. A game's
 * activity goes before the page's choice, and the idle text is what remains when no game runs.
 */
#include "app/launcher.h"
#include "app/online_program.h"
#include "app/rooms.h"
#include "integrations/pretended_discord.h"
#include "launch/launch_fixture.h"
#include "stand_ins/playable_test.h"

using namespace std::chrono_literals;
using Mood = PretendedDiscord::Mood;

namespace {

const std::string idle = "Im Torvane Launcher Beta";

class DiscordTest : public LaunchTest {
protected:
    // The launcher also looks for Discord's socket in the temporary folder. This keeps it from
    // finding a Discord that really runs on the machine.
    DiscordTest() { environment.variables["TMPDIR"] = folder / "tmp"; }

    bool connected() { return run("get_discord_status") == json::parse(R"({"connected":true})"); }
    // Compares one member with the last activity recorded, so it also holds at once if that text
    // was already shown before the step under test.
    bool comes_to_show(const std::string& key, const std::string& text) {
        return eventually([&] { return discord.shown().text_at(key) == text; });
    }
    void enable(bool enabled = true) { run("enable_discord_rpc", {{"enabled", enabled}}); }

    // Number 3 and not 0, so the launcher has to go on past socket names that don't exist.
    PretendedDiscord discord{folder / "discord-ipc-3"};
};

// Takes a copy, so the caller's activity keeps its timestamps. The start differs from run to run:
// it is only checked to be a number and then removed, so that the rest can be compared exactly.
json::Value without_time(json::Value activity) {
    EXPECT_TRUE(activity["timestamps"]["start"].get<std::uint64_t>());
    activity.get<json::Object>()->erase("timestamps");
    return activity;
}

} // namespace

using BuiltDiscord = PlayableTest;

TEST_F(BuiltDiscord, ShowsTheLauncherTheGameAndTheLauncherAgain) {
    PretendedDiscord discord(folder / "discord-ipc-0");

    OnlineProgram launcher(folder, internet);
    // Each step waits for an exact count before the next begins. One activity too many would make
    // the count miss its number or shift the three that are compared below.
    ASSERT_TRUE(eventually([&] { return discord.activities().size() == 1; }));
    const json::Object player = launcher.sign_in();
    const std::filesystem::path game_dir = launcher.create_profile("Insel", minecraft.version);
    launcher.run("launch_game", player);
    ASSERT_TRUE(eventually([&] { return discord.activities().size() == 2; }));
    leave_game(game_dir);
    ASSERT_TRUE(eventually([&] { return discord.activities().size() == 3; }));
    EXPECT_EQ(launcher.end(), 0);

    const std::vector<json::Value> activities = discord.activities();
    EXPECT_EQ(discord.client_id(), "0000000000000000000");
    EXPECT_EQ(without_time(activities[0]), json::parse(R"({"details":"Im Torvane Launcher Beta",
        "assets":{"large_image":"torvane","large_text":"Torvane Launcher Beta"},
        "buttons":[{"label":"Torvane Community","url":"https://community.torvane.example"}]})"));
    EXPECT_EQ(without_time(activities[1]),
              json::parse(R"({"details":"Minecraft 1.20.4","state":"Profil: Insel",
        "assets":{"large_image":"torvane","large_text":"Torvane Launcher Beta"}})"));
    // After the game the launcher's own activity comes back whole, buttons included, which the
    // game's activity doesn't have.
    EXPECT_EQ(without_time(activities[2]), without_time(activities[0]));
}

TEST_F(DiscordTest, TheGameThatWasStartedLastComesBeforeThePagesChoice) {
    const auto choose = [&] {
        run("set_discord_presence",
            {{"details", "Im Shop"}, {"state", "stöbert"}, {"smallImage", ""}, {"smallText", "Umhänge"}});
    };
    choose();
    ASSERT_TRUE(comes_to_show("details", "Im Shop"));
    // The empty smallImage is left out of the assets, while smallText is passed on without it.
    EXPECT_EQ(without_time(discord.shown()), json::parse(R"({"details":"Im Shop","state":"stöbert",
        "assets":{"large_image":"torvane","large_text":"Torvane Launcher Beta","small_text":"Umhänge"},
        "buttons":[{"label":"Torvane Community","url":"https://community.torvane.example"}]})"));

    const std::string first = create_profile("Insel");
    run("launch_game", player("anna"));
    ASSERT_TRUE(comes_to_show("state", "Profil: Insel"));
    const json::Value first_game = discord.shown();
    // Gives the two games different starts, so the comparison with first_game below would notice a
    // start taken from the wrong game.
    clock().advance(100s);
    const std::string second = create_profile("Berg");
    run("launch_game", player("anna"));
    ASSERT_TRUE(comes_to_show("state", "Profil: Berg"));

    enable();
    EXPECT_EQ(discord.shown().text_at("state"), "Profil: Berg") << "a new connection shows the game again";
    // The page's choice sends an activity but mustn't change the text, so waiting for a text would
    // prove nothing. Only the growing count tells that the choice has been dealt with.
    const std::size_t before = discord.activities().size();
    choose();
    ASSERT_TRUE(eventually([&] { return discord.activities().size() > before; }));
    EXPECT_EQ(discord.shown().text_at("state"), "Profil: Berg");

    leave_game(game_dir(second));
    ASSERT_TRUE(comes_to_show("state", "Profil: Insel"));
    EXPECT_EQ(discord.shown(), first_game) << "with its own start";
    leave_game(game_dir(first));
    // With both games gone the idle text returns, and not "Im Shop", although the page chose that
    // while they ran.
    EXPECT_TRUE(comes_to_show("details", idle));
}

TEST_F(DiscordTest, NamesTheMinecraftVersionAndTheLoader) {
    // Registered directly instead of launched, which allows a fixed start of 1234 and a loader.
    // The version is a loader's long name, yet the details must say "Minecraft 1.21", taken from
    // minecraft_version.
    launcher().rooms().profiles.games.register_running_game({.pid = 1,
                                                             .profileId = "p",
                                                             .profileName = "Technik",
                                                             .version = "fabric-loader-0.16.0-1.21",
                                                             .loader = "fabric",
                                                             .startedAt = 1234,
                                                             .minecraft_version = "1.21"},
                                                            nullptr);
    enable();
    EXPECT_EQ(discord.shown(), json::parse(R"({"details":"Minecraft 1.21","state":"Profil: Technik",
        "timestamps":{"start":1234},"assets":{"large_image":"torvane","large_text":"Torvane Launcher Beta",
        "small_image":"fabric","small_text":"fabric"}})"));
}

TEST_F(DiscordTest, IsGivenNoTextThatItRefuses) {
    // "?" and "!" have one character each, and PretendedDiscord records no activity with a text
    // under two. The launcher has to leave out these two members and still send the rest.
    run("set_discord_presence",
        {{"details", "Im Shop"}, {"state", "?"}, {"smallImage", "hat"}, {"smallText", "!"}});
    ASSERT_TRUE(comes_to_show("details", "Im Shop"));
    EXPECT_EQ(discord.shown().find("state"), nullptr);
    EXPECT_EQ(discord.shown().find({"assets", "small_text"}), nullptr);

    // The state may have 128 characters: "Profil: " takes 8, so 120 of the 200 "ü" remain. In
    // UTF-8 that is 248 bytes, so a cut counted in bytes would give a shorter text and fail here.
    std::string name, shown;
    for (int i = 0; i < 200; ++i) name += "ü";
    for (int i = 0; i < 120; ++i) shown += "ü";
    create_profile(name);
    run("launch_game", player("anna"));
    EXPECT_TRUE(comes_to_show("state", "Profil: " + shown));
}

TEST_F(DiscordTest, FollowsTheSetting) {
    environment.variables["TORVANE_DISCORD_CLIENT_ID"] = "42";
    ASSERT_TRUE(eventually([&] { return connected(); }));
    EXPECT_EQ(discord.client_id(), "42");

    enable(false);
    EXPECT_FALSE(connected());
    // The other side notices the closed connection on its own thread, a moment after the command
    // has returned.
    EXPECT_TRUE(eventually([&] { return discord.open_connections == 0; }));
    json::Value settings = run("get_settings");
    EXPECT_EQ(settings["discordRpcEnabled"], json::Value(false));

    settings["discordRpcEnabled"] = true;
    run("save_settings", {{"settings", settings}});
    EXPECT_TRUE(eventually([&] { return connected(); }));

    // Settings that can't be parsed make the command fail with a text, and a failed command must
    // leave the connection as it was.
    put_file(data_dir / "settings.json", "{");
    EXPECT_TRUE(call("enable_discord_rpc", {{"enabled", false}}).get<std::string>());
    EXPECT_TRUE(connected());

    quit();
    std::filesystem::remove(data_dir / "settings.json");
    environment.variables["TORVANE_DISCORD_CLIENT_ID"] = "";
    enable();
    EXPECT_FALSE(connected());
    // One connection at the start and one after save_settings. The last enable() has made none.
    EXPECT_EQ(discord.connections, 2);
}

TEST_F(DiscordTest, IsLookedForInTheTemporaryFolderToo) {
    // The fixture's own socket lies in the runtime folder, so without this variable it isn't found
    // any more.
    environment.variables.erase("XDG_RUNTIME_DIR");
    enable();
    EXPECT_FALSE(connected());

    // A plain file under a socket's name can't be connected to. The search has to go on from 0 to
    // 9, the last name tried here.
    put_file(folder / "tmp/discord-ipc-0", "left behind");
    const PretendedDiscord other(folder / "tmp/discord-ipc-9");
    enable();
    EXPECT_TRUE(connected());
    EXPECT_EQ(other.shown().text_at("details"), idle);
}

TEST_F(DiscordTest, IsFoundInItsSandbox) {
    // Moves the runtime folder away from the fixture's discord-ipc-3, which would otherwise be
    // found in place of the sandboxed one.
    environment.variables["XDG_RUNTIME_DIR"] = folder / "run";
    for (const char* place : {"app/com.discordapp.Discord", "snap.discord"}) {
        std::filesystem::create_directories(folder / "run" / place);
        // Lives for one pass. The socket file of the first pass stays behind without a listener,
        // so the second pass connects only if the snap folder is searched too.
        const PretendedDiscord other(folder / "run" / place / "discord-ipc-0");
        enable();
        EXPECT_TRUE(connected()) << place;
        EXPECT_EQ(other.shown().text_at("details"), idle);
    }
}

TEST_F(DiscordTest, OneThatMakesNoSenseIsNotConnected) {
    // Three of these fail at the handshake. Refusing greets properly and then answers the activity
    // with an error, which must count as not connected as well.
    for (const Mood mood : {Mood::babbling, Mood::boasting, Mood::refusing, Mood::silent}) {
        discord.mood = mood;
        enable();
        EXPECT_FALSE(connected()) << static_cast<int>(mood);
    }
    discord.mood = Mood::friendly;
    enable();
    EXPECT_TRUE(connected());
}

TEST_F(DiscordTest, OneThatHangsHoldsUpNobodyAndIsToldAgainLater) {
    enable();
    // The mood is read anew for each frame, so this silences a connection that has already been
    // greeted.
    discord.mood = Mood::silent;
    const auto start = std::chrono::steady_clock::now();
    // Fifty calls that each waited two seconds would take 100 seconds, far over the 30 allowed, so
    // the page's calls can't be waiting for Discord's answers.
    for (int i = 0; i < 50; ++i) run("set_discord_presence", {{"details", "Im Shop"}, {"state", "wartet"}});
    EXPECT_LT(std::chrono::steady_clock::now() - start, 30s) << "each would take two seconds";
    // A silent Discord still records what it is given. The last text arrives even though none of
    // the updates is answered.
    ASSERT_TRUE(comes_to_show("state", "wartet"));
    EXPECT_TRUE(connected());

    discord.mood = Mood::friendly;
    run("set_discord_presence", {{"details", "Im Shop"}, {"state", "kauft"}});
    EXPECT_TRUE(comes_to_show("state", "kauft"));
}
