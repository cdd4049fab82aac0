/*
 * Checks the relay session file in the game folder by giving the launcher commands and then
 * looking at the disk: the exact text, the permissions, the place and what clearing answers.
 */
#include "core/files/files.h"
#include "stand_ins/launcher_fixture.h"

namespace fs = std::filesystem;

namespace {

class RelayFileTest : public LauncherTest {
protected:
    const fs::path file = data_dir / "minecraft/.torvane/relay-session.json";
    // The quote must come out escaped and the umlaut as it is, and the empty joinCode must not be
    // dropped.
    const json::Object world = {{"sessionId", "s\"ä"}, {"relayOtp", "otp"}, {"joinCode", ""}};
};

} // namespace

TEST_F(RelayFileTest, IsReplacedWholeAndForItsOwnerOnly) {
    put_file(file, "older");
    fs::permissions(file, fs::perms(0644));
    // The link shares the old file's content. Writing into that file would change what the link
    // shows; it still reads "older" only if a new file took the old one's place.
    fs::create_hard_link(file, folder / "as a reader has it open");
    run("social_arm_shared_world_join", world);
    const std::string rest =
        "  \"joinCode\": \"\",\n  \"relayOtp\": \"otp\",\n  \"sessionId\": \"s\\\"ä\"\n}";
    EXPECT_EQ(read_file(file), "{\n  \"autoJoin\": true,\n" + rest);
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));
    EXPECT_EQ(read_file(folder / "as a reader has it open"), "older");
    run("social_store_relay_session", world);
    EXPECT_EQ(read_file(file), "{\n" + rest);
}

TEST_F(RelayFileTest, FollowsTheGameFolder) {
    json::Value settings = run("get_settings");
    settings["gameDir"] = (folder / "new").string();
    run("save_settings", {{"settings", settings}});
    run("social_store_relay_session", world);
    EXPECT_EQ(files_below(folder / "new"), std::vector<std::string>{".torvane/relay-session.json"});
    run("social_clear_relay_session");
    EXPECT_TRUE(fs::is_empty(folder / "new/.torvane"));
}

TEST_F(RelayFileTest, IsClearedOnlyWhenThereIsNone) {
    EXPECT_EQ(call("social_clear_relay_session"), nullptr);
    // A plain file now lies where the folder belongs. Clearing takes that as nothing to clear, but
    // storing has to fail.
    put_file(file.parent_path());
    EXPECT_EQ(call("social_clear_relay_session"), nullptr);
    EXPECT_NE(call_text("social_store_relay_session", world).find("(os error "), std::string::npos);

    fs::remove(file.parent_path());
    // A link that points to itself, so the path can't be resolved at all.
    fs::create_directory_symlink(".torvane", file.parent_path());
    EXPECT_EQ(call("social_clear_relay_session"), "Too many levels of symbolic links (os error 40)");

    fs::remove(file.parent_path());
    fs::create_directories(file);
    EXPECT_EQ(call("social_clear_relay_session"), "Is a directory (os error 21)");
}
