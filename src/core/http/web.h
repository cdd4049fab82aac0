// The program's way to the web. Every request passes the request guard. Callers block on the answer and read
// its body as a stream; the connections are kept for whoever comes next.
#pragma once

#include "core/clock.h"
#include "core/crypto/running_digests.h"
#include "core/diagnostic_log.h"
#include "core/environment.h"
#include "core/error.h"
#include "core/http/form.h"
#include "core/json/records.h"

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

template <class Answer>
class AskedTogether;

namespace http {

class RequestGuard;
enum class Load; // of the guard
class Connections;
class Transfer;
class Response;

using Headers = std::vector<std::pair<std::string, std::string>>;

/// A header that holds a secret:
/// it goes to these hosts alone and by https, wherever addresses and redirects lead.
struct HostSecret {
    std::string name;
    std::string value;
    std::vector<std::string> hosts; // ".example.net" stands for every host below example.net
};

/// How a room makes its requests. Redirects are followed at most three times. A request is sent once; only a
/// GET or HEAD goes out again when the kept connection that it took turns out dead or is silent for 5
/// seconds.
struct Client {
    /// From the start of a request to the end of the answer's body. The guard sets one when there is none.
    std::optional<std::chrono::milliseconds> time_limit = {};
    std::string user_agent = {}; // the launcher's name and version when empty: some services refuse without
    bool follows_redirects = true;
    Headers headers = {}; // sent with every request
    std::optional<HostSecret> secret = {};
    /// For requests that are counted and paused apart from the host's others, such as "skins:". What this
    /// host refuses them holds up nobody else.
    std::string counted_as = {};
    /// For addresses that a stranger has chosen: each, and wherever it leads, has to pass
    /// ensure_public_download_address. Needs follows_redirects.
    bool public_addresses_only = false;
};

struct Request {
    std::string method = "GET";
    std::string url = {};
    Headers headers = {};
    std::optional<std::string> body = {};
    std::optional<std::chrono::milliseconds> time_limit = {}; // holds over the client's
    /// It gives up when nothing has moved in either direction for this time; a minute when there is none.
    /// Without a time limit beside it, the request or the answer carries a file.
    std::optional<std::chrono::milliseconds> idle_limit = {};
    /// For who can mend the request and send it again: an answer of 403 pauses nobody.
    bool may_be_forbidden = false;

    /// A POST of a form.
    static Request form(std::string url, const Form& form) {
        return {"POST",
                std::move(url),
                {{"Content-Type", "application/x-www-form-urlencoded"}},
                write_form(form),
                {}};
    }

    /// A request with a JSON body.
    template <class T>
    static Request json(std::string method, std::string url, const T& body) {
        return {std::move(method),
                std::move(url),
                {{"Content-Type", "application/json"}},
                json::write_compact_json(body),
                {}};
    }
};

/// What a request does when the guard doesn't admit it.
enum class Admission {
    refused, // it fails with the guard's text: for a command that is this one request
    awaited, // it waits for its turn and for an equal request under way: for the steps of larger work
    awaited_unless_paused // the same, but a pause refuses it: for who waits for the service himself
};

/// No answer came: no connection, no trust, the time limit, too many redirects.
class Failure : public Error {
public:
    using Error::Error;
    /// There was no address, no connection or no trust, so that it says nothing about the service.
    bool reached_nobody = false;
};

/// The time limit was over, or nothing came any more.
class TimedOut : public Failure {
public:
    using Failure::Failure;
};

/// A downloaded file isn't the expected one.
class WrongFile : public Failure {
public:
    enum class Fault { size, too_large, sha1, sha256, sha512 };

    WrongFile(Fault its_fault, const std::string& text) : Failure(text), fault(its_fault) {}
    Fault fault;
};

/// How a status is told to the user.
enum class Wording {
    brief, // "HTTP 404 Not Found"
    full   // "HTTP status client error (404 Not Found) for url (https://example.net/a)"
};

/// An answer's status as an error.
class ErrorStatus : public Failure {
public:
    explicit ErrorStatus(const Response& response, Wording wording = Wording::brief);
    int status;
};

/// The guard didn't admit the request.
class Refused : public Error {
public:
    Refused(const std::string& text, std::uint64_t its_pause) : Error(text), pause(its_pause) {}
    std::uint64_t pause; // the seconds left, when a pause is the reason
};

/// Of a body that is held as a whole.
inline constexpr std::size_t longest_text = 64 << 20;

/// An answer whose body is still to be read. Dropping it ends the transfer.
/// It must be gone before the Web is.
class Response {
public:
    Response(Response&&) noexcept;
    Response& operator=(Response&&) noexcept;
    ~Response();

