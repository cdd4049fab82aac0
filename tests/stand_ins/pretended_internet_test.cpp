/*
 * Sends libcurl requests through the proxy of a PretendedInternet, then compares what the client
 * received with what the internet recorded. Answers are registered by host and path, either as a
 * fixed PretendedAnswer or as a handler that sees the request. A Client takes the proxy, its
 * exceptions and the certificate file from the internet's environment and keeps its connections
 * between requests, which is what gives the connection counts their meaning. Tests with several
 * threads wait until a request is recorded or a handler is entered before they unplug or end
 * anything, so they don't depend on lucky timing.
 */
#include "stand_ins/pretended_internet.h"

#include <atomic>
#include <chrono>
#include <thread>

#include <curl/curl.h>
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>

namespace {

// Transport and HTTP outcome are kept apart: an answer that is cut off has status 200 and an error
// in `result`. The status stays 0 when no response came.
struct Got {
    CURLcode result = CURLE_OK;
    long status = 0;
    std::string body;
};

/// One client with its own connections.
class Client {
public:
    // The environment is taken once, so later requests don't ask the internet object, which one
    // test ends before its client.
    explicit Client(const PretendedInternet& internet) : environment_(internet.environment()) {}
    // A copy would clean up the same handle and list a second time. This also leaves no move
    // constructor.
    Client(const Client&) = delete;
    ~Client() {
        // The handle goes first, as it may still point to the header list.
        curl_easy_cleanup(curl_);
        curl_slist_free_all(chunked_);
    }

    // Has an effect only on requests with a form.
    bool sends_chunks = false;

    Got get(const std::string& url) { return send(url, nullptr); }

    // Without a form this is a GET, or a HEAD if `head` is set; with one it is a POST. It blocks
    // until the transfer ends.
    Got send(const std::string& url, const std::string* form, bool head = false) {
        Got got;
        // Otherwise the form of the last request would turn the next GET into a POST.
        curl_easy_reset(curl_); // keeps the connections
        curl_easy_setopt(curl_, CURLOPT_URL, url.c_str());
        // Set explicitly, the proxy serves http addresses as well as https ones. curl copies
        // string options, so the strings need to live only for the call.
        curl_easy_setopt(curl_, CURLOPT_PROXY, environment_.get("HTTPS_PROXY").c_str());
        curl_easy_setopt(curl_, CURLOPT_NOPROXY, environment_.get("NO_PROXY").c_str());
        curl_easy_setopt(curl_, CURLOPT_CAINFO, environment_.get("SSL_CERT_FILE").c_str());
        // Clients run on many threads at once, where curl's use of signals for timeouts would
        // disturb the process.
        curl_easy_setopt(curl_, CURLOPT_NOSIGNAL, 1L);
        // A busy machine may take its time, as long as something comes.
        curl_easy_setopt(curl_, CURLOPT_LOW_SPEED_LIMIT, 1L);
        // More than the 15-second delay that some tests set, so a failure there comes from the
        // unplugging and not from this limit.
        curl_easy_setopt(curl_, CURLOPT_LOW_SPEED_TIME, 20L);
        curl_easy_setopt(curl_, CURLOPT_NOBODY, head ? 1L : 0L);
        curl_easy_setopt(curl_, CURLOPT_WRITEDATA, &got.body);
        // The plus turns the lambda into a plain function pointer, which a variadic function
        // needs. curl passes 1 as the unnamed size, and takes any return value but the full count
        // for an error.
        curl_easy_setopt(
            curl_, CURLOPT_WRITEFUNCTION, +[](char* data, std::size_t, std::size_t size, void* into) {
                static_cast<std::string*>(into)->append(data, size);
                return size;
            });
        if (form != nullptr) {
            // With an explicit size, null bytes don't end the body. curl doesn't copy the data, so
            // `form` must live until the transfer is over.
            curl_easy_setopt(curl_, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(form->size()));
            curl_easy_setopt(curl_, CURLOPT_POSTFIELDS, form->data());
            if (sends_chunks) curl_easy_setopt(curl_, CURLOPT_HTTPHEADER, chunked_);
        }
        got.result = curl_easy_perform(curl_);
        curl_easy_getinfo(curl_, CURLINFO_RESPONSE_CODE, &got.status);
        return got;
    }

private:
    Environment environment_;
    CURL* curl_ = curl_easy_init();
    curl_slist* chunked_ = curl_slist_append(nullptr, "Transfer-Encoding: chunked");
};

PretendedAnswer text(std::string body) { return {.body = std::move(body), .type = "text/plain"}; }

} // namespace

