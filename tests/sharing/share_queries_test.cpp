/*
 * Asks the launcher for the limits, the list of shares and a share by its code, and checks what it
 * makes of good and bad answers. The pretended backend builds a proper answer first; answer_with
 * then overwrites one member below "data", so a refusal can be traced to that member. A new
 * meddling replaces the one before, which lets a test run through a table of cases in one session.
 * Errors come back as the result of the call, so a text is compared like a value.
 */
#include "sharing/sharing_fixture.h"

namespace {

// The profile here has to agree with the share made from it, since a lookup compares the two.
const json::Value manifest = json::parse(R"({"format":"torvane-profile-share","schemaVersion":1,"files":[],
    "profile":{"name":"Insel","version":"1.20.4","loader":"fabric","loaderVersion":"0.15.7"}})");

class ShareQueriesTest : public SharingTest {
protected:
    json::Value limits() { return call("social_get_profile_share_limits"); }
    json::Value look_up(const std::string& code) {
        return call("social_get_profile_share", {{"code", code}});
    }
    // Both arguments are copied into the lambda, which runs for each request until the next
    // meddling. The keys {"share", "id"} reach data.share.id.
    void answer_with(std::vector<std::string> keys, json::Value value) {
        shares.meddle(
            [=](const PretendedRequest&, PretendedAnswer& answer) { change_data(answer, keys, value); });
    }
};

TEST_F(ShareQueriesTest, NeedTheSameSignedInUserFromStartToEnd) {
    // The code is malformed too, so this text shows that the sign-in is checked first.
    EXPECT_EQ(look_up("no code"), "Bitte zuerst bei Torvane anmelden");
    sign_in_anna();
    quit();
    EXPECT_EQ(limits(), "Bitte zuerst bei Torvane anmelden und Social verbinden");
    EXPECT_EQ(share_requests().size(), 0u);

    run("social_connect");
    // The user changes while the request is being answered. The answer itself is good, but Anna
    // asked for it, so it must not be given out under Ben's account.
    shares.meddle([&](const PretendedRequest&, PretendedAnswer&) { sign_in_with_maker(torvane, "ben"); });
    EXPECT_EQ(limits(), "Anmeldung wurde geändert; Profiltransfer beendet");
    shares.meddle([&](const PretendedRequest&, PretendedAnswer&) { run("social_disconnect"); });
    // Needs a well-formed code: a malformed one is refused before sending, and then the disconnect
    // above would not happen.
    EXPECT_EQ(look_up("ABCDEFGHJKLMNPQR"), "Anmeldung wurde geändert; Profiltransfer beendet");
}

