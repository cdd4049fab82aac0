/*
 * Holds the single slot for a running operation and lets a cancel reach it by its id, even before
 * it has begun. An expected id has a stop source waiting, which the operation takes over when it
 * begins. A ShareOperation occupies the slot from its constructor to its destructor.
 */
#include "sharing/share_operations.h"

#include "core/error.h"
#include "sharing/share_checks.h"

namespace sharing {

void ShareOperations::expect(const std::string& id) {
    const std::lock_guard lock(mutex_);
    // Puts a fresh stop source in place, so an earlier cancel under the same id doesn't count for
    // the new request.
    expected_[id] = {};
}

void ShareOperations::cancel_share_operation(const std::string& id) {
    validate_share_id(id);
    const std::lock_guard lock(mutex_);
    if (running_ && running_->first == id) running_->second.request_stop();
    if (const auto waiting = expected_.find(id); waiting != expected_.end()) waiting->second.request_stop();
}

bool ShareOperations::is_one_running() const {
    const std::lock_guard lock(mutex_);
    return running_.has_value();
}

std::stop_source ShareOperations::begin_share_operation(const std::string& id) {
    const std::lock_guard lock(mutex_);
    // Taken out before the checks that may throw, so a refused operation leaves no entry behind.
    const auto expected = expected_.extract(id);
    validate_share_id(id);
    if (running_) throw Error("Ein Profiltransfer läuft bereits");
    // Copies of a stop source share one state: a cancel through `running_` reaches the operation's
    // copy, and one that came while the id was only expected is already set.
    return running_.emplace(id, expected ? expected.mapped() : std::stop_source()).second;
}

void ShareOperations::end_share_operation() {
    const std::lock_guard lock(mutex_);
    running_.reset();
}

// The order of the members matters. The callback runs at once if the launcher is already quitting,
// so `stop_` must exist before it. If beginning throws, the destructor doesn't run, and the slot
// of the other operation stays untouched.
ShareOperation::ShareOperation(ShareOperations& operations, std::string id, std::stop_token quitting)
    : operations_(operations), id_(std::move(id)), quitting_(std::move(quitting)),
      stop_(operations.begin_share_operation(id_)),
      stop_on_quitting_(quitting_, [this] { stop_.request_stop(); }) {}

void ShareOperation::ensure_share_not_cancelled() const {
    if (stop_.stop_requested()) throw Stopped();
}

void ShareOperation::emit_share_progress(std::string_view phase, std::uint64_t completed,
                                         std::uint64_t total) const {
    operations_.events_.send(share_progress_event,
                             ProfileShareProgress{id_, std::string(phase), completed, total});
}

} // namespace sharing
