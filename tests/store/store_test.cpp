/*
 * Runs the shop's commands against pretended servers and compares the JSON or the German failure
 * text that comes back. A test first sets what the backend will answer, with sell, answer or
 * answer_data, then makes a call, and in places looks at the request that went out. Steps within a
 * test build on each other: a purchase lowers the balance that later lines expect, and an
 * unplugged network stays unplugged for the next call. Calls that have to overlap run in
 * std::async, and the test waits for their request to be seen before it goes on.
 */
#include "app/launcher.h"
#include "app/rooms.h"
#include "social/backend_fixture.h"
#include "stand_ins/error_of.h"
#include "store/store_overview.h"

#include <future>

using namespace std::chrono_literals;

namespace {

// Expected when an answer arrives but its JSON doesn't have the shape that is wanted.
const std::string undecodable = "error decoding response body";
// The end of a wallet, with its closing brace: only the balance goes before it. Fields that the
// backend leaves out are written as null.
const std::string empty_wallet_rest = R"("currency":null,"bonusPercent":null,"premiumBonusPercent":null,)"
                                      R"("supporterBonusPercent":null,"totalBonusPercent":null})";

class StoreTest : public BackendTest {
protected:
    // Expected whenever the purchase may have been booked although no usable answer came.
    const std::string open = "Keine Antwort vom Shop. Ob der Vorgang ausgeführt wurde, ist offen. Bitte "
                             "prüfe zuerst deine Käufe.";

    // Gives the purchase or the text of its failure, both as JSON, so a test can compare it with a
    // string or look into its fields.
    json::Value buy() { return call("social_purchase_store_item", {{"itemId", "cape"}}); }
    /// As JSON, or the text of its failure.
    json::Value overview() {
        // Stays null when the fetch throws, so an empty error is what tells success. The fetch is
        // called directly, not by way of a command.
        json::Value fetched;
        const std::string error = error_of([&] {
            fetched = json::to_json_value(store::fetch_store_overview(launcher().rooms().social.api, {}));
        });
        return error.empty() ? fetched : error;
    }
};

} // namespace

TEST_F(StoreTest, AnItemKeepsWhatWeDontKnow) {
    // Sent in each case below. What a case adds comes behind these fields, in the same object.
    const std::string needed =
        R"("id":"i","name":"n","description":"d","price":5,"category":"c","rarity":"r")";
    // How the launcher writes the rest of such an item, up to the end of the list. It is compared
    // as text, so the order of the fields counts, and absent ones appear as null, false or an
    // empty list.
    const std::string written =
        R"("membershipTier":null,"songId":null,"instrumentType":null,"instrumentTypes":null,"durationMs":null,)" +
        needed +
        R"(,"featured":false,"premiumOnly":false,"supporterOnly":false,"requiredCapability":null,)"
        R"("requiredCapabilities":null,"owned":false,"purchased":false,"entitlementKeys":[],)"
        R"("configured":false,"isBundle":false,"bundleItems":[],"previewColor":null,"emoji":null}])";
    // Unknown fields are kept and come first, sorted by name; of two equal ones the later wins, so
    // glow is {"a":[2]} and not 1. A known field may not come twice: price is already among the
    // needed ones. Null is accepted for purchasable, where it means false, but not for featured or
    // entitlementKeys.
    const std::pair<std::string, std::string> cases[] = {
        {"", "[{" + written},
        {R"(,"glow":1,"glow":{"a":[2]},"extra":3)", R"([{"extra":3,"glow":{"a":[2]},)" + written},
        {R"(,"purchasable":null,"instrumentTypes":null)", R"([{"purchasable":false,)" + written},
        {R"(,"purchasable":true)", R"([{"purchasable":true,)" + written},
        {R"(,"purchasable":1)", undecodable},
        {R"(,"featured":null)", undecodable},
        {R"(,"entitlementKeys":null)", undecodable},
        {R"(,"price":5)", undecodable},
    };
    for (const auto& [more, result] : cases) {
        answer_data("/store/items", "[{" + needed + more + "}]");
        EXPECT_EQ(call_text("social_get_store_items"), result) << more;
    }
    // An item given as a bare list of values is refused, although a wallet may come in that form.
    answer_data("/store/items", R"([[{},true,null,null,null,null,null,"i","n","d",5,"c","r"]])");
    EXPECT_EQ(call_text("social_get_store_items"), undecodable);
}