    int status() const;
    bool ok() const { return status() >= 200 && status() < 300; }
    /// "404 Not Found", with the standard phrase and not the service's own.
    std::string status_text() const;
    /// Throws ErrorStatus for a status from 400 on.
    void fail_on_error_status(Wording wording = Wording::brief) const;
    /// Throws ErrorStatus for every status outside 200 to 299.
    void fail_unless_ok(Wording wording = Wording::brief) const;
    /// The first header of this name, whatever its letters' case.
    std::optional<std::string> header(std::string_view name) const;
    /// When the service has answered, by its own clock.
    std::optional<std::chrono::system_clock::time_point> date() const;
    /// Where the answer came from in the end.
    std::string url() const;

    /// Waits for more of the body; 0 at its end. Throws Failure or Stopped.
    std::size_t read(char* into, std::size_t size);
    /// The rest of the body; throws Failure when it is longer than `limit`.
    std::string text(std::size_t limit = longest_text);
    /// The body as a record.
    template <class T>
    T json(json::Quotes quotes = json::Quotes::shown) {
        return json::read_record_text<T>(text(), quotes);
    }

    explicit Response(std::unique_ptr<Transfer> transfer);

private:
    std::unique_ptr<Transfer> transfer_;
};

/// What a downloaded file must be. Digests are hexadecimal; empty ones aren't checked.
struct Expected {
    std::optional<std::uint64_t> size = {};
    std::string sha1 = {};
    std::string sha256 = {};
    std::string sha512 = {};
    WantedDigests also = {};                        // not known, but made on the way
    std::optional<std::uint64_t> largest_size = {}; // where the size itself isn't known
};

/// Hears how much of a file has come and how much is to come (0 when unknown).
using Progress = std::function<void(std::uint64_t received, std::uint64_t total)>;

/// Makes the text that is wanted out of an answer, or throws.
using ReadAnswer = std::function<std::string(Response&)>;

class Web {
public:
    /// `pause_file` keeps the pauses of the sign-in services across a restart.
    Web(const Environment& environment, const Clock& clock, DiagnosticLog& log,
        std::filesystem::path pause_file);
    ~Web();

    /// Sends one request, once. Any status comes back as a response. Throws Refused, Failure or Stopped.
    Response send_guarded_request(const Client& client, const Request& request, std::stop_token stop = {},
                                  Admission admission = Admission::refused);

    /// A GET for what several may want at once, such as a list of versions. Whoever asks while it is on its
    /// way gets the same text, or the same failure; `read` has to be the same for one address. It waits for
    /// its turn.
    std::string ask_together(const Client& client, const std::string& url, std::stop_token stop,
                             const ReadAnswer& read);

    /// The same as send_guarded_request for a file. It waits for its turn and has no total time limit; it
    /// gives up when nothing has come for 30 seconds, or less than 4 KB in a minute.
    Response request_file(const Client& client, const Request& request, std::stop_token stop = {});

    /// Fetches a file: streamed into a temporary file with a running digest, checked, renamed over the
    /// target. Throws ErrorStatus and WrongFile too. core/http/download.h has the single steps, and further
    /// attempts. Gives the digests that were checked or also wanted.
    Digests download(const Client& client, const Request& request, const std::filesystem::path& target,
                     const Expected& expected = {}, std::stop_token stop = {}, const Progress& received = {});

    /// The seconds for which the longest pause of a sign-in host lasts on, if there is one.
    std::optional<std::uint64_t> longest_auth_host_pause();

private:
    Response send(const Client& client, const Request& request, std::stop_token stop, Admission admission,
                  Load load);

    std::unique_ptr<RequestGuard> guard_;
    std::unique_ptr<Connections> connections_;
    std::unique_ptr<AskedTogether<std::string>> asked_together_;
};

} // namespace http
