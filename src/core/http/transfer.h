// One request and its answer. The caller's own thread carries them, so that nobody else has to be woken, and
// a server is held up when its reader is slow.
#pragma once

#include "core/http/address.h"
#include "core/http/connections.h"
#include "core/http/web.h"

namespace http {

/// One request as it goes over the wire.
struct Message {
    std::string method = "GET";
    Address address = {};
    Headers headers = {};
    std::optional<std::string_view> body = {};
    /// From the start to the end of the answer's body.
    std::optional<std::chrono::milliseconds> time_limit = {};
    /// It gives up when nothing has come or gone for so long.
    std::chrono::milliseconds idle_limit = std::chrono::minutes(1);
    /// The same when the answer's body has brought less than 4 KB in so long.
    std::chrono::milliseconds slow_limit = std::chrono::minutes(1);
    /// The answer's body may be compressed for the way.
    bool may_be_compressed = true;
};

class Transfer {
public:
    /// Sends the message and waits for the answer's head. A GET or HEAD that hears nothing on a used
    /// connection for some seconds goes out once more on a new one, with its whole time limit.
    /// Redirects aren't followed. Throws Failure or Stopped.
    Transfer(Connections& connections, const Message& message, std::stop_token stop);
    Transfer(const Transfer&) = delete;

    const std::string& url() const { return url_; }
    /// When the message went out, the last time.
    std::chrono::steady_clock::time_point begun() const { return begun_; }
    int status() const { return status_; }
    /// The header lines.
    const std::string& head() const { return head_; }
    /// Waits for more of the body; 0 at its end. Throws Failure or Stopped.
    std::size_t read(char* into, std::size_t size);

private:
    struct Wake {
        CURLM* driver;
        void operator()() const { curl_multi_wakeup(driver); }
    };

    void begin(const Message& message);
    void prepare(const Message& message);
    void wait_for_news();
    /// False when nothing has come or gone for so long.
    bool hears_news_within(std::chrono::milliseconds idle_limit);
    void end(CURLcode result);
    void close_connection();
    [[noreturn]] void fail() const;
    /// What libcurl's callbacks give back to end the transfer. Nothing more of it can be read.
    std::size_t refuse(const char* why);
    static std::size_t hear_header(char* line, std::size_t, std::size_t size, void* transfer);
    static std::size_t hear_body(char* bytes, std::size_t, std::size_t size, void* transfer);
    static int before_sending(void* transfer, char*, char*, int, int);

    Connections& connections_;
    const std::string url_;
    const std::chrono::milliseconds idle_limit_, slow_limit_;
    const std::stop_token stop_;
    std::chrono::steady_clock::time_point begun_;

    // What libcurl works with until the end.
    std::string body_;
    std::unique_ptr<curl_slist, FreedBy<curl_slist_free_all>> headers_;
    char reason_[CURL_ERROR_SIZE] = {};
    const char* refusal_ = nullptr;
    bool is_unpacked_ = false;
    bool sent_ = false; // only of a request that changes something

    int status_ = 0; // 0 until the head has come
    std::string head_;
    std::string received_;     // of the answer's body
    std::size_t position_ = 0; // how far it was read
    bool has_news_ = false;
    // Since the body last brought 4 KB. Time in which nobody reads doesn't count.
    std::size_t counted_ = 0;
    std::chrono::steady_clock::duration waited_{};
    CURLcode result_ = CURLE_OK;
    bool reached_nobody_ = false;

    // Closed when the transfer fails or goes, or given back when the whole answer has come.
    std::unique_ptr<Connection> connection_;
    std::optional<std::stop_callback<Wake>> wake_on_stop_;
};

} // namespace http
