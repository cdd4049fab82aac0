/*
 * Exercises the HTTP client as a whole, from admission through redirects, headers and time limits
 * to the unpacked body. Most requests go to a PretendedInternet, which answers by host and path
 * and records what reached it; where the timing of single bytes matters, a test plays the server
 * itself on a loopback socket. Pauses follow the fixture's Clock, which tests set and advance,
 * while time limits run in real time. A second http::Web over the same pause file stands for a
 * restarted launcher.
 */
#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/http/transfer.h"
#include "core/http/unanswered.h"
#include "core/launcher_version.h"
#include "core/loopback.h"
#include "core/tasks/tasks.h"
#include "stand_ins/pretended_internet.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <atomic>
#include <thread>

using namespace std::chrono_literals;

namespace {

class WebTest : public testing::Test {
protected:
    http::Response send(const http::Request& request, const http::Client& client = {}) {
        return web.send_guarded_request(client, request);
    }
    http::Response get(const std::string& url) { return send({.url = url}); }

    /// The text of the failure; empty when the request succeeds.
    std::string failure_of(const http::Request& request, const http::Client& client = {}) {
        try {
            // The body is read too, since some failures show up only there, after the status and
            // headers have arrived.
            send(request, client).text();
            return "";
        } catch (const Error& error) {
            return error.what();
        }
    }