TEST_F(StoreTest, APurchaseLowersTheWallet) {
    backend.sell("cape", 300);
    // One coin more than the 700 that are left after the cape, so this purchase has to fail by the
    // smallest margin.
    backend.sell("crown", 701);
    const std::string wallet = R"({"balance":700,)" + empty_wallet_rest;
    EXPECT_EQ(call_text("social_purchase_store_item", {{"itemId", "cape"}}),
              R"({"wallet":)" + wallet + R"(,"itemId":"cape","unlockedItemIds":[],"owned":true})");
    EXPECT_EQ(sent(), R"(POST /store/purchase {"itemId":"cape"})");
    EXPECT_EQ(call("social_purchase_store_item", {{"itemId", "cape"}}), "Du besitzt dieses Produkt bereits.");
    EXPECT_EQ(call("social_purchase_store_item", {{"itemId", "crown"}}),
              "Nicht genug Varnet Coins für diese Transaktion.");
    // Still 700: neither of the two refused purchases has taken anything.
    EXPECT_EQ(call_text("social_get_store_wallet"), wallet);

    // The wallet as a list: its first value is the balance, and the missing ones become null.
    answer_data("/store/wallet", "[700]");
    EXPECT_EQ(call_text("social_get_store_wallet"), wallet);
    answer_data("/store/wallet", R"({"balance":-1})");
    EXPECT_EQ(call_text("social_get_store_wallet"), undecodable);
}

