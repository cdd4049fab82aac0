#include "stand_ins/pretended_internet.h"

#include "core/tasks/tasks.h"
#include "core/text/text.h"
#include "stand_ins/served_connection.h"
#include "stand_ins/temporary_folder.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <fstream>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <stdexcept>
#include <stop_token>
#include <thread>

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

bool covers(std::string_view pattern, std::string_view path) {
    path = path.substr(0, path.find('?'));
    if (!pattern.ends_with('*')) return path == pattern;
    return path.starts_with(pattern.substr(0, pattern.size() - 1));
}

/// These services answer nobody who doesn't say what he is.
bool wants_user_agent(std::string_view host) {
    return is_one_of(host, "api.adoptium.net", "meta.quiltmc.org");
}

std::string_view part_after(std::string_view text, char separator) {
    std::size_t found = text.find(separator);
    return found == text.npos ? "" : text.substr(found + 1);
}

/// A socket bound to this port of the loopback; 0 takes a free one.
int bind_to_loopback(in_port_t& port) {
    int made = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int on = 1;
    setsockopt(made, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    socklen_t size = sizeof address;
    if (bind(made, reinterpret_cast<sockaddr*>(&address), size) != 0 ||
        getsockname(made, reinterpret_cast<sockaddr*>(&address), &size) != 0) {
        throw std::runtime_error("no port for the pretended internet");
    }
    port = ntohs(address.sin_port);
    return made;
}

} // namespace

struct PretendedInternet::Servers {
    struct Route {
        std::string host, path;
        std::shared_ptr<const Handler> handler;
    };

    Servers();
    ~Servers();

    void plug_in();
    void unplug();
    void accept_connections(std::stop_token unplugged);
    void serve(int socket, std::stop_token unplugged);
    void count_connection(const std::string& host);
    PretendedAnswer answer_to(const PretendedRequest& request);

    TemporaryFolder folder;
    in_port_t port = 0;
    int port_holder; // keeps the port ours while nobody listens on it

    std::mutex plug_mutex; // guards the listener, its thread and whether there are any
    bool plugged_in = false, closing = false;
    int listener = -1;
    std::thread accepting;
    std::stop_source unplugging;

    std::mutex mutex; // guards what was answered and what came
    std::vector<Route> routes;
    std::string broken_host;
    int broken_status = 0;
    std::vector<PretendedRequest> requests;
    std::map<std::string, std::size_t, std::less<>> connections;

    Tasks serving;
};

PretendedInternet::Servers::Servers() : port_holder(bind_to_loopback(port)) {
    std::ofstream(folder / "authority.pem") << PretendedAuthority::of_process().certificate();
    plug_in();
}

PretendedInternet::Servers::~Servers() {
    {
        std::lock_guard lock(plug_mutex);
        closing = true; // a handler that still runs may be about to plug it in again
    }
    unplug();
    serving.stop();
    close(port_holder);
}

void PretendedInternet::Servers::plug_in() {
    std::lock_guard lock(plug_mutex);
    if (plugged_in || closing) return;
    listener = bind_to_loopback(port);
    if (listen(listener, SOMAXCONN) != 0) throw std::runtime_error("the pretended internet can't listen");
    unplugging = std::stop_source();
    accepting = std::thread([this, unplugged = unplugging.get_token()] { accept_connections(unplugged); });
    plugged_in = true;
}

void PretendedInternet::Servers::unplug() {
    std::lock_guard lock(plug_mutex);
    if (!plugged_in) return;
    unplugging.request_stop(); // cuts the connections
    shutdown(listener, SHUT_RDWR);
    accepting.join();
    close(listener);
    plugged_in = false;
}

void PretendedInternet::Servers::accept_connections(std::stop_token unplugged) {
    while (true) {
        int socket = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (socket >= 0) {
            serving.start([this, socket, unplugged](std::stop_token) { serve(socket, unplugged); });
        } else if (unplugged.stop_requested()) {
            return;
        } else {
            std::this_thread::sleep_for(std::chrono::milliseconds(1)); // too many open files, for now
        }
    }
}

void PretendedInternet::Servers::serve(int socket, std::stop_token unplugged) {
    // A client that is gone shows in the result of a write.
    sigset_t broken_pipe;
    sigemptyset(&broken_pipe);
    sigaddset(&broken_pipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &broken_pipe, nullptr);

    ServedConnection connection(socket);
    std::stop_callback cut(unplugged, [&] { connection.cut(); });
    std::string tunnel_host;
    std::set<std::string> plain_hosts;
    while (auto request = connection.read_request()) {
        std::string& target = request->path;
        if (request->method == "CONNECT") { // example.net:443
            tunnel_host = to_lower_ascii(target.substr(0, target.rfind(':')));
            count_connection(tunnel_host);
            if (!connection.write("HTTP/1.1 200 \r\n\r\n") || !connection.start_tls(tunnel_host)) return;
            continue;
        }
        request->host = tunnel_host;
        if (tunnel_host.empty()) { // http://example.net:80/path
            std::size_t host = std::min(target.find("//") + 2, target.size());
            std::size_t path = std::min(target.find('/', host), target.size());
            std::string_view authority = std::string_view(target).substr(host, path - host);
            request->host = to_lower_ascii(authority.substr(0, authority.rfind(':')));
            target.erase(0, path);
            if (plain_hosts.insert(request->host).second) count_connection(request->host);
        }
        PretendedAnswer answer = answer_to(*request);
        if (answer.delay_milliseconds > 0 &&
            !sleep_for(std::chrono::milliseconds(answer.delay_milliseconds), unplugged)) {
            return;
        }
        if (!connection.write_answer(answer, request->method != "HEAD")) return;
    }
}

