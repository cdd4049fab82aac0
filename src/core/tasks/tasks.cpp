/*
 * Gives each task a thread and moves its list node from running_ to ended_ when the body is done.
 * A thread can't join itself, so the next start or stop does it. run_parallel uses none of this:
 * its caller works along with helpers that live only as long as the call.
 */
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
    // Goes before the lock, since it takes the same mutex.
    join_ended();
    std::lock_guard lock(mutex_);
    if (stop_.stop_requested()) throw Stopped();
    // The task needs the mutex to end, so even a quick one can't move its node before the thread
    // is stored in it.
    const Thread self = running_.emplace(running_.end());
    try {
        *self = std::thread([this, self, body = std::move(body)]() mutable {
            run_alone(body, stop_.get_token());
            body = nullptr; // what it holds goes before the task counts as ended
            std::lock_guard end(mutex_);
            ended_.splice(ended_.end(), running_, self);
            if (running_.empty()) all_ended_.notify_all();
        });
    } catch (const std::system_error& error) {
        // No thread will ever move this node, and stop would wait for it forever.
        running_.erase(self);
        throw SystemError(error.code().value());
    }
}

void Tasks::join_ended() {
    std::list<std::thread> ended;
    {
        std::lock_guard lock(mutex_);
        ended.swap(ended_);
    }
    for (std::thread& thread : ended) thread.join();
}

void Tasks::repeat(std::chrono::milliseconds first, std::chrono::milliseconds then, Body body) {
    start([first, then, body = std::move(body)](std::stop_token stop) {
        // run_alone keeps back what the body throws, so a failed round doesn't end the later ones.
        for (std::chrono::milliseconds pause = first; sleep_for(pause, stop); pause = then)
            run_alone(body, stop);
    });
}

void Tasks::stop() {
    // Comes before the lock: a start that got past its check has its node in running_ by the time
    // the wait looks, and later ones are refused. A task must not call this, as it would wait for
    // itself.
    stop_.request_stop();
    {
        std::unique_lock lock(mutex_);
        all_ended_.wait(lock, [this] { return running_.empty(); });
    }
    join_ended();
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
            // Begins at 1 because the caller works too: 10 items with a limit of 4 take 3 helpers.
            for (std::size_t i = 1; i < std::min(count, limit); ++i) helpers.emplace_back(work);
        } catch (const std::system_error&) {
            // The system gives no more threads; those there are do all the work.
        }
        work();
    }
    if (first_error) std::rethrow_exception(first_error);
    // An index that was never handed out means a stop came first. A stop after the last one was
    // taken doesn't count here.
    if (next < count) throw Stopped();
}
