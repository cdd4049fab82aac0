// Store and skins from inside the running game.
#include "cosmetics/cosmetics_fixture.h"
#include "social/backend_fixture.h"
#include "stand_ins/pretended_game.h"

namespace {

// Braces and mixed case are there to show that the id is passed on letter for letter, not
// normalised.
const std::string request_id = "{0F8C2D1E-5b7a-4c39-9e61-2a4b8d7c3f10}";

class GameRequestsTest : public BackendTest {
protected:
    // The order matters: the account has to be signed in and the game playable before the launch.
    // The launch reports an activity on its own, so that request is awaited and then forgotten;
    // otherwise it could turn up among those a test counts.
    void SetUp() override {
        make_playable(minecraft);
        minecraft.publish();
        sign_in("ada");
        game = game_dir(create_profile("p"));
        run("launch_game", player("ada"));
        ASSERT_TRUE(eventually([&] { return !internet.requests(host, "/api/me/activity").empty(); }));
        internet.forget_requests();
    }
    // Waits until the launcher has noticed the end of the game before quitting, so that nothing of
    // this run is still going on.
    void TearDown() override {
        leave_game(game);
        wait_for(R"("status":"exited")");
        quit();
    }
    json::Value ask(const json::Object& request) { return game_asks(game, request); }

    PretendedMinecraft minecraft{internet};
    std::filesystem::path game;
};

} // namespace

TEST_F(GameRequestsTest, EachGoesOutOnceAsTheGameGaveIt) {
    const std::string id = R"("requestId":")" + request_id + R"("})";
    // Each row names the fields that go out for its action. All rows are asked with the same full
    // set of fields, so whatever an action doesn't need, such as the price of a gift code, has to
    // be left out. In the address of the recipient "Grün 2" is percent-encoded as UTF-8, but in a
    // body it stays as it is.
    const std::tuple<const char*, const char*, std::string, std::string> cases[] = {
        {"store-action", "purchase", "/store/purchase",
         R"(POST /store/purchase {"expectedPrice":7,"itemId":"hat",)" + id},
        {"store-action", "gift", "/store/gifts",
         R"(POST /store/gifts {"expectedPrice":7,"itemId":"hat","recipientId":"Grün 2",)" + id},
        {"store-action", "redeem", "/store/rewards/redeem",
         R"(POST /store/rewards/redeem {"code":"Grün 2",)" + id},
        {"store-action", "creator", "/store/creator-code",
         R"(POST /store/creator-code {"code":"Grün 2",)" + id},
        {"store-rewards", "", "/store/rewards", "GET /store/rewards"},
        {"store-recipient", "", "/store/recipients/resolve",
         "GET /store/recipients/resolve?query=Gr%C3%BCn%202"},
    };
    for (const auto& [cmd, action, path, expected] : cases) {
        answer_data(path, R"([{"any":null}])");
        EXPECT_EQ(ask({{"cmd", cmd},
                       {"action", action},
                       {"uri", "hat"},
                       {"query", "Grün 2"},
                       {"value", 7},
                       {"requestId", request_id}}),
                  json::parse(R"([{"any":null}])"));
        EXPECT_EQ(sent(), expected);
    }
    // A 401 leads to a renewal of the sign-in, yet the purchase appears only once: it isn't sent
    // again by itself. The missing price and item go out as 0 and an empty text.
    answer("/store/purchase", {.status = 401, .body = "{}"});
    EXPECT_TRUE(
        ask({{"cmd", "store-action"}, {"action", "purchase"}, {"requestId", request_id}}).get<std::string>());
    EXPECT_EQ(sent(), R"(POST /store/purchase {"expectedPrice":0,"itemId":"",)" + id + "\nrenewal");
}

