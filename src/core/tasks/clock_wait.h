// Long waits go by the launcher's clock, so that a test can let minutes pass.
#pragma once

#include "core/clock.h"
#include "core/tasks/tasks.h"

/// False when it was asked to stop meanwhile.
inline bool sleep_until(const Clock& clock, std::chrono::steady_clock::time_point time,
                        std::stop_token stop) {
    while (clock.steady_now() < time && sleep_for(std::chrono::milliseconds(500), stop)) {
    }
    return !stop.stop_requested();
}
