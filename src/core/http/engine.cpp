/*
 * Runs libcurl's multi interface on one thread with epoll. Callers put orders into a queue under
 * the mutex; the thread carries them out, waits for a socket, the timer or the alarm, lets libcurl
 * act, and then has the transfers tell their callers. libcurl says through watch_socket and
 * set_timer what has to be waited for. Once the thread runs, the multi handle, the timer and
 * running_ are its own, so a caller reaches a running transfer only by an order.
 */
#include "core/http/engine.h"

#include <csignal>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace http {

using std::chrono::steady_clock;

/// Connections that are kept open for later requests.
constexpr long most_kept_connections = 64;

Engine::~Engine() {
    // The thread starts with the first message; an engine that never sent one has nothing to take
    // down.
    if (!thread_.joinable()) return;
    {
        std::lock_guard lock(mutex_);
        stopping_ = true;
    }
    // The thread may be in epoll_wait without a time limit and would not see the flag by itself.
    eventfd_write(alarm_, 1);
    thread_.join();
    // The thread has ended, so its members can be touched here. The handles leave the multi handle
    // before either is cleaned up, and events_ is closed after that, since libcurl may still call
    // watch_socket while it closes connections.
    for (auto& [transfer, exchange] : running_) curl_multi_remove_handle(multi_, exchange->handle());
    running_.clear();
    curl_multi_cleanup(multi_);
    unused_.clear();
    close(events_);
    close(alarm_);
}

Response Engine::send(const Message& message, std::stop_token stop, const Patience& patience) {
    // If the start throws, the flag stays unset and the next message tries again.
    std::call_once(started_, [this] { start_thread(); });
    std::unique_ptr<Exchange> exchange = take_exchange();
    auto transfer = std::make_shared<Transfer>(*this, message.url, patience, std::move(stop));
    exchange->prepare(message, transfer, settings_);
    Response response(transfer);
    // From here on the exchange belongs to the engine's thread; this side keeps only the transfer.
    give({Order::Kind::start, transfer, std::move(exchange)});
    transfer->wait_for_head();
    return response;
}

void Engine::start_thread() {
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (ready != CURLE_OK) throw Failure(curl_easy_strerror(ready));
    multi_ = curl_multi_init();
    curl_multi_setopt(multi_, CURLMOPT_SOCKETFUNCTION, &watch_socket);
    curl_multi_setopt(multi_, CURLMOPT_SOCKETDATA, this);
    curl_multi_setopt(multi_, CURLMOPT_TIMERFUNCTION, &set_timer);
    curl_multi_setopt(multi_, CURLMOPT_TIMERDATA, this);
    curl_multi_setopt(multi_, CURLMOPT_MAXCONNECTS, most_kept_connections);

    events_ = epoll_create1(EPOLL_CLOEXEC);
    alarm_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    // Edge-triggered, so nobody has to read the counter back: each write wakes epoll_wait anew,
    // and an old one doesn't keep it awake.
    epoll_event alarm{.events = EPOLLIN | EPOLLET, .data = {.fd = alarm_}};
    if (epoll_ctl(events_, EPOLL_CTL_ADD, alarm_, &alarm) != 0) throw SystemError(errno);
    thread_ = std::thread([this] { run(); });
}

std::unique_ptr<Exchange> Engine::take_exchange() {
    {
        std::lock_guard lock(mutex_);
        if (!unused_.empty()) {
            std::unique_ptr<Exchange> exchange = std::move(unused_.back());
            unused_.pop_back();
            return exchange;
        }
    }
    return std::make_unique<Exchange>();
}

void Engine::give(Order order) {
    bool wakes = false;
    {
        std::lock_guard lock(mutex_);
        orders_.push_back(std::move(order));
        // Only the first order after the thread said it would sleep writes to the alarm; those
        // that follow find the flag false and save the system call.
        wakes = std::exchange(asleep_, false);
    }
    if (wakes) eventfd_write(alarm_, 1);
}

void Engine::run() {
    // A connection that the other side has closed answers a write with a signal, which would end the program.
    pthread_setname_np(pthread_self(), "web");
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, nullptr);

    while (carry_out_orders()) {
        wait_for_network();
        tell_callers();
    }
}

