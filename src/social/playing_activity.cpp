#include "social/playing_activity.h"

#include "accounts/torvane_tokens.h"
#include "core/text/text.h"
#include "core/torvane_services.h"

#include <algorithm>
#include <iostream>
#include <utility>

namespace {

// In seconds.
constexpr int usual_wait = 120, first_retry = 5, longest_retry = 60;

/// The text of the error that the body throws; empty for none. The end of the session is for the heartbeat.
template <class Body>
std::string failure_of(Body body) {
    try {
        body();
        return {};
    } catch (const SessionExpired&) {
        throw;
    } catch (const Error& error) {
        return error.what();
    }
}

} // namespace

ActivityHeartbeat::ActivityHeartbeat(SocialConnection& connection, SocialSession& session,
                                     SessionRenewal& renewal, const RunningGames& games, Tasks& tasks,
                                     const Clock& clock, std::chrono::milliseconds second)
    : connection_(connection), session_(session), renewal_(renewal), games_(games), tasks_(tasks),
      clock_(clock), second_(second) {}

void ActivityHeartbeat::set_playing_activity(const std::string& profile_name,
                                             const std::string& minecraft_version, bool on_server) {
    PlayingActivity activity;
    activity.details = "Profil: " + std::string(trim(profile_name));
    activity.status = on_server ? "Spielt auf einem Server" : "Minecraft " + minecraft_version;
    activity.source = TorvaneServices::get().clientId;
    activity.start = clock_.unix_milliseconds();
    const std::uint64_t generation = session_.advance_activity_generation();
    tasks_.start([this, activity, generation](std::stop_token stop) {
        try {
            run_activity_heartbeat(activity, generation, stop);
        } catch (const SessionExpired&) {
            // Nobody is signed in, or no longer.
        }
    });
}

bool ActivityHeartbeat::tell_latest_game() {
    std::lock_guard lock(latest_mutex_);
    const std::vector<GameInstance> games = games_.list_running_games();
    if (games.empty()) return false;
    const GameInstance& latest = games.back();
    set_playing_activity(latest.profileName, latest.minecraft_version, latest.onServer);
    return true;
}

void ActivityHeartbeat::run_activity_heartbeat(const PlayingActivity& activity, std::uint64_t generation,
                                               std::stop_token stop) {
    int wait = 0, retry = first_retry;
    while (sleep_for(wait * second_, stop) && session_.activity_generation() == generation) {
        bool is_hidden = false;
        std::string failure = failure_of([&] { is_hidden = hides_activity(stop); });
        if (!failure.empty()) {
            failure = "visibility check failed: " + failure;
        } else if (is_hidden) {
            failure_of([&] {
                connection_.send_activity({.method = "DELETE", .url = "/me/activity"}, generation, stop);
            });
        } else {
            failure = failure_of([&] { send_activity_heartbeat(activity, generation, stop); });
            if (failure.empty())
                retry = first_retry;
            else
                failure += "; retrying in " + std::to_string(retry) + "s";
        }
        wait = usual_wait;
        if (!failure.empty()) {
            std::cerr << "[activity] " + failure + "\n";
            wait = std::exchange(retry, std::min(2 * retry, longest_retry));
        }
    }
}

bool ActivityHeartbeat::hides_activity(std::stop_token stop) {
    connection_.ensure_social_connected(stop);
    const PrivacySettings privacy = connection_.fetch_my_social_profile(stop).privacy;
    return is_activity_hidden(privacy.presence, privacy.activityVisibility);
}

void ActivityHeartbeat::send_activity_heartbeat(const PlayingActivity& activity, std::uint64_t generation,
                                                std::stop_token stop) {
    const http::Request request = http::Request::json("PUT", "/me/activity", activity);
    for (bool is_renewed = false;; is_renewed = true) {
        const std::optional<SocialTokens> tokens = session_.social_session_tokens();
        if (session_.activity_generation() != generation) return; // the game has ended meanwhile
        if (!tokens) throw Error(is_renewed ? "Anmeldung abgelaufen" : "Nicht mit Social-Backend verbunden.");
        const std::optional<http::Response> response =
            with_prefix("Activity-", [&] { return connection_.send_activity(request, generation, stop); });
        if (!response || response->ok()) return;
        if (response->status() != 401 || is_renewed)
            throw Error("Activity-Heartbeat wurde abgelehnt: " + response->status_text());
        renewal_.refresh_nerrit_session(tokens->refresh, stop);
    }
}