TEST_F(GameRequestsTest, NothingGoesOutForWhatIsRefused) {
    const json::Object purchase{{"cmd", "store-action"}, {"action", "purchase"}, {"requestId", request_id}};
    // The rows also fix the order of the checks. 257 bytes of "uri" are too long, while 256 get as
    // far as the unknown action; "steal" with an empty request id fails at the id before its
    // action is looked at. Actions are compared with their case.
    const std::pair<json::Object, const char*> cases[] = {
        {{{"token", "another"}}, "Ungültige Core-Berechtigung"},
        {{{"uri", std::string(257, 'a')}}, "Ungueltige Eingabe"},
        {{{"query", std::string(161, 'a')}}, "Ungueltige Eingabe"},
        {{{"cmd", "skin-list"}, {"query", "\t"}}, "Ungueltige Eingabe"},
        {{{"action", "steal"}, {"requestId", ""}}, "Ungueltige Vorgangskennung"},
        {{{"action", "Purchase"}, {"uri", std::string(256, 'a')}}, "Unbekannte Shopaktion"},
        {{{"cmd", "skin-preview"}, {"uri", "../x"}}, "Skin nicht gefunden"},
        {{{"cmd", "skin-apply"}, {"uri", "../x"}}, "Skin nicht gefunden."},
    };
    for (auto [request, text] : cases) {
        // insert keeps keys that are already there, so the row's own fields win over those of the
        // purchase.
        request.insert(purchase.begin(), purchase.end());
        EXPECT_EQ(ask(request), text);
    }
    sign_in("ADA"); // has the same uuid
    EXPECT_TRUE(ask({{"cmd", "skin-list"}}).find("items"));
    // The game still runs for ada, so every command is refused now that another account is active,
    // including those that only read.
    sign_in("bea");
    for (const char* cmd : {"store-catalogue", "store-action", "store-rewards", "store-recipient",
                            "skin-list", "skin-preview", "skin-apply"})
        EXPECT_EQ(ask({{"cmd", cmd}}), "Das aktive Launcher-Konto passt nicht zu diesem Spiel. Bitte das "
                                       "passende Konto im Launcher auswaehlen.");
    run("clear_saved_microsoft_account");
    EXPECT_EQ(ask(purchase), "Bitte im Launcher bei Minecraft anmelden.");
    // A vault that can't be read gets another sentence than a missing sign-in.
    put_file(data_dir / "vault.dat", "damaged");
    EXPECT_EQ(ask(purchase), "Anmeldung nicht verfuegbar");
    EXPECT_EQ(internet.requests().size(), 0u);
}

TEST_F(GameRequestsTest, TheCatalogueNamesOnlyWhatThePlayerHimselfOwns) {
    const auto catalogue_after = [&](PretendedAnswer answer) {
        internet.answer(content_host(), "/api/cosmetics/user/ada/cosmetics", answer);
        return ask({{"cmd", "store-catalogue"}});
    };
    // Begins in the middle of the JSON, right after the value of "userUuid", so that each case can
    // put its own owner in front.
    const std::string owned =
        R"(","equipped":{},"ownedVariantIds":["blue"],"inventory":[)" + inventory_entry("h") + "]}";
    // "A-DA" counts as ada: case and hyphens make no difference to the owner. The owned ids are
    // those of the inventory, followed by the owned variants.
    EXPECT_EQ(catalogue_after({.body = R"({"userUuid":"A-DA)" + owned})["ownedItemIds"],
              json::parse(R"(["h","blue"])"));
    EXPECT_EQ(internet.requests(content_host()).at(0).header("authorization"), "Bearer token-of-ada");
    // An inventory of somebody else is refused as a whole, even though the service answered with
    // 200.
    EXPECT_EQ(catalogue_after({.body = R"({"userUuid":"bea)" + owned}),
              "Inventar gehoert nicht zum aktiven Konto");
    EXPECT_EQ(catalogue_after({.status = 401}),
              "Deine Cosmetics konnten nicht geladen werden: Nicht angemeldet oder ohne Berechtigung. Bitte "
              "neu anmelden. (401 Unauthorized)");
}
