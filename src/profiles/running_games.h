// Which games run and which are about to:
// a profile plays once at a time, and nobody touches its files meanwhile.
#pragma once

#include "core/events.h"
#include "core/wrapped_program.h"

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <vector>

struct GameInstance {
    std::uint32_t pid = 0;
    std::string profileId;
    std::string profileName;
    std::string version;         // its folder in "versions"
    std::string loader;          // empty for none
    std::uint64_t startedAt = 0; // Unix seconds
    bool onServer = false;       // it was started to join a server

    std::string minecraft_version; // not for the page
};

template <>
struct json::Describe<GameInstance> {
    using R = GameInstance;
    static constexpr Field fields[] = {
        field<&R::pid>(),    field<&R::profileId>(), field<&R::profileName>(), field<&R::version>(),
        field<&R::loader>(), field<&R::startedAt>(), field<&R::onServer>(),
    };
    static constexpr Info info{"GameInstance", fields};
};

/// Tells the list whenever it changes.
inline constexpr EventOf<std::vector<GameInstance>> game_instances_event{"game-instances"};

inline constexpr const char* post_exit_hook_runs = "Post-Exit-Hook läuft noch…";

class RunningGames {
public:
    /// A game that is to be ended has this long to save its world, and thirty times as long while it writes.
    explicit RunningGames(std::chrono::milliseconds time_to_end = std::chrono::seconds(10))
        : time_to_end_(time_to_end) {}

    /// As long as what it gives is held, the profile counts as starting. Throws when it starts or plays
    /// already, or when there are too many games.
    /// For launches alone: other work takes a turn (Profiles::take_turn).
    std::shared_ptr<void> begin_profile_launch(const std::string& profile_id);

    /// For whoever has ended a launch that is under way: until the profile is free.
    void wait_for_end_of_launch(const std::string& profile_id, std::stop_token stop);

    void register_running_game(GameInstance game, std::shared_ptr<Process> process);
    /// For whoever follows the game, when its process has ended. A game that was told to end has ended when
    /// Java has: behind a wrapper, it still saves.
    void wait_for_rest_of_game(std::uint32_t pid, std::stop_token stop);
    void unregister_running_game(std::uint32_t pid);
    /// Sends "game-instances". The last list that is told is the newest, whoever tells it.
    void tell_running_games(Events& events) const;

    /// In the order of their start.
    std::vector<GameInstance> list_running_games() const;
    std::optional<GameInstance> find_running_instance(const std::string& profile_id) const;
    /// Whether the profile's game runs or is about to.
    bool is_running_or_starting(const std::string& profile_id) const;
    /// The same test; throws "Dieses Profil wird bereits gestartet" or "Dieses Profil läuft bereits".
    void ensure_not_playing(const std::string& profile_id) const;

    /// As long as what it gives is held, the hook after the profile's last game runs. It may be saving the
    /// worlds: a launch waits for it, and what else would change them is refused.
    std::shared_ptr<void> begin_post_exit_hook(const std::string& profile_id);
    /// Throws "Post-Exit-Hook läuft noch…".
    void ensure_no_post_exit_hook(const std::string& profile_id) const;
    /// Whether the profile's game runs or is about to, or the hook after it still runs.
    bool is_in_use(const std::string& profile_id) const;

    /// Ends a game, but not what it has opened, such as a browser, and waits until its profile is free. False
    /// when the launcher started no such game or it has ended by itself.
    bool kill_game_process(std::uint32_t pid, std::stop_token stop);
    /// Ends all games at once; false when there was none.
    bool kill_all_games(std::stop_token stop);

private:
    struct Entry {
        GameInstance game;
        std::shared_ptr<Process> process;
        std::shared_ptr<const WrappedProgram> java = {}; // once it was told to end
    };
    const Entry* find(const std::string& profile_id) const;
    void refuse_when_playing(const std::string& profile_id) const;

    const std::chrono::milliseconds time_to_end_;
    std::condition_variable_any has_ended_; // a game or a launch
    mutable std::mutex telling_;            // held from the making of a list until all have heard it
    mutable std::mutex mutex_;              // guards what follows; held for moments only
    std::vector<Entry> running_;
    std::set<std::string> starting_;    // profiles
    std::multiset<std::string> saving_; // profiles whose post-exit hook runs
};
