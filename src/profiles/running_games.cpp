/*
 * Keeps under one mutex which profiles are starting, which games run and which post-exit hooks are
 * under way. A launch takes a handle that refuses a second launch of the profile, and a game stays
 * listed from its registration until it is unregistered by its pid. The end of a launch or of a
 * listing wakes those who wait on has_ended_. To end a game is to terminate it, give it time, kill
 * it if need be, and then wait until someone else unregisters it, so the long waits run without
 * the mutex.
 */
#include "profiles/running_games.h"

#include "core/error.h"
#include "core/tasks/tasks.h"

#include <algorithm>

namespace {

constexpr std::size_t most_games = 6;

/// False when the game hangs. A large world takes minutes to save, so one that writes on gets its time again.
bool ends_by_itself(const WrappedProgram& game, std::chrono::milliseconds time, std::stop_token stop) {
    // 262144 bytes, the least that must be written in one round of waiting to earn another.
    constexpr std::uint64_t least_written = 256 << 10;
    std::uint64_t before = game.written_bytes();
    // With the default of 10 seconds a round, 30 rounds make five minutes at most, even for a game
    // that still writes.
    for (int times = 0; times < 30; ++times) {
        if (game.wait(stop, time)) return true;
        const std::uint64_t written = game.written_bytes();
        // From 1000000 to 1200000 bytes is too little and ends the waiting; 1300000 earns another
        // round. The numbers are unsigned, so a count that fell is tested first, and it counts as
        // progress.
        if (written >= before && written - before < least_written) return false;
        before = written;
    }
    return false;
}

} // namespace

std::shared_ptr<void> RunningGames::begin_profile_launch(const std::string& profile_id) {
    std::lock_guard lock(mutex_);
    refuse_when_playing(profile_id);
    // A profile can be registered while its launch handle is still held, and must not count twice.
    // With 4 games running and 2 starting, one of which is registered already, the sum is 4 + 1 =
    // 5 and one more may start.
    const auto only_starting =
        std::count_if(starting_.begin(), starting_.end(), [this](const auto& id) { return !find(id); });
    if (running_.size() + static_cast<std::size_t>(only_starting) >= most_games) {
        throw Error("Es laufen bereits " + std::to_string(most_games) +
                    " Minecraft-Instanzen. Beende eine Instanz, bevor du eine weitere startest.");
    }
    // The name is new here, since refuse_when_playing has thrown otherwise. Iterators of a set
    // stay valid while other names come and go, so the handle can erase by it later.
    const auto entry = starting_.insert(profile_id).first;
    // The handle owns nothing: it holds `this` with a deleter that runs when the last copy is
    // dropped. This object must outlive it, and nobody may drop that copy while holding mutex_,
    // which the deleter locks.
    return std::shared_ptr<void>(this, [this, entry](void*) {
        std::lock_guard ending(mutex_);
        starting_.erase(entry);
        has_ended_.notify_all();
    });
}

void RunningGames::wait_for_end_of_launch(const std::string& profile_id, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    // Also returns when the time is up or a stop is requested, and the caller isn't told which it
    // was.
    has_ended_.wait_for(lock, stop, time_to_end_, [&] { return !starting_.contains(profile_id); });
}

void RunningGames::register_running_game(GameInstance game, std::shared_ptr<Process> process) {
    std::lock_guard lock(mutex_);
    running_.push_back({std::move(game), std::move(process)});
}

void RunningGames::wait_for_rest_of_game(std::uint32_t pid, std::stop_token stop) {
    // A share of its own, so that the wait below needs no lock and the entry may be erased
    // meanwhile.
    std::shared_ptr<const WrappedProgram> java;
    {
        std::lock_guard lock(mutex_);
        const auto entry = std::ranges::find(running_, pid, [](const Entry& e) { return e.game.pid; });
        if (entry != running_.end()) java = entry->java;
    }
    // Empty for an unknown pid and for a game that nobody told to end; then there is no wait.
    if (java) java->wait(stop);
}

void RunningGames::unregister_running_game(std::uint32_t pid) {
    {
        std::lock_guard lock(mutex_);
        std::erase_if(running_, [pid](const Entry& entry) { return entry.game.pid == pid; });
    }
    has_ended_.notify_all();
}

