/*
 * Delivers an event to the listeners registered for its name, in the order of their registration.
 * Dropping a Subscription only marks its entry; the next delivery takes it off the list.
 */
#include "core/events.h"

#include <algorithm>

Events::Subscription Events::listen(std::string name, Listener listener) {
    auto entry = std::make_shared<Entry>();
    entry->name = std::move(name);
    entry->listener = std::move(listener);
    std::lock_guard lock(mutex_);
    listeners_.push_back(entry);
    return Subscription(std::move(entry));
}

void Events::deliver(const Event& event) {
    std::vector<std::shared_ptr<Entry>> hearing;
    {
        // The copied pointers keep the entries alive once the lock is released, so listeners may
        // themselves listen or send.
        std::lock_guard lock(mutex_);
        std::erase_if(listeners_, [](const auto& entry) { return entry->dropped.load(); });
        std::copy_if(listeners_.begin(), listeners_.end(), std::back_inserter(hearing),
                     [&](const auto& entry) { return entry->name.empty() || entry->name == event.name; });
    }
    for (const std::shared_ptr<Entry>& entry : hearing) {
        std::lock_guard calling(entry->calling);
        // Checked under the entry's lock: drop sets the mark before it takes that lock, so either
        // the mark is seen here or drop waits. The lock is recursive, so a listener can drop
        // itself.
        if (entry->dropped) continue;
        try {
            entry->listener(event);
        } catch (...) {
            report_lost_exception("a listener to " + std::string(event.name));
        }
    }
}

Events::Subscription& Events::Subscription::operator=(Subscription&& other) noexcept {
    if (this != &other) {
        drop();
        entry_ = std::move(other.entry_);
    }
    return *this;
}

Events::Subscription::~Subscription() { drop(); }

void Events::Subscription::drop() {
    if (!entry_) return;
    entry_->dropped = true;                       // no further call begins
    { std::lock_guard calling(entry_->calling); } // and the one under way ends
    entry_.reset();
}
