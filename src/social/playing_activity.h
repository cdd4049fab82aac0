// Tells the user's friends what he plays: as long as a game runs, the social backend hears of it every two
// minutes, and forgets it after five.
#pragma once

#include "core/clock.h"
#include "core/tasks/tasks.h"
#include "profiles/running_games.h"
#include "social/session_renewal.h"
#include "social/social_connection.h"
#include "social/social_session.h"

#include <chrono>
#include <cstdint>
#include <mutex>
#include <stop_token>
#include <string>

struct PlayingActivity {
    std::string type = "playing";
    std::string name = "Minecraft";
    std::string details;
    std::string status;
    std::string application = "Torvane Launcher";
    std::string source;      // the launcher's client id
    std::uint64_t start = 0; // Unix milliseconds
    std::uint64_t ttl = 300; // seconds
};

template <>
struct json::Describe<PlayingActivity> {
    using R = PlayingActivity;
    static constexpr Field fields[] = {
        field<&R::type>(),        field<&R::name>(),   field<&R::details>(), field<&R::status>(),
        field<&R::application>(), field<&R::source>(), field<&R::start>(),   field<&R::ttl>(),
    };
    static constexpr Info info{"PlayingActivity", fields};
};

class ActivityHeartbeat {
public:
    /// Tests have shorter seconds.
    ActivityHeartbeat(SocialConnection& connection, SocialSession& session, SessionRenewal& renewal,
                      const RunningGames& games, Tasks& tasks, const Clock& clock,
                      std::chrono::milliseconds second = std::chrono::seconds(1));

    /// Takes the place of what was told before, and returns at once. `SocialConnection` ends it.
    void set_playing_activity(const std::string& profile_name, const std::string& minecraft_version,
                              bool on_server);
    /// Tells of the running game that was started last. False when none runs.
    bool tell_latest_game();

private:
    void run_activity_heartbeat(const PlayingActivity& activity, std::uint64_t generation,
                                std::stop_token stop);
    bool hides_activity(std::stop_token stop);
    void send_activity_heartbeat(const PlayingActivity& activity, std::uint64_t generation,
                                 std::stop_token stop);

    SocialConnection& connection_;
    SocialSession& session_;
    SessionRenewal& renewal_;
    const RunningGames& games_;
    Tasks& tasks_;
    const Clock& clock_;
    const std::chrono::milliseconds second_;
    /// Held from the look at the running games to what is told of them,
    /// so that none is told of whose end has been seen to.
    std::mutex latest_mutex_;
};
