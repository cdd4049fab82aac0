/*
 * Keeps the list of downloads and lets a single worker run their jobs one after another. A change
 * is made under mutex_, then saved, sent to the page and signalled to the waiting threads. The
 * worker takes the first queued task, marks it active, runs its job without the lock and writes
 * the result back, while a second thread copies the job's progress into the entry. A task goes
 * from scheduled or queued to active and ends as completed or failed; one that was active when the
 * launcher ended is queued again. The mutex isn't recursive, so the helpers that expect it held
 * must not call functions that lock it.
 */
#include "downloads/download_queue.h"

#include "core/crypto/crypto.h"
#include "core/text/text.h"

#include <algorithm>

using Status = DownloadTaskStatus;

namespace {

constexpr std::uint64_t longest_pause = 30;      // seconds; the user may set his clock
constexpr std::chrono::seconds between_saves(1); // of mere progress
constexpr std::chrono::seconds between_tries(2); // to save what couldn't be

/// The list is read at each start and told at each step, and a stranger's modpack may name files of any
/// length.
constexpr std::size_t longest_line = 1000, longest_error = 64'000; // characters

// The ellipsis comes on top of the limit: "abcdef" cut to 4 gives "abcd…". Comparing the sizes in
// bytes is enough to see whether anything was cut.
std::string shortened(const std::string& text, std::size_t longest) {
    const std::string_view beginning = first_characters(text, longest);
    return std::string(beginning) + (beginning.size() < text.size() ? "…" : "");
}

std::vector<std::string> shortened(const std::vector<std::string>& lines) {
    constexpr std::size_t most_lines = 1000;
    std::vector<std::string> shown;
    for (const std::string& line : lines) {
        // Reached only if there is a line beyond the limit: 1003 lines give the first 1000 and "…
        // und 3 weitere", while exactly 1000 are shown without such a note.
        if (shown.size() == most_lines) {
            shown.push_back("… und " + std::to_string(lines.size() - most_lines) + " weitere");
            break;
        }
        shown.push_back(shortened(line, longest_line));
    }
    return shown;
}

/// What can be read of a damaged list. An entry that can't be stays as a failed download.
std::vector<DownloadTask> read_what_is_whole(const std::filesystem::path& file, std::uint64_t now) {
    std::vector<DownloadTask> tasks;
    json::Array entries;
    try {
        entries = json::read_record_text<json::Array>(read_file(file));
    } catch (const Error&) {
        // A file that isn't even an array of entries yields an empty list.
        return tasks;
    }
    // Each entry is read by itself, so that a damaged one doesn't cost the others.
    for (json::Value& entry : entries) {
        try {
            tasks.push_back(json::read_record_value<DownloadTask>(entry));
        } catch (const json::ReadError&) {
            DownloadTask& task = tasks.emplace_back();
            // A fresh id lets the player retry or clear the entry even if its own id is what can't
            // be read.
            task.id = random_uuid();
            task.label = entry.text_at("label");
            if (task.label.empty()) task.label = "Unbekannter Download";
            // The request is kept rather than dropped, so that a retry still has it to work with.
            task.request = json::read_record_value<decltype(task.request)>(entry["request"]);
            task.status = Status::failed;
            task.detail = "Download fehlgeschlagen";
            task.error = unreadable_download;
            task.createdAt = now;
        }
    }
    return tasks;
}

// The pointer leads into the vector, so it holds only until an entry is added or removed and must
// not be kept beyond the lock.
template <class Matches>
DownloadTask* find_task(std::vector<DownloadTask>& tasks, Matches matches) {
    const auto found = std::find_if(tasks.begin(), tasks.end(), matches);
    return found == tasks.end() ? nullptr : &*found;
}

} // namespace

DownloadQueue::DownloadQueue(const std::filesystem::path& launcher_data_dir, const Clock& clock,
                             DiagnosticLog& log, Events& events, Tasks& tasks, Job job)
    : store_(launcher_data_dir / "downloads.json", clock, log), clock_(clock), log_(log), events_(events),
      tasks_(tasks), job_(std::move(job)), progress_(events) {
    // Needs no lock, since no other thread knows the queue yet.
    load_download_tasks();
}

// A last try for changes that couldn't be saved. It can do without the lock because the threads
// that share the list have ended.
DownloadQueue::~DownloadQueue() {
    if (!is_saved_) save_download_tasks();
}

// The file --------------------------------------------------------------------------------------------------

