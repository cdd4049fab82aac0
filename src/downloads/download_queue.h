// The downloads and installations that wait for their turn: shown to the player as a list, worked off one
// after another, and kept in downloads.json, so that the next launcher goes on where this one ended.
#pragma once

#include "core/clock.h"
#include "core/diagnostic_log.h"
#include "core/events.h"
#include "core/files/json_store.h"
#include "core/tasks/tasks.h"
#include "downloads/download_records.h"
#include "downloads/progress_mirror.h"
#include "modpacks/install_records.h"

#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>

/// What there is to tell of a job that succeeded.
using JobOutcome = std::optional<modpacks::InstalledModpack>;

class DownloadQueue {
public:
    /// What a job tells the list while it runs.
    struct Tell {
        std::function<void(TaskProgress)> progress; // of steps that have no event
        /// Kept as the task's targetProfileId until it is completed, so that the job can go on there after a
        /// restart or a failure.
        std::function<void(const std::string& profile_id)> new_profile;
    };
    /// Does what a task asks for. Its events name the task as their cause. It throws the text for the user.
    using Job = std::function<JobOutcome(const DownloadTask& task, const Tell& tell, std::stop_token stop)>;

    /// Reads the list. Nothing runs before start().
    DownloadQueue(const std::filesystem::path& launcher_data_dir, const Clock& clock, DiagnosticLog& log,
                  Events& events, Tasks& tasks, Job job);
    /// Its tasks have ended before.
    ~DownloadQueue();

    /// Begins to work, with what the launcher before left unfinished.
    void start();

    void add(const DownloadTask& task);
    /// Adds a task, unless one that isn't completed does the same: that one begins now if it has failed or
    /// waits for its time. Gives the id of the task that does it.
    std::string find_or_add(const DownloadTask& task,
                            const std::function<bool(const DownloadTask&)>& does_the_same);
    /// Puts a task back to its beginning, whatever became of it. Throws "Download nicht gefunden".
    void retry_download(const std::string& id);
    /// Forgets all that are completed.
    void clear_download_history();
    /// Throws "Fehlgeschlagener Download nicht gefunden".
    void clear_failed_download(const std::string& id);
    DownloadQueueSnapshot snapshot();

    /// Until all have ended that were added or tried again by this launcher; starts when there are any.
    void wait_for_all(std::stop_token stop);

private:
    void load_download_tasks();
    void run_download_worker(std::stop_token stop);
    void tell_progress(std::stop_token stop);
    /// Waits for a task whose turn it is. Nothing when it was asked to stop.
    std::optional<DownloadTask> take_next(std::stop_token stop);
    void note_new_profile(const std::string& task_id, const std::string& profile_id);
    void complete(const DownloadTask& taken, const JobOutcome& outcome,
                  const std::optional<std::string>& error);

    // All these are called with the lock held.
    DownloadTask* find(std::string_view id);
    DownloadTask* find(DownloadTaskStatus status);
    void append(const DownloadTask& task);
    void begin_again(DownloadTask& task);
    /// False when there is nothing new to show.
    bool show_progress();
    void show_modpack(DownloadTask& task, const modpacks::InstalledModpack& modpack);
    void count_tasks();
    /// Follows every change.
    void publish_download_state();
    /// A failure is no error: it is tried again until it succeeds.
    void save_download_tasks();
    void send_download_state();

    const JsonStore<std::vector<DownloadTask>> store_;
    const Clock& clock_;
    DiagnosticLog& log_;
    Events& events_;
    Tasks& tasks_;
    const Job job_;
    ProgressMirror progress_;

    std::mutex mutex_; // guards what follows; held from a change until it is stored and told
    std::condition_variable_any changed_;
    DownloadQueueSnapshot queue_;
    std::set<std::string> asked_for_; // since this launcher began
    std::chrono::steady_clock::time_point saved_at_{};
    bool is_saved_ = true; // else the next launcher would repeat what is done
    bool started_ = false;
    bool wakeup_ = false; // the worker is to look at the list again
};
