// An answer on its way: the engine's thread fills it, its caller waits for it and reads.
#pragma once

#include "core/http/web.h"

#include <condition_variable>
#include <limits>
#include <mutex>

namespace http {

/// How a caller waits for an answer.
struct Patience {
    /// It is woken when so much of the body has come, at the end, or after each pause if there is anything
    /// new. So a small file needs one wake-up, and a slow line still shows its progress.
    std::size_t gathered = 0;
    std::chrono::milliseconds pause = std::chrono::hours(1);
    /// It gives up when nothing has come for so long.
    std::chrono::milliseconds idle_limit = std::chrono::hours(24);
};

struct Transfer {
    enum class End { open, whole, failed, timed_out };

    Transfer(Engine& its_engine, std::string its_url, const Patience& its_patience, std::stop_token its_stop)
        : engine(its_engine), url(std::move(its_url)), patience(its_patience), stop(std::move(its_stop)) {}

    // For the caller. Both throw Failure or Stopped.
    void wait_for_head();
    std::size_t read(char* into, std::size_t size);
    /// Whether the engine has paused because the caller was slow; it is to go on then.
    bool take_pause();
    bool ended();

    // For the engine. The caller hears of all this by tell_caller alone.
    void set_head(int its_status, std::string its_head);
    /// False when too much is waiting to be read already; the same bytes come again after the pause.
    bool add(std::string_view bytes);
    void finish(End how, std::string why);
    void tell_caller();

    Engine& engine;
    const std::string url;
    // They no longer change once the caller has seen the head.
    int status = 0;
    std::string head; // the header lines

private:
    static constexpr std::size_t nothing = std::numeric_limits<std::size_t>::max();

    bool has(std::size_t bytes) const {
        return end_ != End::open || (status != 0 && received_.size() >= bytes);
    }
    void wait(std::unique_lock<std::mutex>& lock, std::size_t least);
    void throw_failure() const;

    const Patience patience;
    const std::stop_token stop;

    std::mutex mutex_; // guards what follows, and the head until it has come
    std::condition_variable_any changed_;
    std::string received_;          // what the caller hasn't taken yet
    std::size_t awaited_ = nothing; // how much the caller waits for
    bool paused_ = false;
    End end_ = End::open;
    std::string failure_;
    std::chrono::steady_clock::time_point last_news_ = std::chrono::steady_clock::now();

    // The caller's own: taken in one piece, handed out in the sizes that it asks for.
    std::string taken_;
    std::size_t position_ = 0;
};

} // namespace http
