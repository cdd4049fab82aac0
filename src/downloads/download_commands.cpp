/*
 * Makes the queue reachable for the page under fixed command names; enqueuing alone goes through
 * the jobs first, which turn the request into a task.
 */
#include "downloads/download_commands.h"

void add_download_commands(Commands& commands, DownloadQueue& queue, DownloadJobs& jobs) {
    commands.add("get_downloads", {}, [&] { return queue.snapshot(); }).same_as_event = downloads_event.name;
    commands.add(
        "enqueue_download", {"request", "scheduledAt"},
        [&](std::stop_token stop, DownloadRequest request, std::optional<std::uint64_t> scheduled_at) {
            // If this throws, as for a profile that isn't found, the list stays as it was.
            const DownloadTask task = jobs.new_task(request, scheduled_at, stop);
            queue.add(task);
            return task;
        });
    commands.add("retry_download", {"taskId"}, [&](std::string id) { queue.retry_download(id); });
    commands.add("clear_download_history", {}, [&] { queue.clear_download_history(); });
    commands.add("clear_failed_download", {"taskId"},
                 [&](std::string id) { queue.clear_failed_download(id); });
}
