/*
 * Keeps an entry in taken_ for each target that is held, with the number of its holders and
 * whether they share it. Taking adds to that entry, and the Turn's destructor takes it back and
 * wakes the waiters. A Turn refers to its OneAtATime, which must outlive it.
 */
#include "core/tasks/one_at_a_time.h"

#include "core/error.h"

#include <algorithm>

OneAtATime::Turn OneAtATime::wait_for_all(std::set<std::string> targets, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    const auto all_free = [&] { return are_free(targets); };
    // On quitting, the holder gives up and frees the turn; a waiter that was stopped too must not take it.
    if (!all_free() && (!changed_.wait(lock, stop, all_free) || stop.stop_requested())) throw Stopped();
    return take(std::move(targets));
}

std::optional<OneAtATime::Turn> OneAtATime::take_if_free(std::set<std::string> targets) {
    const std::lock_guard lock(mutex_);
    return are_free(targets) ? std::optional(take(std::move(targets))) : std::nullopt;
}

bool OneAtATime::are_free(const std::set<std::string>& targets) const {
    return std::ranges::none_of(targets, [&](const std::string& target) { return taken_.contains(target); });
}

// Needs the mutex held and the targets free. A new entry has share false, which closes the target
// to sharers too.
OneAtATime::Turn OneAtATime::take(std::set<std::string> targets) {
    for (const std::string& target : targets) taken_[target].count = 1;
    return Turn(*this, std::move(targets));
}

OneAtATime::Turn OneAtATime::share(const std::string& target, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    const auto is_open = [&] {
        const auto taken = taken_.find(target);
        return taken == taken_.end() || taken->second.share;
    };
    if (!is_open() && (!changed_.wait(lock, stop, is_open) || stop.stop_requested())) throw Stopped();
    Holders& holders = taken_[target];
    holders.share = true;
    ++holders.count;
    return Turn(*this, {target});
}

OneAtATime::Turn::~Turn() {
    // A turn that was moved from has no targets left and must give nothing back.
    if (targets_.empty()) return;
    std::lock_guard lock(owner_.mutex_);
    for (const std::string& target : targets_) {
        const auto taken = owner_.taken_.find(target);
        // With two sharers the count goes from 2 to 1 to 0, and only then is the target free.
        if (--taken->second.count == 0) owner_.taken_.erase(taken);
    }
    owner_.changed_.notify_all();
}
