/*
 * Opens a session from the refresh token in the vault, ends it again, and sends the requests about
 * the user's activity. The access token in memory decides whether a session is there; only without
 * one does connecting turn to the vault. Activity requests take turns, and the generation counter
 * kept in the session tells a waiting heartbeat that it is out of date.
 */
#include "social/social_connection.h"

#include "accounts/torvane_tokens.h"

#include <iostream>

namespace {

// A vault that can't be read counts as one without a token: connecting then ends in
// SessionExpired, and a sign-out still goes on.
std::optional<std::string> stored_refresh_token(const Vault& vault) {
    try {
        return vault.load_vault().socialRefreshToken;
    } catch (const Error&) {
        return std::nullopt;
    }
}

} // namespace

SocialProfile SocialConnection::connect_social_session(std::stop_token stop) {
    if (!session_.social_access_token()) {
        const std::optional<std::string> stored = stored_refresh_token(vault_);
        if (!stored) throw SessionExpired();
        renewal_.refresh_nerrit_session(*stored, stop);
    }
    return fetch_my_social_profile(stop);
}

void SocialConnection::ensure_social_connected(std::stop_token stop) {
    if (!session_.social_access_token()) connect_social_session(std::move(stop));
}

SocialProfile SocialConnection::fetch_my_social_profile(std::stop_token stop, http::Admission admission) {
    return api_.get<SocialProfile>("/users/@me", std::move(stop), admission);
}

void SocialConnection::disconnect_social_session(std::stop_token stop) {
    const std::unique_lock lock = renewal_.hold_renewals();
    // The delete needs the access token, so it goes out before the session ends.
    clear_playing_activity(std::move(stop));
    renewal_.end_session(stored_refresh_token(vault_));
}

void SocialConnection::drop_replaced_session() {
    session_.clear_social_session();
    // A renewal under way may bring the old one back.
    const std::unique_lock lock = renewal_.hold_renewals();
    const std::optional<SocialTokens> held = session_.social_session_tokens();
    // If memory holds the old token again while the vault has the new one, the session goes a
    // second time. If both match, the new user's tokens are already in place and stay.
    if (held && held->refresh != stored_refresh_token(vault_)) session_.clear_social_session();
}

std::optional<http::Response> SocialConnection::send_activity(const http::Request& request,
                                                              std::uint64_t generation,
                                                              std::stop_token stop) {
    const OneAtATime::Turn turn = activity_.wait_for({}, stop);
    // Checked after the wait, since the generation may have advanced meanwhile. A heartbeat of
    // generation 4 that gets its turn at 5 sends nothing.
    if (session_.activity_generation() != generation) return std::nullopt;
    return api_.send_at_once(request, stop);
}

void SocialConnection::clear_playing_activity(std::stop_token stop) {
    // Comes before the wait for a turn, so that heartbeats still queued give up instead of landing
    // after the delete.
    session_.advance_activity_generation();
    if (!session_.social_access_token()) return;
    try {
        const OneAtATime::Turn turn = activity_.wait_for({}, stop);
        const http::Response response = api_.send_at_once({.method = "DELETE", .url = "/me/activity"}, stop);
        // Caught just below, so a refusal by the backend is logged like a failed connection.
        if (!response.ok()) throw Error("Fehler " + response.status_text());
    } catch (const std::runtime_error& error) { // a sign-out goes on when the launcher quits, too
        std::cerr << "[activity] delete failed; TTL will expire it: " + std::string(error.what()) + "\n";
    }
}
