#include "core/tasks/one_at_a_time.h"

#include "core/error.h"

#include <algorithm>

OneAtATime::Turn OneAtATime::wait_for_all(std::set<std::string> targets, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    const auto all_free = [&] {
        return std::ranges::none_of(targets,
                                    [&](const std::string& target) { return taken_.contains(target); });
    };
    // On quitting, the holder gives up and frees the turn; a waiter that was stopped too must not take it.
    if (!all_free() && (!changed_.wait(lock, stop, all_free) || stop.stop_requested())) throw Stopped();
    taken_.insert(targets.begin(), targets.end());
    return Turn(*this, std::move(targets));
}

OneAtATime::Turn::~Turn() {
    if (targets_.empty()) return;
    std::lock_guard lock(owner_.mutex_);
    for (const std::string& target : targets_) owner_.taken_.erase(target);
    owner_.changed_.notify_all();
}
