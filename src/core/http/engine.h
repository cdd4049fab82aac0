// Drives all transfers on one thread, so that everybody shares its connections. Callers wait on their own
// threads.
#pragma once

#include "core/http/exchange.h"

#include <thread>
#include <unordered_map>

namespace http {

class Engine {
public:
    explicit Engine(const Environment& environment) : settings_(environment) {}
    /// Every response must be gone.
    ~Engine();

    /// Sends a message and waits for the answer's head. Redirects aren't followed. Throws Failure or Stopped.
    Response send(const Message& message, std::stop_token stop, const Patience& patience = {});

    /// A paused transfer goes on.
    void resume(std::shared_ptr<Transfer> transfer) { give({Order::Kind::resume, std::move(transfer), {}}); }
    /// Ends a transfer of which nobody wants to hear any more.
    void drop(std::shared_ptr<Transfer> transfer) { give({Order::Kind::drop, std::move(transfer), {}}); }

private:
    struct Order {
        enum class Kind { start, resume, drop } kind;
        std::shared_ptr<Transfer> transfer;
        std::unique_ptr<Exchange> exchange; // for a start
    };

    // On the callers' threads.
    void start_thread();
    std::unique_ptr<Exchange> take_exchange();
    void give(Order order);

    // On the engine's thread.
    void run();
    void wait_for_network();
    bool carry_out_orders();
    void remove(Transfer* transfer);
    void tell_callers();
    static int watch_socket(CURL*, curl_socket_t socket, int what, void* engine, void* known);
    static int set_timer(CURLM*, long milliseconds, void* engine);

    const NetworkSettings settings_;
    std::once_flag started_;
    std::thread thread_;

    std::mutex mutex_; // guards what follows; held for moments only
    std::vector<Order> orders_;
    std::vector<std::unique_ptr<Exchange>> unused_;
    bool asleep_ = false; // an order has to wake the thread
    bool stopping_ = false;

    // The engine's thread's own.
    CURLM* multi_ = nullptr;
    int events_ = -1; // epoll
    int alarm_ = -1;  // wakes the thread
    std::optional<std::chrono::steady_clock::time_point> timer_;
    std::unordered_map<Transfer*, std::unique_ptr<Exchange>> running_;
};

} // namespace http