void PretendedInternet::Servers::count_connection(const std::string& host) {
    std::lock_guard lock(mutex);
    ++connections[host];
}

PretendedAnswer PretendedInternet::Servers::answer_to(const PretendedRequest& request) {
    std::shared_ptr<const Handler> handler;
    {
        std::lock_guard lock(mutex);
        requests.push_back(request);
        if (request.host == broken_host) return {.status = broken_status};
        if (wants_user_agent(request.host) && request.header("user-agent").empty()) return {.status = 403};
        auto route = std::find_if(routes.rbegin(), routes.rend(), [&](const Route& candidate) {
            return candidate.host == request.host && covers(candidate.path, request.path);
        });
        if (route != routes.rend()) handler = route->handler;
    }
    std::string name = request.method + " " + request.host + request.path;
    if (!handler) {
        ADD_FAILURE() << "nobody answers " << name;
        return {.status = 404};
    }
    try {
        return (*handler)(request);
    } catch (const std::exception& error) {
        ADD_FAILURE() << "the answer to " << name << " failed: " << error.what();
        return {.status = 500};
    }
}

std::string PretendedRequest::header(std::string_view name_in_lower_case) const {
    auto found = headers.find(std::string(name_in_lower_case));
    return found == headers.end() ? "" : found->second;
}

std::string PretendedRequest::parameter(std::string_view name) const {
    bool has_form = header("content-type").starts_with("application/x-www-form-urlencoded");
    for (std::string_view pairs :
         {part_after(path, '?'), has_form ? std::string_view(body) : std::string_view()}) {
        for (std::string_view pair : split(pairs, '&')) {
            if (percent_decode(pair.substr(0, pair.find('=')), true) == name) {
                return percent_decode(part_after(pair, '='), true);
            }
        }
    }
    return "";
}

PretendedInternet::PretendedInternet() : servers_(std::make_unique<Servers>()) {
    // Every profile with a loader asks for these, whatever its test is about.
    answer("content.torvane.example", "/api/mandatory-mods", PretendedAnswer{.body = R"({"mods":[]})"});
}

PretendedInternet::~PretendedInternet() = default;

void PretendedInternet::answer(const std::string& host, const std::string& path, Handler handler) {
    std::lock_guard lock(servers_->mutex);
    servers_->routes.push_back({host, path, std::make_shared<const Handler>(std::move(handler))});
}

void PretendedInternet::answer(const std::string& host, const std::string& path, PretendedAnswer answer) {
    this->answer(host, path, [answer = std::move(answer)](const PretendedRequest&) { return answer; });
}

std::vector<PretendedRequest> PretendedInternet::requests() const {
    std::lock_guard lock(servers_->mutex);
    return servers_->requests;
}

std::vector<PretendedRequest> PretendedInternet::requests(std::string_view host,
                                                          std::string_view path) const {
    std::vector<PretendedRequest> chosen = requests();
    std::erase_if(chosen, [&](const PretendedRequest& request) {
        return request.host != host || !covers(path, request.path);
    });
    return chosen;
}

void PretendedInternet::forget_requests() {
    std::lock_guard lock(servers_->mutex);
    servers_->requests.clear();
}

std::size_t PretendedInternet::connections(std::string_view host) const {
    std::lock_guard lock(servers_->mutex);
    auto found = servers_->connections.find(host);
    return found == servers_->connections.end() ? 0 : found->second;
}

void PretendedInternet::break_down(const std::string& host, int status) {
    std::lock_guard lock(servers_->mutex);
    servers_->broken_host = host;
    servers_->broken_status = status;
}

void PretendedInternet::unplug(bool unplugged) {
    if (unplugged)
        servers_->unplug();
    else
        servers_->plug_in();
}

Environment PretendedInternet::environment(Environment base) const {
    std::string proxy = "http://127.0.0.1:" + std::to_string(servers_->port);
    base.variables["HTTPS_PROXY"] = base.variables["HTTP_PROXY"] = proxy;
    base.variables["NO_PROXY"] = "localhost,127.0.0.1,::1";
    base.variables["SSL_CERT_FILE"] = (servers_->folder / "authority.pem").string();
    return base;
}

struct PretendedService::Door {
    std::atomic<bool> open = true;
    std::shared_mutex inside; // shared by the handlers that run
};

PretendedService::PretendedService(PretendedInternet& internet)
    : internet_(internet), door_(std::make_shared<Door>()) {}

PretendedService::~PretendedService() {
    door_->open = false;
    const std::unique_lock all_have_left(door_->inside);
}

void PretendedService::answer(const std::string& host, const std::string& path,
                              PretendedInternet::Handler handler) {
    internet_.answer(host, path,
                     [door = door_, handler = std::move(handler)](const PretendedRequest& request) {
                         const std::shared_lock inside(door->inside);
                         return door->open ? handler(request) : PretendedAnswer{.status = 503};
                     });
}