    // The order matters: members are destroyed in reverse, so web goes first, while the internet,
    // clock and log that it was built from still exist.
    TemporaryFolder folder;
    PretendedInternet internet;
    Clock clock;
    DiagnosticLog log{folder, clock};
    std::filesystem::path pause_file = folder / "network-backoff.json";
    http::Web web{internet.environment(), clock, log, pause_file};
};

TEST_F(WebTest, SendsWhatItIsGivenAndReadsTheAnswer) {
    internet.answer("api.example.net", "/things",
                    PretendedAnswer{.status = 404, .headers = {{"X-Kind", " none "}}, .body = "[1]"});
    http::Request request =
        http::Request::json("PATCH", "https://api.example.net/things?name=a b", std::vector{1, 2});
    request.headers.emplace_back("X-Empty", "");
    // The client's x-api-key is added to the request's headers, but its content-type loses to the
    // one that the JSON request already has.
    http::Response response = send(
        request, {.user_agent = "launcher/1", .headers = {{"x-api-key", "key"}, {"content-type", "no"}}});

    EXPECT_EQ(response.status_text(), "404 Not Found");
    // The name is found whatever its case, and the spaces around the value are gone.
    EXPECT_EQ(response.header("x-kind"), "none");
    EXPECT_EQ(response.header("x-other"), std::nullopt);
    EXPECT_EQ(response.url(), "https://api.example.net/things?name=a+b");
    EXPECT_EQ(response.json<std::vector<int>>(), std::vector{1});

    const PretendedRequest came = internet.requests().at(0);
    EXPECT_EQ(came.method, "PATCH");
    EXPECT_EQ(came.parameter("name"), "a b");
    EXPECT_EQ(came.body, "[1,2]");
    EXPECT_EQ(came.header("content-type"), "application/json");
    EXPECT_EQ(came.header("user-agent"), "launcher/1");
    EXPECT_EQ(came.header("x-api-key"), "key");
    EXPECT_EQ(came.headers.count("x-empty"), 1u);
    // With an Expect header a client may hold its body back until the server tells it to go on.
    EXPECT_EQ(came.headers.count("expect"), 0u);
}

TEST_F(WebTest, SaysWhoAsksUnlessTheCallerDoes) {
    internet.answer("api.example.net", "/", PretendedAnswer{});
    const std::string own = "TorvaneLauncher/" + std::string(launcher_version);
    // From the weakest to the strongest: the launcher's own name, the client's user_agent, a
    // header of the client, a header of the request.
    const std::tuple<http::Headers, http::Client, std::string> cases[] = {
        {{}, {}, own},
        {{}, {.user_agent = "client/1"}, "client/1"},
        {{}, {.headers = {{"user-agent", "client/2"}}}, "client/2"},
        {{{"user-agent", "request/1"}}, {.user_agent = "client/1"}, "request/1"},
    };
    for (const auto& [headers, client, expected] : cases) {
        send({.url = "https://api.example.net", .headers = headers}, client);
        const PretendedRequest came = internet.requests().back();
        EXPECT_EQ(came.header("user-agent"), expected);
        // A stronger name has to replace the weaker one, not travel beside it.
        EXPECT_EQ(came.headers.count("user-agent"), 1u);
    }
}

TEST_F(WebTest, SendsEveryMethodAsItIs) {
    internet.answer("api.example.net", "/", PretendedAnswer{.body = "x"});
    for (const char* method : {"GET", "HEAD", "POST", "PUT", "DELETE", "PATCH"}) {
        internet.forget_requests();
        // The pretended server would answer "x" to each method, but an answer to HEAD carries no
        // body.
        EXPECT_EQ(send({.method = method, .url = "https://api.example.net"}).text(),
                  std::string_view(method) == "HEAD" ? "" : "x");
        const PretendedRequest came = internet.requests().at(0);
        EXPECT_EQ(came.method, method);
        EXPECT_EQ(came.headers.count("content-type"), 0u) << method;
        // The methods with a P, namely POST, PUT and PATCH, must state a length even for an empty
        // body; the bool compares as 1 for them and 0 for the rest.
        EXPECT_EQ(came.headers.count("content-length"), std::string_view(method).starts_with("P")) << method;
    }
}

TEST_F(WebTest, FollowsThreeRedirectsAndNoFourth) {
    internet.answer("a.example.net", "/*", [](const PretendedRequest& request) {
        // The number in the path is the count of redirects still to come: /3 leads over 2 and 1 to
        // 0. The Location is relative, so the client also has to resolve it against the address it
        // is at.
        const int left = std::stoi(request.path.substr(1));
        if (left == 0) return PretendedAnswer{.body = "there"};
        return PretendedAnswer{.status = 302, .headers = {{"Location", std::to_string(left - 1)}}};
    });
    http::Response response = get("https://a.example.net/3");
    EXPECT_EQ(response.url(), "https://a.example.net/0");
    EXPECT_EQ(response.text(), "there");
    EXPECT_EQ(failure_of({.url = "https://a.example.net/4"}), "too many redirects");
    // A client that doesn't follow gets the redirect itself as its answer, and no failure.
    EXPECT_EQ(send({.url = "https://a.example.net/4"}, {.follows_redirects = false}).status(), 302);
}

TEST_F(WebTest, KeepsSecretsFromOtherHosts) {
    internet.answer("a.example.net", "/*", [](const PretendedRequest& request) {
        const std::string where = request.path == "/near" ? "/here" : "https://b.example.net/there";
        // A 307 keeps the method and the body, while the 302 that a PUT gets turns it into a GET
        // without a body. /near stays on the host and any other path leaves it.
        return PretendedAnswer{.status = request.method == "POST" ? 307 : 302,
                               .headers = {{"Location", where}}};
    });
    internet.answer("a.example.net", "/here", PretendedAnswer{});
    internet.answer("b.example.net", "/there", PretendedAnswer{});
    const http::Headers secrets = {{"Authorization", "1"}, {"Cookie", "2"}, {"x-minecraft-token", "3"}};
    auto last_headers = [&](const std::string& method, const std::string& path) {
        send({.method = method, .url = "https://a.example.net" + path, .headers = secrets, .body = "body"},
             {.headers = {{"X-API-Key", "4"}, {"Accept", "all"}}});
        // This is the request after the redirect, so it shows what the last host got to see. Three
        // of the secrets come from the request and one from the client, as both kinds must be held
        // back.
        return internet.requests().back();
    };

    PretendedRequest came = last_headers("POST", "/near");
    // Joined into one string, the four values are checked at once: "1234" when all came along,
    // empty when none did.
    EXPECT_EQ(came.header("authorization") + came.header("cookie") + came.header("x-minecraft-token") +
                  came.header("x-api-key"),
              "1234");
    EXPECT_EQ(came.method + came.body, "POSTbody");
    came = last_headers("POST", "/far");
    EXPECT_EQ(came.header("authorization") + came.header("cookie") + came.header("x-minecraft-token") +
                  came.header("x-api-key"),
              "");
    EXPECT_EQ(came.header("accept"), "all");
    EXPECT_EQ(came.method + came.body, "POSTbody");
    EXPECT_EQ(last_headers("PUT", "/far").method, "GET");
    EXPECT_EQ(internet.requests().back().body, "");
}

TEST_F(WebTest, SpeaksOnlyHttp) {
    // The file exists, so a failure comes from the scheme and not from a missing file. The
    // pretended redirect checks that no answer can lead there either.
    write_file_atomic(folder / "secret", "secret");
    const std::string file = "file://" + (folder / "secret").string();
    internet.answer("a.example.net", "/", PretendedAnswer{.status = 302, .headers = {{"Location", file}}});
    EXPECT_NE(failure_of({.url = file}), "");
    EXPECT_NE(failure_of({.url = "https://a.example.net/"}), "");
    EXPECT_NE(failure_of({.url = "no address"}), "");
    // The line break would smuggle in a second header. The message gives the header's name but not
    // its value.
    EXPECT_EQ(failure_of({.url = "https://a.example.net/", .headers = {{"X", "a\r\nY: b"}}}),
              "invalid header: X");
}

TEST_F(WebTest, NoPauseHasMoreLeftThanItsLength) {
    const auto today = std::chrono::system_clock::from_time_t(1767225600);
    // The pause begins while the clock is a year ahead. Once the clock is set back, its end lies a
    // year and 30 seconds away, yet no more than 30 seconds may be left.
    clock.set(today + 24h * 365);
    internet.answer("login.live.com", "/*", PretendedAnswer{.status = 500});
    get("https://login.live.com/token");
    clock.set(today);
    const auto after_restart = [&] {
        // Each call builds a new Web that reads the pause file afresh. It gets an empty
        // environment because it sends nothing.
        return http::Web({}, clock, log, pause_file).longest_auth_host_pause();
    };
    EXPECT_EQ(after_restart(), 30u);
    clock.advance(31s);
    EXPECT_EQ(after_restart(), std::nullopt);
    // The Web that ran all the time was not restarted, and it too reports no more than the 30
    // seconds.
    EXPECT_EQ(web.longest_auth_host_pause(), 30u);

    // A bare number gives the pause's end but not its length, so the rest is cut to 480 seconds,
    // the longest step that repeated failures reach.
    write_file_atomic(pause_file, R"({"login.live.com":1900000000})"); // as older launchers wrote it
    EXPECT_EQ(after_restart(), 480u);
}

TEST_F(WebTest, PausesASignInHostAlsoAfterARestart) {
    clock.set(std::chrono::system_clock::from_time_t(1767225600));
    internet.answer("login.live.com", "/*",
                    PretendedAnswer{.status = 429, .headers = {{"Retry-After", "120"}}});
    EXPECT_EQ(web.longest_auth_host_pause(), std::nullopt);
    // The 429 still reaches the caller as an ordinary answer. Only the requests after it are
    // refused.
    EXPECT_EQ(get("https://login.live.com/token").status(), 429);
    EXPECT_EQ(web.longest_auth_host_pause(), 120u);
    EXPECT_NE(read_file(folder / "logs/launcher.log")
                  .find("[request-limit] HTTP 429 host=login.live.com, pause=120s, Retry-After=120\n"),
              std::string::npos);

    clock.advance(20s);
    http::Web restarted(internet.environment(), clock, log, pause_file);
    // Of the 120 seconds 100 are left, which is too long even for a caller that awaits its turn;
    // AwaitsTheEndOfAShortPause shows one that waits out 30.
    for (http::Admission admission : {http::Admission::refused, http::Admission::awaited}) {
        try {
            restarted.send_guarded_request({}, {.url = "https://login.live.com/other"}, {}, admission);
            ADD_FAILURE() << "was sent";
        } catch (const http::Refused& refused) {
            EXPECT_STREQ(refused.what(),
                         "Anfragen pausiert: noch 100 Sekunden. Es wird kein neuer Versuch gesendet.");
        }
    }
    clock.advance(100s);
    EXPECT_EQ(restarted.longest_auth_host_pause(), std::nullopt);
    EXPECT_EQ(restarted.send_guarded_request({}, {.url = "https://login.live.com/other"}).status(), 429);
    // The first request and the one after the pause. The two refused ones never left.
    EXPECT_EQ(internet.requests().size(), 2u);
}

TEST_F(WebTest, WaitsForItsTurnWhereItIsAPartOfMore) {
    // The delay keeps a request in flight long enough for the other callers to run into it.
    internet.answer("a.example.net", "/*", PretendedAnswer{.delay_milliseconds = 30});
    std::atomic<int> refused = 0, answered = 0;
    {
        // The threads are joined where this block ends, so the counts below are final.
        std::vector<std::jthread> callers;
        for (int i = 0; i < 16; ++i) {
            callers.emplace_back([&, i] {
                auto admission = i < 4 ? http::Admission::refused : http::Admission::awaited;
                try {
                    web.send_guarded_request({}, {.url = "https://a.example.net/same"}, {}, admission);
                    ++answered;
                } catch (const http::Refused&) {
                    ++refused;
                }
            });
        }
    }
    // One of the four impatient callers may get in first, and then three are refused; if a patient
    // caller is faster, all four are.
    EXPECT_GE(refused, 3);
    EXPECT_EQ(refused + answered, 16);
    // Whoever waits sends a request of its own afterwards and doesn't share the answer of the one
    // before.
    EXPECT_EQ(internet.requests().size(), static_cast<std::size_t>(answered));
}

TEST_F(WebTest, AwaitsTheEndOfAShortPause) {
    internet.answer("a.example.net", "/busy",
                    PretendedAnswer{.status = 429, .headers = {{"Retry-After", "600"}}});
    internet.answer("a.example.net", "/", PretendedAnswer{});
    get("https://a.example.net/busy");
    // Of the 600 seconds asked for, a host that isn't for signing in gets 30. The 27 characters
    // end just behind that number.
    EXPECT_EQ(failure_of({.url = "https://a.example.net/"}).substr(0, 27), "Anfragen pausiert: noch 30 ");
    // The wait ends because the clock moves on, so the test needs 50 milliseconds and not 30 real
    // seconds.
    std::jthread time([&] {
        std::this_thread::sleep_for(50ms);
        clock.advance(30s);
    });
    EXPECT_EQ(web.send_guarded_request({}, {.url = "https://a.example.net/"}, {}, http::Admission::awaited)
                  .status(),
              200);
}

TEST_F(WebTest, ASignInHostPausesLongerEachTimeOnlyWhenItWasReached) {
    // Far longer than the time limit of 300 milliseconds, so the host is reached but never answers
    // in time.
    internet.answer("login.live.com", "/", PretendedAnswer{.delay_milliseconds = 20000});
    const Environment online = internet.environment();
    Environment in_hotel = online, silent_network = online, no_network = online;
    in_hotel.variables["SSL_CERT_FILE"] = "/dev/null"; // whoever answers there is a stranger
    // The system completes connections to a listening socket by itself, so a client gets through
    // to this proxy but never hears from it.
    const Descriptor never_accepts = listen_on_loopback(0);
    silent_network.variables["HTTPS_PROXY"] = "http://127.0.0.1:" + std::to_string(port_of(never_accepts));
    // Names under .invalid are reserved and don't resolve, so not even the proxy is found.
    no_network.variables["HTTPS_PROXY"] = "http://nowhere.invalid:80";

    // A running clock would take the real time of each request off the pause, and the exact
    // numbers below would no longer hold.
    clock.stop();
    const std::tuple<const char*, Environment, std::vector<std::uint64_t>> cases[] = {
        {"reached", online, {30, 60, 120}},
        {"hotel", in_hotel, {30, 30, 30}},
        {"silent", silent_network, {30, 30, 30}},
        {"none", no_network, {30, 30, 30}},
    };
    for (const auto& [name, environment, pauses] : cases) {
        // Each case has its own pause file, so no row of failures carries over into the next case.
        http::Web asking(environment, clock, log, folder / name);
        for (const std::uint64_t pause : pauses) {
            EXPECT_THROW(asking.send_guarded_request({.time_limit = 300ms},
                                                     {.method = "POST", .url = "https://login.live.com/"}),
                         http::Failure);
            EXPECT_EQ(asking.longest_auth_host_pause(), pause) << name;
            // Steps just past the pause; otherwise the next request would be refused and not sent.
            clock.advance(std::chrono::seconds(pause));
        }
    }
}

TEST_F(WebTest, AHostThatFallsSilentOnAUsedConnectionWasReached) {
    internet.answer("a.example.net", "/", PretendedAnswer{});
    internet.answer("a.example.net", "/silent", PretendedAnswer{.delay_milliseconds = 20000});
    get("https://a.example.net/").text();
    // The first request has left its connection open. On it the second one needs no new connect,
    // and that must not be mistaken for a host that could not be reached.
    try {
        send({.url = "https://a.example.net/silent"}, {.time_limit = 300ms});
        ADD_FAILURE() << "it has answered";
    } catch (const http::TimedOut& silence) {
        EXPECT_FALSE(silence.reached_nobody);
    }
    // Proves that the connection was really used again; with a second one the test would say
    // nothing.
    EXPECT_EQ(internet.connections("a.example.net"), 1u);
}

TEST_F(WebTest, SendsAPurchaseOnceEvenWhenTheConnectionBreaks) {
    internet.answer("shop.example.net", "/", PretendedAnswer{});
    internet.answer("shop.example.net", "/buy", [&](const PretendedRequest&) {
        // Breaks the connection while the purchase is being handled and mends the line at once, so
        // a second attempt would get through and be counted below.
        internet.unplug();
        internet.unplug(false);
        return PretendedAnswer{};
    });
    get("https://shop.example.net/").text(); // leaves a connection that could be used again
    EXPECT_NE(failure_of({.method = "POST", .url = "https://shop.example.net/buy"}), "");
    EXPECT_EQ(internet.requests("shop.example.net", "/buy").size(), 1u);
}

TEST_F(WebTest, SharesConnectionsAndOutlivesDeadOnes) {
    internet.answer("a.example.net", "/", PretendedAnswer{.body = "x"});
    // Each answer is read to its end before the next request, and so one connection is enough for
    // all five.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(get("https://a.example.net/").text(), "x");
    EXPECT_EQ(internet.connections("a.example.net"), 1u);
    internet.unplug();
    EXPECT_NE(failure_of({.url = "https://a.example.net/"}), "");
    // The line works again, but the old connection is dead: the next request must open a new one
    // and not fail on the one it kept.
    internet.unplug(false);
    EXPECT_EQ(get("https://a.example.net/").text(), "x");
}

TEST_F(WebTest, EndsWhenItsCallerGivesUpOrTheTimeIsOver) {
    internet.answer("a.example.net", "/*", PretendedAnswer{.delay_milliseconds = 20000});
    const auto start = std::chrono::steady_clock::now();
    std::stop_source stop;
    std::jthread gives_up([&] {
        std::this_thread::sleep_for(50ms);
        stop.request_stop();
    });
    // A caller that gives up sees Stopped, while a limit that runs out gives TimedOut. The
    // download below gets the same token, which has been stopped by then.
    EXPECT_THROW(web.send_guarded_request({}, {.url = "https://a.example.net/1"}, stop.get_token()), Stopped);
    EXPECT_THROW(web.download({}, {.url = "https://a.example.net/1"}, folder / "file", {}, stop.get_token()),
                 Stopped);
    EXPECT_THROW(send({.url = "https://a.example.net/1"}, {.time_limit = 50ms}), http::TimedOut);
    // The request's own limit of 50 milliseconds goes before the client's 20 seconds.
    EXPECT_THROW(send({.url = "https://a.example.net/1", .time_limit = 50ms}, {.time_limit = 20s}),
                 http::TimedOut);
    // One answer alone takes 20 seconds, so staying below 5 shows that none was waited for.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
}

TEST_F(WebTest, TellsTheServicesTimeUnlessThatIsAbsurd) {
    using std::chrono::system_clock;
    // The start of 1970 is a valid time of 0, so 0 can't stand for a missing date. The years 9999
    // and 1900 are well-formed dates and still give nothing.
    const std::pair<const char*, std::optional<std::time_t>> cases[] = {
        {"Sun, 27 Dec 2026 17:00:00 GMT", 1798390800},
        {"Thu, 01 Jan 1970 00:00:00 GMT", 0},
        {"Fri, 31 Dec 9999 23:59:59 GMT", {}},
        {"Mon, 01 Jan 1900 00:00:00 GMT", {}},
        {"yesterday", {}},
    };
    for (const auto& [date, seconds] : cases) {
        internet.answer("api.example.net", "/", PretendedAnswer{.headers = {{"Date", date}}});
        EXPECT_EQ(get("https://api.example.net/").date(),
                  seconds ? std::optional(system_clock::from_time_t(*seconds)) : std::nullopt)
            << date;
    }
}

TEST_F(WebTest, TellsWhetherAChangeMayHaveBeenMade) {
    // The connection ends after one byte of "done", when the server has plainly received the
    // request.
    internet.answer("a.example.net", "/", PretendedAnswer{.body = "done", .cut_off_after = 1});
    // True only for Unanswered, which leaves open whether the server acted. Success and the other
    // failures give false.
    const auto is_open = [&](const std::string& method) {
        try {
            send({.method = method, .url = "https://a.example.net/", .time_limit = 1min, .idle_limit = 1s})
                .text();
        } catch (const http::Unanswered&) {
            return true;
        } catch (const http::Failure&) {
        }
        return false;
    };
    EXPECT_TRUE(is_open("POST"));
    // The same broken answer is a plain failure for a GET, which asks for no change.
    EXPECT_FALSE(is_open("GET"));
    internet.answer("a.example.net", "/", PretendedAnswer{.delay_milliseconds = 20000});
    EXPECT_TRUE(is_open("POST")) << "silence is no answer either";
    internet.unplug();
    // With the line down the request can't arrive, so nothing can have been changed.
    EXPECT_FALSE(is_open("POST"));
}

TEST_F(WebTest, GivesUpWhenNothingComesAnyMore) {
    internet.answer("a.example.net", "/", PretendedAnswer{.delay_milliseconds = 20000});
    // Uses a Transfer directly, without Web and its admission, so that the default limits of a
    // Message can be seen.
    http::Connections connections(internet.environment());
    http::Message message{.address = http::Address::parse("https://a.example.net/")};
    EXPECT_LE(message.idle_limit, 1min) << "for which the player waits, whatever he does";
    message.idle_limit = 100ms;
    // The constructor already waits for the answer to begin, so it throws by itself, without any
    // read.
    EXPECT_THROW(http::Transfer(connections, message, {}), http::TimedOut);
}

TEST_F(WebTest, GivesUpWhenOnlyAFewBytesComeInAMinute) {
    const Descriptor listener = listen_on_loopback(0);
    // Declared after the listener and therefore joined before the listener is closed.
    const std::jthread server([&](std::stop_token stop) {
        // Serves two connections, one after the other: the first gets a single byte at a time, the
        // second 4096. The two reads at the end have to come in the same order.
        for (const std::size_t piece : {1, 4096}) {
            wait_readable(listener.number(), stop);
            const Descriptor client(accept4(listener.number(), nullptr, nullptr, SOCK_CLOEXEC));
            const std::string head =
                "HTTP/1.1 200 \r\nContent-Length: " + std::to_string(20 * piece) + "\r\n\r\n";
            ::send(client.number(), head.data(), head.size(), MSG_NOSIGNAL);
            const std::string bytes(piece, 'x');
            // Both answers take 20 times 50 milliseconds, a full second and so longer than the
            // slow_limit of 300; only the amount of data differs. The first client hangs up early,
            // and without MSG_NOSIGNAL writing to it could end the whole test program with a
            // signal.
            for (int i = 0; i < 20 && sleep_for(50ms, stop); ++i)
                ::send(client.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        }
    });
    http::Connections connections({});
    const http::Message message{
        .address = http::Address::parse("http://127.0.0.1:" + std::to_string(port_of(listener))),
        .slow_limit = 300ms};
    const auto read_all = [&] {
        http::Transfer transfer(connections, message, {});
        char piece[16384];
        std::size_t size = 0;
        while (const std::size_t count = transfer.read(piece, sizeof piece)) size += count;
        // Counts what really came, so the second read proves that all 81920 bytes arrived.
        return size;
    };
    EXPECT_THROW(read_all(), http::TimedOut);
    EXPECT_EQ(read_all(), 20u * 4096);
}

TEST_F(WebTest, CountsAPurposeApartFromItsHost) {
    clock.set(std::chrono::system_clock::from_time_t(1767225600));
    internet.answer("api.minecraftservices.com", "/skins",
                    PretendedAnswer{.status = 429, .headers = {{"Retry-After", "86400"}}});
    internet.answer("api.minecraftservices.com", "/profile", PretendedAnswer{});
    const http::Client skins{.counted_as = "skins:"};
    send({.method = "POST", .url = "https://api.minecraftservices.com/skins"}, skins);
    http::Web restarted(internet.environment(), clock, log, pause_file);
    // The pause must hold in the Web that saw the 429 and, through the pause file, in one started
    // later.
    for (http::Web* each : {&web, &restarted}) {
        // The pause belongs to "skins:" and not to the host, so the profile on the same host can
        // still be asked for.
        EXPECT_EQ(each->longest_auth_host_pause(), std::nullopt);
        EXPECT_EQ(
            each->send_guarded_request({}, {.url = "https://api.minecraftservices.com/profile"}).status(),
            200);
        // The first request was a POST and this is a GET: the purpose as a whole is paused, not
        // one request.
        EXPECT_THROW(each->send_guarded_request(skins, {.url = "https://api.minecraftservices.com/skins"}),
                     http::Refused);
    }

    // The same holds for whoever asks.
    const http::Headers own = {{"Authorization", "Bearer 1"}};
    const http::Client other{.counted_as = "other:"};
    internet.answer("api.minecraftservices.com", "/other", PretendedAnswer{.status = 401});
    const http::Request refused{.url = "https://api.minecraftservices.com/other", .headers = own};
    send(refused, other);
    http::Web again(internet.environment(), clock, log, pause_file);
    EXPECT_THROW(again.send_guarded_request(other, refused), http::Refused);
    // The same header without the purpose "other:" is not paused. It is sent and brings back the
    // server's own 401.
    EXPECT_EQ(again.send_guarded_request({}, refused).status(), 401);
}

TEST_F(WebTest, FollowsAStrangersAddressOnlyToTheInternet) {
    internet.answer("a.example.net", "/*", [](const PretendedRequest& request) {
        if (request.path == "/file") return PretendedAnswer{.body = "x"};
        return PretendedAnswer{.status = 302,
                               .headers = {{"Location", "https://" + request.path.substr(1) + "/file"}}};
    });
    const http::Client stranger{.public_addresses_only = true};
    EXPECT_EQ(send({.url = "https://a.example.net/a.example.net"}, stranger).text(), "x");
    // The first address is harmless in both cases, so the redirect's target is what gets checked,
    // and the message names that target.
    for (const std::string target : {"api.minecraftservices.com", "127.0.0.1"}) {
        EXPECT_EQ(failure_of({.url = "https://a.example.net/" + target}, stranger),
                  "Unsichere Download-Adresse abgelehnt: https://" + target + "/file");
    }
}

TEST_F(WebTest, AnUploadMayTakeLongAsLongAsItMoves) {
    const Descriptor listener = listen_on_loopback(0);
    const std::jthread slow_server([&](std::stop_token stop) {
        wait_readable(listener.number(), stop);
        const Descriptor client(accept4(listener.number(), nullptr, nullptr, SOCK_CLOEXEC));
        std::string piece(1 << 20, ' ');
        for (int round = 0; round < 40; ++round) {
            // MSG_WAITALL fills the whole mebibyte before it returns, so each round takes in the
            // same amount.
            recv(client.number(), piece.data(), piece.size(), MSG_WAITALL);
            // These pauses add up to 2.5 seconds, more than the client's time_limit of 1 second,
            // but each is far below the idle_limit of 2.
            if (round < 20) sleep_for(125ms, stop);
        }
        ::send(client.number(), "HTTP/1.1 204 No Content\r\n\r\n", 27, MSG_NOSIGNAL);
        // The request's head was part of the 40 mebibytes read, so as many bytes of the body are
        // still on their way. They are read up to the closing '!', because closing a socket with
        // unread data can reset the connection and lose the answer.
        while (recv(client.number(), piece.data(), piece.size(), 0) > 0 && piece.find('!') == piece.npos) {
        }
    });
    const http::Request upload{.method = "PUT",
                               .url = "http://127.0.0.1:" + std::to_string(port_of(listener)),
                               .body = std::string((40 << 20) - 1, 'x') + "!",
                               .idle_limit = 2s};
    EXPECT_EQ(failure_of(upload, {.time_limit = 1s}), "");

    internet.answer("a.example.net", "/", PretendedAnswer{.delay_milliseconds = 3000});
    // Now nothing moves for 3 seconds, and the idle_limit ends the wait after a tenth of one.
    EXPECT_THROW(send({.url = "https://a.example.net/", .idle_limit = 100ms}), http::TimedOut);
    EXPECT_EQ(internet.requests().back().header("accept-encoding"), "") << "a file comes as it is";
    // A time_limit beside the idle_limit makes the difference: with both the client asks for
    // compression, with the idle_limit alone it doesn't.
    EXPECT_THROW(send({.url = "https://a.example.net/", .time_limit = 1min, .idle_limit = 100ms}),
                 http::TimedOut);
    EXPECT_NE(internet.requests().back().header("accept-encoding"), "") << "a text doesn't";
}

TEST_F(WebTest, AnUploadMovesAsLongAsASlowLineTakesIt) {
    const Descriptor listener = listen_on_loopback(0);
    const int little = 64 << 10;
    // Set on the listener, because accepted sockets take the size over and the connection's window
    // is settled while it is being set up.
    setsockopt(listener.number(), SOL_SOCKET, SO_RCVBUF, &little, sizeof little);
    const std::jthread slow_server([&](std::stop_token stop) {
        wait_readable(listener.number(), stop);
        const Descriptor client(accept4(listener.number(), nullptr, nullptr, SOCK_CLOEXEC));
        char piece[32 << 10] = {};
        // The count of 1 and the zeroed buffer only let the loop begin. At most 32 KiB are taken
        // every 25 milliseconds, so 4 MiB need 128 rounds and over 3 seconds, longer than the
        // idle_limit of 1. A count of 0 or -1 ends the loop before it is used as an index.
        for (ssize_t count = 1; count > 0 && piece[count - 1] != '!'; sleep_for(25ms, stop))
            count = recv(client.number(), piece, sizeof piece, 0);
        ::send(client.number(), "HTTP/1.1 204 No Content\r\n\r\n", 27, MSG_NOSIGNAL);
    });
    const http::Request upload{.method = "POST",
                               .url = "http://127.0.0.1:" + std::to_string(port_of(listener)),
                               .body = std::string((4 << 20) - 1, 'x') + "!",
                               .idle_limit = 1s};
    EXPECT_EQ(failure_of(upload), "");
}

// Larger ones get lost on some lines, and nobody says so.
TEST_F(WebTest, SendsAndAsksForPacketsThatEveryLineCarries) {
    for (const IpVersion version : {IpVersion::v4, IpVersion::v6}) {
        const Descriptor listener = listen_on_loopback(0, version);
        int segment = 0; // the largest that the server may send
        const std::jthread server([&](std::stop_token stop) {
            wait_readable(listener.number(), stop);
            const Descriptor client(accept4(listener.number(), nullptr, nullptr, SOCK_CLOEXEC));
            socklen_t size = sizeof segment;
            // On a connected socket this tells how much may go into one packet, which is bounded
            // by what the client announced when it connected.
            getsockopt(client.number(), IPPROTO_TCP, TCP_MAXSEG, &segment, &size);
            ::send(client.number(), "HTTP/1.1 204 No Content\r\n\r\n", 27, MSG_NOSIGNAL);
        });
        const std::string host = version == IpVersion::v4 ? "127.0.0.1" : "[::1]";
        EXPECT_EQ(failure_of({.url = "http://" + host + ":" + std::to_string(port_of(listener))}), "");
        // The server writes segment before it answers, so the value is there once the request has
        // succeeded. Loopback itself would carry far larger packets, so a value this low comes
        // from the client's side.
        EXPECT_GT(segment, 1000) << host;
        EXPECT_LE(segment, 1220) << host;
    }
}

TEST_F(WebTest, ReadsALargeAnswerOnlyAsFastAsItsCaller) {
    std::string body(32 << 20, 'x');
    // Marks each thousandth byte with a changing value, so that a piece lost or out of place is
    // noticed; in a body of nothing but 'x' it would not be.
    for (std::size_t i = 0; i < body.size(); i += 1000) body[i] = static_cast<char>(i / 1000);
    internet.answer("a.example.net", "/", PretendedAnswer{.body = body});
    // Compared inside EXPECT_TRUE so that a failure doesn't print 32 mebibytes.
    EXPECT_TRUE(get("https://a.example.net/").text() == body);
    // The caller allows one mebibyte, and a larger body is a failure rather than a shortened text.
    EXPECT_THROW(get("https://a.example.net/").text(1 << 20), http::Failure);

    http::Response unread = get("https://a.example.net/");
    // Enough time for a client that reads ahead to fetch the whole body. After the line is cut,
    // only what was already held can still be read.
    std::this_thread::sleep_for(200ms);
    internet.unplug();
    EXPECT_THROW(unread.text(), http::Failure) << "it was in memory";
}

TEST_F(WebTest, UnpacksWhatWasCompressedForTheWay) {
    const char* packed = "1f8b08000000000002ff2bcec82f2a5148cb2f5228c94855284fac0400da03177d11000000";
    internet.answer("a.example.net", "/", [&](const PretendedRequest& request) {
        // Checked for both addresses below, so compression is asked for over plain http as well as
        // over https.
        EXPECT_NE(request.header("accept-encoding").find("gzip"), std::string::npos);
        return PretendedAnswer{.headers = {{"Content-Encoding", "gzip"}}, .body = from_hex(packed).value()};
    });
    EXPECT_EQ(get("https://a.example.net/").text(), "short for the way");
    EXPECT_EQ(get("http://a.example.net/").text(), "short for the way");
}

TEST_F(WebTest, UnpacksNoMoreThanAnAnswerMayHold) {
    const std::string zeros = // a hundred megabytes
        "cfffff7f002400e2b14072effff9ffff0f8004401c1680eefd3fffffff01900088c302d0bdffe7ffff3f001200715800baf7"
        "fffcffff074002200e0b40f7fe9fffffff004800c46101e8deffe7ffff0f000980382c00ddfb1f";
    internet.answer(
        "a.example.net", "/large",
        PretendedAnswer{.headers = {{"Content-Encoding", "br"}}, .body = from_hex(zeros).value()});
    char first = 0;
    http::Response large = get("https://a.example.net/large");
    // Asks for a single byte and still fails, so the bound applies to what is unpacked and held,
    // not to what the caller takes. A bound on the bytes received would not help with a body this
    // small.
    EXPECT_THROW(large.read(&first, 1), http::Failure) << "all was held";

    // Of several encodings, only the last one's output can be counted.
    internet.answer("a.example.net", "/list",
                    PretendedAnswer{.headers = {{"Content-Encoding", "gzip, GZIP"}}});
    internet.answer("a.example.net", "/lines",
                    PretendedAnswer{.headers = {{"Content-Encoding", "br"}, {"content-encoding", "gzip"}}});
    // Both ways of naming two encodings are refused: a list in one header, in whatever case, and
    // two headers of the same name.
    for (const std::string path : {"list", "lines"})
        EXPECT_EQ(failure_of({.url = "https://a.example.net/" + path}),
                  "the answer is compressed more than once");
}

TEST_F(WebTest, TalksOnlyToServersThatItTrusts) {
    Environment environment = internet.environment();
    // The variable names the certificates to trust. Without it the pretended servers are
    // strangers.
    environment.variables.erase("SSL_CERT_FILE");
    http::Web distrusting(environment, clock, log, pause_file);
    EXPECT_THROW(distrusting.send_guarded_request({}, {.url = "https://a.example.net/"}), http::Failure);
    // The connection is given up before the request is sent, so no header or body has reached the
    // stranger.
    EXPECT_TRUE(internet.requests().empty());
}

TEST_F(WebTest, ServesManyThreadsAtOnce) {
    for (const char* host : {"a.example.net", "b.example.net", "c.example.net"}) {
        internet.answer(host, "/*", [](const PretendedRequest& request) {
            // The answer repeats the address, so one that was handed to the wrong thread would be
            // noticed.
            return PretendedAnswer{.body = request.host + request.path};
        });
    }
    // Up to 48 of the 600 requests run at once. Each address occurs only once, so none meets an
    // equal request under way, and a caller that finds its host full waits.
    run_parallel(600, 48, {}, [&](std::size_t i, std::stop_token stop) {
        // The remainder picks the host: 4 gives "b.example.net/4". Each host gets 200 requests,
        // below the 1000 a minute that it may have.
        const std::string address =
            std::string(1, static_cast<char>('a' + i % 3)) + ".example.net/" + std::to_string(i);
        const http::Request request{.method = i % 7 == 0 ? "POST" : "GET", .url = "https://" + address};
        http::Response response = web.send_guarded_request({}, request, stop, http::Admission::awaited);
        // Every fifth answer is destroyed with its body still coming in, which must not disturb
        // the requests of the other threads.
        if (i % 5 == 0) return; // and drops the answer unread
        EXPECT_EQ(response.text(), address);
    });
}

} // namespace
