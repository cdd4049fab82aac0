// Parallel work whose results are taken in the order of a list, and questions that are asked only once.
#pragma once

#include "core/tasks/one_at_a_time.h"
#include "core/tasks/outcome.h"

#include <functional>
#include <map>

namespace packs {

/// How many files are read or written at a time.
inline constexpr std::size_t files_at_once = 8;

/// Works on items 0 to count - 1 in the background while the caller takes their results one by one. The
/// caller thus sees the error of the earliest item, not the one that came first.
/// The destructor stops what is left.
template <class T>
class WorkAhead {
public:
    using Work = std::function<T(std::size_t index, std::stop_token stop)>;

    WorkAhead(std::size_t count, std::size_t at_once, Work work)
        : results_(count), workers_([this, at_once, work = std::move(work)](std::stop_token stop) {
              try {
                  run_parallel(results_.size(), at_once, stop,
                               [&](std::size_t index, std::stop_token inner) { run(work, index, inner); });
              } catch (const Stopped&) {
                  // Nobody takes a result any more.
              }
          }) {}

    /// Waits for the item's result, or throws its error.
    T take(std::size_t index, std::stop_token stop) const {
        Result result = *results_[index].wait(std::move(stop));
        if (!result.value) throw Error(result.error);
        return std::move(*result.value);
    }

private:
    struct Result {
        std::optional<T> value;
        std::string error;
    };

    void run(const Work& work, std::size_t index, const std::stop_token& stop) {
        try {
            results_[index].set({work(index, stop), {}});
        } catch (const Error& error) {
            results_[index].set({std::nullopt, error.what()});
        } catch (...) {
            results_[index].fail(std::current_exception());
        }
    }

    std::vector<Outcome<Result>> results_;
    std::jthread workers_;
};

/// A cache of answers. The first caller of a question runs `find`;
/// all others wait and get its result, or its error.
template <class T>
class AskedOnce {
public:
    template <class Find>
    const T& get(const std::string& question, std::stop_token stop, Find find) {
        const OneAtATime::Turn turn = being_asked_.wait_for(question, std::move(stop));
        const Answer* answer = known(question);
        if (!answer) {
            try {
                answer = keep(question, {find(), {}});
            } catch (const Error& error) {
                answer = keep(question, {std::nullopt, error.what()});
            }
        }
        if (!answer->value) throw Error(answer->error);
        return *answer->value;
    }

    /// For an answer that came along with another.
    void learn(const std::string& question, T value) { keep(question, {std::move(value), {}}); }

private:
    struct Answer {
        std::optional<T> value;
        std::string error;
    };

    const Answer* known(const std::string& question) {
        const std::lock_guard lock(mutex_);
        const auto found = answers_.find(question);
        return found == answers_.end() ? nullptr : &found->second;
    }
    const Answer* keep(const std::string& question, Answer answer) {
        const std::lock_guard lock(mutex_);
        return &answers_.emplace(question, std::move(answer)).first->second;
    }

    OneAtATime being_asked_;
    std::mutex mutex_; // guards answers_, which never change once they are there; held for moments only
    std::map<std::string, Answer> answers_;
};

} // namespace packs
