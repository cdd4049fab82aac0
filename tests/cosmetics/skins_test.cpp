/*
 * Tests the local skin library and the upload of a skin to the Minecraft services. Each test
 * writes library.json and the image files itself, then runs a command that looks up the entry by
 * its id, reads the image from the skins folder and checks it. Only an image that passes is
 * uploaded, and only a successful upload is noted as the current skin and in the history. The
 * tests compare the answers, the bytes sent and the library left on disk.
 */
#include "core/clock.h"
#include "cosmetics/cosmetics_fixture.h"

#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

class SkinsTest : public LauncherTest {
protected:
    // Uploads succeed unless a test sets another answer, so a refusal in a test comes from the
    // launcher's own checks.
    SkinsTest() {
        sign_in("ada");
        internet.answer(skin_host, skin_path, PretendedAnswer{.body = "{}"});
    }

    const fs::path skins = data_dir / "skins";

    json::Value apply(const std::string& id) {
        return call("apply_skin", {{"token", "native-session:ada"}, {"skinId", id}});
    }
    // The path leads from each element of the list to one text, so the same helper serves the flat
    // "dataUrl" and the nested "entry", "id".
    std::vector<std::string> texts(const std::string& command, std::initializer_list<std::string_view> path) {
        const json::Value list = run(command);
        std::vector<std::string> found;
        for (const json::Value& skin : *list.get<json::Array>()) found.push_back(skin.text_at(path));
        return found;
    }
};

TEST_F(SkinsTest, ListsTheLibraryWithItsImages) {
    // The empty text stands for no file at all. In the last one the entry lacks required fields,
    // and the whole library then counts as empty, its current skin included.
    for (const char* library : {"", "{}", R"({"skins":[{"id":"half"}],"currentSkinId":"half"})"}) {
        if (*library) put_file(skins / "library.json", library);
        EXPECT_EQ(call_text("get_skin_library"), "[]");
        EXPECT_EQ(call_text("get_skin_history"), "[]");
        EXPECT_EQ(call("get_current_skin_id"), nullptr);
    }

    put_skin_library(data_dir, {{"skins", json::Array{skin_entry("a")}}});
    put_file(skins / "a.png", "abcd");
    const std::string prefix = "data:image/png;base64,";
    EXPECT_EQ(call_text("get_skin_library"),
              R"([{"entry":{"id":"a","name":"Skin a","variant":"classic","createdAt":7,"isFavorite":false,)"
              R"("fileName":"a.png"},"dataUrl":")" +
                  prefix + R"(YWJjZA=="}])");

    put_file(data_dir / "secret");
    put_file(skins / "huge.png");
    // Gives the file a length of 8 GiB without writing that much, so reading it whole would be
    // noticed.
    fs::resize_file(skins / "huge.png", std::uint64_t(8) << 30);
    mkfifo((skins / "pipe.png").c_str(), 0600);
    put_skin_library(data_dir,
                     {{"skins", json::Array{skin_entry("gone"), skin_entry("up", "slim", "../secret"),
                                            skin_entry("root", "slim", data_dir / "secret"),
                                            skin_entry("pipe"), skin_entry("huge")}}});
    // A missing file and the two names that lead out of the folder give no data URL at all. The
    // pipe and the huge file lie inside it, and give a prefix with no data behind it.
    EXPECT_EQ(texts("get_skin_library", {"dataUrl"}), (std::vector<std::string>{"", "", "", prefix, prefix}));
}

