#include "core/tasks/one_at_a_time.h"

#include "core/error.h"

OneAtATime::Turn OneAtATime::wait_for(const std::string& target, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    if (!changed_.wait(lock, stop, [&] { return !taken_.contains(target); })) throw Stopped();
    return Turn(*this, taken_.insert(target).first);
}

OneAtATime::Turn::~Turn() {
    {
        std::lock_guard lock(owner_.mutex_);
        owner_.taken_.erase(target_);
    }
    owner_.changed_.notify_all();
}
