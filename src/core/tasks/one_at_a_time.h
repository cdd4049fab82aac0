// Work on one target, a file or a folder, is done by one task at a time. The others wait and find it done.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <utility>

class OneAtATime {
public:
    class Turn {
    public:
        Turn(Turn&& other) noexcept : owner_(other.owner_), targets_(std::exchange(other.targets_, {})) {}
        ~Turn();

    private:
        friend OneAtATime;
        Turn(OneAtATime& owner, std::set<std::string> targets)
            : owner_(owner), targets_(std::move(targets)) {}
        OneAtATime& owner_;
        std::set<std::string> targets_;
    };

    /// Waits until nobody else works on the target. The turn ends when it is dropped. Throws Stopped.
    [[nodiscard]] Turn wait_for(const std::string& target, std::stop_token stop = {}) {
        return wait_for_all({target}, std::move(stop));
    }
    /// Takes all at once and holds none while it waits, so that two who want the same ones can't lock up.
    [[nodiscard]] Turn wait_for_all(std::set<std::string> targets, std::stop_token stop = {});
    /// For whoever must not wait: nothing when one of them is taken.
    [[nodiscard]] std::optional<Turn> take_if_free(std::set<std::string> targets);
    /// For work that may go on beside its like: waits only for who has the target alone.
    [[nodiscard]] Turn share(const std::string& target, std::stop_token stop = {});

private:
    struct Holders {
        std::size_t count = 0;
        bool share = false;
    };
    bool are_free(const std::set<std::string>& targets) const;
    Turn take(std::set<std::string> targets);

    std::mutex mutex_; // guards taken_, also in the two above; held for moments only
    std::condition_variable_any changed_;
    std::map<std::string, Holders> taken_;
};
