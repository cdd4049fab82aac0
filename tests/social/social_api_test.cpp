/*
 * Checks the calls to the social service: what is sent, when the session is renewed for it and
 * which text a failure becomes. The helpers turn each call into one text, so that results and
 * errors compare alike. A read that is refused with 401 renews the session and is sent once more;
 * a change is not repeated, but the next call starts with a new token. Many tests count token
 * requests, which connect() has set back to zero.
 */
#include "social/social_api.h"

#include "core/text/text.h"
#include "social/social_fixture.h"

using namespace std::chrono_literals;

namespace {

class SocialApiTest : public SocialTest {
protected:
    void answer(const std::string& path, PretendedAnswer given) {
        internet.answer(social_host, "/api" + path, std::move(given));
    }
    // An error leaves found empty, so the text is either the error or the result, never both.
    std::string get(const std::string& path) {
        std::string found;
        const std::string error = error_of([&] { found = social_api.get<std::string>(path, {}); });
        return error + found;
    }
    // The answer must be readable, but its data is dropped, so success gives an empty text.
    std::string post(const std::string& path) {
        return error_of([&] { social_api.post(path, json::Object{{"b", 1}, {"a", "ä"}}, {}); });
    }
    /// The text, and whatever it holds no token is in it.
    static std::string checked(std::string text) {
        EXPECT_EQ(text.find("-token-"), std::string::npos) << text;
        return text;
    }
};

} // namespace

TEST_F(SocialApiTest, TenRefusedRequestsRenewTheSessionOnce) {
    connect();
    const std::string before = stored_refresh_token().value();
    // Only the service knows that the tokens have expired. To the launcher's clock they are still
    // good, so the requests go out and are refused.
    torvane.expire_access_tokens();
    std::vector<std::future<std::string>> answers;
    for (int i = 0; i < 10; ++i) {
        // i is copied, since the loop changes it while the threads run.
        answers.push_back(
            std::async(std::launch::async, [this, i] { return get("/things/" + std::to_string(i)); }));
    }
    for (std::future<std::string>& given : answers) EXPECT_EQ(given.get(), "anna");
    EXPECT_EQ(token_requests(), 1u);
    EXPECT_NE(stored_refresh_token(), before);
    EXPECT_EQ(stored_refresh_token(), session.social_session_tokens()->refresh);
}

TEST_F(SocialApiTest, AnExpiringTokenIsRenewedBeforeItIsSent) {
    connect();
    // At 56 minutes the token is still sent. One minute more brings it within the last 180
    // seconds, where social_token_expiring counts it as running out.
    clock().advance(56min);
    EXPECT_EQ(get("/friends") + post("/blocks"), "anna");
    EXPECT_EQ(token_requests(), 0u);
    clock().advance(1min);
    // Now the service refuses the old token as well. A refused change is not repeated, so the next
    // post can only succeed if the renewal came first.
    torvane.expire_access_tokens();
    EXPECT_EQ(post("/blocks"), "");
    EXPECT_EQ(token_requests(), 1u);
    EXPECT_EQ(get("/friends"), "anna");
    EXPECT_EQ(token_requests(), 1u);
    EXPECT_EQ(internet.requests(social_host, "/api/friends").size(), 2u);
}

TEST_F(SocialApiTest, AClockThatIsAheadSpendsNoTokenEachTime) {
    // Stopped, so that time moves only by the steps made here.
    clock().stop();
    clock().set(clock().now() + 2h); // so that each new token seems to have run out
    connect();
    for (int i = 0; i < 5; ++i) EXPECT_EQ(get("/friends"), "anna");
    EXPECT_EQ(token_requests(), 0u);
    // After six minutes the seemingly expired token is renewed, but only once: the new one looks
    // expired as well, and the four calls that follow leave it alone.
    clock().advance(6min);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(get("/friends"), "anna");
    EXPECT_EQ(token_requests(), 1u);
}

TEST_F(SocialApiTest, ARefusedChangeIsNotSentAgainButTheNextTrySucceeds) {
    connect();
    torvane.expire_access_tokens();
    // This DELETE is refused too, yet it must not start a renewal.
    connection.clear_playing_activity({});
    EXPECT_EQ(token_requests(), 0u) << "a sign-out would wait for it";
    EXPECT_EQ(post("/blocks"), "Fehler 401 Unauthorized");
    EXPECT_EQ(internet.requests(social_host, "/api/blocks").size(), 1u);
    EXPECT_EQ(post("/blocks"), "");
    EXPECT_EQ(token_requests(), 1u);
}

TEST_F(SocialApiTest, SendsWhatIsAskedFor) {
    connect();
    social_api.get<json::Value>("/users/search?q=" + percent_encode("a b") + "&limit=10", {});
    EXPECT_EQ(social_api.patch<std::string>("/users/@me/privacy", json::Object{{"presence", "nobody"}}, {}),
              "anna");
    EXPECT_EQ(social_api.post<std::string>("/sessions/1/join", {}), "anna");
    answer("/friends/2", {.status = 204});
    social_api.remove("/friends/2", {});
    // A post without a body of its own takes this 299 as success and doesn't read the answer, for
    // "?" is no JSON.
    answer("/notifications/3/read", {.status = 299, .body = "?"});
    social_api.post("/notifications/3/read", {});

    std::string sent;
    // One line for each request. A missing header gives an empty text, hence the two blanks after
    // a GET or DELETE, while a POST without a body still sends the length 0. The serviceScope is
    // joined with & where the path has a query already and with ? where it has none.
    for (const PretendedRequest& request : internet.requests()) {
        sent += request.method + " " + request.path + " " + request.header("content-type") + " " +
                request.header("content-length") + " " + request.body + "\n";
    }
    const std::string scope = "serviceScope=torvane-mc-launcher ";
    EXPECT_EQ(sent, "GET /api/users/search?q=a%20b&limit=10&" + scope + "  \n" +                    //
                        "PATCH /api/users/@me/privacy?" + scope +                                   //
                        "application/json 21 {\"presence\":\"nobody\"}\n" +                         //
                        "POST /api/sessions/1/join?" + scope + " 0 \n" + "DELETE /api/friends/2?" + //
                        scope + "  \n" + "POST /api/notifications/3/read?" + scope + " 0 \n");
}