TEST_F(StoreTest, APurchaseMayTakeLongAndIsOpenWithoutAnAnswer) {
    const std::string bought =
        R"({"data":{"wallet":[700],"itemId":"cape","unlockedItemIds":[],"owned":true}})";
    // Eleven seconds are slow but no failure: the purchase must still be reported as made.
    answer("/store/purchase", {.body = bought, .delay_milliseconds = 11'000});
    EXPECT_EQ(buy().text_at("itemId"), "cape");
    // The answer breaks off within its body. The shop has handled the request by then, so the
    // launcher can't call it failed.
    answer("/store/purchase", {.body = bought, .cut_off_after = 20});
    EXPECT_EQ(buy(), open);

    answer("/store/purchase", {.delay_milliseconds = 60'000});
    // Otherwise the two purchases above would satisfy the wait below, and the network could be
    // gone before this one is sent.
    internet.forget_requests();
    auto unanswered = std::async(std::launch::async, [&] { return buy(); });
    EXPECT_TRUE(eventually([&] { return !internet.requests().empty(); }));
    // Only now, with the request out: its outcome is unknown. The next purchase can't even be
    // sent, which is a plain network error.
    internet.unplug();
    EXPECT_EQ(unanswered.get(), open);
    EXPECT_TRUE(buy().get<std::string>()->starts_with("Netzwerkfehler: ")) << "nothing was sent";
}

TEST_F(StoreTest, APurchaseIsOpenUnlessTheShopItselfHasAnswered) {
    // A failure is certain only if the shop names it by a code that is text, as in the 503, or if
    // the status is a refusal like 403. A gateway's page, a code that is a number, a broken body
    // and a success that can't be read all leave the purchase open.
    const std::pair<PretendedAnswer, std::string> cases[] = {
        {{.status = 502, .body = "<html>"}, open},
        {{.status = 504}, open},
        {{.status = 500, .body = R"({"error":{"code":5}})"}, open},
        {{.status = 500, .body = R"({"error":{"code":"forbidden"}})", .cut_off_after = 9}, open},
        {{.body = "<html>"}, open},
        {{.body = R"({"data":{"itemId":"cape"}})"}, open},
        {{.status = 204}, open},
        {{.status = 503, .body = R"({"error":{"code":"wallet_unavailable"}})"},
         "Dein Wallet ist aktuell nicht verfügbar. Bitte versuche es später erneut."},
        {{.status = 403, .body = "<html>"}, "Fehler 403 Forbidden"},
    };
    for (const auto& [given, text] : cases) {
        answer("/store/purchase", given);
        EXPECT_EQ(buy(), text) << given.status << " " << given.body;
    }

    // Nothing is paid by asking where to pay.
    answer("/store/topup", {.status = 502, .body = "<html>"});
    // The same answer to a purchase would have been reported as open.
    EXPECT_EQ(call("social_get_store_topup_url"), "Fehler 502 Bad Gateway");
    answer("/store/topup", {.body = "{}"});
    EXPECT_EQ(call("social_get_store_topup_url"), undecodable);
}

TEST_F(StoreTest, OfTwoEqualPurchasesAtOnceOneGoesOut) {
    answer("/store/purchase", {.delay_milliseconds = 60'000});
    std::stop_source stop;
    auto first = std::async(std::launch::async, [&] {
        call("social_purchase_store_item", {{"itemId", "cape"}}, stop.get_token());
    });
    // Without this wait the second call might be the one that goes out.
    EXPECT_TRUE(eventually([&] { return !internet.requests().empty(); }));
    EXPECT_EQ(call("social_purchase_store_item", {{"itemId", "cape"}}),
              "Netzwerkfehler: Diese Anfrage läuft bereits.");
    // Lets the first call end now. The future waits for it when it is destroyed, which would
    // otherwise take the whole minute.
    stop.request_stop();
    EXPECT_EQ(internet.requests().size(), 1u);
}

TEST_F(StoreTest, TheFirstAddressOfATopUpDecides) {
    const std::string none = "Der Shop-Checkout lieferte keine URL.";
    // checkoutUrl comes before url and url before portalUrl, wherever they stand in the object.
    // Null passes on to the next, but a blank address doesn't: it ends the search with a failure,
    // even though url holds "b". An address that is used keeps its spaces.
    const std::pair<std::string, std::string> cases[] = {
        {R"({"portalUrl":"c","url":"b","checkoutUrl":"a"})", "a"},
        {R"({"checkoutUrl":null,"url":" b ","portalUrl":"c"})", " b "},
        {R"({"portalUrl":"c"})", "c"},
        {R"({"checkoutUrl":"\u00a0 ","url":"b"})", none},
        {"{}", none},
    };
    for (const auto& [link, result] : cases) {
        answer_data("/store/topup", link);
        EXPECT_EQ(call("social_get_store_topup_url"), result);
        EXPECT_EQ(sent(), "POST /store/topup {}");
    }
}

TEST_F(StoreTest, TheOverviewAnswersEverybodyWhoAsksAtOnce) {
    backend.sell("cape", 300, {{"glow", true}});
    // All six readers find their token expired at the same moment, yet only one renewal may go
    // out.
    torvane.expire_access_tokens();
    std::vector<std::future<json::Value>> views;
    for (int i = 0; i < 5; ++i) views.push_back(std::async(std::launch::async, [&] { return overview(); }));
    const json::Value first = overview();
    for (std::future<json::Value>& view : views) EXPECT_EQ(view.get(), first);
    EXPECT_EQ(internet.requests(host, "/api/oauth/token").size(), 1u);
    EXPECT_EQ(first, json::Value(json::Object{{"items", call("social_get_store_items")},
                                              {"wallet", call("social_get_store_wallet")},
                                              {"capabilities", json::Array{"store", "capes"}}}));
}

TEST_F(StoreTest, TheOverviewFailsWithItsFirstFailure) {
    // Capabilities are the one part that may fail: the overview then comes with an empty list.
    answer("/user/capabilities", {.status = 500});
    EXPECT_EQ(overview()["capabilities"], json::Value(json::Array()));

    // The wallet would take a minute while the items fail at once, so the time limit below shows
    // that the failure isn't held back.
    answer("/store/wallet", {.delay_milliseconds = 60'000});
    answer("/store/items", {.status = 500, .body = "oops"});
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(overview(), "Fehler 500 Internal Server Error: oops");
    EXPECT_LT(std::chrono::steady_clock::now() - start, 9s) << "it waited for the wallet";

    // A session that can't be renewed any more is told as that by whichever read.
    clock().advance(1h);
    answer("/oauth/token", {.status = 400, .body = R"({"error":"invalid_grant"})"});
    EXPECT_TRUE(overview().get<std::string>()->starts_with("SESSION_EXPIRED: "));
    // The refused renewal has ended the session, so the next read finds no connection at all.
    EXPECT_EQ(overview(), "Nicht mit Social-Backend verbunden. Öffne Freunde und verbinde dich.");
}
