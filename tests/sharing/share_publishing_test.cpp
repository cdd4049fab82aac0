/*
 * Publishes a prepared draft through the launcher's command and checks what reaches the pretended
 * backend and what the caller is told. The constructor signs in and leaves one draft ready; a test
 * may then bend the backend's answers with meddle_with, call publish and compare its result with
 * the requests that methods lists. A full run is a GET for the capabilities, a POST to open the
 * upload, a PUT for the chunk and a POST to complete it, so the list shows how far a failed run
 * came. Requests pile up until they are forgotten, which decides what a list covers.
 */
#include "sharing/sharing_fixture.h"

#include "core/clock.h"

using namespace std::chrono_literals;

namespace {

// Follows the reason when the completing request fails: the share may exist by then, so the user
// is sent to look at the shares first.
const std::string may_be_published =
    ". Prüfe Meine Freigaben; die Veröffentlichung könnte bereits abgeschlossen sein.";

class SharePublishingTest : public SharingTest {
protected:
    SharePublishingTest() {
        sign_in_anna();
        put_file(game / "mods/x.jar", "mod");
        draft = prepare({"mods/x.jar"});
        // The first test compares the whole list of progress events, so nothing from preparing may
        // be left in it.
        forget_events();
    }

    json::Value publish(int days = 30, bool confirmed = true) {
        return call("social_publish_profile_share", {{"operationId", operation_id},
                                                     {"draftId", draft.text_at("draftId")},
                                                     {"expiresInDays", days},
                                                     {"redistributionConfirmed", confirmed}});
    }
    std::string methods() {
        std::vector<std::string> sent;
        for (const PretendedRequest& request : share_requests()) sent.push_back(request.method);
        return join(sent, " ");
    }
    // Takes its arguments by value because the lambda copies them and runs later, during publish.
    // Requests are forgotten here, so methods() then covers the runs since this call. A new call
    // replaces the earlier change; otherwise each row of the case table below would still fail at
    // the first row's GET.
    void meddle_with(std::string method, std::string end_of_path,
                     std::function<void(PretendedAnswer&)> change) {
        internet.forget_requests();
        shares.meddle([=](const PretendedRequest& request, PretendedAnswer& answer) {
            if (asks(request, method, end_of_path)) change(answer);
        });
    }

