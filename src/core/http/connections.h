// The connections that are kept for later requests.
#pragma once

#include "core/freed_by.h"
#include "core/http/network_settings.h"

#include <chrono>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace http {

/// One connection with what libcurl remembers beside it: the server's address and the key of its last
/// encryption. It serves one transfer at a time, on the thread of whoever waits for that.
struct Connection {
    explicit Connection(std::string its_origin);

    /// Another transfer has been carried before.
    bool is_used() const { return last_used != std::chrono::steady_clock::time_point(); }

    std::string origin; // the server that it leads to
    std::unique_ptr<CURL, FreedBy<curl_easy_cleanup>> handle;
    std::unique_ptr<CURLM, FreedBy<curl_multi_cleanup>> driver;
    std::chrono::steady_clock::time_point last_used;
};

class Connections {
public:
    explicit Connections(const Environment& environment) : settings(environment) {}

    /// One that led to this server before, if there is any; else a new one.
    std::unique_ptr<Connection> take(const std::string& origin);
    void give_back(std::unique_ptr<Connection> connection);
    /// Closes all that are kept: after a change of network they look alive and lead nowhere.
    void close_unused();

    const NetworkSettings settings;

private:
    std::mutex mutex_;                                // guards unused_
    std::vector<std::unique_ptr<Connection>> unused_; // the last used one at the end
};

} // namespace http
