// Capes, outfits, skins and the store on the built program.
#include "app/online_program.h"
#include "core/png.h"
#include "cosmetics/cosmetics_fixture.h"
#include "stand_ins/pretended_backend.h"
#include "stand_ins/pretended_game.h"

namespace fs = std::filesystem;

namespace {

// The launcher runs as a program of its own on a temporary folder, with pretended services for the
// network. Members are built from top to bottom and destroyed in reverse: the services need
// internet, the backend needs torvane as well, and the launcher stands last so that it ends before
// what it talks to.
class BuiltCosmetics : public testing::Test {
protected:
    TemporaryFolder folder;
    const fs::path data_dir = folder / "data/torvane-launcher";
    PretendedInternet internet;
    PretendedMicrosoft microsoft{internet};
    PretendedTorvane torvane{internet};
    PretendedBackend backend{internet, torvane};
    PretendedMinecraft minecraft{internet};
    OnlineProgram launcher{folder, internet};
};

} // namespace

TEST_F(BuiltCosmetics, AFreeCapeHasItsImageAndAnOutfitIsKept) {
    launcher.run("equip_free_cape", {{"token", ""}, {"uuid", "ab12"}, {"capeId", "vanilla-migrator"}});
    // The address is taken from the file that the launcher keeps, so this also shows that the cape
    // was stored with its image.
    const std::string url = json::parse(read_file(data_dir / "cosmetics/ab12_equipped_cosmetics.json"))
                                .text_at({"equipped", "cape", "imageUrl"});
    ASSERT_TRUE(url.starts_with("http://127.0.0.1:"));
    Process::Options curl;
    curl.arguments = {"curl", "--silent", "--fail", url};
    // With PATH as its only variable, curl sees no proxy settings of the surrounding environment
    // and goes straight to the local server. An HTTP error gives no output because of --fail, and
    // the size below wouldn't match.
    curl.variables = {{"PATH", "/usr/bin:/bin"}};
    EXPECT_EQ(png_size(run_process(curl, std::chrono::minutes(1)).output), (ImageSize{64, 32}));

    // The name is stored without the spaces around it. Slots that differ only in case count as
    // one, so of CAPE and cape a single entry remains.
    EXPECT_EQ(launcher.run("cosmetic_outfits_save",
                           {{"name", " Sommer "}, {"slots", json::Object{{"CAPE", "a:b"}, {"cape", "a:b"}}}}),
              json::parse(R"([{"name":"Sommer","slots":{"CAPE":"a:b"}}])"));
    EXPECT_EQ(launcher.end(), 0);
}

TEST_F(BuiltCosmetics, TheGameKnowsWhatIsWornBuysAndChangesItsSkin) {
    make_playable(minecraft);
    minecraft.publish();
    backend.sell("hat", 300);
    const json::Object player = launcher.sign_in();
    const std::string uuid = PretendedMicrosoft::id_of("anna"), skin = png_of(64, 64);
    launcher.sign_in_with_maker(torvane, "anna");
    launcher.run("social_connect");
    // The two answers serve different ends: this one says what is worn and goes into the game's
    // session file, the next one lists what is owned and feeds the catalogue. The second has
    // nothing equipped, so the "c" in the session file can only come from the first.
    internet.answer(content_host(), "/api/cosmetics/player/" + uuid + "/equipped",
                    PretendedAnswer{.body = R"({"cape":{"itemId":"c"}})"});
    internet.answer(content_host(), "/api/cosmetics/user/" + uuid + "/cosmetics",
                    PretendedAnswer{.body = R"({"userUuid":")" + uuid + R"(","equipped":{},"inventory":[)" +
                                            inventory_entry("c") + "]}"});
    internet.answer(skin_host, skin_path, PretendedAnswer{.body = "{}"});
    // The library holds the entry and the folder beside it the picture, named after the entry's
    // id. Both are needed before the game can preview or apply the skin.
    put_skin_library(data_dir, {{"skins", json::Array{skin_entry("a")}}});
    put_file(data_dir / "skins/a.png", skin);

    const fs::path game = launcher.create_profile("Insel", minecraft.version);
    launcher.run("launch_game", player);
    EXPECT_EQ(json::parse(read_file(game / ".torvane/session.json"))
                  .text_at({"cosmetics", "equipped", "cape", "itemId"}),
              "c");

    // From here on the game asks by way of its folder, so it has to be running.
    json::Value catalogue = game_asks(game, {{"cmd", "store-catalogue"}});
    EXPECT_EQ(catalogue["items"].get<json::Array>()->at(0).text_at("id"), "hat");
    EXPECT_EQ(catalogue["wallet"]["balance"], 1000);
    EXPECT_EQ(catalogue["ownedItemIds"], json::Value(json::Array{"c"}));
    // The purchase names the price along with the item. The balance of 1000 less 300 leaves 700.
    EXPECT_EQ(game_asks(game, {{"cmd", "store-action"},
                               {"action", "purchase"},
                               {"uri", "hat"},
                               {"value", 300},
                               {"requestId", std::string(32, 'a')}})["wallet"]["balance"],
              700);

    EXPECT_EQ(game_asks(game, {{"cmd", "skin-preview"}, {"uri", "a"}}),
              json::Value(json::Object{{"dataUrl", png_data_url(skin)}, {"entry", skin_entry("a")}}));
    EXPECT_EQ(game_asks(game, {{"cmd", "skin-apply"}, {"uri", "a"}}), json::parse(R"({"appliedId":"a"})"));
    // The picture sent to the skin service has to be the stored file unchanged.
    expect_skin_form(internet.requests(skin_host, skin_path).at(0), "classic", skin);
    // Nothing but the skin-apply above has set a current skin, so currentId shows that it was
    // remembered.
    EXPECT_EQ(game_asks(game, {{"cmd", "skin-list"}}),
              json::Value(json::Object{{"currentId", "a"}, {"items", json::Array{skin_entry("a")}}}));
    // The game leaves first and the launcher must report its end before it is closed itself, so
    // that it ends with no game running.
    leave_game(game);
    launcher.wait_for("game-status", "status", "exited");
    EXPECT_EQ(launcher.end(), 0);
}
