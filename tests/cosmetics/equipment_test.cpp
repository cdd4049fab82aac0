/*
 * Runs the launcher's commands for what a player wears and compares three views of the result: the
 * answer of the command, the files below the data directory, and the requests that reached the
 * pretended internet. Built-in capes and starter items are put on locally, while
 * get_player_equipped and get_user_cosmetics_v2 ask the content service. The slots file is the
 * state they share: equipping changes single slots in it, and an answer of the service replaces
 * it. The tests therefore set up files or answers first, call, and then read back through the
 * cache commands or from disk.
 */
#include "core/crypto/crypto.h"
#include "core/png.h"
#include "core/tasks/tasks.h"
#include "cosmetics/cosmetics_fixture.h"
#include "stand_ins/pretended_browser.h"

namespace fs = std::filesystem;

namespace {

// The file names carry the player id, so a test for another id has to build its own paths. The
// cape id is kept in both files: alone in the first, and together with its image address in the
// second.
class EquipmentTest : public LauncherTest {
protected:
    const fs::path cape_file = data_dir / "cosmetics/ada_equipped.json";
    const fs::path slots_file = data_dir / "cosmetics/ada_equipped_cosmetics.json";
    const std::string equipped_path = "/api/cosmetics/player/ada/equipped";
    const json::Object ada = {{"uuid", "ada"}};
    const std::string cap = "starter-hat-torvane-cap", pack = "starter-back-adventurer-pack",
                      wings = "starter-wings-aether";

    // A null id takes the cape off. The answer comes back as text, so a success shows the order of
    // its keys too, and a refusal is the bare sentence.
    std::string equip_cape(const json::Value& id, const std::string& uuid = "ada") {
        return call_text("equip_free_cape", {{"token", "unused"}, {"uuid", uuid}, {"capeId", id}});
    }
    json::Value equip_item(const std::string& slot, const json::Value& id, const std::string& uuid = "ada") {
        return call("equip_free_item", {{"token", "unused"}, {"uuid", uuid}, {"slot", slot}, {"itemId", id}});
    }
    // Only for cape, hat, wings and back: the cache command answers with these four, and the
    // result of find is dereferenced unchecked.
    json::Value worn(std::string_view slot) { return *call("get_equipped_slots_cache", ada).find(slot); }
    // Reads the file itself, because the cache command passes on ids without their image
    // addresses.
    std::string image_url(std::string_view slot) {
        return json::parse(read_file(slots_file)).text_at({"equipped", slot, "imageUrl"});
    }
};

TEST_F(EquipmentTest, AFreeCapeIsKeptAndAsksNobody) {
    EXPECT_EQ(call("get_equipped_cape", ada), nullptr);
    EXPECT_EQ(equip_cape("vanilla-migrator"), R"({"success":true,"equippedCapeId":"vanilla-migrator"})");
    EXPECT_EQ(read_file(cape_file), R"({"cape_id":"vanilla-migrator"})");
    EXPECT_EQ(call("get_equipped_cape", ada), "vanilla-migrator");
    // Four slots with bare ids, although the file holds seven slots.
    EXPECT_EQ(call("get_equipped_slots_cache", ada),
              json::parse(R"({"cape":"vanilla-migrator","hat":null,"wings":null,"back":null})"));

    // The browser returns the whole HTTP response, so everything before the PNG signature is
    // header and is cut off. What remains has to be the same image that the data URL carries.
    const std::string served = browse(image_url("cape"));
    EXPECT_EQ(call("get_cape_image_data_url", {{"capeId", "vanilla-migrator"}}),
              "data:image/png;base64," + to_base64(served.substr(served.find(png_signature))));
    // A starter hat is built in but is no cape, so it is refused just like an id that only the
    // service could know.
    for (const std::string& other : {cap, std::string("of-the-service")}) {
        EXPECT_EQ(equip_cape(other), "Ungültige free-Cape-ID: " + other);
        EXPECT_EQ(call("get_cape_image_data_url", {{"capeId", other}}),
                  "Nur für die eingebauten Capes gibt es ein Bild, nicht für: " + other);
    }

    // Taking off writes an explicit null and keeps both files; neither is deleted.
    EXPECT_EQ(equip_cape(nullptr), R"({"success":true,"equippedCapeId":null})");
    EXPECT_EQ(read_file(cape_file), R"({"cape_id":null})");
    EXPECT_EQ(read_file(slots_file), R"({"equipped":)" + std::string(nothing_worn) + "}");
    EXPECT_EQ(internet.requests().size(), 0u);
}

// The back and wings slots exclude each other, whichever was filled last. Here the pack empties
// the wings slot and leaves the hat alone.
TEST_F(EquipmentTest, PackAndWingsReplaceEachOther) {
    equip_item("hat", cap);
    equip_item("wings", wings);
    EXPECT_EQ(equip_item("back", pack),
              json::parse(R"({"success":true,"equipped":{"instrument":null,"cape":null,"hat":")" + cap +
                          R"(","wings":null,"back":")" + pack + R"("}})"));
    // Emptying a slot must not push out its counterpart: wings are already off here, and the pack
    // has to stay on. The same is checked the other way round below.
    equip_item("wings", nullptr);
    EXPECT_EQ(worn("back"), pack);
    equip_item("wings", wings);
    EXPECT_EQ(worn("back"), nullptr);
    equip_item("back", nullptr);
    EXPECT_EQ(worn("wings"), wings);

    // Three different refusals follow: an id that is no starter item, a starter item in the wrong
    // slot, and a slot that equip_item doesn't serve even for taking off. None of them may touch
    // the file.
    const std::string before = read_file(slots_file);
    EXPECT_EQ(equip_item("cape", "vanilla-migrator"), "Ungültige Starter-Cosmetic-ID: vanilla-migrator");
    EXPECT_EQ(equip_item("back", cap), "Starter-Cosmetic " + cap + " gehört nicht in Slot back.");
    EXPECT_EQ(equip_item("cape", nullptr), "Starter-Cosmetic-Slot nicht unterstützt: cape");
    EXPECT_EQ(read_file(slots_file), before);
}

