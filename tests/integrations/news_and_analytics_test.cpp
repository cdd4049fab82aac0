/*
 * Checks the news list and the analytics events against a PretendedInternet that keeps the
 * requests it gets. Events are sent in the background, so a test has to wait for the launcher's
 * work before it looks at the requests; sent() does both. Two files decide what goes out: the
 * settings hold the consent, and a file of its own holds the visitor id that ties events and the
 * request to forget them together. The first test runs the whole program, the others send their
 * commands through the fixture.
 */
#include "app/launcher.h"
#include "app/online_program.h"
#include "core/files/files.h"
#include "core/text/text.h"
#include "stand_ins/launcher_fixture.h"

namespace fs = std::filesystem;

namespace {

const std::string site = "www.torvane.example", content = "content.torvane.example";
const std::string analytics = "/api/analytics/launcher";

class NewsTest : public LauncherTest {};

class AnalyticsTest : public LauncherTest {
protected:
    // Events need consent, so the fixture gives it in the settings file. The service's 204 stands
    // for success, both for an event and for forgetting.
    AnalyticsTest() {
        put_file(data_dir / "settings.json", R"({"gameDir":"","analyticsEnabled":true})");
        internet.answer(content, analytics, {.status = 204});
    }

    void track(const std::string& event, json::Value properties = {}) {
        run("analytics_track", {{"event", event}, {"properties", properties}});
    }
    /// What has come since the last look.
    std::vector<PretendedRequest> sent() {
        // Without this wait, requests still under way would be missing here and turn up in the
        // next look.
        launcher().wait_for_work();
        std::vector<PretendedRequest> requests = internet.requests(content);
        // Forgetting them is what lets a later call start from zero, so at(0) is the first request
        // since the last look.
        internet.forget_requests();
        return requests;
    }
    static std::string visitor(const PretendedRequest& request) {
        return json::parse(request.body).text_at("visitor_id");
    }

    const fs::path id_file = data_dir / "analytics-visitor-id";
};

} // namespace

TEST(BuiltNewsAndAnalytics, GiveTheArticlesAndTellNothingWithoutConsent) {
    TemporaryFolder folder;
    PretendedInternet internet;
    // The articles have their members in mixed order, with an unknown "likes" and without some
    // known ones. The page must get one fixed shape: unknown members dropped, missing ones as
    // null.
    internet.answer(site, "/api/news", {.body = R"({"total":2,"articles":[
        {"category":"event","likes":3,"body":"Kommt!","title":"Fest","id":"2","imageUrl":null},
        {"id":"1","title":"Neu","body":"Da.","imageUrl":"a.png","category":"update","authorName":"Anna",
         "publishedAt":"gestern"}]})"});
    internet.answer(content, analytics, {.status = 204});
    const fs::path id_file = folder / "data/torvane-launcher/analytics-visitor-id";

    OnlineProgram launcher(folder, internet);
    EXPECT_EQ(launcher.call("fetch_news", {{"limit", 2}, {"offset", 0}}),
              R"({"id":1,"ok":[{"id":"2","title":"Fest","body":"Kommt!","imageUrl":null,"category":"event",)"
              R"("authorName":null,"publishedAt":null},{"id":"1","title":"Neu","body":"Da.",)"
              R"("imageUrl":"a.png","category":"update","authorName":"Anna","publishedAt":"gestern"}]})");
    EXPECT_EQ(internet.requests(site).at(0).path, "/api/news?limit=2&offset=0");

    // Reads the settings, changes one member and saves them all, so the other settings stay as
    // they are.
    const auto consent = [&](bool given) {
        json::Value settings = launcher.run("get_settings");
        settings["analyticsEnabled"] = given;
        launcher.run("save_settings", {{"settings", settings}});
    };
    // Sent before consent, so it must not turn up: the count at the end allows one event and one
    // request to forget.
    launcher.run("analytics_track", {{"event", "feature_used"}});
    consent(true);
    launcher.run("analytics_track", {{"event", "app_start"}});
    // The event has to be out before consent is withdrawn, because a withdrawal also stops events
    // that still wait. The id is read now since forgetting removes its file.
    ASSERT_TRUE(eventually([&] { return !internet.requests(content).empty(); }));
    const std::string id = read_file(id_file);
    consent(false);
    EXPECT_EQ(launcher.end(), 0);

    // A single call stays until the service has answered.
    Program call(folder, {"call", "analytics_forget"}, Process::Stream::pipe, launcher_program(),
                 internet.environment(Environment::of_process()));
    // Forgetting needs no consent: it was withdrawn just before, and the DELETE still goes out
    // with the id of the event.
    EXPECT_EQ(call.end(), 0);
    EXPECT_FALSE(fs::exists(id_file));
    const std::vector<PretendedRequest> requests = internet.requests(content);
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[0].method + " " + requests[0].body,
              R"(POST {"app_version":"0.7.13","event_name":"app_start","platform":"linux","properties":{},)"
              R"("visitor_id":")" +
                  id + "\"}");
    EXPECT_EQ(requests[1].method + " " + requests[1].body, R"(DELETE {"visitor_id":")" + id + "\"}");
}

