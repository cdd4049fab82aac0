#include "profiles/profile_fixture.h"
#include "stand_ins/pretended_internet.h"

namespace fs = std::filesystem;

namespace {

class ProfileFileCommandsTest : public ProfileTest {
protected:
    PretendedInternet internet;
    // The order of these members matters: this environment is made from internet, and web is made
    // from this environment.
    Environment online = internet.environment(environment);
    http::Web web{online, clock, log, folder / "network-backoff.json"};
    const std::string id = profiles.selected_profile().id;
    const fs::path game = game_dir(profiles.selected_profile());
    KnownTokens tokens;

    ProfileFileCommandsTest() { add_profile_file_commands(commands, profiles, web, tokens); }

    /// Calls with the profile's id and these further arguments.
    std::string call_here(std::string_view command, json::Object arguments = {}) {
        arguments["profileId"] = id;
        return call(command, std::move(arguments));
    }
};

} // namespace

TEST_F(ProfileFileCommandsTest, AnswerThePageByTheirNames) {
    make_file(game / "options.txt", "fov:1");
    make_file(game / "logs/latest.log", "a\n[WARN] b\n");
    make_file(game / "saves/Insel/level.dat");
    // Cut right after the key, so the wording of the reason stays open. The calls below build on
    // each other's changes, so their order matters.
    EXPECT_EQ(call_here("profile_file_tree").substr(0, 68),
              R"([{"path":"logs","directory":true,"size":0,"selectable":false,"reason)");
    EXPECT_EQ(call_here("read_profile_file", {{"relativePath", "options.txt"}}), R"("fov:1")");
    EXPECT_EQ(call_here("write_profile_file", {{"relativePath", "options.txt"}, {"content", "fov:0"}}),
              "null");
    const json::Array sources = {(game / "options.txt").string()};
    // The source already lies in the target folder, so the import has to find a free name.
    EXPECT_EQ(call_here("import_profile_files", {{"relativePath", ""}, {"sources", sources}}),
              "[\"options (2).txt\"]");
    EXPECT_EQ(call_here("read_profile_log", {{"filename", "latest.log"}, {"levelFilter", "warn"}}),
              "[\"[WARN] b\"]");
    EXPECT_EQ(call_here("get_profile_game_dir"), json::write_compact_json(game.string()));
    // 5 bytes each for options.txt and its copy, 11 for latest.log and 1 for level.dat.
    EXPECT_EQ(call_here("get_profile_size"), "22");
    EXPECT_NE(call_here("get_profile_worlds").find("\"sizeBytes\":1,"), std::string::npos);
    EXPECT_NE(call_here("get_profile_worlds", {{"includeSize", false}}).find("\"sizeBytes\":0,"),
              std::string::npos);
    EXPECT_EQ(call_here("rename_world", {{"worldName", "Insel"}, {"newName", "Neu"}}), "null");
    // Copying into the same profile meets the world just renamed to "Neu", hence the number.
    EXPECT_EQ(call("copy_world_to_profile",
                   json::Object{{"srcProfileId", id}, {"worldName", "Neu"}, {"dstProfileId", id}}),
              "\"Neu (2)\"");
    EXPECT_EQ(call_here("delete_world", {{"worldName", "Neu"}}), "null");
}

TEST_F(ProfileFileCommandsTest, UploadALogWithoutItsTokens) {
    make_file(game / "logs/latest.log", "ä & b\r\njava --accessToken geheim --x\r\n");
    make_file(game / "logs/empty.log", "");
    EXPECT_EQ(call_here("upload_log_by_filename", {{"filename", "empty.log"}}), "Log-Datei ist leer.");
    EXPECT_TRUE(internet.requests().empty());

    struct Case {
        int status;
        const char* answer;
        const char* result;
    };
    // A given url is used as it is; without one it is built from the id. The 413 answer claims
    // success in its body, so it shows that the status decides first.
    const Case cases[] = {
        {200, R"({"success":true,"id":"a","url":"https://x/y","more":1})", R"("https://x/y")"},
        {200, R"({"success":true,"id":"a"})", R"("https://mclo.gs/a")"},
        {200, R"({"success":true})", "mclo.gs gab keine URL zurück"},
        {200, R"({"success":false,"error":"zu lang"})", "zu lang"},
        {200, R"({"success":false})", "Upload fehlgeschlagen"},
        {200, "<html>", "error decoding response body"},
        {200, R"({"success":"yes"})", "error decoding response body"},
        {413, R"({"success":true,"url":"https://x/y"})", "HTTP 413 Payload Too Large"},
    };
    for (const Case& one : cases) {
        internet.answer("api.mclo.gs", "/1/log", {.status = one.status, .body = one.answer});
        EXPECT_EQ(call_here("upload_log_by_filename", {{"filename", "latest.log"}}), one.result);
    }
    EXPECT_EQ(internet.requests().at(0).method, "POST");
    // Line ends become \n, the last one is dropped and the token's value is replaced. The & must
    // arrive as text and not split the parameter.
    EXPECT_EQ(internet.requests().at(0).parameter("content"), "ä & b\njava --accessToken [REDACTED] --x");
}