TEST_F(EquipmentTest, AddressesOfAnEarlierRunAreRenewed) {
    // Slots are given here as arrays of id and image address, a form that is read as well as
    // objects with keys.
    put_file(slots_file, R"({"equipped":{"cape":["vanilla-migrator","old"],"hand":["sword","theirs"],)"
                         R"("instrument":["vanilla-migrator","old"]}})");
    // Putting on a hat rewrites the whole file, and that renews the address of the built-in cape.
    // "hand" keeps its address because its id isn't built in, and "instrument" because the cape's
    // id stands in a slot that isn't the cape's.
    equip_item("hat", cap);
    EXPECT_TRUE(browse(image_url("cape")).starts_with("HTTP/1.1 200"));
    EXPECT_EQ(image_url("hand"), "theirs");
    EXPECT_EQ(image_url("instrument"), "old");
}

TEST_F(EquipmentTest, ChangesAtOnceAllStay) {
    // Each command reads the file, changes one slot and writes everything back, so two that
    // overlap could lose a change. The file is removed before each round, otherwise the slots of
    // the round before would hide such a loss.
    for (int round = 0; round < 5; ++round) {
        fs::remove(slots_file);
        run_together({}, {[&](std::stop_token) { equip_cape("vanilla-migrator"); },
                          [&](std::stop_token) { equip_item("hat", cap); },
                          [&](std::stop_token) { equip_item("back", pack); }});
        EXPECT_EQ((json::Array{worn("cape"), worn("hat"), worn("back")}),
                  (json::Array{"vanilla-migrator", cap, pack}));
    }
}

