// The account of the maker's service in the built program: from the sign-in over a restart to the sign-out.
#include "app/program.h"
#include "core/http/address.h"
#include "core/torvane_services.h"
#include "stand_ins/launcher_program.h"
#include "stand_ins/pretended_browser.h"
#include "stand_ins/pretended_torvane.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <future>

namespace {

// Keeps a folder and a pretended internet over several starts of the launcher, so that what
// survives a restart can only have come from the folder. The program is declared after the
// services it talks to and is thus destroyed before them.
class TorvaneAccountOfProgram : public testing::Test {
protected:
    TemporaryFolder folder;
    PretendedInternet internet;
    PretendedTorvane torvane{internet};
    std::optional<Program> program;

    TorvaneAccountOfProgram() { start_again(); }

    void start_again() {
        // There is no earlier program on the first start. On later ones it must end with 0 and
        // have written no errors; end() has to come first, because errors() reads until the stream
        // is closed.
        if (program) {
            EXPECT_EQ(program->end(), 0);
            EXPECT_EQ(program->errors(), "");
        }
        program.emplace(folder, std::vector<std::string>(), Process::Stream::pipe, launcher_program(),
                        environment_);
    }
    /// The answer as it comes; no token is in it.
    std::string call(const std::string& command, json::Object arguments = {}) {
        std::string answer = program->call(command, std::move(arguments));
        // Goes through each answer of these tests, so a token that slips into one fails whichever
        // test is running.
        EXPECT_EQ(answer.find("-token-"), std::string::npos) << answer;
        return answer;
    }
    std::string sign_in() {
        const json::Value consent = json::parse(R"({
            "launcherVersion":"2026-09-02","mcServiceVersion":"2026-09-02",
            "homepageVersion":"2026-09-02","nerritVersion":"2026-09-02",
            "launcherAccepted":true,"mcServiceAccepted":true,"homepageAccepted":true,"nerritAccepted":true})");
        const json::Value start = json::parse(call("start_torvane_login", {{"consent", consent}}));
        // The second command waits for the browser to come back, so the browser needs a thread of
        // its own. The future's destructor waits for that thread, which uses start by reference.
        auto browser = std::async(std::launch::async, [&] {
            browse(torvane.redirect_after(start.text_at({"ok", "authorizationUrl"})));
        });
        return call("complete_torvane_login", {{"sessionId", start.text_at({"ok", "sessionId"})}});
    }

private:
    // Made once, so that each start gets the same redirect address with the same free port. The
    // lambda uses internet, which is declared further up and already built by then.
    Environment environment_ = [this] {
        Environment made = internet.environment(Environment::of_process());
        made.variables["TORVANE_OIDC_REDIRECT_URI"] =
            "http://127.0.0.1:" + std::to_string(free_port()) + "/callback";
        return made;
    }();
};

} // namespace

TEST_F(TorvaneAccountOfProgram, StaysOverARestartAndGoesWithTheSignOut) {
    const std::string anna = R"({"id":"id-of-anna","username":"anna","displayName":"The anna",)"
                             R"("avatarUrl":null,"isMember":true})";
    EXPECT_EQ(sign_in(), R"({"id":1,"ok":)" + anna + "}");

    start_again();
    EXPECT_EQ(call("get_plain_torvane_account"), R"({"id":1,"ok":)" + anna + "}");
    // The stored account alone doesn't connect the social service; that takes social_connect.
    EXPECT_EQ(call("social_is_connected"), R"({"id":1,"ok":false})");
    EXPECT_NE(call("social_connect").find(R"("displayName":"The anna")"), std::string::npos);

    start_again();
    EXPECT_EQ(call("clear_saved_torvane_account"), R"({"id":1,"ok":null})");
    EXPECT_EQ(call("get_plain_torvane_account"), R"({"id":1,"ok":null})");
    // With the account cleared there is nothing left to connect with, even though the sign-in was
    // valid before.
    EXPECT_NE(call("social_connect").find("SESSION_EXPIRED: "), std::string::npos);
}

// The launcher is told to end just as it renews its token. The service has by then handed out a
// new refresh token, so the launcher must still save it on its way out or the account would be
// lost.
TEST_F(TorvaneAccountOfProgram, StaysWhenTheDesktopEndsTheLauncherDuringARenewal) {
    sign_in();
    start_again();
    const std::string host = http::Address::parse(TorvaneServices::get().social).host;
    // The delay keeps the answer back for 300 ms after the launcher was told to end, so it arrives
    // while the launcher is shutting down.
    const PretendedAnswer renewed{.body = R"({"access_token":"access","refresh_token":"next"})",
                                  .delay_milliseconds = 300};
    internet.forget_requests();
    {
        PretendedService service(internet);
        service.answer(host, "/api/oauth/token", [&](const PretendedRequest&) {
            program->process().terminate();
            return renewed;
        });
        call("social_connect");
    }
    // The handler that ends the launcher went with its block; the next start gets the same answer
    // without being ended.
    internet.answer(host, "/api/oauth/token", renewed);
    start_again();
    call("social_connect");
    // Request 0 came from the launcher that was ended, request 1 from its successor. That one must
    // send "next", the token from the delayed answer.
    EXPECT_EQ(internet.requests(host, "/api/oauth/token").at(1).parameter("refresh_token"), "next");
}
