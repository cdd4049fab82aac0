// A launch that needs every room's service, none of which answers.
#include "together/busy_profile.h"

#include "core/tasks/tasks.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;

namespace {

class SilentServices : public BusyProfile {
protected:
    /// The profile has all that it needs, and the launcher remembers no answer.
    SilentServices() {
        publish_news();
        EXPECT_EQ(failure_of(begin_launch()), "");
        interrupt(Ending::quit);
        player = launcher->sign_in();
        internet.forget_requests();
    }

    /// Host and path of what a launch asks, and can start without. Only a pack needs its platform.
    const std::vector<std::pair<std::string, std::string>> questions = {
        {catalog.content, "/api/mandatory-mods"},
        {catalog.content, "/api/cosmetics/*"},
        {catalog.site, "/api/modpacks/p"},
        {backend.host(), "/api/*"},
        {modrinth.api, "/v2/*"}};

    void launch_while_all_are_silent() {
        for (const auto& [host, path] : questions) hold_up(host, path, {.status = 503});
        const Object identity{{"id", PretendedMicrosoft::id_of("anna")}};
        hold_up("api.minecraftservices.com", "/minecraft/profile",
                {.body = json::write_compact_json(identity)});
        launch = begin_launch();
    }
    std::size_t times_asked(std::size_t question) const {
        return internet.requests(questions[question].first, questions[question].second).size();
    }

    Call launch = 0;
};

// So their time limits run side by side.
TEST_F(SilentServices, AllAreAskedBeforeAnyHasAnsweredAndNoneAgain) {
    launch_while_all_are_silent();
    for (std::size_t i = 0; i < questions.size(); ++i)
        EXPECT_TRUE(eventually([&] { return times_asked(i) > 0; })) << questions[i].second;
    EXPECT_TRUE(eventually([&] { return !internet.requests("api.minecraftservices.com").empty(); }));
    release();
    EXPECT_THAT(failure_of(launch), testing::StartsWith("Pack konnte nicht angewendet werden."));
    // Modrinth is asked about all of the pack's files and their updates, and after that fails for the
    // project.
    for (std::size_t i = 0; i < questions.size(); ++i)
        EXPECT_EQ(times_asked(i), questions[i].first == modrinth.api ? 3u : 1u) << questions[i].second;
}

TEST_F(SilentServices, WithoutTheMakersServicesTheGameStartsWithAllItsMods) {
    for (const auto& [host, path] : questions) {
        if (host != modrinth.api) internet.answer(host, path, PretendedAnswer{.status = 503});
    }
    EXPECT_EQ(failure_of(begin_launch()), "");
    EXPECT_EQ(mods(), (Names{"alpha.jar", "core.jar", "new.jar", "own.jar"}));
    for (std::size_t i = 0; i < 3; ++i) EXPECT_EQ(times_asked(i), 1u) << questions[i].second;
}

TEST_F(SilentServices, OnlyWhatTheGameNeedsIsAwaited) {
    const Value list = Object{{"mods", Array{catalog.mandatory_file("core.jar", jar_of("core.jar"))}}};
    const auto silence_the_maker = [&] {
        hold_up(catalog.content, "/api/mandatory-mods", {.body = json::write_compact_json(list)});
        hold_up(catalog.content, "/api/cosmetics/*", {.body = "{}"});
        hold_up(catalog.site, "/api/modpacks/p", {.body = json::write_compact_json(catalog.detail_of("p"))});
        hold_up(backend.host(), "/api/*", {.status = 503});
    };
    silence_the_maker();
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(failure_of(begin_launch()), "");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 12s) << "the first to give up would take 45 seconds";
    launcher->run("kill_game");
    release();

    // Nobody has said yet which mods this profile must have, and its pack lacks one.
    for (const auto& record : std::filesystem::directory_iterator(dir.parent_path())) {
        if (record.path().filename().native().starts_with("torvane_required"))
            std::filesystem::remove(record);
    }
    for (const char* mod : {"core.jar", "new.jar"}) std::filesystem::remove(dir / "mods" / mod);
    silence_the_maker();
    launch = begin_launch();
    sleep_for(6s, {});
    release();
    EXPECT_EQ(failure_of(launch), "");
    EXPECT_EQ(mods(), (Names{"alpha.jar", "core.jar", "new.jar", "own.jar"}));
}

TEST_F(SilentServices, QuittingWaitsForNone) {
    launch_while_all_are_silent();
    EXPECT_TRUE(eventually([&] { return internet.requests().size() > questions.size(); }));
    interrupt(Ending::quit);
}

} // namespace
