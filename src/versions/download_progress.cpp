/*
 * Sends progress to the page and puts the events of parallel steps in order. tell passes on what
 * the current step says and keeps the rest; finish moves on and replays it. A step that never
 * finishes holds back all later ones.
 */
#include "versions/download_progress.h"

void emit_download_progress(Events& events, const LauncherDownloadProgress& progress,
                            std::string_view cause) {
    events.send(download_progress_event, progress, cause);
}

void emit_download_init(Events& events, std::string message, std::uint32_t percent, std::string_view cause) {
    emit_download_progress(events, {"init", std::move(message), 0, 0, percent}, cause);
}

void ProgressInTurn::tell(Step step, LauncherDownloadProgress progress) {
    std::lock_guard lock(mutex_);
    if (step == current_)
        tell_(progress);
    else
        at(step).told.push_back(std::move(progress));
}

void ProgressInTurn::finish(Step step) {
    std::lock_guard lock(mutex_);
    at(step).finished = true;
    while (current_ != Step::end && at(current_).finished) {
        current_ = static_cast<Step>(static_cast<int>(current_) + 1);
        // Step::end has no slot in steps_, so at() must not be reached with it.
        if (current_ == Step::end) return;
        for (const LauncherDownloadProgress& progress : at(current_).told) tell_(progress);
        at(current_).told.clear();
    }
}
