/*
 * Sends a request again and again until it gets an answer other than 429, and makes threads that
 * share one Patience rest together. Each attempt passes begin, which waits for a place, and then
 * exactly one of the three end functions, which gives the place back and adjusts the shared state
 * under the mutex. After about a minute of refusals alone, all waiting work is given up.
 */
#include "content/patience.h"

#include "core/text/text.h"

#include <algorithm>

namespace content {
namespace {

constexpr std::chrono::seconds longest_vain_wait(60);

} // namespace

http::Response Patience::ask(const std::function<http::Response()>& send, std::stop_token stop) {
    while (true) {
        // Stands outside the try: when it throws, no place was taken and none may be given back.
        begin(stop);
        try {
            http::Response response = send();
            if (response.status() != 429) {
                end_answered();
                return response;
            }
            end_refused(
                rest_after_refusal(response.header("Retry-After"), response.header("X-Ratelimit-Reset")));
        } catch (const http::Refused& refusal) { // the pause after a 429 that other work has got
            end_refused(std::chrono::seconds(refusal.pause));
        } catch (...) {
            end_failed();
            throw;
        }
    }
}

void Patience::begin(std::stop_token stop) {
    const auto may_go_on = [&] {
        return has_given_up_ || (under_way_ < at_once_ && clock_.steady_now() >= rest_until_);
    };
    std::unique_lock lock(mutex_);
    // Woken every 200 ms as well, because nobody notifies when rest_until_ has passed.
    while (!changed_.wait_for(lock, stop, std::chrono::milliseconds(200), may_go_on)) {
        if (stop.stop_requested()) throw Stopped();
    }
    if (has_given_up_) {
        throw http::TimedOut("Der Dienst nimmt seit einer Minute keine Anfragen mehr an (429 Too Many "
                             "Requests). Bitte später erneut versuchen.");
    }
    ++under_way_;
}

void Patience::end_refused(std::chrono::seconds rest) {
    const std::lock_guard lock(mutex_);
    const Time now = clock_.steady_now();
    if (!nothing_since_) nothing_since_ = now;
    // With a first refusal at 0 s, one at 50 s that asks for 30 s rests until 60 s, not 80 s. If
    // that last try is refused too, has_given_up_ is set.
    const Time last_try = *nothing_since_ + longest_vain_wait;
    if (now >= last_try) has_given_up_ = true;
    rest_until_ = std::max(rest_until_, std::min(now + rest, last_try));
    // Requests already under way go on, so under_way_ may exceed this for a while.
    at_once_ = 1;
    end();
}

void Patience::end_answered() {
    const std::lock_guard lock(mutex_);
    const Time now = clock_.steady_now();
    if (now < rest_until_) {
        nothing_since_ = now; // it was sent before the refusal, which still holds
    } else {
        nothing_since_.reset();
        ++at_once_;
    }
    end();
}

/// The service has other troubles, and the others needn't find that out one by one.
void Patience::end_failed() {
    const std::lock_guard lock(mutex_);
    nothing_since_.reset();
    at_once_ = no_limit;
    end();
}

// The caller holds the mutex.
void Patience::end() {
    --under_way_;
    changed_.notify_all();
}

std::chrono::seconds rest_after_refusal(const std::optional<std::string>& retry_after,
                                        const std::optional<std::string>& reset) {
    // Seconds to rest when neither header has a readable number. The result is kept within 1 to
    // 60: "0" gives 1, "500" gives 60.
    constexpr std::uint64_t usual = 3;
    std::optional<std::uint64_t> seconds;
    if (retry_after) seconds = parse_number(*retry_after);
    if (!seconds && reset) seconds = parse_number(*reset);
    // Fractions are left out: "0" is up to a second.
    return std::chrono::seconds(
        std::clamp<std::uint64_t>(seconds.value_or(usual), 1, longest_vain_wait.count()));
}

} // namespace content