TEST_F(EquipmentTest, WhatCannotBeStoredIsNoSuccess) {
    // A plain file where the directory belongs makes every write below it fail. Equipping must
    // then report the system's error, but an answer of the service is still passed on, even though
    // it can't be cached.
    put_file(data_dir / "cosmetics", "a file in the way");
    EXPECT_NE(equip_cape("vanilla-migrator").find("(os error "), std::string::npos);
    EXPECT_NE(json::write_compact_json(equip_item("hat", cap)).find("(os error "), std::string::npos);
    internet.answer(content_host(), equipped_path, PretendedAnswer{.body = "{}"});
    EXPECT_EQ(call_text("get_player_equipped", ada), nothing_worn);

    fs::remove(data_dir / "cosmetics");
    // Broken JSON and a null in place of the slots both count as nothing worn, and the next
    // equipping writes over them.
    put_file(cape_file, "{");
    put_file(slots_file, R"({"equipped":null})");
    EXPECT_EQ(call("get_equipped_cape", ada), nullptr);
    EXPECT_EQ(worn("cape"), nullptr);
    equip_cape("vanilla-migrator");
    EXPECT_EQ(worn("cape"), "vanilla-migrator");
}

TEST_F(EquipmentTest, AnIdThatIsNoneLeadsNowhere) {
    sign_in("ada");
    // These lie where "../ada" would lead from the cosmetics directory, so "outside" would show up
    // in an answer if the id went into a path unchecked.
    put_file(data_dir / "ada_equipped.json", R"({"cape_id":"outside"})");
    put_file(data_dir / "ada_equipped_cosmetics.json", R"({"equipped":{"cape":["outside"]}})");
    // The directory has to exist, since the system can't resolve "cosmetics/.." without it and the
    // test would pass for the wrong reason.
    fs::create_directories(data_dir / "cosmetics");
    const char* refusal = "Ungültige Spieler-UUID.";
    // "anna" could be a file name without harm, but unlike "ada" it has letters that are no hex
    // digits.
    for (const char* uuid : {"../ada", "", "ada/..", "ada?x=1", "anna"}) {
        const json::Object arguments = {{"uuid", uuid}, {"token", "native-session:ada"}};
        // The two cache commands answer as for a player who wears nothing; the other four name the
        // refusal.
        EXPECT_EQ(call("get_equipped_cape", arguments), nullptr);
        EXPECT_EQ(call_text("get_equipped_slots_cache", arguments),
                  R"({"back":null,"cape":null,"hat":null,"wings":null})");
        EXPECT_EQ(call("get_player_equipped", arguments), refusal);
        EXPECT_EQ(call("get_user_cosmetics_v2", arguments), refusal);
        EXPECT_EQ(equip_cape("vanilla-migrator", uuid), refusal);
        EXPECT_EQ(equip_item("hat", cap, uuid), refusal);
    }
    EXPECT_EQ(internet.requests().size(), 0u);
    EXPECT_EQ(files_below(data_dir / "cosmetics").size(), 0u);
}

TEST_F(EquipmentTest, TheServiceReplacesTheSlotsAsAWhole) {
    // Put on first so that its disappearance shows: the service doesn't mention a cape, and that
    // empties the slot.
    equip_cape("vanilla-migrator");
    // The unknown "tail" is dropped, and the missing image address becomes an empty text.
    internet.answer(content_host(), equipped_path,
                    PretendedAnswer{.body = R"({"tail":1,"hat":{"itemId":"h"}})"});
    const std::string answer = R"({"instrument":null,"cape":null,"hat":{"itemId":"h","imageUrl":""},)"
                               R"("wings":null,"back":null,"shoulder":null,"hand":null})";
    EXPECT_EQ(call_text("get_player_equipped", ada), answer);
    EXPECT_EQ(read_file(slots_file), R"({"equipped":)" + answer + "}");
    EXPECT_EQ(internet.requests().at(0).header("user-agent"), "TorvaneLauncher/1.0");
    EXPECT_EQ(internet.requests().at(0).headers.count("authorization"), 0u);
}

