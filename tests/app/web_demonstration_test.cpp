// What the launcher promises of its requests, seen through its commands.
#include "app/online_program.h"
#include "stand_ins/error_of.h"
#include "stand_ins/pretended_game.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <memory>

// The server asks for a pause of 120 seconds. The launcher must keep to it even when it is closed
// and started again, so the pause has to be stored in the folder.
TEST(BuiltLauncher, KeepsAPauseOfTheSignInOverARestart) {
    TemporaryFolder folder;
    PretendedInternet internet;
    PretendedMicrosoft microsoft(internet);
    internet.answer("device.auth.xboxlive.com", "*",
                    PretendedAnswer{.status = 429, .headers = {{"Retry-After", "120"}}});
    // Each try is a new launcher in the same folder, ended again before the next one.
    auto sign_in = [&] {
        OnlineProgram launcher(folder, internet);
        const std::string error = error_of([&] { launcher.run("login_microsoft_sisu"); });
        launcher.end();
        return error;
    };
    EXPECT_NE(sign_in(), "");
    // One request only: the refusal isn't followed by another attempt.
    EXPECT_EQ(internet.requests("device.auth.xboxlive.com").size(), 1u);
    const std::string paused = sign_in();
    // The message names the seconds that are left. Up to 20 seconds may pass between the tries,
    // since 120 down to 100 all begin with 1.
    EXPECT_TRUE(paused.find(" 1") != std::string::npos && paused.find("Sekunden") != std::string::npos)
        << paused;
    // Still the one request of the first try, so the second launcher refused without asking the
    // server.
    EXPECT_EQ(internet.requests("device.auth.xboxlive.com").size(), 1u);
}

TEST(BuiltLauncher, FollowsThreeRedirectsAndNoFourth) {
    for (const int redirects : {3, 4}) {
        TemporaryFolder folder;
        PretendedInternet internet;
        PretendedMinecraft minecraft(internet);
        minecraft.publish();
        const std::string list = "/mc/game/version_manifest_v2.json";
        // The handler is copied, so the count lives behind a shared pointer, where the test can
        // read it too.
        auto answered = std::make_shared<std::atomic<int>>(0);
        const std::string whole = R"({"latest":{"release":"1.20.4","snapshot":"1.20.4"},"versions":[]})";
        internet.answer("piston-meta.mojang.com", list, [=](const PretendedRequest&) {
            // With 3 redirects, requests 1 to 3 are sent on and the fourth gets the list. With 4,
            // the fourth is sent on as well, and the launcher must give up instead of making a
            // fifth. Both rounds therefore end at 4 requests, and only the error differs.
            if (++*answered > redirects) return PretendedAnswer{.body = whole};
            return PretendedAnswer{.status = 302, .headers = {{"Location", list}}};
        });
        OnlineProgram launcher(folder, internet);
        const std::string error = error_of([&] { launcher.run("get_versions"); });
        EXPECT_EQ(error.empty(), redirects == 3) << error;
        EXPECT_EQ(*answered, 4);
    }
}

TEST(BuiltLauncher, FetchesThousandsOfFilesFromOneHost) {
    TemporaryFolder folder;
    PretendedInternet internet;
    PretendedMicrosoft microsoft(internet);
    PretendedMinecraft minecraft(internet);
    make_playable(minecraft);
    constexpr std::size_t count = 4000;
    for (std::size_t i = 0; i < count; ++i)
        minecraft.add_asset("sound/" + std::to_string(i), "sound " + std::to_string(i));
    minecraft.publish();
    OnlineProgram launcher(folder, internet);
    const json::Object player = launcher.sign_in();
    launcher.create_profile("Insel", minecraft.version);
    launcher.run("launch_game", player);
    // At least one request for each added sound; more than that is allowed.
    EXPECT_GE(internet.requests(PretendedMinecraft::asset_host).size(), count);
}
