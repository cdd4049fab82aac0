// Another Wi-Fi, a VPN, a laptop that wakes: open connections lead nowhere, and nobody says so. Over HTTP/2,
// which most services speak, libcurl keeps a connection whose request has failed.
#include "core/http/web.h"
#include "core/loopback.h"
#include "core/process.h"
#include "core/tasks/tasks.h"
#include "stand_ins/pretended_authority.h"
#include "stand_ins/pretended_browser.h"
#include "stand_ins/pretended_internet.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <poll.h>
#include <sys/socket.h>

#include <latch>

using namespace std::chrono_literals;

namespace {

/// Speaks HTTP/2 for the pretended internet.
class Http2Server {
public:
    Http2Server(const PretendedInternet& internet, std::vector<std::string> hosts) : port(free_port()) {
        const std::string proxy = internet.environment().get("HTTPS_PROXY");
        const std::string backend = proxy.substr(proxy.rfind(':') + 1);
        Process::Options options{
            .arguments = {"nghttpx", "--http2-proxy", "--no-ocsp", "--conf=/dev/null",
                          "--frontend=127.0.0.1," + std::to_string(port), "--backend=127.0.0.1," + backend},
            .folder = {},
            .variables = {{"PATH", Environment::of_process().get("PATH") + ":/usr/sbin"}},
            .errors = Process::Stream::nothing};
        const std::string key = folder_ / "key.pem";
        // Each round writes the key file anew, so the hosts have to share one private key;
        // otherwise the certificates of earlier rounds wouldn't fit it.
        for (const std::string& host : hosts) {
            const std::string certificate = folder_ / (host + ".pem");
            write_identity(host, key, certificate);
            options.arguments.push_back("--subcert=" + key + ":" + certificate);
        }
        options.arguments.push_back(key);
        options.arguments.push_back(folder_ / (hosts.front() + ".pem"));
        process_.emplace(options);
        // The port accepts connections only some time after the start, so it is tried about every
        // 10 ms. The loop ends without a connection only if nghttpx has quit, for example because
        // it rejects an argument.
        while (!process_->wait({}, 10ms)) {
            try {
                connect_to(port);
                return;
            } catch (const SystemError&) {
            }
        }
        throw Error("nghttpx didn't start");
    }
    ~Http2Server() {
        // The process has to be gone before folder_, with its key and certificates, is removed.
        process_->kill();
        process_->wait();
    }

    const std::uint16_t port;

private:
    static void write_identity(const std::string& host, const std::string& key,
                               const std::string& certificate) {
        const TlsSession session = PretendedAuthority::of_process().session_for(host);
        // Both files are closed, and so completely written, when this method returns; nghttpx
        // starts only after that.
        const std::unique_ptr<BIO, FreedBy<BIO_free_all>> key_file(BIO_new_file(key.c_str(), "w"));
        const std::unique_ptr<BIO, FreedBy<BIO_free_all>> certificate_file(
            BIO_new_file(certificate.c_str(), "w"));
        PEM_write_bio_PrivateKey(key_file.get(), SSL_get_privatekey(session.get()), nullptr, nullptr, 0,
                                 nullptr, nullptr);
        PEM_write_bio_X509(certificate_file.get(), SSL_get_certificate(session.get()));
    }

    TemporaryFolder folder_;
    std::optional<Process> process_;
};

/// The way to that server: a CONNECT proxy. After a change, what is open swallows everything; new connections
/// work.
class ChangingNetwork {
public:
    explicit ChangingNetwork(std::uint16_t server) : server_(server), listener_(listen_on_loopback(0)) {
        tasks_.start([this](std::stop_token stop) {
            // The comma makes each round wait first and look at the stop request afterwards, so
            // that a stop during the wait leads to no accept.
            while (wait_readable(listener_.number(), stop), !stop.stop_requested()) {
                // Each connection remembers how many changes there had been when it was accepted.
                // One accepted at 0 is dead once change() has made it 1, while one accepted after
                // that remembers 1 and works.
                tasks_.start([this,
                              client = std::make_shared<Descriptor>(
                                  accept4(listener_.number(), nullptr, nullptr, SOCK_CLOEXEC)),
                              changed = changes_.load()](std::stop_token quitting) {
                    ++connections;
                    carry(*client, changed, quitting);
                });
            }
        });
    }

    void change() { ++changes_; }

    Environment environment(Environment base) const {
        // Only the proxy for https is replaced; the rest of base stays as it is.
        base.variables["HTTPS_PROXY"] = "http://127.0.0.1:" + std::to_string(port_of(listener_));
        return base;
    }

