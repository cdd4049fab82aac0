// What happens is told by named events: to the page, and to listeners inside the program.
#pragma once

#include "core/json/records.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

struct Event {
    std::string_view name;
    std::string_view payload; // JSON text; read it with json::read_record_text
    std::string_view cause; // the id of the queued download that caused it, empty for none; not for the page
};

/// An event's name and what it tells. Each is a constant in the header of whoever sends it.
template <class Payload>
struct EventOf {
    const char* name;
};

class Events {
public:
    using Listener = std::function<void(const Event&)>;

    /// Keeps a listener until it is dropped. Dropping it waits for a call of it that is under way.
    class Subscription;

    /// Listeners run on the sender's thread, one after the other: a sender holds no lock that they need. One
    /// that throws is told on standard error and doesn't keep the event from the others.
    template <class Payload>
    void send(EventOf<Payload> event, const std::type_identity_t<Payload>& payload,
              std::string_view cause = {}) {
        std::string text = json::write_compact_json(payload);
        deliver({event.name, text, cause});
    }

    /// Hears one event, or every event when the name is empty.
    [[nodiscard]] Subscription listen(std::string name, Listener listener);

private:
    struct Entry {
        std::string name;
        Listener listener;
        std::recursive_mutex calling; // held during a call of the listener
        std::atomic<bool> dropped = false;
    };
    void deliver(const Event& event);

    std::mutex mutex_; // guards listeners_; never held while a listener runs
    std::vector<std::shared_ptr<Entry>> listeners_;

public:
    class Subscription {
    public:
        Subscription() = default;
        Subscription(Subscription&&) = default;
        Subscription& operator=(Subscription&& other) noexcept;
        ~Subscription();

    private:
        friend Events;
        explicit Subscription(std::shared_ptr<Entry> entry) : entry_(std::move(entry)) {}
        void drop();
        std::shared_ptr<Entry> entry_;
    };
};