TEST_F(ShareQueriesTest, TellEachRefusalInTheirOwnWordsAndAskOnce) {
    sign_in_anna();
    // The code goes in without quotes, so a caller passes a string with its own quotes or, as with
    // 7, a number.
    auto coded = [](const std::string& code) { return R"({"error":{"code":)" + code + "}}"; };
    // Spaces after JSON keep it valid, so only the length changes. A body longer than size would
    // make the unsigned difference wrap.
    auto padded = [](std::string body, std::size_t size) { return body.append(size - body.size(), ' '); };
    // An error body of 65,536 bytes is still read, one byte more is too large; a success is
    // refused here at 2 MiB plus one byte. A known code goes before the status: 401 with
    // share_expired speaks of the expired code, while the same code in capitals is unknown and
    // gets the text for 401.
    const std::tuple<int, std::string, std::string> cases[] = {
        {404, padded(coded(R"("share_not_found")"), 65'536), "Profilcode nicht gefunden"},
        {404, padded(coded(R"("share_not_found")"), 65'537), "Serverantwort zu groß"},
        {401, coded(R"("share_expired")"), "Dieser Profilcode ist abgelaufen"},
        {409, coded(R"("share_quota_exceeded")"),
         "Zu viele aktive Freigaben. Bitte zuerst eine Freigabe widerrufen"},
        {401, coded(R"("SHARE_EXPIRED")"), "Anmeldung abgelaufen; bitte erneut verbinden"},
        {400, coded("7"), "Profilfreigabe fehlgeschlagen (HTTP 400)"},
        {500, "<html>", "Profilfreigabe fehlgeschlagen (HTTP 500)"},
        {302, "", "Profilfreigabe fehlgeschlagen (HTTP 302)"},
        {200, padded("{}", (2 << 20) + 1), "Serverantwort zu groß"},
        {200, "{}", "Ungültige Profilfreigabe-Antwort: missing field `data` at line 1 column 2"},
    };
    for (const auto& [status, body, text] : cases) {
        // The Location matters for the 302: following it would show as a second request.
        const PretendedAnswer given{
            .status = status, .headers = {{"Location", "/api/elsewhere"}}, .body = body};
        shares.meddle([given](const PretendedRequest&, PretendedAnswer& answer) { answer = given; });
        internet.forget_requests();
        EXPECT_EQ(limits(), text);
        // Counts requests to any host, so a repetition or a token renewal after the 401 would show
        // as well.
        EXPECT_EQ(internet.requests().size(), 1u) << text;
    }
}

TEST_F(ShareQueriesTest, GiveOnlyLimitsThatTheLauncherSupports) {
    sign_in_anna();
    EXPECT_EQ(call_text("social_get_profile_share_limits"),
              R"({"schemaVersion":1,"maxArchiveBytes":536870912,"maxFileBytes":67108864,"maxFiles":512,)"
              R"("minExpiryDays":1,"maxExpiryDays":90,"defaultExpiryDays":30,"maxActiveShares":5})");
    // Some rows are one over the bound, such as 513 files. Others clash with the remaining values:
    // a minimum of 31 days exceeds the default of 30. A default of 14 lies between 1 and 90 and is
    // refused all the same.
    const std::pair<std::string, int> cases[] = {
        {"schemaVersion", 2},      {"maxArchiveBytes", 536'870'913},
        {"maxFileBytes", 0},       {"maxFiles", 513},
        {"minExpiryDays", 31},     {"maxExpiryDays", 3651},
        {"defaultExpiryDays", 14}, {"maxActiveShares", 0},
    };
    for (const auto& [key, value] : cases) {
        answer_with({key}, value);
        EXPECT_EQ(limits(), "Nicht unterstützte Profilfreigabe-Limits") << key;
    }
}

TEST_F(ShareQueriesTest, ListPageByPage) {
    sign_in_anna();
    // Anna's list stays empty after this, so the share doesn't count as hers. It serves as a
    // well-formed entry for the pages made up below.
    json::Value share = shares.add(manifest, "archive");
    EXPECT_EQ(call_text("social_get_profile_shares"), R"({"shares":[],"nextCursor":null})");
    // 50 entries are as many as the request's limit asks for; the 51 further down are refused.
    answer_with({"shares"}, json::Array(50, share));
    EXPECT_EQ(*call("social_get_profile_shares", {{"cursor", "a&b c"}}).find("shares"),
              json::Array(50, share));
    EXPECT_EQ(call("social_get_profile_shares", {{"cursor", std::string(257, 'x')}}), "Ungültiger Cursor");
    const std::string first_page = "/api/profile-shares?serviceScope=torvane-mc-launcher&limit=50";
    // The cursor of 257 characters was refused before sending, so three calls made two requests.
    ASSERT_EQ(share_requests().size(), 2u);
    EXPECT_EQ(share_requests()[0].path, first_page);
    EXPECT_EQ(share_requests()[1].path, first_page + "&cursor=a%26b+c");

    answer_with({"shares"}, json::Array(51, share));
    EXPECT_EQ(call("social_get_profile_shares"), "Ungültige Freigabenliste");
    // This also takes back the 51 entries, leaving the cursor as the only fault.
    answer_with({"nextCursor"}, std::string(257, 'x'));
    EXPECT_EQ(call("social_get_profile_shares"), "Ungültige Freigabenliste");
    // The share passed with its own hash above; a hash in capitals is refused.
    share["archiveSha256"] = std::string(64, 'A');
    answer_with({"shares"}, json::Array{share});
    EXPECT_EQ(call("social_get_profile_shares"), "Unvollständige Serverantwort für die Profilfreigabe");
}

TEST_F(ShareQueriesTest, LookUpACodeAsItWasTypedAndCheckWhatComes) {
    sign_in_anna();
    const json::Value share = shares.add(manifest, "archive");
    const std::string code = share.text_at("code");
    // Lower case, a hyphen in the middle and white space at both ends don't keep the code from
    // being found.
    EXPECT_EQ(look_up(" " + to_lower_ascii(code).insert(8, "-") + "\n"),
              json::Value(json::Object{{"share", share}, {"manifest", manifest}}));
    // In turn 15 characters, 16 with a 0 that isn't accepted, and 16 letters with spaces between
    // them, which unlike the hyphen aren't dropped.
    for (const char* typed : {"ABCDEFGHJKLMNPQ", "ABCDEFGHJKLMNPQ0", "ABCD EFGH JKLM NPQR"}) {
        EXPECT_EQ(look_up(typed), "Der Profilcode muss aus 16 Buchstaben/Ziffern bestehen");
    }

    // A # in the path becomes the entry's number, so that many files get distinct paths and aren't
    // refused as duplicates.
    auto files = [](const std::string& path, const std::string& category, int count = 1, int size = 1) {
        json::Array list;
        for (int number = 0; number < count; ++number) {
            list.push_back(json::Object{{"path", replace_all(path, "#", std::to_string(number))},
                                        {"category", category},
                                        {"sizeBytes", size},
                                        {"sha256", std::string(64, 'a')}});
        }
        return list;
    };
    const std::string contradictory = "Freigabe ist widerrufen oder enthält widersprüchliche Metadaten",
                      bad_file = "Ungültige oder doppelte Datei im Profilmanifest",
                      unknown = "Profilfreigabe hat ein unbekanntes Format oder zu viele Dateien";
    // The rows on files break one rule each: 513 entries exceed 512, ../x leads out of the folder,
    // mods/x.jar doesn't fit its category, and one file is a byte over 64 MiB. Nine files of 64
    // MiB would pass singly but add up to 576 MiB.
    const std::tuple<std::vector<std::string>, json::Value, std::string> cases[] = {
        {{"share", "revoked"}, true, contradictory},
        {{"share", "loaderVersion"}, "0.15.8", contradictory},
        {{"share", "code"}, "ABCDEFGHJKLMNPQR", "Server antwortete mit einem anderen Profilcode"},
        {{"share", "id"}, "7", "Ungültige Vorgangs-ID"},
        {{"share", "version"},
         "1..20",
         "Profilname, Minecraft- oder Loader-Version ist ungültig/unvollständig"},
        {{"share", "archiveSizeBytes"}, 0, "Unvollständige Serverantwort für die Profilfreigabe"},
        {{"manifest", "schemaVersion"}, 2, unknown},
        {{"manifest", "files"}, files("#", "files", 513), unknown},
        {{"manifest", "files"}, files("../x", "files"), bad_file},
        {{"manifest", "files"}, files("mods/x.jar", "files"), bad_file},
        {{"manifest", "files"}, files("x", "files", 1, (64 << 20) + 1), bad_file},
        {{"manifest", "files"}, files("#", "files", 9, 64 << 20), "Profil ist größer als 512 MiB"},
    };
    for (const auto& [keys, value, text] : cases) {
        answer_with(keys, value);
        EXPECT_EQ(look_up(code), text) << keys[1];
    }
}

} // namespace
