// Keeps the session with the social backend alive, and ends it. Each renewal spends the refresh token for the
// next one, so that one runs at a time, to its end, and the new token is kept whatever happens.
#pragma once

#include "accounts/account_generation.h"
#include "accounts/vault.h"
#include "core/diagnostic_log.h"
#include "core/environment.h"
#include "core/http/web.h"
#include "core/tasks/outcome.h"
#include "social/social_session.h"

#include <mutex>
#include <stop_token>
#include <string>

class SessionRenewal {
public:
    SessionRenewal(SocialSession& session, Vault& vault, AccountGeneration& generation, http::Web& web,
                   Tasks& tasks, const Environment& environment, DiagnosticLog& log);

    /// Gives the session new tokens in the place of those with this refresh token; when it has others by now
    /// there is nothing to do. Throws SessionExpired when the service doesn't take the token any more: the
    /// session is over then. Every other failure leaves it as it was. No caller cuts a renewal short, and all
    /// who wait for it get its one result.
    void refresh_nerrit_session(const std::string& refresh_token, std::stop_token stop);

    /// Waits for a renewal under way.
    /// As long as the lock is held there is no other, so its holder must not wait for one.
    std::unique_lock<std::mutex> hold_renewals() { return std::unique_lock(mutex_); }

    /// For the holder of that lock: ends the session here, in the game directories, and in the vault if that
    /// has this refresh token.
    void end_session(const std::optional<std::string>& refresh_token);

private:
    void renew(const std::string& refresh_token, std::stop_token quitting);
    void keep_refresh_token(const std::string& spent, const std::string& renewed);

    SocialSession& session_;
    Vault& vault_;
    AccountGeneration& generation_;
    http::Web& web_;
    Tasks& tasks_;
    const Environment& environment_;
    DiagnosticLog& log_;
    /// Held for a whole renewal, its request included; taken before the session's and the vault's.
    std::mutex mutex_;
    std::optional<std::string> ended_token_; // of the session that ended last; under that lock

    std::mutex latest_mutex_; // guards what follows; held for moments only
    std::shared_ptr<Outcome<bool>> latest_;
    std::string latest_token_; // which that renewal spends
};
