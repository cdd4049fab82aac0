// What the user's friends see in Discord: the game that was started last, else what the page has chosen, else
// that the launcher is open. Callers only say what has changed; one task talks to Discord, so that a Discord
// that is missing or hangs holds up nobody. No failure is reported.
#pragma once

#include "platform/foundation.h"
#include "profiles/running_games.h"
#include "settings/settings.h"

#include <condition_variable>

namespace integrations {

struct LauncherActivity {
    std::string details;
    std::string state;
    std::string small_image; // empty for none, as is the next
    std::string small_text;
};

struct DiscordStatus {
    bool connected = false;
};

class DiscordPresence {
public:
    DiscordPresence(Foundation& base, const Settings& settings, const RunningGames& games);

    /// The task that talks to Discord, until it is stopped. It begins with an attempt to connect.
    void run(std::stop_token stop);

    /// Closes the connection and, when the settings allow it, makes a new one. Gives the attempt's number.
    std::uint64_t restart_discord_presence();
    /// Until that attempt, or a later one, has ended. Throws Stopped.
    void wait_for_attempt(std::uint64_t number, std::stop_token stop);
    /// Whether the last attempt found Discord, which may have gone since.
    bool discord_presence_connected() const;

    /// Holds until a game starts or ends, or the connection is made anew. A running game comes first.
    void set_launcher_discord_activity(LauncherActivity activity) { show(std::move(activity)); }

private:
    void show(std::optional<LauncherActivity> chosen);

    Foundation& base_;
    const Settings& settings_;
    const RunningGames& games_;

    mutable std::mutex mutex_; // guards the members below; held for moments only
    std::condition_variable_any changed_;
    std::uint64_t wanted_attempt_ = 1, ended_attempt_ = 0;
    bool connected_ = false;
    std::optional<LauncherActivity> chosen_;
    bool activity_changed_ = false;

    const Events::Subscription games_changed_;
};

} // namespace integrations

template <>
struct json::Describe<integrations::DiscordStatus> {
    static constexpr Field fields[] = {field<&integrations::DiscordStatus::connected>()};
    static constexpr Info info{"DiscordStatus", fields};
};
