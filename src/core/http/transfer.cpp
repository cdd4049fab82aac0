#include "core/http/transfer.h"

#include "core/http/unanswered.h"
#include "core/text/text.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cstring>

namespace http {
namespace {

bool is_compressed_twice(std::string_view head) {
    std::size_t times = 0;
    for (const std::string_view line : split_lines(head)) {
        const std::size_t colon = line.find(':');
        if (colon == line.npos ||
            !is_one_of(to_lower_ascii(line.substr(0, colon)), "content-encoding", "transfer-encoding"))
            continue;
        for (const std::string_view encoding : split(line.substr(colon + 1), ','))
            times += !is_one_of(to_lower_ascii(trim(encoding)), "", "identity", "chunked");
    }
    return times > 1;
}

int prepare_socket(void*, curl_socket_t socket, curlsocktype) {
    // Else the system takes megabytes at once, and nothing seems to move while a slow line carries them.
    const int most_unsent = 128 << 10;
    setsockopt(socket, IPPROTO_TCP, TCP_NOTSENT_LOWAT, &most_unsent, sizeof most_unsent);
    // Some lines lose larger packets over IPv6 without a word: then a connection comes about, and nothing
    // works on it. Every line carries 1,280 bytes, of which 60 are heads. It holds for both directions.
    const int largest_segment = 1220;
    setsockopt(socket, IPPROTO_TCP, TCP_MAXSEG, &largest_segment, sizeof largest_segment);
    return CURL_SOCKOPT_OK;
}

} // namespace

using std::chrono::steady_clock;

/// How long a used connection may be silent before another one is tried. After a change of network, packets
/// go nowhere and nobody says so.
constexpr std::chrono::seconds longest_silence(5);

/// What an answer's body has to bring within the message's slow_limit.
constexpr std::size_t least_progress = 4096;

Transfer::Transfer(Connections& connections, const Message& message, std::stop_token stop)
    : connections_(connections), url_(message.address.text), idle_limit_(message.idle_limit),
      slow_limit_(message.slow_limit), stop_(std::move(stop)),
      connection_(connections.take(message.address.origin)) {
    begin(message);
    const bool may_go_twice = message.method == "GET" || message.method == "HEAD";
    if (may_go_twice && connection_->is_used() && !hears_news_within(longest_silence)) {
        long new_connections = 0; // libcurl makes one itself when it finds the old one closed
        curl_easy_getinfo(connection_->handle.get(), CURLINFO_NUM_CONNECTS, &new_connections);
        if (new_connections == 0) {
            close_connection();
            connection_ = std::make_unique<Connection>(message.address.origin);
            begin(message);
        }
    }
    while (status_ == 0) wait_for_news();
}

void Transfer::begin(const Message& message) {
    begun_ = steady_clock::now();
    prepare(message);
    curl_multi_add_handle(connection_->driver.get(), connection_->handle.get());
    wake_on_stop_.emplace(stop_, Wake{connection_->driver.get()});
}

std::size_t Transfer::read(char* into, std::size_t size) {
    if (position_ == received_.size()) {
        received_.clear();
        position_ = 0;
        while (received_.empty() && connection_) wait_for_news();
        if (received_.empty() && result_ != CURLE_OK) fail();
    }
    std::size_t count = std::min(size, received_.size() - position_);
    std::memcpy(into, received_.data() + position_, count);
    position_ += count;
    return count;
}

void Transfer::prepare(const Message& message) {
    CURL* handle = connection_->handle.get();
    auto set = [handle](CURLoption option, auto value) { curl_easy_setopt(handle, option, value); };
    set(CURLOPT_ERRORBUFFER, reason_);
    set(CURLOPT_HEADERFUNCTION, &hear_header);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, &hear_body);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_SOCKOPTFUNCTION, &prepare_socket);
    set(CURLOPT_QUICK_EXIT, 1L); // who gives up doesn't wait for a slow look-up of a name
    // On a fast line libcurl reads a hundred of these before it returns, and all of them wait in received_.
    set(CURLOPT_BUFFERSIZE, 16384L);
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    connections_.settings.apply(handle, url_);

    set(CURLOPT_URL, url_.c_str());
    if (message.time_limit) set(CURLOPT_TIMEOUT_MS, std::max<long>(1, message.time_limit->count()));
    is_unpacked_ = message.may_be_compressed;
    if (is_unpacked_)
        set(CURLOPT_ACCEPT_ENCODING, "");
    else
        set(CURLOPT_HTTP_CONTENT_DECODING, 0L); // nor a Transfer-Encoding that nobody asked for

    if (message.method != "GET" && message.method != "HEAD") {
        // libcurl silently sends a request again when a connection that it used before turns out dead, or
        // when the server refuses it unread.
        // What may buy or spend something gets a new connection and one attempt.
        set(CURLOPT_FRESH_CONNECT, 1L);
        set(CURLOPT_PREREQFUNCTION, &before_sending);
        set(CURLOPT_PREREQDATA, this);
    }
    bool has_body =
        message.body || message.method == "POST" || message.method == "PUT" || message.method == "PATCH";
    if (has_body) {
        body_ = message.body.value_or("");
        set(CURLOPT_POSTFIELDS, body_.c_str());
        set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body_.size()));
    }
    if (message.method == "HEAD")
        set(CURLOPT_NOBODY, 1L);
    else
        set(CURLOPT_CUSTOMREQUEST, message.method.c_str());

    headers_.reset();
    auto add = [this](const std::string& line) {
        headers_.reset(curl_slist_append(headers_.release(), line.c_str()));
    };
    if (has_body) {
        // libcurl's own values go; one of the caller's stands after them and holds.
        add("Expect:");
        add("Content-Type:");
    }
    for (const auto& [name, value] : message.headers) add(value.empty() ? name + ";" : name + ": " + value);
    set(CURLOPT_HTTPHEADER, headers_.get());
}