    json::Value draft;
};

TEST_F(SharePublishingTest, PublishesListsAndRevokes) {
    json::Value share = publish(90);
    EXPECT_EQ(share.text_at("archiveSha256"), draft.text_at("archiveSha256"));
    // The archive fits into one chunk, hence one PUT. ASSERT ends the test on any other list, as
    // the next line indexes it.
    ASSERT_EQ(methods(), "GET POST PUT POST");
    const PretendedRequest opening = share_requests()[1];
    EXPECT_EQ(opening.header("idempotency-key"), draft.text_at("draftId"));
    // The body is what prepare returned, without draftId, which travels in the header, and with
    // the two choices made at publishing.
    json::Object announced = *draft.get<json::Object>();
    announced.erase("draftId");
    announced.insert({{"expiresInDays", 90}, {"redistributionConfirmed", true}});
    EXPECT_EQ(opening.body, json::write_compact_json(json::Value(announced)));
    const json::Value size = *draft.find("archiveSizeBytes");
    auto progress = [&](const char* phase) -> json::Value {
        return json::Object{
            {"operationId", operation_id}, {"phase", phase}, {"completedBytes", size}, {"totalBytes", size}};
    };
    // The only chunk carries the whole archive, so both phases report completedBytes equal to
    // totalBytes.
    EXPECT_EQ(heard("profile-share-progress"),
              (std::vector{progress("Hochladen"), progress("Veröffentlichen")}));
    // Publishing keeps the draft: draft.json and snapshot.zip are still there.
    EXPECT_EQ(files_below(drafts).size(), 2u);

    // The trailing space makes the ID malformed, while operation_id below is well formed but
    // belongs to no share.
    EXPECT_EQ(call("social_revoke_profile_share", {{"shareId", share.text_at("id") + " "}}),
              "Ungültige Vorgangs-ID");
    EXPECT_EQ(call("social_revoke_profile_share", {{"shareId", operation_id}}), "Profilcode nicht gefunden");
    EXPECT_EQ(call("social_revoke_profile_share", {{"shareId", share.text_at("id")}}), nullptr);
    EXPECT_EQ(call("social_get_profile_share", {{"code", share.text_at("code")}}),
              "Diese Freigabe wurde widerrufen");
    // A revoked share stays in the list, with nothing but this flag changed.
    share["revoked"] = true;
    EXPECT_EQ(*call("social_get_profile_shares").find("shares"), json::Array{share});
}

TEST_F(SharePublishingTest, TheLongestPathThatCanBePreparedCanBePublished) {
    // 5 + 231 + 4 = 240 characters.
    const std::string path = "mods/" + std::string(231, 'x') + ".jar";
    put_file(game / path);
    draft = prepare({path});
    EXPECT_EQ(publish().text_at("name"), "Unsere Insel");
}

TEST_F(SharePublishingTest, SendsNothingOfADraftThatWasChanged) {
    EXPECT_EQ(publish(30, false), "Bitte die Weitergabe der ausgewählten Dateien bestätigen");
    const fs::path kept = drafts / draft.text_at("draftId");
    const std::string description = read_file(kept / "draft.json");
    // Still a well-formed ID, but no longer the one that the draft's folder is named after.
    put_file(kept / "draft.json", replace_all(description, draft.text_at("draftId"), operation_id));
    EXPECT_EQ(publish(), "Entwurf stimmt nicht überein");
    put_file(kept / "draft.json", replace_all(description, "Unsere", "Meine"));
    EXPECT_EQ(publish(), "Archiv stimmt nicht mit der bestätigten Vorschau überein");

    // Puts the description back so that the archive alone is at fault. Flipping one bit keeps its
    // size, so comparing sizes wouldn't notice the change.
    put_file(kept / "draft.json", description);
    std::string archive = read_file(kept / "snapshot.zip");
    archive[10] ^= 1;
    put_file(kept / "snapshot.zip", archive);
    EXPECT_EQ(publish(), "Entwurf wurde verändert; bitte neu vorbereiten");
    // Nothing was forgotten since the constructor, so this covers all four refused attempts.
    EXPECT_EQ(methods(), "");
}

TEST_F(SharePublishingTest, EndsAtTheFirstAnswerThatIsWrong) {
    const std::string over_limit = "Laufzeit oder Dateiumfang überschreitet die Servergrenzen",
                      wrong_receipt = "Uploadbestätigung stimmt nicht mit dem übertragenen Teil überein",
                      other_share = "Veröffentlichte Freigabe stimmt nicht mit dem Entwurf überein";
    // The backend offers 1 to 90 days; these lie just outside either end.
    EXPECT_EQ(publish(91), over_limit);
    EXPECT_EQ(publish(0), over_limit);
    struct Case {
        std::string method, path, key;
        json::Value value;
        std::string text, requests;
    };
    // Each row bends one field, and its requests end with the one whose answer was bent. The file
    // "mod" has 3 bytes, over a maxFileBytes of 2; even an empty ZIP takes 22 bytes, over a
    // maxArchiveBytes of 20. The rows share one draft, so a failed run must leave it fit for the
    // next.
    for (const Case& c : std::vector<Case>{
             {"GET", "/capabilities", "maxFileBytes", 2, over_limit, "GET"},
             {"GET", "/capabilities", "maxArchiveBytes", 20, over_limit, "GET"},
             {"POST", "/uploads", "uploadId", "../x", "Ungültige Vorgangs-ID", "GET POST"},
             {"POST", "/uploads", "chunkSizeBytes", 8 << 20, "Nicht unterstützte Upload-Teilgröße",
              "GET POST"},
             {"PUT", "/chunks/0", "index", 1, wrong_receipt, "GET POST PUT"},
             {"PUT", "/chunks/0", "sha256", std::string(64, '0'), wrong_receipt, "GET POST PUT"},
             {"PUT", "/chunks/0", "sizeBytes", 1, wrong_receipt, "GET POST PUT"},
             {"POST", "/complete", "revoked", true, other_share, "GET POST PUT POST"},
             {"POST", "/complete", "name", "Andere", other_share, "GET POST PUT POST"},
             {"POST", "/complete", "archiveSha256", std::string(64, '0'), other_share, "GET POST PUT POST"},
         }) {
        meddle_with(c.method, c.path,
                    [c](PretendedAnswer& answer) { change_data(answer, {c.key}, c.value); });
        EXPECT_EQ(publish(), c.text) << c.key;
        EXPECT_EQ(methods(), c.requests) << c.key;
    }

    meddle_with("POST", "/complete", [](PretendedAnswer& answer) {
        answer = {.status = 422, .body = R"({"error":{"code":"share_upload_invalid"}})"};
    });
    EXPECT_EQ(publish(), "Der Upload ist unvollständig oder beschädigt" + may_be_published);
    // Disconnects while the chunk is being answered. The run then neither completes nor deletes
    // the upload.
    meddle_with("PUT", "/chunks/0", [&](PretendedAnswer&) { run("social_disconnect"); });
    EXPECT_EQ(publish(), "Anmeldung wurde geändert; Profiltransfer beendet");
    EXPECT_EQ(methods(), "GET POST PUT");
}

TEST_F(SharePublishingTest, ACancelEndsAChunkAndTheUploadWithoutWaitingForADeadLine) {
    shares.meddle([&](const PretendedRequest& request, PretendedAnswer& answer) {
        // The cancel arrives while the PUT is under way, and both answers are held back for 100 s.
        // Returning within 25 s shows that neither is waited for to the end.
        if (request.method == "PUT") cancel();
        if (request.method == "PUT" || request.method == "DELETE") answer.delay_milliseconds = 100'000;
    });
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(publish(), "Vorgang abgebrochen");
    EXPECT_LT(std::chrono::steady_clock::now() - start, 25s);
    // publish may return before the DELETE has arrived, hence the repeated look.
    ASSERT_TRUE(eventually([&] { return methods() == "GET POST PUT DELETE"; })) << methods();
    EXPECT_EQ(share_requests()[3].path, replace_all(share_requests()[2].path, "/chunks/0", ""));
}

TEST_F(SharePublishingTest, ACancelledDraftCanBePublishedAgainAndCompletingIsNotCancelled) {
    // The second publish uses the same draft and operationId, so this cancel must not linger.
    meddle_with("PUT", "/chunks/0", [&](PretendedAnswer&) { cancel(); });
    EXPECT_EQ(publish(), "Vorgang abgebrochen");
    meddle_with("POST", "/complete", [&](PretendedAnswer&) { cancel(); });
    EXPECT_EQ(publish().text_at("name"), "Unsere Insel");
}

TEST_F(SharePublishingTest, GoesOnWithANewTokenWhenTheOldOneRunsOut) {
    // The chunk is already answered when the token runs out, so completing is the first request to
    // need a new one. A list without a second POST at the end means that the token was renewed
    // beforehand, not after a refusal.
    meddle_with("PUT", "/chunks/0", [&](PretendedAnswer&) {
        clock().advance(59min);
        torvane.expire_access_tokens();
    });
    EXPECT_EQ(publish().text_at("name"), "Unsere Insel");
    EXPECT_EQ(methods(), "GET POST PUT POST");
}

} // namespace
