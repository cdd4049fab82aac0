// Preparing, publishing and importing a share are operations: one runs at a time, under an id that the page
// chose, tells its progress and can be cancelled.
#pragma once

#include "core/events.h"

#include <map>
#include <mutex>
#include <stop_token>

namespace sharing {

struct ProfileShareProgress {
    std::string operationId;
    std::string phase;
    std::uint64_t completedBytes = 0; // while preparing, both count files
    std::uint64_t totalBytes = 0;
};
inline constexpr EventOf<ProfileShareProgress> share_progress_event{"profile-share-progress"};

class ShareOperations {
public:
    explicit ShareOperations(Events& events) : events_(events) {}

    /// The page has asked for this operation, whose task may not have begun yet: a cancel that overtakes the
    /// task counts all the same.
    void expect(const std::string& id);
    /// An unknown id is no error.
    void cancel_share_operation(const std::string& id);
    bool is_one_running() const;

private:
    friend class ShareOperation;
    std::stop_source begin_share_operation(const std::string& id);
    void end_share_operation();

    Events& events_;
    mutable std::mutex mutex_; // guards what follows; held for moments only
    std::map<std::string, std::stop_source> expected_;
    std::optional<std::pair<std::string, std::stop_source>> running_;
};

/// The one that runs, as long as this lives.
class ShareOperation {
public:
    /// Throws when the id is none or another operation runs.
    ShareOperation(ShareOperations& operations, std::string id, std::stop_token quitting);
    ShareOperation(const ShareOperation&) = delete;
    ~ShareOperation() { operations_.end_share_operation(); }

    /// The page cancels, or the launcher ends.
    std::stop_token stop() const { return stop_.get_token(); }
    /// The launcher ends: for what a cancel must not cut short.
    std::stop_token quitting() const { return quitting_; }
    /// Throws Stopped.
    void ensure_share_not_cancelled() const;

    void emit_share_progress(std::string_view phase, std::uint64_t completed, std::uint64_t total) const;

private:
    ShareOperations& operations_;
    const std::string id_;
    const std::stop_token quitting_;
    std::stop_source stop_;
    const std::stop_callback<std::function<void()>> stop_on_quitting_;
};

} // namespace sharing

template <>
struct json::Describe<sharing::ProfileShareProgress> {
    using R = sharing::ProfileShareProgress;
    static constexpr Field fields[] = {field<&R::operationId>(), field<&R::phase>(),
                                       field<&R::completedBytes>(), field<&R::totalBytes>()};
    static constexpr Info info{"ProfileShareProgress", fields};
};