TEST_F(EquipmentTest, ASlowAnswerDoesNotUndoWhatWasPutOnSince) {
    PretendedService service(internet);
    // The hat is put on while the request is being answered, so the change falls between asking
    // and storing. The caller still gets what the service said, but the cache keeps the newer hat.
    service.answer(content_host(), equipped_path, [&](const PretendedRequest&) {
        equip_item("hat", cap);
        return PretendedAnswer{.body = "{}"};
    });
    EXPECT_EQ(call_text("get_player_equipped", ada), nothing_worn);
    EXPECT_EQ(worn("hat"), cap);
}

TEST_F(EquipmentTest, AFailureIsWordedAndKeepsTheCache) {
    equip_item("hat", cap);
    const std::string failed = "Ausgerüstete Cosmetics konnten nicht geladen werden: ";
    const std::string down = failed +
                             "Der Torvane-Dienst ist gerade nicht erreichbar. Das liegt am Server, nicht an "
                             "dir - bitte in ein paar Minuten noch einmal versuchen.";
    // The body is never JSON. With status 200 that fails at decoding and is worded without the
    // prefix; the other statuses get a sentence by their kind, and 599 shows one that has no name.
    const std::pair<int, std::string> cases[] = {
        {200, "error decoding response body"},
        {402, failed + "Unerwartete Antwort vom Server. (402 Payment Required)"},
        {403, failed + "Nicht angemeldet oder ohne Berechtigung. Bitte neu anmelden. (403 Forbidden)"},
        {404, failed + "Der Server kennt diesen Eintrag nicht. (404 Not Found)"},
        {429, failed + "Zu viele Anfragen. Bitte einen Moment warten. (429 Too Many Requests)"},
        {500, down + " (500 Internal Server Error)"},
        {599, down + " (599 <unknown status code>)"},
    };
    for (const auto& [status, text] : cases) {
        internet.answer(content_host(), equipped_path, PretendedAnswer{.status = status, .body = "<html>"});
        EXPECT_EQ(call("get_player_equipped", ada), text);
    }
    EXPECT_EQ(worn("hat"), cap);
}

TEST_F(EquipmentTest, TheInventoryIsAskedForWithTheRealTokenAndPassedOnFlat) {
    sign_in("ada");
    // The caller holds only "native-session:ada"; the service insists on the token that the
    // launcher puts in its place.
    internet.answer(content_host(), "/api/cosmetics/user/ada/cosmetics", [](const PretendedRequest& request) {
        if (request.header("authorization") != "Bearer token-of-ada") return PretendedAnswer{.status = 401};
        return PretendedAnswer{.body = R"({"inventory":[)" +
                                       inventory_entry("h", R"("glow":{"b":1,"a":2},"acquiredAt":0,)") +
                                       R"(],"equipped":{"hat":"h"},"userUuid":"ada","new":1})"};
    });
    // The item is flattened into its inventory entry. Where both have "acquiredAt", the entry's
    // "today" wins over the item's 0. Unknown fields of the item such as "glow" are passed on,
    // while the unknown "new" at the top is dropped.
    EXPECT_EQ(
        call_text("get_user_cosmetics_v2", {{"token", "native-session:ada"}, {"uuid", "ada"}}),
        R"({"avatarPolicies":{},"variants":{},"ownedVariantIds":[],"variantsSupported":false,"userUuid":"ada",)"
        R"("equipped":{"hat":"h"},"inventory":[{"glow":{"a":2,"b":1},"id":"h","slot":"hat","name":"Hut",)"
        R"("description":null,"imageUrl":"u","creatorUuid":"c","isPublic":true,"categoryId":null,)"
        R"("moderationStatus":"ok","createdAt":"then","acquiredVia":"store","acquiredAt":"today"}]})");
    // The token itself is not accepted from a caller, and the count below shows that this is
    // refused before anything is sent.
    EXPECT_EQ(call("get_user_cosmetics_v2", {{"token", "token-of-ada"}, {"uuid", "ada"}}),
              "Bitte einmal mit Microsoft neu anmelden.");
    EXPECT_EQ(internet.requests().size(), 1u);
}

} // namespace
