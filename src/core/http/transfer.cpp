#include "core/http/transfer.h"

#include <cstring>

namespace http {

/// So much may wait for a caller who reads slower than the network delivers; then the transfer pauses.
constexpr std::size_t most_waiting = 1 << 20;

void Transfer::wait_for_head() {
    std::unique_lock lock(mutex_);
    wait(lock, 0);
    if (status == 0) throw_failure();
}

std::size_t Transfer::read(char* into, std::size_t size) {
    if (position_ == taken_.size()) {
        taken_.clear();
        position_ = 0;
        std::unique_lock lock(mutex_);
        wait(lock, 1);
        taken_.swap(received_);
        if (taken_.empty() && end_ != End::whole) throw_failure();
    }
    std::size_t count = std::min(size, taken_.size() - position_);
    std::memcpy(into, taken_.data() + position_, count);
    position_ += count;
    return count;
}

void Transfer::wait(std::unique_lock<std::mutex>& lock, std::size_t least) {
    std::size_t wished = std::max(least, patience.gathered);
    while (true) {
        if (stop.stop_requested()) throw Stopped();
        if (has(wished)) return;
        awaited_ = wished;
        changed_.wait_for(lock, stop, patience.pause, [&] { return has(wished); });
        awaited_ = nothing;
        if (has(least)) return;
        if (std::chrono::steady_clock::now() - last_news_ >= patience.idle_limit) {
            throw TimedOut("no data for " + std::to_string(patience.idle_limit / std::chrono::seconds(1)) +
                           " seconds");
        }
    }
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
    }
    changed_.notify_one();
}

} // namespace http
