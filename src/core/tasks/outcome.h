// What one thread finds out and any number wait for.
#pragma once

#include "core/error.h"
#include "core/tasks/tasks.h"

#include <exception>
#include <memory>
#include <optional>
#include <variant>

template <class T>
class Outcome {
public:
    /// The first value or error counts. False when there was one already.
    bool set(T value) { return put(State(std::in_place_index<1>, std::move(value))); }
    bool fail(std::exception_ptr error) { return put(State(std::in_place_index<2>, std::move(error))); }

    bool is_set() const {
        std::lock_guard lock(mutex_);
        return state_.index() != 0;
    }

    /// Gives the value or throws the error; nothing when the time was over first. Throws Stopped.
    std::optional<T> wait(std::stop_token stop, std::optional<std::chrono::milliseconds> limit = {}) const {
        std::unique_lock lock(mutex_);
        auto is_there = [this] { return state_.index() != 0; };
        if (limit)
            changed_.wait_for(lock, stop, *limit, is_there);
        else
            changed_.wait(lock, stop, is_there);
        if (const std::exception_ptr* error = std::get_if<2>(&state_)) std::rethrow_exception(*error);
        if (const T* value = std::get_if<1>(&state_)) return *value;
        if (stop.stop_requested()) throw Stopped();
        return std::nullopt;
    }

    /// The same with one end for several waits. What is there by then is given, however late one comes.
    std::optional<T> wait_until(std::stop_token stop, std::chrono::steady_clock::time_point end) const {
        return wait(std::move(stop),
                    std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now()));
    }

private:
    using State = std::variant<std::monostate, T, std::exception_ptr>;

    bool put(State state) {
        std::lock_guard lock(mutex_);
        if (state_.index() != 0) return false;
        state_ = std::move(state);
        changed_.notify_all();
        return true;
    }

    mutable std::mutex mutex_; // guards state_
    mutable std::condition_variable_any changed_;
    State state_;
};

/// Runs the body as a task of its own, which no caller can cut short: whoever is stopped or has no more time
/// leaves, and the body goes on to its end. It must refer to nothing that goes before the tasks do. Its stop
/// token is that of the tasks.
template <class Body>
auto run_apart(Tasks& tasks, Body body) {
    using Result = std::invoke_result_t<Body&, std::stop_token>;
    auto outcome = std::make_shared<Outcome<Result>>();
    tasks.start([outcome, body = std::move(body)](std::stop_token stop) mutable {
        try {
            outcome->set(body(stop));
        } catch (...) {
            outcome->fail(std::current_exception());
        }
    });
    return outcome;
}
