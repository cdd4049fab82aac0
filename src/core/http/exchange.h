// libcurl's side of one transfer: a handle with its options, and what it hears while it runs.
#pragma once

#include "core/http/network_settings.h"
#include "core/http/transfer.h"

namespace http {

/// One request as it goes over the wire.
struct Message {
    std::string method = "GET";
    std::string url = {};
    Headers headers = {};
    std::optional<std::string_view> body = {};
    std::optional<std::chrono::milliseconds> time_limit =
        {};                   // from the start to the end of the answer's body
    bool plain_bytes = false; // the body arrives as the server keeps it, not compressed for the way
};

class Exchange {
public:
    Exchange();
    Exchange(const Exchange&) = delete;
    ~Exchange();

    /// Makes it ready to run. An exchange may be used again for another message.
    void prepare(const Message& message, std::shared_ptr<Transfer> transfer, const NetworkSettings& settings);
    /// Tells the transfer how it ended.
    void finish(CURLcode result);
    void forget();

    CURL* handle() const { return handle_; }
    const std::shared_ptr<Transfer>& transfer() const { return transfer_; }

private:
    static std::size_t hear_header(char* line, std::size_t, std::size_t size, void* exchange);
    static std::size_t hear_body(char* bytes, std::size_t, std::size_t size, void* exchange);
    static int before_sending(void* exchange, char*, char*, int, int);

    CURL* handle_;
    curl_slist* headers_ = nullptr;
    std::shared_ptr<Transfer> transfer_;
    std::string body_;
    std::string head_;
    bool sent_ = false;
    char reason_[CURL_ERROR_SIZE] = {};
};

} // namespace http
