#include "core/tasks/tasks.h"

#include "core/error.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <system_error>
#include <utility>
#include <vector>

namespace {

void run_alone(const Tasks::Body& body, std::stop_token stop) {
    try {
        body(std::move(stop));
    } catch (const Stopped&) {
        // It did as it was asked to.
    } catch (...) {
        report_lost_exception("a task");
    }
}

} // namespace

void Tasks::start(Body body) {
    std::lock_guard lock(mutex_);
    if (stop_.stop_requested()) throw Stopped();
    const Thread self = running_.emplace(running_.end());
    try {
        *self = std::thread([this, self, body = std::move(body)]() mutable {
            run_alone(body, stop_.get_token());
            body = nullptr; // what it holds goes before the task counts as ended
            end(self);
        });
    } catch (const std::system_error& error) {
        running_.erase(self);
        throw SystemError(error.code().value());
    }
}

void Tasks::end(Thread self) {
    // A thread can't join itself: it joins the one that ended before it, and stop() joins the last.
    std::thread previous;
    {
        std::lock_guard lock(mutex_);
        previous = std::exchange(last_ended_, std::move(*self));
        running_.erase(self);
        if (running_.empty()) all_ended_.notify_all();
    }
    if (previous.joinable()) previous.join();
}

void Tasks::repeat(std::chrono::milliseconds first, std::chrono::milliseconds then, Body body) {
    start([first, then, body = std::move(body)](std::stop_token stop) {
        for (std::chrono::milliseconds pause = first; sleep_for(pause, stop); pause = then)
            run_alone(body, stop);
    });
}

void Tasks::stop() {
    stop_.request_stop();
    std::thread last;
    {
        std::unique_lock lock(mutex_);
        all_ended_.wait(lock, [this] { return running_.empty(); });
        last = std::move(last_ended_);
    }
    if (last.joinable()) last.join();
}

bool sleep_for(std::chrono::milliseconds duration, std::stop_token stop) {
    std::mutex mutex;
    std::condition_variable_any never;
    std::unique_lock lock(mutex);
    never.wait_for(lock, stop, duration, [] { return false; });
    return !stop.stop_requested();
}

void run_parallel(std::size_t count, std::size_t limit, std::stop_token stop,
                  const std::function<void(std::size_t index, std::stop_token stop)>& body) {
    std::stop_source all;
    const std::stop_callback pass_on(std::move(stop), [&] { all.request_stop(); });
    std::atomic<std::size_t> next = 0;
    std::mutex mutex; // guards first_error
    std::exception_ptr first_error;
    auto work = [&] {
        try {
            while (!all.stop_requested()) {
                const std::size_t index = next++;
                if (index >= count) return;
                body(index, all.get_token());
            }
        } catch (...) {
            {
                std::lock_guard lock(mutex);
                if (!first_error) first_error = std::current_exception();
            }
            all.request_stop();
        }
    };

    {
        std::vector<std::jthread> helpers;
        try {
            for (std::size_t i = 1; i < std::min(count, limit); ++i) helpers.emplace_back(work);
        } catch (const std::system_error&) {
            // The system gives no more threads; those there are do all the work.
        }
        work();
    }
    if (first_error) std::rethrow_exception(first_error);
    if (next < count) throw Stopped();
}
