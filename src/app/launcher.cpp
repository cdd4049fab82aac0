#include "app/launcher.h"

#include "app/rooms.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "launch/game_dir_files.h"
#include "profiles/profile_in_making.h"

#include <chrono>
#include <iostream>
#include <thread>
#include <tuple>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace {

constexpr std::string_view quitting = "quitting";
/// Longer than any request that a quitting launcher lets finish.
constexpr std::chrono::minutes longest_quitting(2);

/// Leaves those of games that have been started since.
void clear_game_dirs(Profiles& profiles, std::filesystem::file_time_type begun) {
    std::vector<Profile> all;
    pass_over_errors([&] { all = profiles.load_profile_store().profiles; }); // who needs one hears of it
    for (const Profile& profile : all)
        remove_left_argument_files(profiles.resolve_profile_game_dir(profile), begun);
}

} // namespace

DataDirectoryLock::DataDirectoryLock(const std::filesystem::path& data_dir) {
    std::error_code ignored;
    std::filesystem::create_directories(data_dir, ignored);
    descriptor_ = open((data_dir / "launcher.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
    // A disk that is full or can't be written is no reason not to start.
    if (descriptor_ < 0) return;
    const auto end = std::chrono::steady_clock::now() + longest_quitting;
    for (bool waits = false;; waits = true) {
        if (flock(descriptor_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) {
            std::ignore = ftruncate(descriptor_, 0); // the last one's note
            return;
        }
        if (!is_quitting() || std::chrono::steady_clock::now() > end) break;
        if (!waits) std::cerr << "Der vorige Launcher beendet sich noch. Dieser wartet auf ihn.\n";
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    close(descriptor_);
    throw Error("Der Launcher läuft bereits mit diesem Datenordner: " + data_dir.string());
}

DataDirectoryLock::~DataDirectoryLock() {
    if (descriptor_ >= 0) close(descriptor_);
}

void DataDirectoryLock::note_quitting() const {
    // On a full disk the next one fails as long as this one quits.
    if (descriptor_ >= 0) std::ignore = pwrite(descriptor_, quitting.data(), quitting.size(), 0);
}

bool DataDirectoryLock::is_quitting() const {
    char note[quitting.size()];
    const ssize_t size = pread(descriptor_, note, sizeof note, 0);
    return size > 0 && std::string_view(note, static_cast<std::size_t>(size)) == quitting;
}

Launcher::Launcher(Environment environment, std::filesystem::path program)
    : lock_(UserFolders::of(environment).launcher_data_dir()), base_{std::move(environment),
                                                                     std::move(program)},
      note_quitting_(base_.tasks.stopping(), NoteQuitting{lock_}), rooms_(std::make_unique<Rooms>(base_)) {
    try {
        begin();
    } catch (...) {
        base_.tasks.stop(); // before any room goes
        throw;
    }
}

Launcher::~Launcher() { base_.tasks.stop(); }

/// Clears away what a killed launcher has left, and starts what runs in the background. The page's first call
/// waits for this, so whatever takes time is a task.
void Launcher::begin() {
    remove_left_temporary_files(base_.data_dir);
    base_.tasks.start([this, begun = std::filesystem::file_time_type::clock::now()](std::stop_token) {
        clear_game_dirs(rooms_->profiles.store, begun);
    });
    for (const std::filesystem::path& folder : base_.journals.unfinished_folders()) {
        // Whoever takes the turn finishes what was begun there. A world may be half replaced.
        base_.tasks.start([this, folder](std::stop_token stop) {
            const OneAtATime::Turn turn =
                rooms_->profiles.store.take_turns({folder}, stop, Profiles::MissingFolder::accepted);
        });
    }
    rooms_->sharing.drafts.remove_unfinished();
    base_.tasks.start(
        [this](std::stop_token) { remove_left_in_making(rooms_->packs.store.prepared_packs_dir()); });
    base_.tasks.start(
        [this](std::stop_token) { remove_left_in_making(rooms_->modpacks.context.imports_dir()); });
    base_.tasks.start(
        [this](std::stop_token stop) { remove_left_profiles_and_worlds(rooms_->profiles.store, stop); });

    rooms_->accounts.microsoft_sessions.keep_microsoft_session_fresh();
    base_.tasks.repeat(std::chrono::minutes(1), std::chrono::minutes(1),
                       [this](std::stop_token) { rooms_->accounts.vault.write_kept_changes(); });
    base_.tasks.start([this](std::stop_token stop) { rooms_->integrations.discord.run(stop); });
    base_.tasks.start([this](std::stop_token) { rooms_->integrations.updater.purge_stale_update_files(); });
}

void Launcher::resume_games() { rooms_->launch.watch.follow_left_games(); }

void Launcher::resume_activity() { rooms_->social.activity.tell_latest_game(); }

void Launcher::resume_downloads() { rooms_->downloads.queue.start(); }

bool Launcher::exit_requested() const { return rooms_->integrations.updater.has_handed_over(); }

void Launcher::wait_for_work(std::stop_token stop) {
    rooms_->downloads.queue.wait_for_all(stop);
    rooms_->launch.watch.wait_for_all(stop);
    rooms_->integrations.analytics.wait_for_all(stop);
}
