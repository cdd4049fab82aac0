// The wall clock. The program lets it run; a test sets or stops it.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

class Clock {
public:
    std::chrono::system_clock::time_point now() const { return wall_.now(); }

    /// Whole seconds since 1970-01-01 00:00 UTC; 0 when the clock reads earlier than that.
    std::uint64_t unix_seconds() const { return since_1970<std::chrono::seconds>(); }
    std::uint64_t unix_milliseconds() const { return since_1970<std::chrono::milliseconds>(); }

    /// For measuring how long something takes or holds: it doesn't jump when the user sets his clock.
    std::chrono::steady_clock::time_point steady_now() const { return steady_.now(); }

    /// From now on time passes only by `advance`, however slow the machine is.
    void stop() {
        wall_.stop();
        steady_.stop();
    }
    /// Stops the clock at this time.
    void set(std::chrono::system_clock::time_point time) {
        stop();
        wall_.shift += (time - now()).count();
    }
    void advance(std::chrono::system_clock::duration duration) {
        wall_.shift += duration.count();
        steady_.shift += std::chrono::steady_clock::duration(duration).count();
    }

private:
    template <class Source>
    struct Hand {
        std::atomic<typename Source::rep> shift = 0;
        std::atomic<typename Source::rep> stopped_at = 0; // 0: it runs

        typename Source::time_point now() const {
            const typename Source::rep still = stopped_at;
            const typename Source::duration since_epoch(still ? still
                                                              : Source::now().time_since_epoch().count());
            return typename Source::time_point(since_epoch + typename Source::duration(shift.load()));
        }
        void stop() {
            if (!stopped_at) stopped_at = Source::now().time_since_epoch().count();
        }
    };

    template <class Unit>
    std::uint64_t since_1970() const {
        auto count = std::chrono::floor<Unit>(now().time_since_epoch()).count();
        return count < 0 ? 0 : static_cast<std::uint64_t>(count);
    }

    Hand<std::chrono::system_clock> wall_;
    Hand<std::chrono::steady_clock> steady_;
};