TEST_F(NewsTest, EncodesTheCategoryAndTakesNoErrorForNews) {
    // Each call replaces the service's answer and repeats the same request, so the outcomes below
    // differ only by the answer.
    const auto fetch = [&](PretendedAnswer answer) {
        internet.answer(site, "/api/news", std::move(answer));
        return call_text("fetch_news", {{"limit", 0}, {"offset", 4}, {"category", "a&b #c"}});
    };
    // Unencoded, "&" would begin another parameter and "#" would end the query. They become %26
    // and %23, and the blank becomes %20.
    const std::string url = "/api/news?limit=0&offset=4&category=a%26b%20%23c";
    EXPECT_EQ(fetch({.body = R"({"articles":[]})"}), "[]");
    EXPECT_EQ(internet.requests().at(0).path, url);
    EXPECT_EQ(fetch({.body = "<html>Wartung</html>"}), "error decoding response body");
    // An article without its title and body makes the whole answer unreadable; it isn't skipped or
    // filled up with nulls.
    EXPECT_EQ(fetch({.body = R"({"articles":[{"id":"1"}]})"}), "error decoding response body");
    // The body alone would be an empty list. The status has to be looked at first, or a failing
    // server would pass for one without news.
    EXPECT_EQ(fetch({.status = 500, .body = R"({"articles":[]})"}),
              "HTTP status server error (500 Internal Server Error) for url (https://" + site + url + ")");
}

TEST_F(AnalyticsTest, SendsOnlyWhatIsAllowed) {
    // Names must match exactly: neither another case nor a trailing blank is forgiven, and unknown
    // events are dropped.
    for (const char* event : {"App_start", "app_start ", "password_typed"}) track(event);
    // A value that is no text is answered with an error, unlike the unknown names above.
    EXPECT_TRUE(
        call("analytics_track", {{"event", "app_start"}, {"properties", json::Object{{"feature", 1}}}})
            .get<std::string>());
    EXPECT_TRUE(sent().empty());
    // Refused events mustn't leave a visitor id behind either.
    EXPECT_FALSE(fs::exists(id_file));

    // A value of 80 characters passes, and one of 81 is left out whole instead of being cut. An
    // empty value is kept, while "Feature" and "username" go because their names aren't on the
    // list.
    const std::string longest(80, 'x');
    track("game_launch_error", json::Object{{"feature", longest},
                                            {"error_code", longest + "x"},
                                            {"profile_loader", ""},
                                            {"Feature", "a"},
                                            {"username", "anna"}});
    const PretendedRequest request = sent().at(0);
    EXPECT_EQ(json::parse(request.body)["properties"],
              json::Value(json::Object{{"feature", longest}, {"profile_loader", ""}}));
    EXPECT_EQ(request.header("user-agent"), "TorvaneLauncher/1.0");
    EXPECT_FALSE(request.headers.contains("authorization"));

    sign_in("anna");
    track("app_start");
    EXPECT_EQ(sent().at(0).header("authorization"), "Bearer token-of-anna");

    // The closing brace is missing. The text still says true, but what can't be parsed counts as
    // no.
    put_file(data_dir / "settings.json", R"({"analyticsEnabled":true)");
    track("app_start");
    EXPECT_TRUE(sent().empty()) << "settings that can't be read are no consent";
}

TEST_F(AnalyticsTest, FirstEventsShareOneIdAndABlankFileIsNone) {
    // A file with nothing but white space holds no id, so forgetting sends nothing and the six
    // events below are the only requests.
    put_file(id_file, " \n");
    run("analytics_forget");
    // Six events follow each other without a wait while no id exists yet. Were each to make its
    // own, the ids would differ from the one in the file.
    for (int i = 0; i < 6; ++i) track("feature_used", json::Object{{"feature", std::to_string(i)}});
    const std::vector<PretendedRequest> requests = sent();
    ASSERT_EQ(requests.size(), 6u);
    EXPECT_TRUE(is_uuid(read_file(id_file)));
    for (const PretendedRequest& request : requests) EXPECT_EQ(visitor(request), read_file(id_file));
}

TEST_F(AnalyticsTest, AWithdrawnConsentHoldsForWhatStillWaits) {
    put_file(id_file, "old");
    std::atomic<bool> is_withdrawn = false;
    // Declared after is_withdrawn, which its handler reads, so it is destroyed before it.
    PretendedService service(internet);
    // Holds back the answer to the DELETE until consent is gone. The event queued behind it is
    // therefore still waiting at that moment.
    service.answer(content, analytics, [&](const PretendedRequest&) {
        eventually([&] { return is_withdrawn.load(); });
        return PretendedAnswer{.status = 204};
    });
    run("analytics_forget");
    track("app_start"); // waits for that
    json::Value settings = run("get_settings");
    settings["analyticsEnabled"] = false;
    run("save_settings", {{"settings", settings}});
    is_withdrawn = true;
    const std::vector<PretendedRequest> requests = sent();
    // Only the DELETE has gone out, so consent counts when an event's turn comes, not just when it
    // is tracked.
    ASSERT_EQ(requests.size(), 1u);
    EXPECT_EQ(requests[0].method, "DELETE");
    EXPECT_FALSE(fs::exists(id_file));
}

TEST_F(AnalyticsTest, ForgetsOnlyWhenTheServiceAgreesAndInItsOrder) {
    put_file(id_file, "old\n");
    // The service hasn't forgotten anything, so the id has to stay: without it the visitor
    // couldn't be named in another try.
    internet.answer(content, analytics, {.status = 500});
    run("analytics_forget");
    EXPECT_EQ(visitor(sent().at(0)), "old");
    EXPECT_TRUE(fs::exists(id_file));

    // The delay keeps the first request busy while the other two are queued, so sending them side
    // by side would upset the order.
    internet.answer(content, analytics, {.status = 204, .delay_milliseconds = 100});
    track("app_start");
    run("analytics_forget");
    track("feature_used");
    std::string order;
    for (const PretendedRequest& request : sent()) order += request.method + " " + visitor(request) + ", ";
    // The first event still belongs to the old visitor. The DELETE then removes the id, and the
    // event after it gets a new one.
    EXPECT_EQ(order, "POST old, DELETE old, POST " + read_file(id_file) + ", ");
    EXPECT_TRUE(is_uuid(read_file(id_file)));
}
