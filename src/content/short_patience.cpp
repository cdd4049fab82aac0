/*
 * Runs a question under a time limit and remembers platforms that let it pass.
 */
#include "content/short_patience.h"

#include "core/http/web.h"
#include "core/tasks/clock_wait.h"

namespace content {
namespace {

constexpr std::chrono::seconds longest_wait(15);
constexpr std::chrono::minutes rest_after_silence(5);

} // namespace

bool ShortPatience::ask(const std::string& platform, std::stop_token stop, const Tasks::Body& body) {
    const Time begun = clock_.steady_now();
    {
        const std::lock_guard lock(mutex_);
        if (const auto silent = silent_until_.find(platform);
            silent != silent_until_.end() && begun < silent->second)
            return false;
    }
    // `end` unites two reasons to stop, the caller's and the timer's. On return the timer's
    // destructor asks its thread to stop and joins it, so an early answer doesn't wait out the 15
    // seconds.
    std::stop_source end;
    const std::stop_callback ended_by_caller(stop, [&] { end.request_stop(); });
    const std::jthread timer([&](std::stop_token answered) {
        if (sleep_until(clock_, begun + longest_wait, answered)) end.request_stop();
    });
    try {
        body(end.get_token());
        return true;
    } catch (const Stopped&) {
        // If the caller hasn't asked, the timer has: this counts as silence, like `TimedOut`.
        // Other errors don't silence the platform.
        if (stop.stop_requested()) throw;
    } catch (const http::TimedOut&) {
    } catch (const Error&) {
        return false;
    }
    const std::lock_guard lock(mutex_);
    silent_until_[platform] = clock_.steady_now() + rest_after_silence;
    return false;
}

} // namespace content
