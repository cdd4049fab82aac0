// What the threads of one piece of work share while a service takes no more requests for now (status 429).
// All of them rest as long as it says. Then one asks, and with each answer one more may: most of a crowd
// would only be refused again.
#pragma once

#include "core/http/web.h"

#include <condition_variable>
#include <mutex>

namespace content {

class Patience {
public:
    explicit Patience(const Clock& clock) : clock_(clock) {}

    /// Sends until the answer is another one. Throws http::TimedOut when nothing has got through for a
    /// minute, and from then on at once. `send` must not wait for a pause itself.
    http::Response ask(const std::function<http::Response()>& send, std::stop_token stop);

private:
    using Time = std::chrono::steady_clock::time_point;
    static constexpr std::size_t no_limit = 1000;

    void begin(std::stop_token stop);
    void end_refused(std::chrono::seconds rest);
    void end_answered();
    void end_failed();
    void end();

    const Clock& clock_;
    std::mutex mutex_; // guards what follows; held for moments only
    std::condition_variable_any changed_;
    std::size_t under_way_ = 0, at_once_ = no_limit;
    Time rest_until_ = {};
    std::optional<Time> nothing_since_; // while requests are refused
    bool has_given_up_ = false;
};

/// How long to rest after a refusal, by its headers "Retry-After" and "X-Ratelimit-Reset".
std::chrono::seconds rest_after_refusal(const std::optional<std::string>& retry_after,
                                        const std::optional<std::string>& reset);

} // namespace content
