// Has the maker's service link its account to the Minecraft account that the user plays with,
// after every change of either.
#pragma once

#include "accounts/account_generation.h"
#include "accounts/microsoft_sessions.h"
#include "accounts/vault.h"
#include "core/clock.h"
#include "core/http/web.h"
#include "core/tasks/tasks.h"
#include "social/social_api.h"
#include "social/social_connection.h"

#include <chrono>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

class AccountLink {
public:
    AccountLink(SocialConnection& connection, SocialApi& api, SocialSession& session,
                MicrosoftSessions& microsoft, Vault& vault, AccountGeneration& generation, http::Web& web,
                Tasks& tasks, const Clock& clock,
                std::chrono::milliseconds time_limit = std::chrono::seconds(12));

    /// Throws the reason when the link isn't confirmed.
    /// Without an account at the maker's service there is nothing to link.
    void sync_torvane_account_link(Account active, std::stop_token stop);

private:
    /// Which accounts are to be linked. The key names them, and the token by its digest alone.
    struct Pairing {
        std::string key;
        std::string torvane_id;
        std::string minecraft_token;
    };
    struct Answer {
        std::string key;
        std::string failure; // the text; empty when the accounts are linked
        std::chrono::steady_clock::time_point expiry;
        std::uint64_t generation = 0;
    };

    void check_account_link(const Pairing& pairing, std::stop_token quitting);
    void confirm(const Pairing& pairing, std::stop_token quitting);
    void link_minecraft_account(const std::string& minecraft_token, std::stop_token stop);

    SocialConnection& connection_;
    SocialApi& api_;
    SocialSession& session_;
    MicrosoftSessions& microsoft_;
    Vault& vault_;
    AccountGeneration& generation_;
    http::Web& web_;
    Tasks& tasks_;
    const Clock& clock_;
    const std::chrono::milliseconds time_limit_;

    std::mutex mutex_; // held for a whole check, its requests included; taken before all locks of the session
    std::optional<Answer> latest_;
};
