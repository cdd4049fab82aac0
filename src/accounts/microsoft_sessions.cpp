#include "accounts/microsoft_sessions.h"

#include "accounts/token_renewal.h"
#include "core/tasks/outcome.h"

#include <atomic>
#include <iostream>

namespace {

constexpr std::string_view log_category = "microsoft-session";

constexpr std::int64_t renewal_age = 72000; // seconds: 20 hours
constexpr std::int64_t fresh_age = 300;

bool has_refresh_token(const Account& account) {
    return account.refreshToken && !account.refreshToken->empty();
}

/// A renewed account holds the token that the vault got first; one with another token has changed since.
void store_renewed_account(SavedAccounts& saved, const Account& renewed) {
    Account* stored = find_account_by_session(saved, renewed.sessionId);
    if (stored && stored->refreshToken == renewed.refreshToken) *stored = renewed;
}

} // namespace

MicrosoftSessions::MicrosoftSessions(Vault& vault, AccountGeneration& generation, Profiles& profiles,
                                     http::Web& web, Tasks& tasks, Events& events, const Clock& clock,
                                     DiagnosticLog& log)
    : vault_(vault), generation_(generation), profiles_(profiles), web_(web), tasks_(tasks), events_(events),
      clock_(clock), log_(log) {}

std::string MicrosoftSessions::resolve_minecraft_session(const std::string& reference, std::stop_token stop) {
    const Account account = resolve_native_session(vault_, reference);
    if (!is_renewal_due(account)) return account.accessToken;
    log_.write_diagnostic_log(log_category, "Minecraft-Token wird vor dem Ablauf still erneuert");
    silently_renew_microsoft_session(account, false, stop);
    try {
        return resolve_native_session(vault_, reference).accessToken;
    } catch (const Error&) {
        throw Error(std::string(microsoft_session_expired));
    }
}

bool MicrosoftSessions::is_renewal_due(const Account& account) const {
    return has_refresh_token(account) && !was_issued_within(account, renewal_age);
}

bool MicrosoftSessions::was_issued_within(const Account& account, std::int64_t seconds) const {
    const auto now = static_cast<std::int64_t>(clock_.unix_seconds());
    // Issued far in the future means under a clock that was wrong.
    return account.issuedAt && *account.issuedAt > now - seconds && *account.issuedAt < now + renewal_age;
}

bool MicrosoftSessions::update_and_check(Account& account, bool force) const {
    try {
        SavedAccounts saved = vault_.load_vault();
        const Account* stored = find_account_by_session(saved, account.sessionId);
        if (!stored) return false; // signed out meanwhile
        account = *stored;
    } catch (const Error&) {
        // The account at hand is as good as the vault's.
    }
    return has_refresh_token(account) && (force || !was_issued_within(account, fresh_age));
}

Account MicrosoftSessions::silently_renew_microsoft_session(const Account& account, bool force,
                                                            std::stop_token stop) {
    Account current = account;
    if (!update_and_check(current, force)) return current;
    auto renewal = run_apart(
        tasks_, [this, current, force](std::stop_token quitting) { return renew(current, force, quitting); });
    return *renewal->wait(stop);
}

Account MicrosoftSessions::renew(Account current, bool force, std::stop_token stop) {
    std::unique_lock lock(renewal_mutex_);
    if (stop.stop_requested()) throw Stopped();
    // Whoever waited for another renewal finds its result in the vault.
    if (!update_and_check(current, force)) return current;

    try {
        vault_.ensure_room();
        Account renewed = refresh_microsoft_tokens(*current.refreshToken, vault_, web_, clock_, log_, stop);
        renewed.sessionId = current.sessionId; // the page goes on using it
        const bool stored =
            vault_.change_or_keep([renewed](SavedAccounts& saved) { store_renewed_account(saved, renewed); });
        log_.write_diagnostic_log(
            log_category, stored ? "Microsoft-/Minecraft-Sitzung erfolgreich erneuert und gespeichert."
                                 : "Erneuerte Minecraft-Sitzung konnte nicht gespeichert werden.");
        return renewed;
    } catch (const SessionRevoked& error) {
        const std::string message =
            "Microsoft-Refresh-Token abgelehnt, Konto wird abgemeldet: " + std::string(error.what());
        std::cerr << "[Torvane] " + message + "\n";
        log_.write_diagnostic_log(log_category, message);
        {
            const std::lock_guard refusals_lock(refusals_mutex_);
            refusals_.erase(current.accessToken); // an earlier outage isn't why
        }
        if (sign_out(current)) {
            lock.unlock(); // listeners may ask for another account
            events_.send(session_expired_event, std::string(microsoft_session_expired));
        }
        return current;
    } catch (const Error& error) {
        log_.write_diagnostic_log(log_category,
                                  "Stille Erneuerung fehlgeschlagen: " + std::string(error.what()));
        std::cerr
            << "[Torvane] Microsoft-Sitzung konnte nicht still erneuert werden, bestehende Sitzung wird "
               "weiterverwendet: " +
                   std::string(error.what()) + "\n";
        const std::lock_guard refusals_lock(refusals_mutex_);
        refusals_[current.accessToken] = error.what();
        return current;
    }
}

std::string MicrosoftSessions::refusal_of(const Account& account) const {
    const std::lock_guard lock(refusals_mutex_);
    const auto refusal = refusals_.find(account.accessToken);
    return refusal != refusals_.end() ? refusal->second : "";
}

bool MicrosoftSessions::sign_out(const Account& rejected) {
    // The user may have signed in again since: that account has another token.
    auto overtaken = std::make_shared<std::atomic<bool>>(false); // a kept change runs on several threads
    vault_.change_or_keep([rejected, overtaken](SavedAccounts& saved) {
        const Account* stored = find_account_by_session(saved, rejected.sessionId);
        const bool is_rejected = stored && stored->refreshToken == rejected.refreshToken;
        if (is_rejected) drop_account_by_uuid(saved, rejected.uuid);
        *overtaken = !is_rejected;
    });
    if (*overtaken) return false;
    generation_.void_account_checks();
    try {
        profiles_.clear_profile_account_links(rejected.uuid);
    } catch (const Error&) {
        // A link to an account that is gone does no harm.
    }
    return true;
}

void MicrosoftSessions::keep_microsoft_session_fresh() {
    using namespace std::chrono_literals;
    tasks_.repeat(20s, 1800s, [this](std::stop_token stop) { renew_due_accounts(stop); });
}

void MicrosoftSessions::renew_due_accounts(std::stop_token stop) {
    SavedAccounts saved;
    try {
        saved = vault_.load_vault();
    } catch (const Error&) {
        return; // whoever needs an account hears of it
    }
    for (const Account& account : saved.microsoftAccounts) {
        if (!is_renewal_due(account)) continue;
        log_.write_diagnostic_log(log_category,
                                  "Sitzung von " + account.username + " wird im Hintergrund erneuert");
        silently_renew_microsoft_session(account, false, stop);
    }
}