TEST_F(SocialApiTest, TurnsFailuresIntoTexts) {
    const std::string not_connected = "Nicht mit Social-Backend verbunden.";
    // Only a read adds the advice where to connect.
    EXPECT_EQ(get("/friends"), not_connected + " Öffne Freunde und verbinde dich.");
    EXPECT_EQ(post("/blocks"), not_connected);
    connect();
    const std::string token = session.social_access_token().value();
    const std::string unreadable = "error decoding response body";
    struct Case {
        PretendedAnswer answer;
        std::string get, post;
    };
    // A known code has its own sentence, another code is shown as it is, even when empty, and a
    // code that is no string falls back to the status. There a read also shows the body, with the
    // token blotted out, while a post leaves it out. A success needs exactly one data and nothing
    // after it. An array in data is wrong for a read that wants text but fine for a post, and a
    // bare array gives its first element as the data.
    const Case cases[] = {
        {{.status = 404, .body = R"({"error":{"code":"not_found"}})"},
         "Nutzer nicht gefunden.",
         "Nutzer nicht gefunden."},
        {{.status = 403, .body = R"({"error":{"code":"insufficient_privileges"}})"},
         "Fehler: insufficient_privileges",
         "Fehler: insufficient_privileges"},
        {{.status = 400, .body = R"({"error":{"code":""}})"}, "Fehler: ", "Fehler: "},
        {{.status = 404, .body = R"({"error":{"code":42}})"},
         R"(Fehler 404 Not Found: {"error":{"code":42}})",
         "Fehler 404 Not Found"},
        {{.status = 500, .body = "<html>Bearer " + token + "</html>"},
         "Fehler 500 Internal Server Error: <html>Bearer …</html>",
         "Fehler 500 Internal Server Error"},
        {{.status = 599}, "Fehler 599 <unknown status code>: ", "Fehler 599 <unknown status code>"},
        {{.status = 304}, "Fehler 304 Not Modified: ", "Fehler 304 Not Modified"},
        {{.status = 204}, unreadable, unreadable},
        {{.body = "{}"}, unreadable, unreadable},
        {{.body = R"({"data":"a"} more)"}, unreadable, unreadable},
        {{.body = R"({"data":"a","data":"b"})"}, unreadable, unreadable},
        {{.body = R"({"data":["a"]})"}, unreadable, ""},
        {{.body = R"(["a"])"}, "a", ""},
    };
    for (const Case& c : cases) {
        answer("/thing", c.answer);
        EXPECT_EQ(checked(get("/thing")), c.get);
        EXPECT_EQ(checked(post("/thing")), c.post);
    }
    internet.unplug();
    EXPECT_TRUE(checked(get("/thing")).starts_with("Netzwerkfehler: "));
    EXPECT_TRUE(checked(post("/thing")).starts_with("Netzwerkfehler: "));
}

TEST_F(SocialApiTest, ASecondRefusalIsFinal) {
    connect();
    // The repeated read is refused as well, and a second renewal must not follow: one token
    // request in all.
    answer("/thing", {.status = 401, .body = "no"});
    EXPECT_EQ(get("/thing"), "Fehler 401 Unauthorized");
    EXPECT_EQ(token_requests(), 1u);

    internet.answer(social_host, "/api/thing", [this](const PretendedRequest&) {
        // The session ends while the request is under way, so there is no token left to renew or
        // to repeat it with, and the text differs.
        session.clear_social_session();
        return PretendedAnswer{.status = 401};
    });
    EXPECT_EQ(get("/thing"), "Anmeldung abgelaufen");
}

TEST_F(SocialApiTest, AnIdLeadsToNoOtherPath) {
    connect();
    // Percent-encoding leaves dots as they are, so these ids would become steps in the path. They
    // are turned down before anything is sent.
    for (const char* id : {".", ".."}) {
        EXPECT_EQ(get("/friends/" + percent_encode(id)), "Ungültige Kennung.");
        EXPECT_EQ(post("/friends/requests/" + percent_encode(id) + "/accept"), "Ungültige Kennung.");
    }
    EXPECT_TRUE(internet.requests().empty());
    // Here the slash and the question mark are encoded, so the id stays one piece of the path.
    // Dots in the query are no steps and pass.
    EXPECT_EQ(get("/friends/" + percent_encode("../a?b") + "?q=.."), "anna");
    EXPECT_TRUE(internet.requests().at(0).path.starts_with("/api/friends/..%2Fa%3Fb?q=..&"));
}

TEST_F(SocialApiTest, ItsTokenFollowsNoRedirectToAnotherHost) {
    connect();
    answer("/thing", {.status = 302, .headers = {{"Location", "https://elsewhere.example/"}}});
    internet.answer("elsewhere.example", "/", {.body = R"({"data":"there"})"});
    EXPECT_EQ(get("/thing"), "there");
    // The redirect is followed, but without the authorization header.
    EXPECT_EQ(internet.requests("elsewhere.example").at(0).header("authorization"), "");
}
