// The internet as tests need it: an HTTPS server on the loopback that answers for any host, behind a small
// CONNECT proxy. The launcher reaches it like every program does, by HTTPS_PROXY and SSL_CERT_FILE, and uses
// the services' real addresses.
//
//     PretendedInternet internet;
//     internet.answer("meta.example.net", "/versions", [](const PretendedRequest&) {
//         return PretendedAnswer{.body = R"({"versions":[]})"};
//     });
//     Web web(internet.environment(), ...);
#pragma once

#include "core/environment.h"

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct PretendedRequest {
    std::string method;
    std::string host;                                // in lower case, without its port
    std::string path;                                // with its query: "/search?q=x"
    std::multimap<std::string, std::string> headers; // names in lower case
    std::string body;

    /// Empty when there is none.
    std::string header(std::string_view name_in_lower_case) const;
    /// A value of the query or of a form in the body, decoded.
    std::string parameter(std::string_view name) const;
};

struct PretendedAnswer {
    int status = 200;
    std::multimap<std::string, std::string> headers = {};
    std::string body = {};
    std::string type = "application/json";
    int delay_milliseconds = 0;    // before the answer starts
    std::size_t cut_off_after = 0; // closes the connection after so many bytes of the body; 0: sends it whole
};

class PretendedInternet {
public:
    using Handler = std::function<PretendedAnswer(const PretendedRequest&)>;

    PretendedInternet();
    ~PretendedInternet();

    /// Answers for the path with whatever query; a path that ends with "*" covers all that begin so. The last
    /// handler given for a request answers it. What nobody answers gets a 404 and fails the test. A handler
    /// that uses somebody's state is given through a PretendedService.
    void answer(const std::string& host, const std::string& path, Handler handler);
    void answer(const std::string& host, const std::string& path, PretendedAnswer answer);

    /// Every request that came, in order.
    std::vector<PretendedRequest> requests() const;
    std::vector<PretendedRequest> requests(std::string_view host, std::string_view path = "*") const;
    void forget_requests();

    /// The connections that were made to a host: shared ones count once.
    std::size_t connections(std::string_view host) const;

    /// From now on this host answers every request with this status, whoever answers for it otherwise. There
    /// is one such host at a time, or none ("").
    void break_down(const std::string& host, int status);
    /// From now on no connection is made, as without a network.
    void unplug(bool unplugged = true);

    /// HTTPS_PROXY, HTTP_PROXY, NO_PROXY and SSL_CERT_FILE, added to these variables.
    Environment environment(Environment base = {}) const;

private:
    struct Servers;
    std::unique_ptr<Servers> servers_;
};

/// For handlers that use what goes before the internet does: a stand-in's members, a test's variables. A
/// request may still be on its way when its sender has given up. Declare this after what the handlers use:
/// when it goes it waits for those that run, and what they would have answered gets a 503 from then on.
class PretendedService {
public:
    explicit PretendedService(PretendedInternet& internet);
    PretendedService(const PretendedService&) = delete;
    ~PretendedService();

    /// Like the internet's.
    void answer(const std::string& host, const std::string& path, PretendedInternet::Handler handler);

private:
    struct Door;
    PretendedInternet& internet_;
    std::shared_ptr<Door> door_;
};
