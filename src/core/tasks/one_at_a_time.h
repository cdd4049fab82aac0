// Work on one target, a file or a folder, is done by one task at a time. The others wait and find it done.
#pragma once

#include <condition_variable>
#include <mutex>
#include <set>
#include <stop_token>
#include <string>

class OneAtATime {
public:
    class Turn {
    public:
        Turn(const Turn&) = delete;
        ~Turn();

    private:
        friend OneAtATime;
        Turn(OneAtATime& owner, std::set<std::string>::iterator target) : owner_(owner), target_(target) {}
        OneAtATime& owner_;
        std::set<std::string>::iterator target_;
    };

    /// Waits until nobody else works on the target. The turn ends when it is dropped. Throws Stopped.
    [[nodiscard]] Turn wait_for(const std::string& target, std::stop_token stop = {});

private:
    std::mutex mutex_; // guards taken_; held for moments only
    std::condition_variable_any changed_;
    std::set<std::string> taken_;
};