void DownloadQueue::load_download_tasks() {
    try {
        // Where nothing is stored yet, the list begins empty.
        queue_.tasks = store_.read().value_or(std::vector<DownloadTask>());
    } catch (const Error&) {
        // The order matters: the damaged file is read while it is still in its place, then set
        // aside, and then replaced by what could be saved of it.
        queue_.tasks = read_what_is_whole(store_.file(), clock_.unix_seconds());
        // A folder in which nothing can be renamed takes no new file either.
        pass_over_errors([&] { store_.set_aside(); });
        save_download_tasks();
    }
    // An active task here was cut short with the last launcher. It is queued again and keeps its
    // targetProfileId, so that the job can go on in the profile it had begun. The file needn't be
    // rewritten for this, as reading it again leads to the same result.
    for (DownloadTask& task : queue_.tasks) {
        if (task.status != Status::active) continue;
        task.status = Status::queued;
        task.detail = "Nach Launcher-Neustart fortgesetzt";
    }
}

void DownloadQueue::save_download_tasks() {
    // Noted before the attempt, so that a failing disk too is asked at most once in between_saves
    // by mere progress.
    saved_at_ = clock_.steady_now();
    try {
        store_.overwrite(queue_.tasks);
        is_saved_ = true;
    } catch (const Error& error) {
        // Only the first failure in a row is logged; otherwise the repeated tries would fill the
        // log every two seconds.
        if (!std::exchange(is_saved_, false)) return;
        log_.write_diagnostic_log("downloads", "downloads.json konnte nicht gespeichert werden: " +
                                                   std::string(error.what()));
    }
}

void DownloadQueue::count_tasks() {
    // Counted afresh each time instead of being kept up to date at every change of status. One
    // active, two queued and one scheduled task give 1 and 3.
    queue_.activeCount = queue_.pendingCount = 0;
    for (const DownloadTask& task : queue_.tasks) {
        queue_.activeCount += task.status == Status::active;
        queue_.pendingCount += task.status == Status::queued || task.status == Status::scheduled;
    }
}

void DownloadQueue::send_download_state() {
    count_tasks();
    events_.send(downloads_event, queue_);
}

void DownloadQueue::publish_download_state() {
    save_download_tasks();
    send_download_state();
    // Two kinds of waiters share the condition, the worker and wait_for_all, so waking just one
    // might miss the one concerned.
    changed_.notify_all();
}

// What the player does --------------------------------------------------------------------------------------

void DownloadQueue::add(const DownloadTask& task) {
    std::lock_guard lock(mutex_);
    append(task);
}

void DownloadQueue::append(const DownloadTask& task) {
    queue_.tasks.push_back(task);
    // Marks the task as one that wait_for_all waits for, unlike those left over from an earlier
    // launcher.
    asked_for_.insert(task.id);
    // Must be set before the notification: the worker's wait checks this flag and would otherwise
    // sleep on until its pause is over.
    wakeup_ = true;
    publish_download_state();
}

std::string DownloadQueue::find_or_add(const DownloadTask& task,
                                       const std::function<bool(const DownloadTask&)>& does_the_same) {
    // Held from the search to the adding, so that two callers can't both add the same work. For
    // that reason does_the_same must not call the queue.
    std::lock_guard lock(mutex_);
    const auto find_same = [&](std::initializer_list<Status> in_status) {
        return find_task(queue_.tasks, [&](const DownloadTask& listed) {
            return std::find(in_status.begin(), in_status.end(), listed.status) != in_status.end() &&
                   does_the_same(listed);
        });
    };
    // Work under way is preferred to an idle entry. Completed tasks aren't searched at all, so the
    // same wish is added anew after them.
    if (const DownloadTask* under_way = find_same({Status::queued, Status::active})) {
        asked_for_.insert(under_way->id);
        return under_way->id;
    }
    if (DownloadTask* idle = find_same({Status::scheduled, Status::failed})) {
        begin_again(*idle);
        // Still valid, because begin_again rewrites the entry in place and keeps its id.
        return idle->id;
    }
    append(task);
    return task.id;
}

void DownloadQueue::retry_download(const std::string& id) {
    std::lock_guard lock(mutex_);
    DownloadTask* task = find(id);
    if (task == nullptr) throw Error("Download nicht gefunden");
    begin_again(*task);
}

// Builds a fresh task and takes over just what identifies it, so that progress, error, times and a
// schedule fall back to their defaults. A scheduled task thereby loses its date and is ready to
// run.
void DownloadQueue::begin_again(DownloadTask& task) {
    DownloadTask again;
    again.id = task.id;
    again.label = task.label;
    again.request = task.request;
    again.createdAt = task.createdAt;
    again.detail = "Wird erneut versucht";
    // What has failed goes on in the profile that it had begun.
    if (task.status != Status::completed) again.targetProfileId = task.targetProfileId;
    task = std::move(again);
    asked_for_.insert(task.id);
    wakeup_ = true;
    publish_download_state();
}

