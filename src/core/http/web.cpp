/*
 * Carries a request from the caller's settings to an answer whose body is still unread. The
 * client's settings and the request are first merged into one message, then the request guard has
 * to admit it, and then a transfer sends it over the shared connections, once more for each
 * redirect that is followed. How it ended, by a status or a failure, goes back to the guard under
 * the keys by which it was admitted. The client's secret is settled anew for each address, so it
 * has to stay out of the ordinary headers.
 */
#include "core/http/web.h"

#include "core/http/public_address.h"
#include "core/http/request_guard.h"
#include "core/http/transfer.h"
#include "core/launcher_version.h"
#include "core/tasks/asked_together.h"
#include "core/text/text.h"

#include <algorithm>

namespace http {
namespace {

using std::chrono::steady_clock;

// Three redirects are followed, so up to four addresses are asked; a fourth redirect throws.
constexpr int most_redirects = 3;

/// For requests whose caller sets no limit.
constexpr std::chrono::seconds sign_in_time_limit(30), general_time_limit(300);

/// A file may take long but must not stand still.
constexpr std::chrono::seconds idle_limit_of_files(30);

// Header names mean the same in any letter case, so "cookie" has to match "Cookie".
bool names_one_of(const std::string& name, std::initializer_list<std::string_view> names) {
    return std::any_of(names.begin(), names.end(),
                       [&](std::string_view other) { return equal_ignoring_ascii_case(name, other); });
}

// These are dropped when a redirect leaves the origin. Another header that carries a secret has to
// be added here, unless it is sent as the client's HostSecret.
bool holds_secret(const std::string& name) {
    return names_one_of(name,
                        {"Authorization", "Cookie", "Proxy-Authorization", "X-Minecraft-Token", "x-api-key"});
}

// These go together with the body when a redirect turns the request into one without.
bool describes_body(const std::string& name) {
    return names_one_of(name, {"Content-Type", "Content-Length", "Content-Encoding", "Transfer-Encoding"});
}

bool is_for(const HostSecret& secret, const Address& address) {
    return address.scheme == "https" &&
           std::any_of(secret.hosts.begin(), secret.hosts.end(), [&](const std::string& host) {
               // The dot belongs to the comparison: ".example.net" fits "a.example.net", but
               // neither "example.net" nor "badexample.net".
               return host.starts_with('.') ? address.host.ends_with(host) : address.host == host;
           });
}

/// The message has the client's secret exactly when it goes to one of the secret's hosts.
void settle_secret(Message& message, const Client& client) {
    if (!client.secret) return;
    const HostSecret& secret = *client.secret;
    // This runs again after each redirect. Erasing first keeps the header from being doubled, and
    // from staying behind when the new host isn't one of the secret's.
    std::erase_if(message.headers, [&](const auto& header) { return header.first == secret.name; });
    if (is_for(secret, message.address)) message.headers.emplace_back(secret.name, secret.value);
}

void check_header(const std::string& name, const std::string& value) {
    // A line break in a value would begin a header of its own. The length is given because the
    // view would otherwise end before the zero byte. The error names the header but not its value,
    // which may be secret.
    constexpr std::string_view ends_header("\r\n\0", 3);
    if ((name + value).find_first_of(ends_header) != std::string::npos)
        throw Failure("invalid header: " + name);
}

// The request's headers win over the client's, and both over the default User-Agent.
Message message_for(const Client& client, const Request& request, Load load) {
    Message message;
    message.address = Address::parse(request.url);
    // Such a message gets no total time limit; the idle limit alone ends it when it stands still.
    if (load == Load::file || (request.idle_limit && !request.time_limit)) {
        message.may_be_compressed = false;
        message.idle_limit = idle_limit_of_files;
    } else {
        auto usual_limit =
            is_auth_service_host(message.address.host) ? sign_in_time_limit : general_time_limit;
        // The request's limit comes first, then the client's, then the usual one: 30 seconds for a
        // sign-in host, 300 for others.
        message.time_limit =
            request.time_limit ? request.time_limit : client.time_limit.value_or(usual_limit);
    }
    // This has to follow the branch above: a request with an idle limit of 10 seconds and no time
    // limit gets 30 there and 10 here.
    if (request.idle_limit) message.idle_limit = *request.idle_limit;
    message.method = request.method;
    message.headers = request.headers;
    // The message only views the body, so the request has to outlive the message.
    if (request.body) message.body = *request.body;
    auto add_unless_given = [&](const std::string& name, const std::string& value) {
        bool given = std::any_of(message.headers.begin(), message.headers.end(), [&](const auto& header) {
            return equal_ignoring_ascii_case(header.first, name);
        });
        if (!given) message.headers.emplace_back(name, value);
    };
    for (const auto& [name, value] : client.headers) add_unless_given(name, value);
    add_unless_given("User-Agent", client.user_agent.empty()
                                       ? "TorvaneLauncher/" + std::string(launcher_version)
                                       : client.user_agent);
    for (const auto& [name, value] : message.headers) check_header(name, value);
    // Checked even if the first address doesn't get the secret, since a redirect may lead to a
    // host that does.
    if (client.secret) check_header(client.secret->name, client.secret->value);
    settle_secret(message, client);
    return message;
}

/// Where the answer sends us, if it does.
std::optional<std::string> redirection(const Response& response) {
    int status = response.status();
    // A 304, or one of these without a Location, is an ordinary answer for the caller.
    if (status != 301 && status != 302 && status != 303 && status != 307 && status != 308) return {};
    return response.header("Location");
}

/// Changes the message for the next address. Secrets are for the server that they were given for.
void redirect(Message& message, Address to, int status) {
    // The origins have to be compared before the new address replaces the old one.
    if (to.origin != message.address.origin) {
        std::erase_if(message.headers, [](const auto& header) { return holds_secret(header.first); });
    }
    message.address = std::move(to);
    // These two repeat the request as it was. After the others a POST goes on as a GET without its
    // body, while a HEAD stays a HEAD.
    if (status == 307 || status == 308) return;
    if (message.method != "HEAD") message.method = "GET";
    message.body.reset();
    std::erase_if(message.headers, [](const auto& header) { return describes_body(header.first); });
}

/// Sends the message, and again to wherever the answers lead. libcurl could do it, but it would take along
/// every secret that it doesn't know, and use the first address's proxy and connections.
Response send_and_follow(Connections& connections, const Client& client, Message message,
                         const std::stop_token& stop) {
    for (int redirects = 0;; ++redirects) {
        // Inside the loop, so that an address reached by a redirect is checked before anything is
        // sent to it.
        if (client.public_addresses_only) ensure_public_download_address(message.address.text);
        auto transfer = std::make_unique<Transfer>(connections, message, stop);
        // Taken now, because the response takes over the transfer in the next step.
        const steady_clock::time_point begun = transfer->begun();
        Response response(std::move(transfer));
        std::optional<std::string> location = redirection(response);
        if (!location) return response;
        if (redirects == most_redirects) throw Failure("too many redirects");
        redirect(message, message.address.redirected_to(*location), response.status());
        settle_secret(message, client);
        // One limit covers the whole chain. Rounded up, a hop of 1200.4 ms takes 1201 ms off a
        // limit of 30 s and leaves 28799 ms.
        if (message.time_limit)
            *message.time_limit -= std::chrono::ceil<std::chrono::milliseconds>(steady_clock::now() - begun);
    }
}

} // namespace

Web::Web(const Environment& environment, const Clock& clock, DiagnosticLog& log,
         std::filesystem::path pause_file)
    : guard_(std::make_unique<RequestGuard>(clock, log, std::move(pause_file))),
      connections_(std::make_unique<Connections>(environment)),
      asked_together_(std::make_unique<AskedTogether<std::string>>()) {}

// It stands here because the header only declares the classes of the members, and a unique_ptr
// needs the whole class to delete it.
Web::~Web() = default;

Response Web::send_guarded_request(const Client& client, const Request& request, std::stop_token stop,
                                   Admission admission) {
    return send(client, request, std::move(stop), admission, Load::request);
}

std::string Web::ask_together(const Client& client, const std::string& url, std::stop_token stop,
                              const ReadAnswer& read) {
    // The address alone tells requests apart. The answer is read inside the shared call, so that a
    // failure of `read` is shared, too.
    return asked_together_->ask(url, stop, [&] {
        Response response = send_guarded_request(client, {.url = url}, stop, Admission::awaited);
        return read(response);
    });
}

Response Web::request_file(const Client& client, const Request& request, std::stop_token stop) {
    return send(client, request, std::move(stop), Admission::awaited, Load::file);
}

Response Web::send(const Client& client, const Request& request, std::stop_token stop, Admission admission,
                   Load load) {
    Message message = message_for(client, request, load);
    // The keys come from the first address and are made before the message is moved away. They
    // stay the same wherever redirects lead.
    RequestKeys keys = RequestKeys::of(request, message.address, client.counted_as);
    // Outside the try block, so that a refusal isn't recorded as an outcome of the service. The
    // permit lasts until this method returns, which is before the body has been read.
    RequestPermit permit = guard_->admit(keys, admission, load, stop);
    try {
        Response response = client.follows_redirects
                                ? send_and_follow(*connections_, client, std::move(message), stop)
                                : Response(std::make_unique<Transfer>(*connections_, message, stop));
        // With redirects followed, this is the status of the last answer; those on the way aren't
        // recorded.
        if (response.status() != 403 || !request.may_be_forbidden)
            guard_->record_outcome(keys, response.status(), response.header("Retry-After"));
        return response;
    } catch (const Failure& failure) {
        // Too many redirects end up here as well and count as no answer. The bare throw keeps the
        // failure's own class for the caller.
        guard_->record_outcome(keys, failure.reached_nobody ? nobody_reached : no_answer, {});
        throw;
    }
}

std::optional<std::uint64_t> Web::longest_auth_host_pause() { return guard_->longest_auth_host_pause(); }

} // namespace http