bool Engine::carry_out_orders() {
    std::vector<Order> orders;
    {
        std::lock_guard lock(mutex_);
        if (stopping_) return false;
        orders.swap(orders_);
        // Set under the same lock as the swap, so an order is either in this batch or writes to
        // the alarm. A write that comes before epoll_wait begins isn't lost, as the event stays
        // ready for it.
        asleep_ = true; // soon: what is given from here on has to wake the thread
    }
    for (Order& order : orders) {
        Transfer* transfer = order.transfer.get();
        if (order.kind == Order::Kind::start) {
            CURL* handle = order.exchange->handle();
            running_.emplace(transfer, std::move(order.exchange));
            curl_multi_add_handle(multi_, handle);
        } else if (auto found = running_.find(transfer); found == running_.end()) {
            continue; // it has ended meanwhile
        } else if (order.kind == Order::Kind::resume) {
            curl_easy_pause(found->second->handle(), CURLPAUSE_CONT);
        } else {
            remove(transfer);
        }
    }
    return true;
}

void Engine::wait_for_network() {
    int most = -1;
    if (timer_) {
        // Rounded up, since 0.4 ms cut down to 0 would make the loop spin until the timer is due.
        // An overdue timer gives 0, and no timer leaves -1, which waits without limit.
        auto left = std::chrono::ceil<std::chrono::milliseconds>(*timer_ - steady_clock::now());
        most = static_cast<int>(std::max<std::int64_t>(0, left.count()));
    }
    epoll_event events[64];
    int count = epoll_wait(events_, events, std::size(events), most);
    {
        std::lock_guard lock(mutex_);
        asleep_ = false;
    }
    int running = 0;
    for (int i = 0; i < count; ++i) {
        if (events[i].data.fd == alarm_) continue;
        int what = 0;
        if (events[i].events & EPOLLIN) what |= CURL_CSELECT_IN;
        if (events[i].events & EPOLLOUT) what |= CURL_CSELECT_OUT;
        if (events[i].events & (EPOLLERR | EPOLLHUP)) what |= CURL_CSELECT_ERR;
        curl_multi_socket_action(multi_, events[i].data.fd, what, &running);
    }
    if (timer_ && *timer_ <= steady_clock::now()) {
        // Cleared before the call, because libcurl may set the next timer from within it, and that
        // one must stay.
        timer_.reset();
        curl_multi_socket_action(multi_, CURL_SOCKET_TIMEOUT, 0, &running);
    }
}

void Engine::tell_callers() {
    int left = 0;
    while (CURLMsg* message = curl_multi_info_read(multi_, &left)) {
        if (message->msg != CURLMSG_DONE) continue;
        Exchange* ended = nullptr;
        curl_easy_getinfo(message->easy_handle, CURLINFO_PRIVATE, &ended);
        ended->finish(message->data.result);
        // Holds the transfer while remove makes the exchange forget it. The message is no longer
        // valid after that either, so its result is read before.
        std::shared_ptr<Transfer> transfer = ended->transfer();
        remove(transfer.get());
        transfer->tell_caller();
    }
    for (auto& [transfer, exchange] : running_) transfer->tell_caller();
}

void Engine::remove(Transfer* transfer) {
    // The transfer must be among the running ones, as an empty node has nothing mapped;
    // carry_out_orders therefore looks it up first.
    auto node = running_.extract(transfer);
    std::unique_ptr<Exchange> exchange = std::move(node.mapped());
    curl_multi_remove_handle(multi_, exchange->handle());
    exchange->forget();
    // The exchange is offered for reuse only when its handle has left the multi handle, since
    // another caller may take it at once.
    std::lock_guard lock(mutex_);
    unused_.push_back(std::move(exchange));
}

int Engine::watch_socket(CURL*, curl_socket_t socket, int what, void* engine, void* known) {
    auto& self = *static_cast<Engine*>(engine);
    if (what == CURL_POLL_REMOVE) {
        epoll_ctl(self.events_, EPOLL_CTL_DEL, socket, nullptr);
        return 0;
    }
    epoll_event event{.events = 0, .data = {.fd = socket}};
    if (what & CURL_POLL_IN) event.events |= EPOLLIN;
    if (what & CURL_POLL_OUT) event.events |= EPOLLOUT;
    // The pointer is null until curl_multi_assign gives the socket one. It serves only as a mark
    // that epoll knows the socket, because adding it a second time would fail.
    epoll_ctl(self.events_, known == nullptr ? EPOLL_CTL_ADD : EPOLL_CTL_MOD, socket, &event);
    if (known == nullptr) curl_multi_assign(self.multi_, socket, engine);
    return 0;
}

int Engine::set_timer(CURLM*, long milliseconds, void* engine) {
    auto& self = *static_cast<Engine*>(engine);
    self.timer_.reset();
    // libcurl gives -1 for no timer. With 0 the timer is due at once, and the next wait doesn't
    // block.
    if (milliseconds >= 0) self.timer_ = steady_clock::now() + std::chrono::milliseconds(milliseconds);
    return 0;
}

} // namespace http