    std::atomic<std::size_t> connections = 0;

private:
    void carry(const Descriptor& client, int changes, std::stop_token quitting) {
        std::string head;
        // Read byte by byte, so that nothing behind the empty line is taken: what follows belongs
        // to the TLS connection and has to reach the server. The host named in the head doesn't
        // matter, as there is one server for all.
        for (char c; !head.ends_with("\r\n\r\n"); head += c) {
            if (recv(client.number(), &c, 1, 0) != 1) return;
        }
        send(client.number(), "HTTP/1.1 200 \r\n\r\n", 17, MSG_NOSIGNAL);
        const Descriptor server = connect_to(server_);
        const int ends[] = {client.number(), server.number()};
        while (!quitting.stop_requested()) {
            pollfd ready[] = {{ends[0], POLLIN, 0}, {ends[1], POLLIN, 0}};
            // The connection stays open but is no longer read, so the client sees neither an
            // answer nor an end. Sleeping replaces poll here, which would return at once for data
            // that nobody fetches and keep the loop spinning.
            if (changes_ != changes) {
                std::this_thread::sleep_for(10ms);
                continue;
            }
            // The limit of 10 ms lets a quiet connection notice a change or the end of the test.
            poll(ready, 2, 10);
            for (int i = 0; i < 2; ++i) {
                char piece[16384];
                // Looks at the changes once more, as one may have come during poll; what arrived
                // then is swallowed too.
                if (ready[i].revents == 0 || changes_ != changes) continue;
                const ssize_t count = recv(ends[i], piece, sizeof piece, 0);
                if (count <= 0) return;
                send(ends[1 - i], piece, static_cast<std::size_t>(count), MSG_NOSIGNAL);
            }
        }
    }

    const std::uint16_t server_;
    const Descriptor listener_;
    std::atomic<int> changes_ = 0;
    // Declared last and so destroyed first, before the listener and the counters that its tasks
    // use.
    Tasks tasks_;
};

class ChangedNetworkTest : public testing::Test {
protected:
    /// Leaves as many open connections.
    void get_at_once(const std::string& host, int count) {
        // No request is answered until all have arrived. Otherwise a quick one could finish and
        // leave its connection to the next, and fewer would stay open.
        std::latch all_there(count);
        internet.answer(host, "/at-once/*", [&](const PretendedRequest& request) {
            // nghttpx puts the protocol version that the client spoke into this header.
            EXPECT_TRUE(request.header("via").starts_with("2 ")) << "no HTTP/2";
            all_there.arrive_and_wait();
            return PretendedAnswer{};
        });
        // There have to be as many threads as requests, or the latch would never open.
        run_parallel(static_cast<std::size_t>(count), static_cast<std::size_t>(count), {},
                     [&](std::size_t i, std::stop_token) {
                         get("https://" + host + "/at-once/" + std::to_string(i));
                     });
    }
    int get(const std::string& url, std::chrono::milliseconds time_limit = 30s) {
        http::Response response = web.send_guarded_request({.time_limit = time_limit}, {.url = url});
        response.text(); // so that the connection is kept
        return response.status();
    }

    const std::string service = "api.example.net", sign_in = "api.minecraftservices.com";
    TemporaryFolder folder;
    // The order matters: the server needs the proxy of internet, network needs the port of server,
    // and web needs the environment of network. Destruction goes the other way, so web is gone
    // before what it talks to.
    PretendedInternet internet;
    Http2Server server{internet, {service, sign_in}};
    ChangingNetwork network{server.port};
    Clock clock;
    DiagnosticLog log{folder, clock};
    http::Web web{network.environment(internet.environment()), clock, log, folder / "network-backoff.json"};
};

TEST_F(ChangedNetworkTest, HoldsUpOnlyTheFirstRequest) {
    get_at_once(service, 3);
    get_at_once(sign_in, 2);
    EXPECT_EQ(network.connections, 5u);
    // Slow on purpose: if the second attempt had only what the first left of the 6 seconds, these
    // 2 seconds could be too long for it.
    internet.answer(sign_in, "/", PretendedAnswer{.delay_milliseconds = 2000});
    internet.answer(service, "/", PretendedAnswer{});

    network.change();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(get("https://" + sign_in + "/", 6s), 200) << "the second attempt has its whole time";
    // A new connection from the start would be done after little more than the 2 seconds of delay.
    // Taking 5 shows that a dead one was tried first.
    EXPECT_GE(std::chrono::steady_clock::now() - start, 5s) << "it used a new connection anyway";
    // A changed network isn't the fault of the sign-in service, so no pause may be noted for it.
    EXPECT_EQ(web.longest_auth_host_pause(), std::nullopt);

    const auto next = std::chrono::steady_clock::now();
    // Three dead connections to this host were open as well. That none of them holds up a request
    // shows that the failure above closed them too.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(get("https://" + service + "/"), 200);
    EXPECT_LT(std::chrono::steady_clock::now() - next, 5s);
    // Five from the start, one for the sign-in service and one that the three later requests
    // share.
    EXPECT_EQ(network.connections, 7u) << "new ones are kept";
}

TEST_F(ChangedNetworkTest, AFailureClosesWhatIsKept) {
    get_at_once(service, 3);
    internet.answer(service, "/*", PretendedAnswer{});
    network.change();
    // Too short for another attempt to save the request. It fails, but has to clear away all three
    // old connections, not just its own, for the next one to be quick.
    EXPECT_THROW(get("https://" + service + "/", 300ms), http::TimedOut);
    const auto next = std::chrono::steady_clock::now();
    EXPECT_EQ(get("https://" + service + "/"), 200);
    EXPECT_LT(std::chrono::steady_clock::now() - next, 5s);
}

} // namespace
