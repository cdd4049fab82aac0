#include "core/http/transfer.h"

#include <cstring>

namespace http {

/// So much may wait for a caller who reads slower than the network delivers; then the transfer pauses.
constexpr std::size_t most_waiting = 1 << 20;

void Transfer::wait_for_head() {
    std::unique_lock lock = wait(0);
    if (status == 0) throw_failure();
}

std::size_t Transfer::read(char* into, std::size_t size) {
    if (position_ == taken_.size()) {
        taken_.clear();
        position_ = 0;
        std::unique_lock lock = wait(1);
        taken_.swap(received_);
        if (taken_.empty() && end_ != End::whole) throw_failure();
    }
    std::size_t count = std::min(size, taken_.size() - position_);
    std::memcpy(into, taken_.data() + position_, count);
    position_ += count;
    return count;
}

std::unique_lock<std::mutex> Transfer::wait(std::size_t least) {
    std::size_t enough = std::max(least, patience_.gathered);
    auto ready = [&] { return stop_.stop_requested() || has(enough); };
    std::unique_lock lock(mutex_);
    while (!ready()) {
        awaited_ = enough;
        bool told = changed_.wait_for(lock, patience_.pause, ready);
        awaited_ = nothing;
        if (told || has(least)) break;
        if (std::chrono::steady_clock::now() - last_news_ >= patience_.idle_limit) {
            throw TimedOut("no data for " + std::to_string(patience_.idle_limit / std::chrono::seconds(1)) +
                           " seconds");
        }
    }
    if (stop_.stop_requested()) throw Stopped();
    return lock;
}

void Transfer::WakeOnStop::operator()() const {
    // Under the lock, as the caller may be about to wait.
    std::lock_guard lock(transfer.mutex_);
    transfer.changed_.notify_all();
}

void Transfer::throw_failure() const {
    if (end_ == End::timed_out) throw TimedOut(failure_);
    throw Failure(failure_);
}

bool Transfer::take_pause() {
    std::lock_guard lock(mutex_);
    return std::exchange(paused_, false);
}

bool Transfer::ended() {
    std::lock_guard lock(mutex_);
    return end_ != End::open;
}

void Transfer::set_head(int its_status, std::string its_head) {
    std::lock_guard lock(mutex_);
    status = its_status;
    head = std::move(its_head);
    last_news_ = std::chrono::steady_clock::now();
}

bool Transfer::add(std::string_view bytes) {
    std::lock_guard lock(mutex_);
    last_news_ = std::chrono::steady_clock::now();
    if (received_.size() >= most_waiting) {
        paused_ = true;
        return false;
    }
    received_ += bytes;
    return true;
}

void Transfer::finish(End how, std::string why) {
    std::lock_guard lock(mutex_);
    end_ = how;
    failure_ = std::move(why);
}

void Transfer::tell_caller() {
    {
        std::lock_guard lock(mutex_);
        if (awaited_ == nothing || !has(awaited_)) return;
        awaited_ = nothing;
    }
    changed_.notify_one();
}

} // namespace http
