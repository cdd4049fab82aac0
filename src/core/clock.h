// The wall clock. A test sets it; the program lets it run.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

class Clock {
public:
    std::chrono::system_clock::time_point now() const {
        return std::chrono::system_clock::now() + std::chrono::system_clock::duration(shift_.load());
    }

    /// Whole seconds since 1970-01-01 00:00 UTC; 0 when the clock reads earlier than that.
    std::uint64_t unix_seconds() const { return since_1970<std::chrono::seconds>(); }
    std::uint64_t unix_milliseconds() const { return since_1970<std::chrono::milliseconds>(); }

    /// For measuring how long something takes or holds: it doesn't jump when the user sets his clock.
    std::chrono::steady_clock::time_point steady_now() const {
        return std::chrono::steady_clock::now() + std::chrono::steady_clock::duration(advanced_.load());
    }

    /// From now on the clock runs on from this time.
    void set(std::chrono::system_clock::time_point time) {
        shift_ = (time - std::chrono::system_clock::now()).count();
    }
    void advance(std::chrono::system_clock::duration duration) {
        shift_ += duration.count();
        advanced_ += std::chrono::steady_clock::duration(duration).count();
    }

private:
    template <class Unit>
    std::uint64_t since_1970() const {
        auto count = std::chrono::floor<Unit>(now().time_since_epoch()).count();
        return count < 0 ? 0 : static_cast<std::uint64_t>(count);
    }

    std::atomic<std::chrono::system_clock::rep> shift_ = 0;
    std::atomic<std::chrono::steady_clock::rep> advanced_ = 0;
};
