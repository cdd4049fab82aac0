/*
 * Keeps one connection to Discord and shows on it the activity that fits the moment. The public
 * methods only change members under mutex_ and wake run(), which copies what it needs, lets go of
 * the lock and does the slow talking. Attempts to connect are numbered: wanted_attempt_ is the
 * newest one asked for, ended_attempt_ the newest one finished, and a difference between them
 * makes run() connect anew.
 */
#include "integrations/discord/discord_presence.h"

#include "core/services.h"
#include "core/text/text.h"
#include "integrations/discord/discord_connection.h"

namespace integrations {
namespace {

/// Discord refuses the whole activity for a text that is shorter or longer.
void put_text(json::Value& into, std::string_view key, std::string_view text) {
    constexpr std::size_t shortest = 2, longest = 128; // characters
    // A text of one character is left out, and one of 200 is cut to 128, so that it doesn't cost
    // the rest of the activity.
    if (character_count(text) >= shortest) into[key] = first_characters(text, longest);
}

/// `start` is in Unix seconds; Discord shows the time since then.
json::Value activity_with(const std::string& details, std::uint64_t start) {
    json::Value activity = json::Object{
        {"assets", json::Object{{"large_image", "torvane"}, {"large_text", "Torvane Launcher Beta"}}},
        {"timestamps", json::Object{{"start", start}}},
    };
    put_text(activity, "details", details);
    return activity;
}

json::Value with_community_button(json::Value activity) {
    activity["buttons"] = json::Array{json::Object{
        {"label", "Torvane Community"}, {"url", services_section("discord").text_at("communityLink")}}};
    return activity;
}

json::Value idle_activity(std::uint64_t start) {
    return with_community_button(activity_with("Im Torvane Launcher Beta", start));
}

json::Value launcher_activity(const LauncherActivity& chosen, std::uint64_t start) {
    json::Value activity = activity_with(chosen.details, start);
    put_text(activity, "state", chosen.state);
    if (!chosen.small_image.empty()) activity["assets"]["small_image"] = chosen.small_image;
    put_text(activity["assets"], "small_text", chosen.small_text);
    return with_community_button(std::move(activity));
}

// The time counts from the start of the game, not of the connection. Unlike the launcher's own
// activities, this one has no community button.
json::Value game_activity(const GameInstance& game) {
    json::Value activity = activity_with("Minecraft " + game.minecraft_version, game.startedAt);
    put_text(activity, "state", "Profil: " + game.profileName);
    if (!game.loader.empty()) {
        activity["assets"]["small_image"] = game.loader;
        put_text(activity["assets"], "small_text", game.loader);
    }
    return activity;
}

/// Nothing when the user doesn't want it, or Discord doesn't take the first activity.
std::optional<DiscordConnection> connect_if_allowed(const Foundation& base, const Settings& settings,
                                                    std::stop_token stop) {
    const std::string client_id = settings.discord_client_id();
    // The settings are read at each attempt, so a change to them takes effect with the next
    // restart_discord_presence().
    if (client_id.empty() || !settings.load_settings_or_default().discordRpcEnabled) return std::nullopt;
    try {
        DiscordConnection connection(base.environment, client_id, stop);
        // The first activity is part of the attempt: if it fails, the new connection is dropped
        // and the attempt ends without one.
        connection.set_activity(idle_activity(base.clock.unix_seconds()), stop);
        return connection;
    } catch (const Error&) {
        return std::nullopt;
    }
}

} // namespace

// A game that starts or ends clears what the page has chosen and wakes run(), which then asks for
// the running games itself. The subscription is the last member, so the mutex and the state that
// show() uses exist before an event can come.
DiscordPresence::DiscordPresence(Foundation& base, const Settings& settings, const RunningGames& games)
    : base_(base), settings_(settings), games_(games),
      games_changed_(
          base.events.listen(game_instances_event.name, [this](const Event&) { show(std::nullopt); })) {}

void DiscordPresence::run(std::stop_token stop) {
    std::optional<DiscordConnection> connection;
    std::uint64_t connected_at = 0;
    std::unique_lock lock(mutex_);
    // A stop ends the loop when nothing is left to do. With a change still pending the wait
    // returns true, and one more round is made with the stop already requested.
    while (
        changed_.wait(lock, stop, [&] { return wanted_attempt_ != ended_attempt_ || activity_changed_; })) {
        const std::uint64_t attempt = wanted_attempt_;
        const bool connects = attempt != ended_attempt_;
        const std::optional<LauncherActivity> chosen = chosen_;
        // Cleared before the lock is released, so that a change made during the talk below sets it
        // again and leads to another round.
        activity_changed_ = false;
        lock.unlock();

        if (connects) {
            // The old connection is closed before the new one is sought, and stays closed if the
            // settings no longer allow one.
            connection.reset();
            connection = connect_if_allowed(base_, settings_, stop);
            connected_at = base_.clock.unix_seconds();
        }
        const std::vector<GameInstance> games = games_.list_running_games();
        // A refused or unanswered activity doesn't end the task. The connection object stays, and
        // connected_ with it, until the next attempt.
        pass_over_errors([&] {
            if (!connection) return;
            if (!games.empty())
                connection->set_activity(game_activity(games.back()), stop);
            else if (chosen)
                connection->set_activity(launcher_activity(*chosen, connected_at), stop);
            else if (!connects) // a new connection shows it already
                connection->set_activity(idle_activity(base_.clock.unix_seconds()), stop);
        });

        lock.lock();
        // The copy from the start of the round, not wanted_attempt_: if attempt 3 was asked for
        // while 2 was running, 2 is recorded here and the wait returns at once for 3.
        ended_attempt_ = attempt;
        connected_ = connection.has_value();
        changed_.notify_all();
    }
}

std::uint64_t DiscordPresence::restart_discord_presence() {
    std::lock_guard lock(mutex_);
    chosen_.reset();
    // Notifying before the number rises is enough, as a woken thread can't test its condition
    // until this lock is released.
    changed_.notify_all();
    return ++wanted_attempt_;
}

void DiscordPresence::wait_for_attempt(std::uint64_t number, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    // Compares with >=, because attempts asked for in quick succession may be settled by a single
    // one: whoever waits for 2 is content with 3.
    if (!changed_.wait(lock, stop, [&] { return ended_attempt_ >= number; })) throw Stopped();
}

bool DiscordPresence::discord_presence_connected() const {
    std::lock_guard lock(mutex_);
    return connected_;
}

void DiscordPresence::show(std::optional<LauncherActivity> chosen) {
    std::lock_guard lock(mutex_);
    chosen_ = std::move(chosen);
    activity_changed_ = true;
    changed_.notify_all();
}

} // namespace integrations
