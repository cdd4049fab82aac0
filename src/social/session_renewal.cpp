#include "social/session_renewal.h"

#include "accounts/torvane_tokens.h"
#include "core/torvane_services.h"

namespace {

constexpr std::string_view log_category = "session";

} // namespace

SessionRenewal::SessionRenewal(SocialSession& session, Vault& vault, AccountGeneration& generation,
                               http::Web& web, Tasks& tasks, const Environment& environment,
                               DiagnosticLog& log)
    : session_(session), vault_(vault), generation_(generation), web_(web), tasks_(tasks),
      environment_(environment), log_(log) {}

void SessionRenewal::refresh_nerrit_session(const std::string& refresh_token, std::stop_token stop) {
    std::shared_ptr<Outcome<bool>> renewal;
    {
        std::lock_guard lock(latest_mutex_);
        if (!latest_ || latest_->is_set() || latest_token_ != refresh_token) {
            latest_ = run_apart(tasks_, [this, refresh_token](std::stop_token quitting) {
                renew(refresh_token, quitting);
                return true;
            });
            latest_token_ = refresh_token;
        }
        renewal = latest_;
    }
    renewal->wait(stop);
}

void SessionRenewal::renew(const std::string& refresh_token, std::stop_token quitting) {
    const std::unique_lock lock = hold_renewals();
    const std::optional<SocialTokens> held = session_.social_session_tokens();
    if (held && held->refresh != refresh_token) return;
    if (refresh_token == ended_token_) throw SessionExpired(); // for those who come after the refusal
    if (quitting.stop_requested()) throw Stopped();

    vault_.ensure_room();
    TokenResponse tokens;
    try {
        // Quitting waits for the answer, without which the user would be signed out.
        tokens = exchange_nerrit_token(web_, environment_,
                                       {{"grant_type", "refresh_token"},
                                        {"client_id", TorvaneServices::get().clientId},
                                        {"refresh_token", refresh_token}},
                                       {});
    } catch (const SessionExpired&) {
        log_.write_diagnostic_log(
            log_category, "NERRIT-Refresh abgelehnt, lokale Sitzung wird verworfen (Neuanmeldung nötig)");
        end_session(refresh_token);
        throw;
    }
    if (tokens.refresh_token.empty()) tokens.refresh_token = refresh_token;
    keep_refresh_token(refresh_token, tokens.refresh_token);
    session_.store_social_tokens({tokens.access_token, tokens.refresh_token});
}

void SessionRenewal::keep_refresh_token(const std::string& spent, const std::string& renewed) {
    const bool stored = vault_.change_or_keep([spent, renewed](SavedAccounts& saved) {
        if (saved.socialRefreshToken == spent) saved.socialRefreshToken = renewed;
    });
    if (!stored) {
        log_.write_diagnostic_log(log_category,
                                  "Erneuerter NERRIT-Token konnte nicht sicher gespeichert werden.");
    }
    std::optional<std::string> current = renewed;
    try {
        current = vault_.load_vault().socialRefreshToken;
    } catch (const Error&) {
        // A vault that can't be read hasn't been changed either.
    }
    if (current != renewed) throw Error("Sitzung wurde während der Erneuerung geändert.");
}

void SessionRenewal::end_session(const std::optional<std::string>& refresh_token) {
    session_.clear_social_session();
    if (refresh_token) {
        ended_token_ = refresh_token;
        vault_.change_or_keep([refresh_token](SavedAccounts& saved) {
            if (saved.socialRefreshToken == refresh_token) saved.socialRefreshToken.reset();
        });
    }
    generation_.void_link_checks();
}