TEST(PretendedInternet, AnswersForEveryHostAndRemembersWhatCame) {
    PretendedInternet internet;
    internet.answer("meta.example.net", "/versions", text("versions"));
    internet.answer("files.example.org", "/*", text("any file"));
    internet.answer("files.example.org", "/new/*", text("new file"));
    internet.answer("203.0.113.7", "/", text("by address"));

    Client client(internet);
    EXPECT_EQ(client.get("https://meta.example.net/versions?page=2").body, "versions");
    EXPECT_EQ(client.get("https://files.example.org/old/a.jar").body, "any file");
    // Neither port nor scheme matters for finding the answer, and the recorded host has no port.
    // Both patterns fit this path; the narrower one wins.
    EXPECT_EQ(client.get("https://files.example.org:8443/new/b.jar").body, "new file");
    EXPECT_EQ(client.get("http://files.example.org/new/c.jar").body, "new file");
    EXPECT_EQ(client.get("https://203.0.113.7/").body, "by address");
    EXPECT_EQ(client.get("https://meta.example.net/versions").body, "versions");

    std::string came;
    for (const PretendedRequest& request : internet.requests()) came += request.host + request.path + "\n";
    EXPECT_EQ(came, "meta.example.net/versions?page=2\nfiles.example.org/old/a.jar\n"
                    "files.example.org/new/b.jar\nfiles.example.org/new/c.jar\n"
                    "203.0.113.7/\nmeta.example.net/versions\n");
    EXPECT_EQ(internet.requests("files.example.org", "/new/*").size(), 2u);
    // The first and the last request share a connection, because one client made both.
    EXPECT_EQ(internet.connections("meta.example.net"), 1u);
    // Three origins: https on its usual port, https on port 8443, and plain http.
    EXPECT_EQ(internet.connections("files.example.org"), 3u);
}

TEST(PretendedInternet, ReadsQueriesAndForms) {
    PretendedInternet internet;
    internet.answer("login.example.net", "/token", [](const PretendedRequest& request) {
        return text(request.method + "|" + request.parameter("scope") + "|" + request.parameter("code") +
                    "|" + request.parameter("none"));
    });
    Client client(internet);
    // Decodes to `a&b=ä c`: escaped separators must not split the value, and a plus is a space.
    // The scope comes from the query instead, and a missing parameter reads as empty.
    std::string form = "grant=x&code=a%26b%3D%C3%A4+c";
    EXPECT_EQ(client.send("https://login.example.net/token?scope=one%20two", &form).body,
              "POST|one two|a&b=ä c|");
}

TEST(PretendedInternet, CarriesLargeBodiesBothWays) {
    PretendedInternet internet;
    internet.answer("files.example.net", "/echo",
                    [](const PretendedRequest& request) { return text(request.body); });
    std::string large(50'000'000, 'x');
    // Marks every 997th byte with a changing letter (a, i, q, b and so on), so that a lost or
    // swapped block shows, which equal bytes would hide.
    for (std::size_t i = 0; i < large.size(); i += 997) large[i] = static_cast<char>('a' + i % 23);
    Client client(internet);
    for (bool in_chunks : {false, true}) {
        client.sends_chunks = in_chunks;
        // EXPECT_TRUE, because EXPECT_EQ would print both 50 MB strings on a failure.
        EXPECT_TRUE(client.send("https://files.example.net/echo", &large).body == large);
        EXPECT_EQ(internet.requests().back().header("transfer-encoding"), in_chunks ? "chunked" : "");
    }
}

TEST(PretendedInternet, SendsNoBodyWhereNoneBelongs) {
    PretendedInternet internet;
    internet.answer("a.example.net", "/file", text("content"));
    internet.answer("a.example.net", "/gone", PretendedAnswer{.status = 204, .body = "never sent"});
    Client client(internet);
    EXPECT_EQ(client.send("https://a.example.net/file", nullptr, true).body, "");
    EXPECT_EQ(client.get("https://a.example.net/gone").status, 204);
    EXPECT_EQ(client.get("https://a.example.net/file").body, "content");
    // If the 204 had carried its body, those bytes would stand before the next answer on the same
    // connection. One connection for three requests shows that nothing was left over.
    EXPECT_EQ(internet.connections("a.example.net"), 1u);
}

