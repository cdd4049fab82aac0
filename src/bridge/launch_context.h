// What all requests of one game share. It lives until the game has ended and the last of them is answered.
#pragma once

#include "bridge/launch_mods.h"
#include "core/tasks/outcome.h"
#include "profiles/profile.h"

#include <typeindex>

namespace bridge {

class BridgeLaunchContext : public std::enable_shared_from_this<BridgeLaunchContext> {
public:
    Profile profile; // as it was launched
    std::filesystem::path game_dir;
    std::string account_uuid; // of the Minecraft account that plays
    std::stop_token ended;    // the game has ended, or the launcher quits
    std::shared_ptr<Outcome<LaunchModDigests>> mods_being_read;

    /// The mods as they were at the start; waits until they are read. Throws Stopped, or
    /// "Minecraft-Instanz wurde beendet".
    LaunchModDigests mod_digests(std::stop_token stop) const { return *mods_being_read->wait(stop); }

    /// What a room keeps for this game between its requests, made when it is first asked for.
    template <class State>
    State& state() const {
        std::lock_guard lock(mutex_);
        std::shared_ptr<void>& kept = states_[typeid(State)];
        if (!kept) kept = std::make_shared<State>();
        return *static_cast<State*>(kept.get());
    }

private:
    mutable std::mutex mutex_; // guards states_; held for moments only
    mutable std::map<std::type_index, std::shared_ptr<void>> states_;
};

} // namespace bridge
