// What the rooms tell by events while a download runs, in the words of the page's list.
#pragma once

#include "core/events.h"
#include "downloads/download_records.h"

#include <condition_variable>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

struct TaskProgress {
    std::uint32_t percent = 0;
    std::string detail;
};

/// Collects the progress of the one task that runs. Whoever tells it is never held up.
class ProgressMirror {
public:
    explicit ProgressMirror(Events& events);

    /// From now on the events count that name this task as their cause.
    void follow(const DownloadTask& task);
    /// For a step that no event tells.
    void tell(TaskProgress progress);

    /// False when it was asked to stop.
    bool wait_for_news(std::stop_token stop);
    /// Nothing when there are none.
    std::optional<TaskProgress> take_news();

    /// Puts an event's payload into words. False when the event says nothing about such a request.
    using Wording = bool (*)(const DownloadRequest& request, std::string_view payload, TaskProgress& shown);

private:
    void hear(const Event& event, Wording wording);

    std::mutex mutex_; // guards what follows; held for moments only
    std::condition_variable_any changed_;
    std::string task_id_;
    DownloadRequest request_;
    TaskProgress progress_;
    bool has_news_ = false;

    std::vector<Events::Subscription> subscriptions_;
};