void RunningGames::tell_running_games(Events& events) const {
    std::lock_guard one_at_a_time(telling_);
    events.send(game_instances_event, list_running_games());
}

std::vector<GameInstance> RunningGames::list_running_games() const {
    std::lock_guard lock(mutex_);
    std::vector<GameInstance> games;
    for (const Entry& entry : running_) games.push_back(entry.game);
    return games;
}

std::optional<GameInstance> RunningGames::find_running_instance(const std::string& profile_id) const {
    std::lock_guard lock(mutex_);
    const Entry* entry = find(profile_id);
    // The entry is copied while the lock is held, since a later registration or removal can move
    // or destroy it.
    return entry ? std::optional(entry->game) : std::nullopt;
}

bool RunningGames::is_running_or_starting(const std::string& profile_id) const {
    std::lock_guard lock(mutex_);
    return starting_.contains(profile_id) || find(profile_id);
}

void RunningGames::ensure_not_playing(const std::string& profile_id) const {
    std::lock_guard lock(mutex_);
    refuse_when_playing(profile_id);
}

void RunningGames::refuse_when_playing(const std::string& profile_id) const {
    if (starting_.contains(profile_id)) throw Error("Dieses Profil wird bereits gestartet");
    if (find(profile_id)) throw Error("Dieses Profil läuft bereits");
}

const RunningGames::Entry* RunningGames::find(const std::string& profile_id) const {
    const auto found = std::find_if(running_.begin(), running_.end(),
                                    [&](const Entry& entry) { return entry.game.profileId == profile_id; });
    return found == running_.end() ? nullptr : &*found;
}

std::shared_ptr<void> RunningGames::begin_post_exit_hook(const std::string& profile_id) {
    std::lock_guard lock(mutex_);
    // saving_ is a multiset, so two hooks of one profile can overlap. Erasing by iterator takes
    // out one of them, where erasing by name would free the profile too early.
    return std::shared_ptr<void>(this, [this, entry = saving_.insert(profile_id)](void*) {
        std::lock_guard ending(mutex_);
        saving_.erase(entry);
    });
}

void RunningGames::ensure_no_post_exit_hook(const std::string& profile_id) const {
    std::lock_guard lock(mutex_);
    if (saving_.contains(profile_id)) throw Error(post_exit_hook_runs);
}

bool RunningGames::is_in_use(const std::string& profile_id) const {
    std::lock_guard lock(mutex_);
    return starting_.contains(profile_id) || find(profile_id) || saving_.contains(profile_id);
}

bool RunningGames::kill_game_process(std::uint32_t pid, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    const auto find_entry = [&] {
        return std::find_if(running_.begin(), running_.end(),
                            [pid](const Entry& entry) { return entry.game.pid == pid; });
    };
    const auto entry = find_entry();
    if (entry == running_.end()) return false;
    // Set up by the first request to end the game; a second request shares it. The wait of no
    // length only asks whether the process has ended already.
    if (!entry->java) {
        if (entry->process->wait({}, std::chrono::milliseconds(0))) return false;
        entry->java = std::make_shared<WrappedProgram>(entry->process, "java");
    }
    const std::shared_ptr<const WrappedProgram> java = entry->java;
    // Unregistering needs this mutex, so holding it on would keep the entry from ever going away.
    // `entry` may be invalid from here on.
    lock.unlock();
    java->terminate();
    if (!ends_by_itself(*java, time_to_end_, stop)) {
        java->kill();
        java->wait(stop);
    }
    // The caller may want to start the profile again, or to delete it.
    lock.lock();
    // Searches anew each time, as the list may have changed. When the time runs out the answer is
    // still true, though the game may be listed yet.
    has_ended_.wait_for(lock, stop, time_to_end_, [&] { return find_entry() == running_.end(); });
    return true;
}

bool RunningGames::kill_all_games(std::stop_token stop) {
    const std::vector<GameInstance> games = list_running_games();
    // Atomic, as several calls may set it at the same time.
    std::atomic<bool> any = false;
    for_each_parallel(games, games.size(), stop, [&](const GameInstance& game, std::stop_token inner) {
        if (kill_game_process(game.pid, inner)) any = true;
    });
    return any;
}