void DownloadQueue::clear_download_history() {
    std::lock_guard lock(mutex_);
    std::erase_if(queue_.tasks, [](const DownloadTask& task) { return task.status == Status::completed; });
    publish_download_state();
}

void DownloadQueue::clear_failed_download(const std::string& id) {
    std::lock_guard lock(mutex_);
    const std::size_t removed = std::erase_if(queue_.tasks, [&](const DownloadTask& task) {
        // Both must match, so a task that is waiting or running can't be removed this way and
        // gives the error below.
        return task.id == id && task.status == Status::failed;
    });
    if (removed == 0) throw Error("Fehlgeschlagener Download nicht gefunden");
    publish_download_state();
}

DownloadQueueSnapshot DownloadQueue::snapshot() {
    std::lock_guard lock(mutex_);
    // The counts may be out of date, for instance after loading, when nothing has been sent yet.
    count_tasks();
    return queue_;
}

DownloadTask* DownloadQueue::find(std::string_view id) {
    return find_task(queue_.tasks, [&](const DownloadTask& task) { return task.id == id; });
}

// Gives the first in the order of the list. Queued tasks are therefore taken in the order they
// were added, and a retried one keeps its old place.
DownloadTask* DownloadQueue::find(Status status) {
    return find_task(queue_.tasks, [&](const DownloadTask& task) { return task.status == status; });
}

// The work --------------------------------------------------------------------------------------------------

void DownloadQueue::start() {
    std::lock_guard lock(mutex_);
    // A second call does nothing. That there is one worker, and so at most one active task, rests
    // on this.
    if (std::exchange(started_, true)) return;
    tasks_.start([this](std::stop_token stop) { run_download_worker(stop); });
    tasks_.start([this](std::stop_token stop) { tell_progress(stop); });
    // Without this, a failed save would wait for the next change, which may not come for a long
    // time.
    tasks_.repeat(between_tries, between_tries, [this](std::stop_token) {
        std::lock_guard held(mutex_);
        if (!is_saved_) save_download_tasks();
    });
}

void DownloadQueue::wait_for_all(std::stop_token stop) {
    // A task that was removed from the list counts as ended, because only listed ones are looked
    // at.
    const auto all_ended = [this] {
        return std::none_of(queue_.tasks.begin(), queue_.tasks.end(), [this](const DownloadTask& task) {
            return asked_for_.contains(task.id) && task.status != Status::completed &&
                   task.status != Status::failed;
        });
    };
    std::unique_lock lock(mutex_);
    // With nothing to wait for, the queue isn't started, and leftovers of an earlier launcher stay
    // where they are.
    if (all_ended()) return;
    // start() takes the same mutex and would block forever if it were still held. What changes in
    // the gap is seen by the wait, which checks the list first.
    lock.unlock();
    start();
    lock.lock();
    changed_.wait(lock, stop, all_ended);
}

void DownloadQueue::run_download_worker(std::stop_token stop) {
    // The worker holds a copy, so the list may change freely while the job runs without the lock.
    while (const std::optional<DownloadTask> task = take_next(stop)) {
        JobOutcome outcome;
        std::optional<std::string> error;
        try {
            const Tell tell{std::bind_front(&ProgressMirror::tell, &progress_),
                            std::bind_front(&DownloadQueue::note_new_profile, this, task->id)};
            outcome = job_(*task, tell, stop);
        } catch (const std::exception& failure) {
            error = failure.what();
        } catch (...) {
            error = "Unbekannter Fehler";
        }
        // It still counts as active, so the next launcher runs it again.
        if (error && stop.stop_requested()) return;
        // Also reached when a stop came but the job succeeded all the same; otherwise the next
        // launcher would repeat finished work.
        complete(*task, outcome, error);
    }
}

