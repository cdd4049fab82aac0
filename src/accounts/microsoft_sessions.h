// Keeps the stored Microsoft accounts signed in: their Minecraft tokens are renewed before they run out,
// while the page and the commands hold nothing but a session reference.
#pragma once

#include "accounts/account_generation.h"
#include "accounts/vault.h"
#include "core/clock.h"
#include "core/diagnostic_log.h"
#include "core/events.h"
#include "core/http/web.h"
#include "core/tasks/tasks.h"
#include "profiles/profiles.h"

#include <map>
#include <mutex>
#include <stop_token>

inline constexpr std::string_view microsoft_session_expired =
    "Deine Microsoft-Anmeldung ist abgelaufen und konnte nicht automatisch erneuert werden. Bitte melde dich "
    "neu an.";
/// Tells that text.
inline constexpr EventOf<std::string> session_expired_event{"microsoft-session-expired"};

class MicrosoftSessions {
public:
    MicrosoftSessions(Vault& vault, AccountGeneration& generation, Profiles& profiles, http::Web& web,
                      Tasks& tasks, Events& events, const Clock& clock, DiagnosticLog& log);

    /// The Minecraft access token behind a session reference, renewed first when it is old.
    std::string resolve_minecraft_session(const std::string& reference, std::stop_token stop);

    /// Old enough to be renewed before it is used: 20 hours, of the 24 that a token lasts.
    bool is_renewal_due(const Account& account) const;

    /// Gives the renewed account, or the stored one when it is fresh (and `force` is false) or couldn't be
    /// renewed; fails only with Stopped. A refresh token that Microsoft rejects signs the account out. One
    /// renewal runs at a time, as a task of its own, which no caller cuts short: its old token is spent.
    Account silently_renew_microsoft_session(const Account& account, bool force, std::stop_token stop);

    /// Why the last renewal of this account failed, as a text for the user; empty when none did.
    std::string refusal_of(const Account& account) const;

    /// Renews all accounts in the background, from now on.
    void keep_microsoft_session_fresh();
    void renew_due_accounts(std::stop_token stop);

private:
    Account renew(Account current, bool force, std::stop_token stop);
    /// Makes the account what the vault has of it, and says whether it is to be renewed.
    bool update_and_check(Account& account, bool force) const;
    bool was_issued_within(const Account& account, std::int64_t seconds) const;
    /// False when there was nothing to sign out any more.
    bool sign_out(const Account& rejected);

    Vault& vault_;
    AccountGeneration& generation_;
    Profiles& profiles_;
    http::Web& web_;
    Tasks& tasks_;
    Events& events_;
    const Clock& clock_;
    DiagnosticLog& log_;
    std::mutex renewal_mutex_; // held for a whole renewal with its requests; taken before the vault's locks
    mutable std::mutex refusals_mutex_;           // guards what follows; held for moments only
    std::map<std::string, std::string> refusals_; // by access token
};
