/*
 * Checks the tokens that a session holds in memory and the copies that games read from
 * .torvane/session.json. Storing tokens brings the copies up to date, clearing them deletes the
 * copies, and write_game_session_export makes one for a single game folder together with the
 * cosmetics it is given. Which folders follow depends on the exports asked for earlier, on the
 * games registered as running and, for clearing, on the folders of the profiles. Further
 * SocialSession objects over the same profiles and games act as launchers started later.
 */
#include "social/social_session.h"

#include "core/crypto/crypto.h"
#include "profiles/profile_fixture.h"

#include <sys/stat.h>

namespace {

class SocialSessionTest : public ProfileTest {
protected:
    SocialSession session{profiles, games, clock};

    /// The file that a profile's game reads.
    std::filesystem::path export_of(const Profile& profile) const {
        return game_dir(profile) / ".torvane" / "session.json";
    }
    Profile add_profile(const std::string& name) {
        return profiles.add_new_profile(name, "1.21", ModLoader::fabric);
    }
    std::string token_in(const Profile& profile) const {
        return json::parse(read_file(export_of(profile))).text_at("jwt");
    }
};

} // namespace

TEST_F(SocialSessionTest, WritesTheSessionForTheGame) {
    const Profile profile = add_profile("one");
    session.store_social_tokens({"access", "refresh"});
    // The wings come first here but last in the file, because keys are written in alphabetical
    // order. Both nulls must stay, and {uuid} goes out unfilled.
    session.write_game_session_export(game_dir(profile), json::parse(R"({"wings":null,"cape":null})"));
    EXPECT_EQ(read_file(export_of(profile)), R"({
  "clientId": "torvane-mc-launcher",
  "cosmetics": {
    "apiBaseUrl": "https://social.torvane.example/api",
    "assetCache": {
      "strategy": "http-cache",
      "ttlSeconds": 900
    },
    "equipped": {
      "cape": null,
      "wings": null
    },
    "equippedUrlTemplate": "https://social.torvane.example/api/cosmetics/player/{uuid}/equipped?serviceScope=torvane-mc-launcher"
  },
  "jwt": "access",
  "refreshOwner": "launcher",
  "refreshToken": "refresh",
  "refreshUrl": "https://social.torvane.example/api/oauth/token",
  "serviceScope": "torvane-mc-launcher"
})");
    // The word struct is needed because the function stat hides the type of the same name.
    struct stat status {};
    ASSERT_EQ(stat(export_of(profile).c_str(), &status), 0);
    // The mask drops the bits for the kind of file and keeps the permissions.
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST_F(SocialSessionTest, TheGamesFollowEachRenewal) {
    // Two get an export and keep it, one loses its folder afterwards, and the last never asks for
    // an export.
    const Profile one = add_profile("one"), two = add_profile("two"), deleted = add_profile("deleted"),
                  other = add_profile("other");
    session.store_social_tokens({"first", "refresh"});
    for (const Profile& profile : {one, two, deleted}) {
        session.write_game_session_export(game_dir(profile), nullptr);
    }
    // An update must not bring this folder back. The failure costs one line on standard error, and
    // the other games still get the new token.
    std::filesystem::remove_all(game_dir(deleted));
    testing::internal::CaptureStderr();
    session.store_social_tokens({"second", "refresh"});
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "[Torvane] Could not update a game session export\n");
    EXPECT_EQ(token_in(one) + token_in(two), "secondsecond");
    EXPECT_FALSE(std::filesystem::exists(game_dir(deleted)));
    EXPECT_FALSE(std::filesystem::exists(export_of(other)));
    EXPECT_EQ(session.social_access_token(), "second");
}

TEST_F(SocialSessionTest, AGameOfTheLauncherBeforeFollowsToo) {
    const Profile playing = add_profile("playing"), ended = add_profile("ended");
    session.store_social_tokens({"first", "refresh"});
    for (const Profile& profile : {playing, ended})
        session.write_game_session_export(game_dir(profile), json::parse(R"({"cape":null})"));
    // Only this game is registered as running, and that is how a later session can tell it from
    // the ended one.
    games.register_running_game({1, playing.id, "playing", "", "", 0, false, "1.21"}, nullptr);

    // Neither has written an export itself, so they have to find the running game's file without
    // any memory of it.
    SocialSession next(profiles, games, clock), one_after(profiles, games, clock);
    next.store_social_tokens({"second", "refresh"});
    EXPECT_EQ(token_in(playing), "second");
    one_after.clear_social_session(); // the user signs in anew before it has connected
    one_after.store_social_tokens({"third", "refresh"});
    EXPECT_EQ(token_in(playing), "third");
    // The later sessions were never given cosmetics, so these can only come from the first export.
    // The value is null, so this asks only whether the key is there.
    EXPECT_TRUE(json::parse(read_file(export_of(playing))).find({"cosmetics", "equipped", "cape"}));
    EXPECT_FALSE(std::filesystem::exists(export_of(ended)));
}