std::optional<DownloadTask> DownloadQueue::take_next(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    while (!stop.stop_requested()) {
        const std::uint64_t now = clock_.unix_seconds();
        // The worker sleeps until the next task is due, but no longer than the limit. At 1000, a
        // task for 1012 gives a pause of 12 seconds; one for 1500 gives 30, after which the clock
        // is read again.
        std::uint64_t pause = longest_pause;
        for (DownloadTask& task : queue_.tasks) {
            if (task.status != Status::scheduled || !task.scheduledAt) continue;
            if (*task.scheduledAt <= now)
                task.status = Status::queued;
            else
                pause = std::min(pause, *task.scheduledAt - now);
        }
        // All tasks that are due have been queued by now, so among them the place in the list
        // decides, not the time they were planned for.
        if (DownloadTask* task = find(Status::queued)) {
            task->status = Status::active;
            task->progress = 1;
            task->detail = "Download wird vorbereitet";
            task->startedAt = now;
            // Comes before the job can begin, so that its first progress is already followed.
            progress_.follow(*task);
            publish_download_state();
            return *task;
        }
        // Cleared under the lock right after the list was searched. A change can only come once
        // the wait lets go of the lock, and then sets the flag again, so none is missed.
        wakeup_ = false;
        changed_.wait_for(lock, stop, std::chrono::seconds(pause), [this] { return wakeup_; });
    }
    return {};
}

void DownloadQueue::note_new_profile(const std::string& task_id, const std::string& profile_id) {
    std::lock_guard lock(mutex_);
    DownloadTask* task = find(task_id); // which may have been put back to its beginning
    if (task == nullptr) return;
    task->targetProfileId = profile_id;
    // Saved at once rather than with the next progress: after a crash the job would otherwise not
    // know its profile.
    save_download_tasks();
}

void DownloadQueue::complete(const DownloadTask& taken, const JobOutcome& outcome,
                             const std::optional<std::string>& error) {
    std::lock_guard lock(mutex_);
    // The last news must be shown while the task is still active, since show_progress finds it by
    // that status.
    if (show_progress()) send_download_state();

    DownloadTask* task = find(Status::active);
    if (task == nullptr) task = find(taken.id); // it was to be tried again meanwhile
    if (task == nullptr) return;
    task->finishedAt = clock_.unix_seconds();
    task->error.reset();
    // A failed task keeps its progress and its targetProfileId, which a retry takes over.
    if (error) {
        task->error = shortened(*error, longest_error);
        task->status = Status::failed;
        task->detail = "Download fehlgeschlagen";
    } else {
        task->status = Status::completed;
        task->progress = 100;
        task->detail = "Download abgeschlossen";
        // The profile to go on in has served its purpose. This has to precede show_modpack, which
        // sets the field again to the finished profile.
        task->targetProfileId.reset();
        if (outcome) show_modpack(*task, *outcome);
    }
    publish_download_state();
}

void DownloadQueue::show_modpack(DownloadTask& task, const modpacks::InstalledModpack& modpack) {
    task.manualDownloads = modpack.manualDownloads;
    task.failedFiles = shortened(modpack.failedFiles);
    task.targetProfileName = modpack.profileName;
    task.targetProfileId = modpack.profileId;
    task.detail = "Modpack vollständig importiert";
    if (!task.manualDownloads.empty() || !task.failedFiles.empty()) {
        // Counts the files of the result, not the shortened lines: of 1500 failures the list shows
        // 1000 and a note, but the text says 1500.
        task.detail = "Modpack importiert · " + std::to_string(task.manualDownloads.size()) +
                      " manuelle Nachträge · " + std::to_string(modpack.failedFiles.size()) +
                      " weitere Fehler";
    }
    // Manual downloads alone don't send this event.
    if (!task.failedFiles.empty())
        events_.send(install_issues_event, ModpackInstallIssues{modpack.profileId, task.failedFiles});
}

bool DownloadQueue::show_progress() {
    // Taken even if no task is active, so that old news isn't left for the next one.
    const std::optional<TaskProgress> news = progress_.take_news();
    DownloadTask* task = find(Status::active);
    if (!news || task == nullptr) return false;
    task->progress = news->percent;
    task->detail = shortened(news->detail, longest_line);
    return true;
}

/// Beside the worker, so that no transfer waits for the page's list or for the disk.
void DownloadQueue::tell_progress(std::stop_token stop) {
    using namespace std::chrono;
    while (progress_.wait_for_news(stop)) {
        std::unique_lock lock(mutex_);
        // The news may have been taken by complete in the meantime; then there is nothing to save
        // or send.
        if (!show_progress()) continue;
        const auto begin = steady_clock::now();
        // The page hears of each step shown here, but the disk is spared: progress lost in a crash
        // does no harm.
        if (clock_.steady_now() - saved_at_ >= between_saves) save_download_tasks();
        send_download_state();
        // Released before the pause, so that the worker and the commands can get at the list. The
        // pause is four times the work: 50 ms of saving and sending are followed by 200 ms of
        // rest, which leaves at most about a fifth of the time to this thread.
        lock.unlock();
        // A history of many thousand downloads takes its time. It mustn't take all of it.
        sleep_for(duration_cast<milliseconds>(4 * (steady_clock::now() - begin)), stop);
    }
}
