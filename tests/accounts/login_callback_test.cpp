/*
 * Checks the small HTTP server on the loopback address that receives the browser's redirect after
 * a sign-in. One test gives whole request texts to the parser, which compares them with the
 * expected port and state. The others run the server on its own thread and talk to it through real
 * connections: wrong requests are answered and waiting goes on, until a code, a denial or the time
 * limit ends it.
 */
#include "accounts/login_callback.h"

#include "core/error.h"
#include "core/loopback.h"
#include "profiles/profile_fixture.h"
#include "stand_ins/pretended_browser.h"

#include <future>

using namespace std::chrono_literals;

namespace {

using Kind = CallbackOutcome::Kind;

class LoginCallbackTest : public testing::Test {
protected:
    // The order of these members matters, because the listener and the address are both made from
    // the port.
    const std::uint16_t port = free_port();
    // Listens from construction on, so a browser can connect before the server's thread has
    // started. Successive calls of serve share it.
    const Descriptor listener = listen_on_loopback(port);
    const std::string address = "http://127.0.0.1:" + std::to_string(port) + "/";

    // Folds the three endings into one string: the error's text, the code, or "too late" when the
    // server returns nothing. After an error the code is still empty, so the sum is never a
    // mixture.
    std::future<std::string> serve(std::chrono::milliseconds limit = 20s) {
        return std::async(std::launch::async, [this, limit] {
            std::string code;
            const std::string error = error_of([&] {
                code = serve_login_callback(std::span(&listener, 1), port, "xyz", limit, {})
                           .value_or("too late");
            });
            return error + code;
        });
    }
};

// The default Host carries port 42069, which must match the port given to the parser in the test
// below.
std::string request(const std::string& target, const std::string& headers = "Host: 127.0.0.1:42069\r\n",
                    const std::string& rest = " HTTP/1.1") {
    return "GET " + target + rest + "\r\n" + headers + "\r\n";
}

} // namespace

TEST(LoginCallback, TakesOneExactRequest) {
    const std::string good = "/?code=abc&state=xyz";
    const CallbackOutcome code = {Kind::code, "abc"}, denied = {Kind::denied, ""}, invalid = {};
    // Code and state are percent-decoded before use: a%62%63 gives abc. A code may have 4096
    // characters but not 4097, and a parameter that comes twice spoils the request even if nobody
    // needs it. The header name may be in either case, yet the host's value may not: HOST passes,
    // LOCALHOST doesn't.
    const std::pair<std::string, CallbackOutcome> cases[] = {
        {request(good), code},
        {request(good, "HOST:localhost:42069 \r\nCookie: a=b\r\n"), code},
        {request("/?code=a%62%63&state=x%79z&scope"), code},
        {request("/?state=xyz&error=access_denied"), denied},
        {request("/?code=" + std::string(4096, 'c') + "&state=xyz"), {Kind::code, std::string(4096, 'c')}},
        {request("/?code=" + std::string(4097, 'c') + "&state=xyz"), invalid},
        {request("/?code=&state=xyz"), invalid},
        {request("/?state=xyz"), invalid},
        {request("/?code=abc"), invalid},
        {request("/?code=abc&state=XYZ"), invalid},
        {request(good + "&state=xyz"), invalid},
        {request(good + "&other=1&other=2"), invalid},
        {request(good + "&error=x"), invalid},
        {request(good + "#"), invalid},
        {request("/callback?code=abc&state=xyz"), invalid},
        {request(good, "Host: LOCALHOST:42069\r\n"), invalid},
        {request(good, "Host: 127.0.0.1:42068\r\n"), invalid},
        {request(good, "Host: evil.example:42069\r\n"), invalid},
        {request(good, ""), invalid},
        {request(good, "Host: 127.0.0.1:42069\r\nhost: 127.0.0.1:42069\r\n"), invalid},
        {request(good, "Host: 127.0.0.1:42069\r\n", " HTTP/1.0"), invalid},
        {request(good, "Host: 127.0.0.1:42069\r\n", ""), invalid},
        {"POST" + request(good).substr(3), invalid},
        {request(good) + "more", invalid},
        {request(good, "Host: 127.0.0.1:42069\r\nCookie: " + std::string(32'000, 'c') + "\r\n"), code},
        {request(good, "Host: 127.0.0.1:42069\r\nCookie: " + std::string(32'768, 'c') + "\r\n"), invalid},
        {"\r\n\r\n", invalid},
        {"", invalid},
    };
    for (const auto& [text, outcome] : cases) {
        // Some requests are over 32,000 characters long, so a failure shows just the beginning.
        EXPECT_EQ(parse_callback_request(text, 42069, "xyz"), outcome) << text.substr(0, 200);
    }
}

TEST_F(LoginCallbackTest, AnswersUntilTheCodeComes) {
    std::future<std::string> code = serve();
    // A foreign state gets a 400 but doesn't end the wait, otherwise a stray request could use up
    // the sign-in.
    EXPECT_TRUE(browse(address + "?code=abc&state=other").starts_with("HTTP/1.1 400 Bad Request\r\n"));
    EXPECT_EQ(browse(address + "?code=abc&state=xyz"),
              "HTTP/1.1 200 OK\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Length: 66\r\n"
              "Cache-Control: no-store\r\nReferrer-Policy: no-referrer\r\n"
              "Content-Security-Policy: default-src 'none'\r\nConnection: close\r\n\r\n"
              "Anmeldung empfangen. Du kannst zum Torvane Launcher zurueckkehren.");
    EXPECT_EQ(code.get(), "abc");

    code = serve();
    // A denial is answered in the browser like a success, and reaches the caller as an error.
    EXPECT_TRUE(browse(address + "?error=access_denied&state=xyz").ends_with("zurueckkehren."));
    EXPECT_EQ(code.get(), "Microsoft-Anmeldung abgebrochen.");
    EXPECT_EQ(serve(50ms).get(), "too late");
}

TEST_F(LoginCallbackTest, SilentConnectionsDontHoldItUp) {
    std::future<std::string> code = serve();
    connect_to(port); // gone again at once
    const Descriptor half = connect_to(port);
    // Stays open without the blank line that would complete the request.
    write_all(half.number(), "GET /?code=abc");
    std::vector<Descriptor> silent;
    for (int i = 0; i < 50; ++i) silent.push_back(connect_to(port));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(browse(address).starts_with("HTTP/1.1 400"));
    browse(address + "?code=abc&state=xyz");
    // The server may wait 20 seconds in all, so staying below one second shows that it doesn't
    // serve the connections one after the other.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
    EXPECT_EQ(code.get(), "abc");
    // The unfinished request is closed without a single byte of answer.
    EXPECT_EQ(read_to_end(half), "");
}