TEST_F(SocialSessionTest, AGameThatStartsBeforeTheLauncherConnectsGetsItsCopyThen) {
    const Profile profile = add_profile("one");
    // Without tokens no file is written, but the folder and its cosmetics are remembered until
    // tokens are stored.
    session.write_game_session_export(game_dir(profile), json::parse(R"({"cape":null})"));
    EXPECT_FALSE(std::filesystem::exists(export_of(profile)));
    session.store_social_tokens({"access", "refresh"});
    EXPECT_EQ(token_in(profile), "access");
    EXPECT_TRUE(json::parse(read_file(export_of(profile))).find({"cosmetics", "equipped", "cape"}));
}

TEST_F(SocialSessionTest, NoGameKeepsASessionThatIsOver) {
    const Profile now = add_profile("now"), earlier = add_profile("earlier");
    Profile elsewhere = add_profile("elsewhere");
    // The game folder lies outside the usual place, so clearing has to go by what the profile
    // says.
    elsewhere.gameDir = folder / "elsewhere";
    profiles.replace_profile(elsewhere);
    // This session didn't write these files. It has to find them through the profiles, while the
    // one for "now" is its own.
    for (const Profile& profile : {earlier, elsewhere}) make_file(export_of(profile));
    session.store_social_tokens({"access", "refresh"});
    session.write_game_session_export(game_dir(now), nullptr);

    session.clear_social_session();
    for (const Profile& profile : {now, earlier, elsewhere}) {
        EXPECT_FALSE(std::filesystem::exists(export_of(profile))) << profile.name;
    }
    EXPECT_EQ(session.social_access_token(), std::nullopt);

    // Clearing also ended the memory of the earlier export, so new tokens alone don't bring the
    // file back.
    session.store_social_tokens({"next", "refresh"});
    EXPECT_FALSE(std::filesystem::exists(export_of(now))) << "its game doesn't run";
    session.clear_social_session();

    make_file(export_of(now));
    // With no session there is nothing to write, and a file left from before is deleted instead.
    session.write_game_session_export(game_dir(now), nullptr);
    EXPECT_FALSE(std::filesystem::exists(export_of(now)));
}

TEST_F(SocialSessionTest, SaysWhatCannotBeWritten) {
    const Profile profile = add_profile("one");
    session.store_social_tokens({"access", "refresh"});
    // A plain file where the folder belongs, so the folder can't be made.
    make_file(game_dir(profile) / ".torvane");
    EXPECT_NE(error_of([&] { session.write_game_session_export(game_dir(profile), nullptr); }), "");
    std::filesystem::remove(game_dir(profile) / ".torvane");
    // The other way round: a folder where the file belongs, so the folder above is fine and only
    // the file itself can't be put in place.
    std::filesystem::create_directories(export_of(profile));
    EXPECT_EQ(error_of([&] { session.write_game_session_export(game_dir(profile), nullptr); }),
              "Could not write game session");
}

TEST_F(SocialSessionTest, KnowsATokenThatRunsOut) {
    clock.set(std::chrono::sys_days(std::chrono::January / 1 / 2030));
    const std::uint64_t now = clock.unix_seconds();
    auto expiring = [&](const std::string& claims) {
        // Head and signature are no real ones, so the result depends on the claims in the middle
        // alone.
        return social_token_expiring("head." + to_base64url(claims) + ".signature", clock);
    };
    auto with_expiry = [](const std::string& number) { return R"({"exp":)" + number + "}"; };
    // The border lies at 180 seconds left, which still counts as running out; 181 does not.
    EXPECT_TRUE(expiring(with_expiry(std::to_string(now + 180))));
    EXPECT_TRUE(expiring(with_expiry("0")));
    EXPECT_FALSE(expiring(with_expiry(std::to_string(now + 181))));
    // Only a whole number that isn't negative counts as an expiry. With anything else the token
    // passes as not running out, and it is left to the service to refuse it.
    for (const char* expiry : {"1.7e9", "\"0\"", "-1", "null"}) EXPECT_FALSE(expiring(with_expiry(expiry)));
    for (const char* claims : {"{}", "[0]", "exp", ""}) EXPECT_FALSE(expiring(claims)) << claims;

    // The blank makes the claims ten bytes long, one more than a multiple of three, so the
    // encoding ends in padding. An expiry of 0 would be long past, so a false below shows that the
    // padded form isn't read.
    const std::string padded = to_base64(with_expiry(" 0"));
    ASSERT_TRUE(padded.ends_with('='));
    for (const std::string& token :
         {std::string(), std::string("opaque"), "head." + padded, std::string("head.%%%")}) {
        EXPECT_FALSE(social_token_expiring(token, clock)) << token;
    }
}