void Transfer::wait_for_news() {
    if (!connection_) fail();
    const bool reads_body = status_ != 0;
    const steady_clock::time_point start = steady_clock::now();
    if (!hears_news_within(idle_limit_)) {
        end(CURLE_OPERATION_TIMEDOUT);
        std::snprintf(reason_, sizeof reason_, "no data for %ld seconds",
                      static_cast<long>(idle_limit_ / std::chrono::seconds(1)));
        fail();
    }
    if (!reads_body || !connection_) return;
    counted_ += received_.size();
    waited_ += steady_clock::now() - start;
    if (counted_ >= least_progress) {
        counted_ = 0;
        waited_ = {};
    } else if (waited_ > slow_limit_) {
        close_connection();
        connections_.close_unused(); // the next attempt finds a way of its own
        throw TimedOut("the transfer is too slow");
    }
}

bool Transfer::hears_news_within(std::chrono::milliseconds idle_limit) {
    CURLM* driver = connection_->driver.get();
    steady_clock::time_point moved = steady_clock::now();
    curl_off_t sent = 0;
    has_news_ = false;
    while (true) {
        if (stop_.stop_requested()) throw Stopped();
        int running = 0, left = 0;
        curl_multi_perform(driver, &running);
        if (const CURLMsg* message = curl_multi_info_read(driver, &left)) {
            end(message->data.result);
            return true;
        }
        if (has_news_) return true;
        const curl_off_t sent_before = sent;
        curl_easy_getinfo(connection_->handle.get(), CURLINFO_SIZE_UPLOAD_T, &sent);
        if (sent != sent_before) moved = steady_clock::now();
        auto rest = std::chrono::ceil<std::chrono::milliseconds>(moved + idle_limit - steady_clock::now());
        if (rest.count() <= 0) return false;
        curl_multi_poll(driver, nullptr, 0, static_cast<int>(rest.count()), nullptr);
    }
}

void Transfer::end(CURLcode result) {
    result_ = result;
    if (result != CURLE_OK) {
        // One of them stays 0 when there was nobody to send it to. Newer versions of libcurl tell the time of
        // the failure, older ones count what the proxy was asked.
        curl_off_t time_until_sending = 0;
        long sent_bytes = 0;
        curl_easy_getinfo(connection_->handle.get(), CURLINFO_PRETRANSFER_TIME_T, &time_until_sending);
        curl_easy_getinfo(connection_->handle.get(), CURLINFO_REQUEST_SIZE, &sent_bytes);
        reached_nobody_ = time_until_sending == 0 || sent_bytes == 0;
        return close_connection(); // libcurl keeps those of HTTP/2
    }
    wake_on_stop_.reset();
    curl_multi_remove_handle(connection_->driver.get(), connection_->handle.get());
    connections_.give_back(std::move(connection_));
}

void Transfer::close_connection() {
    wake_on_stop_.reset();
    connection_.reset();
    if (head_.empty()) connections_.close_unused(); // the network may have changed
}

std::size_t Transfer::refuse(const char* why) {
    refusal_ = why;
    received_ = std::string();
    return 0;
}

void Transfer::fail() const {
    if (refusal_ != nullptr) throw Failure(refusal_);
    std::string reason = reason_[0] != 0 ? reason_ : curl_easy_strerror(result_);
    if (sent_) throw Unanswered(reason);
    const auto telling_reach = [this](auto failure) {
        failure.reached_nobody = reached_nobody_;
        return failure;
    };
    if (result_ == CURLE_OPERATION_TIMEDOUT) throw telling_reach(TimedOut(reason));
    throw telling_reach(Failure(reason));
}

std::size_t Transfer::hear_header(char* line, std::size_t, std::size_t size, void* transfer) {
    auto& self = *static_cast<Transfer*>(transfer);
    std::string_view text(line, size);
    self.has_news_ = true;
    if (self.status_ != 0) return size; // a trailer
    if (text.starts_with("HTTP/")) self.head_.clear();
    self.head_ += text;
    if (text == "\r\n" || text == "\n") {
        long status = 0;
        curl_easy_getinfo(self.connection_->handle.get(), CURLINFO_RESPONSE_CODE, &status);
        if (status >= 200) self.status_ = static_cast<int>(status);
        // Each time it may grow a thousandfold, and all but the last without a byte for hear_body.
        if (self.is_unpacked_ && is_compressed_twice(self.head_))
            return self.refuse("the answer is compressed more than once");
    }
    return size;
}

std::size_t Transfer::hear_body(char* bytes, std::size_t, std::size_t size, void* transfer) {
    auto& self = *static_cast<Transfer*>(transfer);
    self.has_news_ = true;
    // libcurl unpacks all that has come before it returns.
    if (self.received_.size() + size > longest_text)
        return self.refuse("the answer unpacks to more than it may hold");
    self.received_.append(bytes, size);
    return size;
}

int Transfer::before_sending(void* transfer, char*, char*, int, int) {
    auto& self = *static_cast<Transfer*>(transfer);
    return std::exchange(self.sent_, true) ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
}

} // namespace http
