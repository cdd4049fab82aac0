/*
 * Turns the events of a running download into a percentage and a German line of text. The
 * constructor subscribes one wording function to each event name in a table; hear() lets an event
 * through when its cause is the task set by follow(), and the wording then changes the shared
 * progress in place. tell() replaces that progress without an event. Both raise has_news_ and wake
 * whoever sits in wait_for_news(), who then collects the state with take_news(). Several changes
 * between two collections come out as one, the newest.
 */
#include "downloads/progress_mirror.h"

#include "modpacks/install_records.h"
#include "versions/download_progress.h"
#include "versions/java_runtimes.h"

#include <algorithm>

namespace {

std::string text(std::uint64_t number) { return std::to_string(number); }

// An unknown phase gets the general label at the end, so a new phase needs no change here. The
// labels are literals, which is why the returned view outlives the local array.
std::string_view label_of_phase(std::string_view phase) {
    constexpr std::pair<std::string_view, std::string_view> labels[] = {
        {"done", "Abgeschlossen"},
        {"profile", "Profil erstellen"},
        {"dependencies", "Abhängigkeiten prüfen"},
        {"files", "Pack-Dateien synchronisieren"},
        {"metadata", "Dateien auflösen"},
        {"overrides", "Overrides kopieren"},
        {"mods", "Mods synchronisieren"},
    };
    for (const auto& [known, label] : labels) {
        if (known == phase) return label;
    }
    return "Modpack installieren";
}

// Only done gives 100: 3 of 7 shows 42, and 7 of 7 stays at 99 until then. Without a total there
// is nothing to divide by, so the former percentage stands, lowered to 95 if it was higher. The
// count is widened to 64 bits before it is multiplied by 100, so that large counts don't overflow.
void install_stage_label(const modpacks::TorvaneInstallProgress& told, TaskProgress& shown) {
    if (told.done)
        shown.percent = 100;
    else if (told.total != 0)
        shown.percent = static_cast<std::uint32_t>(
            std::min<std::uint64_t>(std::uint64_t(told.current) * 100 / told.total, 99));
    else
        shown.percent = std::min(shown.percent, 95u);

    shown.detail = label_of_phase(told.phase);
    // An error takes the place of the file name and the count.
    if (told.error) {
        shown.detail += " · " + *told.error;
    } else if (!told.currentFile.empty()) {
        shown.detail += " · " + told.currentFile;
        if (told.total != 0) shown.detail += " (" + text(told.current) + "/" + text(told.total) + ")";
    }
}

// An empty contentType compares unequal to "modpack", so a request without a type is no modpack.
bool is_modpack_file(const DownloadRequest& request) {
    if (const auto* mod = std::get_if<ModrinthModRequest>(&request)) return mod->contentType == "modpack";
    if (const auto* mod = std::get_if<CurseforgeModRequest>(&request)) return mod->contentType == "modpack";
    return false;
}

bool word_java_download(const DownloadRequest& request, std::string_view payload, TaskProgress& shown) {
    const auto* java = std::get_if<JavaRequest>(&request);
    if (java == nullptr) return false;
    const auto percent = json::read_record_text<std::uint32_t>(payload);
    // The percentage never falls within a task: after 60, an event with 40 still shows 60, and one
    // with 130 shows 100.
    shown.percent = std::max(shown.percent, std::min(percent, 100u));
    shown.detail =
        "Java " + text(java->majorVersion) + " wird heruntergeladen (" + text(shown.percent) + "%)";
    return true;
}

bool word_game_download(const DownloadRequest& request, std::string_view payload, TaskProgress& shown) {
    if (!std::holds_alternative<ProfileRequest>(request)) return false;
    const auto told = json::read_record_text<LauncherDownloadProgress>(payload);
    // Taken as told, up to 100, so unlike Java's it may fall again.
    shown.percent = std::min(told.percent, 100u);
    shown.detail = told.stage;
    if (!told.file.empty()) {
        shown.detail += " · " + told.file;
        if (told.total != 0)
            shown.detail += " (" + text(told.downloaded) + " / " + text(told.total) + " Bytes)";
    }
    return true;
}

bool word_modpack_installation(const DownloadRequest& request, std::string_view payload,
                               TaskProgress& shown) {
    if (!std::holds_alternative<ModpackRequest>(request)) return false;
    install_stage_label(json::read_record_text<modpacks::TorvaneInstallProgress>(payload), shown);
    return true;
}

bool word_modpack_import(const DownloadRequest& request, std::string_view payload, TaskProgress& shown) {
    if (!std::holds_alternative<MrpackImportRequest>(request) &&
        !std::holds_alternative<CurseforgeImportRequest>(request) && !is_modpack_file(request))
        return false;
    install_stage_label(json::read_record_text<modpacks::TorvaneInstallProgress>(payload), shown);
    return true;
}

// Each function also checks the kind of request. A Java download that a ProfileRequest causes is
// thus passed over, although its cause fits.
constexpr std::pair<const char*, ProgressMirror::Wording> wordings[] = {
    {java_download_event.name, word_java_download},
    {download_progress_event.name, word_game_download},
    {modpacks::install_event.name, word_modpack_installation},
    {modpacks::import_event.name, word_modpack_import},
};

} // namespace

ProgressMirror::ProgressMirror(Events& events) {
    for (const auto& [name, wording] : wordings) {
        // The callbacks hold this. subscriptions_ is the last member and so is destroyed first,
        // while the mutex and the progress still exist.
        subscriptions_.push_back(
            events.listen(name, [this, wording = wording](const Event& event) { hear(event, wording); }));
    }
}

void ProgressMirror::follow(const DownloadTask& task) {
    std::lock_guard lock(mutex_);
    task_id_ = task.id;
    if (const auto* request = std::get_if<DownloadRequest>(&task.request)) request_ = *request;
    progress_ = {task.progress, task.detail};
    // News of the former task that nobody took is dropped, lest it be shown for this one.
    has_news_ = false;
}

void ProgressMirror::tell(TaskProgress progress) {
    {
        std::lock_guard lock(mutex_);
        progress_ = std::move(progress);
        has_news_ = true;
    }
    // Called after the lock is released, so that the woken thread doesn't run straight into it.
    changed_.notify_one();
}

void ProgressMirror::hear(const Event& event, Wording wording) {
    {
        std::lock_guard lock(mutex_);
        // Before the first follow() the task's id is empty and would equal an empty cause, hence
        // the first check.
        if (event.cause.empty() || event.cause != task_id_) return;
        if (!wording(request_, event.payload, progress_)) return;
        has_news_ = true;
    }
    changed_.notify_one();
}

// A request to stop ends the wait as well, and it wins: the result is false then even when there
// is news.
bool ProgressMirror::wait_for_news(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    return changed_.wait(lock, stop, [this] { return has_news_; }) && !stop.stop_requested();
}

std::optional<TaskProgress> ProgressMirror::take_news() {
    std::lock_guard lock(mutex_);
    if (!std::exchange(has_news_, false)) return {};
    return progress_;
}