TEST(PretendedInternet, CutsAnAnswerOff) {
    PretendedInternet internet;
    internet.answer("a.example.net", "/file",
                    PretendedAnswer{.body = std::string(100'000, 'x'), .cut_off_after = 70'000});
    for (std::string scheme : {"https", "http"}) {
        Got got = Client(internet).get(scheme + "://a.example.net/file");
        // The status and exactly 70,000 of the 100,000 bytes arrive, yet curl must report an
        // error, so that a part can't pass for the whole.
        EXPECT_EQ(got.status, 200);
        EXPECT_NE(got.result, CURLE_OK);
        EXPECT_EQ(got.body.size(), 70'000u);
    }
}

TEST(PretendedInternet, IsUnpluggedAndPluggedInAgain) {
    PretendedInternet internet;
    internet.answer("a.example.net", "/", text("here"));
    internet.answer("a.example.net", "/slow", PretendedAnswer{.delay_milliseconds = 15'000});
    internet.answer("a.example.net", "/last", [&](const PretendedRequest&) {
        // Runs on the handler's own thread, so waiting here for all handlers to end would block
        // forever.
        internet.unplug();
        return text("never arrives");
    });
    Client client(internet);
    EXPECT_EQ(client.get("https://a.example.net/").body, "here");

    std::thread unplugging([&] {
        while (internet.requests("a.example.net", "/slow").empty()) std::this_thread::yield();
        internet.unplug();
    });
    EXPECT_NE(client.get("https://a.example.net/slow").result, CURLE_OK);
    // Joined before the next request, which must find the internet fully unplugged.
    unplugging.join();
    EXPECT_EQ(client.get("https://a.example.net/").result, CURLE_COULDNT_CONNECT);

    // Plugs it in again; the answers registered before still hold.
    internet.unplug(false);
    EXPECT_EQ(client.get("https://a.example.net/").body, "here");
    EXPECT_NE(client.get("https://a.example.net/last").result, CURLE_OK);
    internet.unplug(); // waits for the one that has cut the answer off
    EXPECT_EQ(client.get("https://a.example.net/").result, CURLE_COULDNT_CONNECT);
}

TEST(PretendedInternet, AnswersSideBySide) {
    PretendedInternet internet;
    constexpr int clients = 200;
    std::atomic<int> waiting = 0;
    internet.answer("a.example.net", "/meet", [&](const PretendedRequest&) {
        // With fewer than 200 handlers at work at once, the count would never be reached.
        ++waiting; // nobody is answered before all have asked
        while (waiting < clients) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return text("met");
    });
    std::atomic<int> met = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < clients; ++i) {
        threads.emplace_back(
            [&] { met += Client(internet).get("https://a.example.net/meet").body == "met"; });
    }
    // Joins the threads, so `met` is final when it is compared.
    threads.clear();
    EXPECT_EQ(met, clients);
}

TEST(PretendedInternet, EndsAtOnceWhileConnectionsAreOpen) {
    auto internet = std::make_unique<PretendedInternet>();
    internet->answer("a.example.net", "/", text("here"));
    internet->answer("a.example.net", "/slow", PretendedAnswer{.delay_milliseconds = 15'000});
    Client idle(*internet);
    EXPECT_EQ(idle.get("https://a.example.net/").body, "here");
    // The client is made in the capture, so the new thread doesn't touch `internet`, which is
    // reset below. It is shared by pointer because a Client can't move with the lambda.
    std::jthread waiting([&, client = std::make_shared<Client>(*internet)] {
        EXPECT_NE(client->get("https://a.example.net/slow").result, CURLE_OK);
    });
    while (internet->requests("a.example.net", "/slow").empty()) std::this_thread::yield();

    auto start = std::chrono::steady_clock::now();
    internet.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}

TEST(PretendedInternet, RunsNoHandlerOfAServiceThatIsGone) {
    PretendedInternet internet;
    std::atomic<int> entered = 0, left = 0;
    // Outlives the service's block, so that the block ends while the request is still under way.
    std::jthread asking;
    {
        PretendedService service(internet);
        service.answer("a.example.net", "/", [&](const PretendedRequest&) {
            ++entered;
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            ++left;
            return text("here");
        });
        asking =
            std::jthread([&] { EXPECT_EQ(Client(internet).get("https://a.example.net/").body, "here"); });
        while (entered == 0) std::this_thread::yield();
    }
    // The service's end has waited for the running handler, whose answer still reaches the client.
    EXPECT_EQ(left, 1);
    // A host whose service is gone gives 503 without failing the test, unlike a request that
    // nobody ever answered.
    EXPECT_EQ(Client(internet).get("https://a.example.net/").status, 503);
    EXPECT_EQ(entered, 1);
}

TEST(PretendedInternet, FailsTheTestWhenNobodyAnswers) {
    PretendedInternet internet;
    Client client(internet);
    Got got;
    // Watches all threads, since the failure may be raised on another one than the test's.
    EXPECT_NONFATAL_FAILURE_ON_ALL_THREADS(got = client.get("https://a.example.net/other?x=1"),
                                           "nobody answers GET a.example.net/other?x=1");
    EXPECT_EQ(got.status, 404);
}