TEST_F(SkinsTest, UploadsTheVeryBytesAndNotesIt) {
    // 19 earlier entries leave room for one more up to the limit of 20. Applying "a" fills it, and
    // "b" pushes out "gone0". The second "a" replaces its own earlier entry, so nothing more is
    // lost and "gone1" is the oldest.
    json::Array history;
    for (int i = 0; i < 19; ++i)
        history.push_back(json::Object{{"skinId", "gone" + std::to_string(i)}, {"appliedAt", i}});
    put_skin_library(data_dir, {{"skins", json::Array{skin_entry("a", "slim"), skin_entry("b", "SLIM")}},
                                {"history", history}});
    // 262,144 bytes are exactly the 256 KB allowed. The 64×32 image passes because "SLIM" in
    // capitals counts as classic.
    const std::string slim = png_of(64, 64, 262'144), old = png_of(64, 32);
    put_file(skins / "a.png", slim);
    put_file(skins / "b.png", old);

    for (const char* id : {"a", "b", "a"}) EXPECT_EQ(apply(id), nullptr);
    const std::vector<PretendedRequest> sent = internet.requests(skin_host, skin_path);
    ASSERT_EQ(sent.size(), 3u);
    expect_skin_form(sent[0], "slim", slim);
    expect_skin_form(sent[1], "classic", old);
    EXPECT_EQ(sent[0].header("authorization"), "Bearer token-of-ada");
    EXPECT_EQ(sent[0].header("user-agent"), "TorvaneLauncher/1.0");

    EXPECT_EQ(call("get_current_skin_id"), "a");
    // The newest comes first, and entries whose skin is no longer in the library are left out,
    // though they stay in the file.
    EXPECT_EQ(texts("get_skin_history", {"entry", "id"}), (std::vector<std::string>{"a", "b"}));
    history = *json::parse(read_file(skins / "library.json")).find("history")->get<json::Array>();
    ASSERT_EQ(history.size(), 20u);
    EXPECT_EQ(history.front().text_at("skinId"), "gone1");
    EXPECT_NEAR(*history.back().find("appliedAt")->get<std::uint64_t>(), clock().unix_seconds(), 100);
}

TEST_F(SkinsTest, SendsNothingThatIsNoSkin) {
    // The 24 bytes of the second row end right after the height, too early for a PNG. The fourth
    // is one byte over the limit, and the width of 4,000,000,000 would turn negative in a signed
    // 32-bit number. The slim variant doesn't allow the old 64×32 form.
    const struct {
        std::string variant, image, refusal;
    } cases[] = {
        {"classic", "GIF89a" + png_of(64, 64), "Datei ist kein PNG-Bild."},
        {"classic", png_of(64, 64).substr(0, 24), "Datei ist kein PNG-Bild."},
        {"classic", png_of(64, 64).replace(12, 4, "IDAT"), "Datei ist kein PNG-Bild."},
        {"classic", png_of(64, 64, 262'145), "Datei ist zu groß (max. 256 KB)."},
        {"classic", png_of(4'000'000'000, 64),
         "Der Skin hat 4000000000×64 Pixel, braucht aber 64×64 oder 64×32."},
        {"slim", png_of(64, 32), "Der Skin hat 64×32 Pixel, braucht aber 64×64."},
    };
    // A valid skin just outside the folder, so that only its place can be the reason for the
    // refusal, which is worded as if the file didn't exist.
    put_file(data_dir / "up.png", png_of(64, 64));
    for (const auto& one : cases) {
        put_skin_library(data_dir, {{"skins", json::Array{skin_entry("a", one.variant),
                                                          skin_entry("up", "", "../up.png")}}});
        put_file(skins / "a.png", one.image);
        EXPECT_EQ(apply("a"), one.refusal);
    }
    EXPECT_EQ(apply("up"), "Skin-Datei konnte nicht gelesen werden: No such file or directory (os error 2)");
    EXPECT_EQ(apply("../up"), "Skin nicht gefunden.");
    // The session names bea while ada is signed in, so the upload must not go out under the wrong
    // account.
    EXPECT_EQ(call("apply_skin", {{"token", "native-session:bea"}, {"skinId", "a"}}),
              "Anmeldung wurde geändert. Bitte die Ansicht aktualisieren.");
    EXPECT_EQ(internet.requests().size(), 0u);
}

TEST_F(SkinsTest, AFailedUploadIsNotNoted) {
    // "before" has no entry in the library; it only has to survive both failures, the refusal by
    // the service and the lost connection.
    put_skin_library(data_dir, {{"skins", json::Array{skin_entry("a")}}, {"currentSkinId", "before"}});
    put_file(skins / "a.png", png_of(64, 64));
    internet.answer(skin_host, skin_path, PretendedAnswer{.status = 400, .body = "Invalid image"});
    EXPECT_EQ(apply("a"), "Mojang-API (400 Bad Request): Invalid image");
    internet.unplug();
    EXPECT_TRUE(apply("a").get<std::string>()->starts_with("Netzwerkfehler: "));
    EXPECT_EQ(call("get_current_skin_id"), "before");
}

} // namespace
