// For questions to the platforms whose answer only helps, such as a project's title. A platform has 15
// seconds for one; if it lets them pass, it isn't asked for the next five minutes.
#pragma once

#include "core/clock.h"
#include "core/tasks/tasks.h"

#include <map>
#include <string>

namespace content {

class ShortPatience {
public:
    explicit ShortPatience(const Clock& clock) : clock_(clock) {}

    /// Runs the body, whose token asks it to stop when the time is over. False when it hasn't come to its
    /// end, whatever the reason; what it has found out by then is as good as ever. Throws Stopped when `stop`
    /// asks.
    bool ask(const std::string& platform, std::stop_token stop, const Tasks::Body& body);

private:
    using Time = std::chrono::steady_clock::time_point;

    const Clock& clock_;
    std::mutex mutex_; // guards silent_until_; held for moments only
    std::map<std::string, Time> silent_until_;
};

} // namespace content
