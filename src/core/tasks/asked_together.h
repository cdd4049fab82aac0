// A question that several ask at the same time. One of them finds out; the others wait and get the same
// answer, or the same failure. Nothing is kept for whoever asks later.
//
//     return lists_.ask(loader, stop, [&] { return fetch_list(loader, stop); });
#pragma once

#include "core/tasks/outcome.h"

#include <map>

template <class Answer>
class AskedTogether {
public:
    /// Throws what finding out throws, or Stopped.
    template <class FindOut>
    Answer ask(const std::string& question, std::stop_token stop, FindOut find_out) {
        while (true) {
            const auto mine = std::make_shared<Outcome<Answer>>();
            const auto shared = first_asked(question, mine);
            if (shared == mine) return answer(question, *mine, find_out);
            try {
                return *shared->wait(stop);
            } catch (const Stopped&) {
                if (stop.stop_requested()) throw;
                // Only who was finding out has given up.
            }
        }
    }

private:
    using Shared = std::shared_ptr<Outcome<Answer>>;

    Shared first_asked(const std::string& question, const Shared& mine) {
        std::lock_guard lock(mutex_);
        return under_way_.try_emplace(question, mine).first->second;
    }

    template <class FindOut>
    Answer answer(const std::string& question, Outcome<Answer>& outcome, FindOut& find_out) {
        const auto end = [&] {
            std::lock_guard lock(mutex_);
            under_way_.erase(question);
        };
        try {
            Answer found = find_out();
            end();
            outcome.set(found);
            return found;
        } catch (...) {
            end();
            outcome.fail(std::current_exception());
            throw;
        }
    }

    std::mutex mutex_; // guards under_way_
    std::map<std::string, Shared> under_way_;
};
