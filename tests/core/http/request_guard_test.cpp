/*
 * Drives the bookkeeping that admits or refuses HTTP requests, with no network and with times
 * handed in as plain seconds. Each test owns a RequestGuardState: check_request_allowed reads it
 * and books what it admits, and record_request_outcome turns a status into pauses in it. An
 * admitted request stays in flight until release() takes it out, so a test that wants the same
 * keys admitted again must release them first. Pauses are read back through the refusal's text,
 * remaining_pause or the paused_until map itself.
 */
#include "core/http/request_guard.h"

#include <gtest/gtest.h>

using namespace http;

namespace {

constexpr const char* sign_in_host = "login.live.com";
constexpr const char* general_host = "example.net";

// Two numbers give two requests of one credential, since the credential depends on the host alone:
// keys("example.net", 2) has the request "request:2" and the credential
// "credential:example.net:1f".
RequestKeys keys(const std::string& host, int number = 0) {
    return {host, "credential:" + host + ":1f", "request:" + std::to_string(number)};
}

// Call this only after an admission, because the host's count is lowered without a look at its
// value. What was counted for the minute stays, and LimitsTheRequestsToAHost relies on that.
void release(RequestGuardState& state, const RequestKeys& request) {
    state.requests_in_flight.erase(request.request);
    --state.hosts[request.host].in_flight;
}

/// The refusal's text; empty when the request was admitted.
std::string refusal(RequestGuardState& state, const RequestKeys& request, std::uint64_t now,
                    Load load = Load::request) {
    // Asking is not free of effects: an empty result means that the request is now in flight, so
    // the same question asked again is refused.
    std::optional refused = check_request_allowed(state, request, load, now);
    return refused ? refused->text : "";
}

TEST(RequestGuard, LimitsTheRequestsToAHost) {
    const std::string limit = "Lokale Anfragegrenze erreicht. Bitte später erneut versuchen.";
    struct Case {
        const char* host;
        int a_minute, under_way;
    };
    for (const Case& limits : {Case{sign_in_host, 24, 8}, Case{general_host, 1000, 32}}) {
        RequestGuardState state;
        for (int i = 0; i < limits.under_way; ++i) EXPECT_EQ(refusal(state, keys(limits.host, i), 100), "");
        // The number -1 was not used before, so this refusal can come only from the host's count
        // and not from an equal request under way.
        EXPECT_EQ(refusal(state, keys(limits.host, -1), 100), limit);
        EXPECT_EQ(refusal(state, keys("other.example.net", -1), 100), "");
        for (int i = 0; i < limits.under_way; ++i) release(state, keys(limits.host, i));

        // Starts at under_way because those requests already count for the minute although they
        // were released: for the sign-in host 8 at second 100 and 16 at second 101 make 24.
        for (int i = limits.under_way; i < limits.a_minute; ++i) {
            EXPECT_EQ(refusal(state, keys(limits.host, i), 101), "");
            release(state, keys(limits.host, i));
        }
        // Nothing is in flight here, so the minute's count alone refuses. Second 159 is 59 seconds
        // after the first requests, second 160 is a full minute after them.
        EXPECT_EQ(refusal(state, keys(limits.host), 159), limit);
        EXPECT_EQ(refusal(state, keys(limits.host), 160), "") << "a minute later";
    }
}

TEST(RequestGuard, DoesNotCountFilesByTheMinute) {
    RequestGuardState state;
    // Four times the 1000 requests that this host gets in a minute, all in the same second. Each
    // is released at once, or the limit of 32 in flight would end the loop.
    for (int i = 0; i < 4000; ++i) {
        ASSERT_EQ(refusal(state, keys(general_host, i), 100, Load::file), "");
        release(state, keys(general_host, i));
    }
    EXPECT_EQ(refusal(state, keys(general_host), 100), "");
}

TEST(RequestGuard, RefusesARequestThatIsUnderWay) {
    RequestGuardState state;
    EXPECT_EQ(refusal(state, keys(general_host), 100), "");
    EXPECT_EQ(refusal(state, keys(general_host), 100), "Diese Anfrage läuft bereits.");
    release(state, keys(general_host));
    EXPECT_EQ(refusal(state, keys(general_host), 100), "");
}

TEST(RequestGuard, TellsRequestsApartByAllThatTheySend) {
    auto of = [](const http::Request& request) {
        return RequestKeys::of(request, http::Address::parse(request.url));
    };
    const http::Request plain{.url = "https://Login.Live.com:443/a?b=c"};
    http::Request other = plain;
    EXPECT_EQ(of(plain).host, "login.live.com");
    EXPECT_EQ(of(plain).request, of(other).request);
    EXPECT_EQ(of(plain).credential, "credential:login.live.com:"
                                    "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");

    // The authorization header changes both keys, while a body changes only the request's key on
    // this host.
    other.headers = {{"authorization", "Bearer 1"}};
    EXPECT_NE(of(plain).credential, of(other).credential);
    EXPECT_NE(of(plain).request, of(other).request);
    other = plain;
    other.body = "x";
    EXPECT_EQ(of(plain).credential, of(other).credential);
    EXPECT_NE(of(plain).request, of(other).request);

    // The query plays no part, and more path may follow /oauth/token but not /oauth2/v2.0/token.
    // The prefix matters later: a 400 pauses a sign-in host only for an "oauth:" request.
    EXPECT_TRUE(
        of({.url = "https://a.example.net/consumers/oauth2/v2.0/token"}).request.starts_with("oauth:"));
    EXPECT_TRUE(of({.url = "https://a.example.net/oauth/token/x?y"}).request.starts_with("oauth:"));
    EXPECT_TRUE(of({.url = "https://a.example.net/oauth2/v2.0/token/x"}).request.starts_with("request:"));
    EXPECT_EQ(of({.url = "file:///etc/passwd"}).host, "unknown");
}

TEST(RequestGuard, PausesASignInHostLongerWithEachFailure) {
    RequestGuardState state;
    const RequestKeys request = keys(sign_in_host);
    std::uint64_t now = 1000;
    for (std::uint64_t pause : {30, 60, 120, 240, 480, 480}) {
        // The first failure has status 0 and the later ones 503, and both lengthen the same row:
        // 30 doubles up to 480 and stays there.
        record_request_outcome(state, request, pause % 60 == 0 ? 503 : 0, {}, now);
        EXPECT_EQ(refusal(state, request, now), "Anfragen pausiert: noch " + std::to_string(pause) +
                                                    " Sekunden. Es wird kein neuer Versuch gesendet.");
        now += pause;
        EXPECT_EQ(refusal(state, request, now), "");
        // Without this the next round's admission would be refused as already under way.
        release(state, request);
    }
    // A success ends the row, so the following 500 starts again at 30 seconds and not at 480.
    record_request_outcome(state, request, 200, {}, now);
    record_request_outcome(state, request, 500, {}, now);
    EXPECT_EQ(remaining_pause(state.paused_until, sign_in_host, now), 30u);
}

TEST(RequestGuard, AMissingWayToASignInHostMakesNoPauseLonger) {
    RequestGuardState state;
    const RequestKeys request = keys(sign_in_host);
    // Ten failures from second 1000 to 1270, each recorded just when the pause before it has run
    // out.
    for (std::uint64_t now = 1000; now < 1300; now += 30) {
        record_request_outcome(state, request, nobody_reached, {}, now);
        EXPECT_EQ(remaining_pause(state.paused_until, sign_in_host, now), 30u);
    }
    record_request_outcome(state, request, 503, {}, 1300);
    EXPECT_EQ(remaining_pause(state.paused_until, sign_in_host, 1300), 30u) << "the service's first failure";
}

TEST(RequestGuard, PausesByTheAnswersStatus) {
    struct Case {
        const char* host;
        int status;
        std::optional<std::string> retry_after;
        Pauses pauses;
        const char* request = "request:1";
    };
    // Outcomes are recorded at second 100, so 160 means a pause of 60 seconds. A sign-in host gets
    // the whole Retry-After, 120 giving 220, while a general host gets at most 30, giving 130. A
    // sum too large for 64 bits stays at the largest value. A 401 pauses just the credential, and
    // a Retry-After that is a date counts for nothing here.
    const Case cases[] = {
        {sign_in_host, 400, {}, {}},
        {sign_in_host, 400, {}, {{sign_in_host, 160}}, "oauth:1"},
        {sign_in_host, 401, {}, {{"credential:login.live.com:1f", 160}}},
        {sign_in_host, 403, {}, {{sign_in_host, 160}}},
        {sign_in_host, 404, {}, {}},
        {sign_in_host, 429, {}, {{sign_in_host, 160}}},
        {sign_in_host, 429, "120", {{sign_in_host, 220}}},
        {sign_in_host, 429, "18446744073709551615", {{sign_in_host, 18446744073709551615u}}},
        {general_host, 0, {}, {}},
        {general_host, nobody_reached, {}, {}},
        {general_host, 503, {}, {}},
        {general_host, 401, {}, {}},
        {general_host, 429, {}, {}},
        {general_host, 429, "+5", {{general_host, 105}}},
        {general_host, 429, "120", {{general_host, 130}}},
        {general_host, 429, "Sun, 06 Nov 1994 08:49:37 GMT", {}},
    };
    for (const Case& one : cases) {
        RequestGuardState state;
        RequestKeys request = keys(one.host);
        request.request = one.request;
        record_request_outcome(state, request, one.status, one.retry_after, 100);
        // Compares the whole map, so a pause too many fails as well as a missing one.
        EXPECT_EQ(state.paused_until, one.pauses)
            << one.host << " " << one.status << " " << one.retry_after.value_or("");
    }
}

TEST(RequestGuard, ARefusalOfWhatABodySaysPausesNoOtherBody) {
    const auto with_body = [](const std::string& body) {
        const http::Request request{.method = "POST", .url = "https://user.auth.xboxlive.com/", .body = body};
        return RequestKeys::of(request, http::Address::parse(request.url));
    };
    RequestGuardState state;
    record_request_outcome(state, with_body("one user's ticket"), 401, {}, 100);
    // Second 159 is the last of the 60 that a 401 pauses. The other body is admitted even at
    // second 100, so for this host the body must be part of the credential's key.
    EXPECT_NE(refusal(state, with_body("one user's ticket"), 159), "");
    EXPECT_EQ(refusal(state, with_body("another's"), 100), "");
}

} // namespace
