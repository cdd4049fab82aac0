/*
 * Launches a pretended game and checks which cosmetics and emotes reach its folder. A test first
 * sets what the pretended services answer and what the launcher has stored, then calls launch,
 * which returns after the game has ended, and reads the files left behind. Answers that are
 * delayed or that act while the launch waits for them bring about the order of events under test.
 */
#include "cosmetics/cosmetics_fixture.h"
#include "launch/launch_fixture.h"
#include "stand_ins/pretended_torvane.h"

namespace fs = std::filesystem;

namespace {

class BeforeLaunch : public LaunchTest {
protected:
    void SetUp() override {
        sign_in("ada");
        game = game_dir(create_profile("p"));
    }

    /// The game ends by itself.
    json::Value launch() {
        // An "exited" left from an earlier launch would satisfy the wait below at once.
        forget_events();
        put_file(game / "end", "0");
        const json::Value launched = call("launch_game", player("ada"));
        // A launch that fails returns its message instead of a pid, and no end of a game would
        // follow to wait for.
        if (launched.find("pid")) wait_for(R"("status":"exited")");
        return launched;
    }
    json::Value told_to_the_game() {
        return *json::parse(read_file(game / ".torvane/session.json")).find({"cosmetics", "equipped"});
    }

    PretendedTorvane torvane{internet};
    fs::path game;
    const std::string equipped_path = "/api/cosmetics/player/ada/equipped";
};

TEST_F(BeforeLaunch, AServiceThatFailsOrIsSilentLeavesTheCacheAndTheGameStarts) {
    sign_in_with_maker(torvane, "ada");
    run("equip_free_cape", {{"token", ""}, {"uuid", "ada"}, {"capeId", "vanilla-migrator"}});
    // The service fails in two ways: at once with a 404, and with an answer held back for 14
    // seconds. The hat in the late one must not turn up, because the launch goes on without it.
    for (const PretendedAnswer& answer :
         {PretendedAnswer{.status = 404},
          PretendedAnswer{.body = R"({"hat":["late"]})", .delay_milliseconds = 14'000}}) {
        internet.answer(content_host(), equipped_path, answer);
        ASSERT_TRUE(launch().find("pid"));
        EXPECT_EQ(told_to_the_game(), json::parse(nothing_worn));
        // The game is told that nothing is worn, yet the cape equipped before stays in the cache.
        EXPECT_EQ(call("get_equipped_slots_cache", {{"uuid", "ada"}}).text_at("cape"), "vanilla-migrator");
    }
}

TEST_F(BeforeLaunch, TheServiceIsAskedBesideTheOtherWaitsAndHasTheLastWord) {
    sign_in_with_maker(torvane, "ada");
    sign_in("bea");
    // The profile names bea, so her cosmetics are asked for although the launch is called with
    // ada.
    game = game_dir(create_profile("of another", {{"accountUuid", "bea"}}));
    run("equip_free_cape", {{"token", ""}, {"uuid", "bea"}, {"capeId", "vanilla-migrator"}});
    const std::string path = "/api/cosmetics/player/bea/equipped";
    internet.answer(content_host(), path, PretendedAnswer{.body = R"({"hat":["h","u"]})"});
    PretendedService service(internet);
    // This answer is held back until the request for the cosmetics has arrived. If the launcher
    // sent that one only afterwards, the wait would run out and fail.
    service.answer(skin_host, "/minecraft/profile", [&](const PretendedRequest&) {
        EXPECT_TRUE(eventually([&] { return !internet.requests(content_host(), path).empty(); }));
        return PretendedAnswer{.body = R"({"id":"bea"})"};
    });
    launch();
    EXPECT_EQ(told_to_the_game().text_at({"hat", "imageUrl"}), "u");
    // The service's answer replaces the cached state as a whole, so the cape equipped above is
    // gone.
    EXPECT_EQ(call_text("get_equipped_slots_cache", {{"uuid", "bea"}}),
              R"({"back":null,"cape":null,"hat":"h","wings":null})");
}

TEST_F(BeforeLaunch, ASessionThatComesMeanwhileTellsWhatIsWorn) {
    sign_in_with_maker(torvane, "ada");
    quit(); // the next launcher has yet to connect
    internet.answer(content_host(), equipped_path, PretendedAnswer{.body = R"({"hat":["h","u"]})"});
    PretendedService service(internet);
    // The session is made from within this answer, when the launch is already under way. The hat
    // reaches the game only if the launcher looks for a session after this wait too.
    service.answer(skin_host, "/minecraft/profile", [&](const PretendedRequest&) {
        run("social_connect");
        return PretendedAnswer{.body = R"({"id":"ada"})"};
    });
    launch();
    EXPECT_EQ(told_to_the_game().text_at({"hat", "imageUrl"}), "u");
}

TEST_F(BeforeLaunch, TheGameGetsTheEmotesWithoutAnAccountOfTheMaker) {
    const fs::path copy = game / "config/torvane_emotes/launcher-favorites.json";
    // The copy for the game has just the two known keys; x is dropped.
    put_file(data_dir / "emote-preferences.json",
             R"({"slots": [null, "wave"], "favorites": ["wave"], "x": 1})");
    launch();
    EXPECT_EQ(read_file(copy), R"({"favorites":["wave"],"slots":[null,"wave"]})");
    EXPECT_EQ(internet.requests(content_host()).size(), 0u);

    // A value of the wrong kind gives empty lists and doesn't keep the game from starting.
    put_file(data_dir / "emote-preferences.json", R"({"favorites": 1})");
    launch();
    EXPECT_EQ(read_file(copy), R"({"favorites":[],"slots":[]})");

    fs::remove_all(game / "config");
    // With a file in the place of the folder the copy can't be written, and the launch returns the
    // message instead of starting the game.
    put_file(game / "config", "a file in the way");
    EXPECT_EQ(launch(), "Emote-Favoriten konnten nicht übernommen werden: Not a directory (os error 20)");
}

} // namespace
