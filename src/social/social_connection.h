// Connects the launcher with the social backend and takes leave of it. The vault keeps the session's refresh
// token, by which a started launcher connects again.
#pragma once

#include "accounts/vault.h"
#include "core/tasks/one_at_a_time.h"
#include "social/session_renewal.h"
#include "social/social_api.h"
#include "social/social_records.h"
#include "social/social_session.h"

#include <stop_token>

class SocialConnection {
public:
    SocialConnection(SocialSession& session, SessionRenewal& renewal, SocialApi& api, Vault& vault)
        : session_(session), renewal_(renewal), api_(api), vault_(vault) {}

    /// Gives the user's own profile. Throws SessionExpired when he isn't signed in.
    SocialProfile connect_social_session(std::stop_token stop);
    /// For work in the background that needs a session; the profile is asked for only when there was none.
    void ensure_social_connected(std::stop_token stop);
    /// Without a session it fails.
    SocialProfile fetch_my_social_profile(std::stop_token stop,
                                          http::Admission admission = http::Admission::awaited);

    /// Sends a heartbeat's request, unless the activity of that generation is over. Any status comes back.
    std::optional<http::Response> send_activity(const http::Request& request, std::uint64_t generation,
                                                std::stop_token stop);
    /// Nobody is told any more that the user plays: a heartbeat on its way lands before. Never fails.
    void clear_playing_activity(std::stop_token stop);

    /// Ends the session in memory, in the vault and in the game directory of every profile. Never fails.
    void disconnect_social_session(std::stop_token stop);
    /// For the session that another user's sign-in takes the place of: the vault has the new one's token.
    void drop_replaced_session();

private:
    SocialSession& session_;
    SessionRenewal& renewal_;
    SocialApi& api_;
    Vault& vault_;
    OneAtATime activity_; // held for one request about the activity; nobody waits for a renewal under it
};
