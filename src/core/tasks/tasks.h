// Work beside the caller. A task has a thread of its own and waits by blocking; it never queues for a thread,
// because tasks wait for each other. Whatever waits takes the task's std::stop_token.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <functional>
#include <list>
#include <mutex>
#include <stop_token>
#include <thread>
#include <vector>

class Tasks {
public:
    using Body = std::function<void(std::stop_token)>;

    Tasks() = default;
    Tasks(const Tasks&) = delete;
    /// Stops and joins what still runs.
    ~Tasks() { stop(); }

    /// Runs the body on a thread of its own. An exception that leaves it is told on standard error.
    void start(Body body);

    /// Runs the body after a first pause and then again after each further one, until the tasks are stopped.
    void repeat(std::chrono::milliseconds first, std::chrono::milliseconds then, Body body);

    /// Asks to stop when the tasks do.
    std::stop_token stopping() const { return stop_.get_token(); }

    /// Asks every task to stop and waits until all have ended. Whoever starts one afterwards gets Stopped.
    void stop();

private:
    using Thread = std::list<std::thread>::iterator;
    void join_ended();

    std::stop_source stop_;
    std::mutex mutex_; // guards the members below
    std::condition_variable all_ended_;
    std::list<std::thread> running_;
    std::list<std::thread> ended_; // to be joined by who starts or stops others
};

/// Sleeps; false when it was asked to stop meanwhile.
bool sleep_for(std::chrono::milliseconds duration, std::stop_token stop);

/// Calls body(index, stop) for 0 to count - 1, at most `limit` at a time, and waits for all. The first
/// exception stops the others and is thrown again.
void run_parallel(std::size_t count, std::size_t limit, std::stop_token stop,
                  const std::function<void(std::size_t index, std::stop_token stop)>& body);

/// The same for the items of a container: body(item, stop).
template <class Items, class Body>
void for_each_parallel(Items& items, std::size_t limit, std::stop_token stop, Body body) {
    run_parallel(std::size(items), limit, stop,
                 [&](std::size_t index, std::stop_token inner) { body(items[index], inner); });
}

/// The same for different pieces of work, all at once.
inline void run_together(std::stop_token stop, const std::vector<Tasks::Body>& work) {
    for_each_parallel(work, work.size(), stop,
                      [](const Tasks::Body& body, std::stop_token inner) { body(inner); });
}
