#include "social/account_link.h"

#include "core/crypto/crypto.h"
#include "core/tasks/outcome.h"
#include "core/torvane_services.h"

using namespace std::chrono_literals;

namespace {

const std::string overtaken = "Anmeldung wurde geändert. Bitte erneut versuchen.";

} // namespace

AccountLink::AccountLink(SocialConnection& connection, SocialApi& api, SocialSession& session,
                         MicrosoftSessions& microsoft, Vault& vault, AccountGeneration& generation,
                         http::Web& web, Tasks& tasks, const Clock& clock,
                         std::chrono::milliseconds time_limit)
    : connection_(connection), api_(api), session_(session), microsoft_(microsoft), vault_(vault),
      generation_(generation), web_(web), tasks_(tasks), clock_(clock), time_limit_(time_limit) {}

void AccountLink::sync_torvane_account_link(Account active, std::stop_token stop) {
    if (!vault_.load_vault().torvaneAccount) return;
    if (microsoft_.is_renewal_due(active)) {
        active = microsoft_.silently_renew_microsoft_session(active, false, stop);
    }

    SavedAccounts saved;
    try {
        saved = vault_.load_vault();
    } catch (const Error&) {
        throw Error("Anmeldung konnte nicht gelesen werden");
    }
    if (!saved.torvaneAccount) throw Error("AUTH_REQUIRED: Bitte bei Torvane anmelden.");
    const Account* stored = active_microsoft_account(saved);
    if (!stored) throw Error("AUTH_REQUIRED: Bitte bei Microsoft anmelden.");
    if (stored->accessToken != active.accessToken) {
        throw Error("AUTH_REQUIRED: Die Microsoft-Sitzung wurde geändert. Bitte erneut versuchen.");
    }

    const std::string& id = saved.torvaneAccount->id;
    const Pairing pairing = {id + ":" + stored->uuid + ":" + sha256_hex(active.accessToken), id,
                             active.accessToken};
    auto check = run_apart(tasks_, [this, pairing](std::stop_token quitting) {
        check_account_link(pairing, quitting);
        return true;
    });
    check->wait(stop);
}

void AccountLink::check_account_link(const Pairing& pairing, std::stop_token quitting) {
    const std::uint64_t generation = generation_.link_checks();
    std::lock_guard lock(mutex_);
    if (generation_.link_checks() != generation) throw Error(overtaken);
    const bool known = latest_ && latest_->key == pairing.key && latest_->generation == generation &&
                       latest_->expiry > clock_.steady_now();
    if (!known) {
        std::string failure;
        try {
            confirm(pairing, quitting);
        } catch (const Error& error) {
            failure = error.what();
        }
        if (generation_.link_checks() != generation) throw Error(overtaken);
        const auto lifetime = failure.empty() ? 300s : 5s;
        latest_ = {pairing.key, failure, clock_.steady_now() + lifetime, generation};
    }
    if (!latest_->failure.empty()) throw Error(latest_->failure);
}

void AccountLink::confirm(const Pairing& pairing, std::stop_token quitting) {
    SavedAccounts saved;
    try {
        saved = vault_.load_vault();
    } catch (const Error&) {
        throw Error("Anmeldung nicht verfügbar");
    }
    const Account* active = active_microsoft_account(saved);
    if (!saved.torvaneAccount || saved.torvaneAccount->id != pairing.torvane_id || !active ||
        active->accessToken != pairing.minecraft_token) {
        throw Error("AUTH_REQUIRED: Anmeldung wurde geändert.");
    }

    std::stop_source giving_up;
    const std::stop_callback pass_on(quitting, [&] { giving_up.request_stop(); });
    auto linking = run_apart(
        tasks_, [this, token = pairing.minecraft_token, stop = giving_up.get_token()](std::stop_token) {
            link_minecraft_account(token, stop);
            return true;
        });
    if (linking->wait(quitting, time_limit_)) return;
    giving_up.request_stop();
    throw Error("Kontoverknüpfung antwortet nicht. Bitte erneut versuchen.");
}

void AccountLink::link_minecraft_account(const std::string& minecraft_token, std::stop_token stop) {
    connection_.ensure_social_connected(stop);
    // Renews a session that has run out.
    api_.get<json::Value>("/users/@me", stop, http::Admission::awaited);
    const std::optional<std::string> access_token = session_.social_access_token();
    if (!access_token) throw Error("Torvane-Anmeldung erforderlich");

    http::Request request = http::Request::json(
        "POST", TorvaneServices::get().social_api() + "/accounts/minecraft/link", json::Object());
    request.headers.emplace_back("Authorization", "Bearer " + *access_token);
    request.headers.emplace_back("X-Minecraft-Token", minecraft_token);
    const int status = [&] {
        try {
            return web_.send_guarded_request({.follows_redirects = false}, request, stop).status();
        } catch (const Error&) {
            throw Error("Kontoverknüpfung ist nicht erreichbar");
        }
    }();
    switch (status) {
    case 200: return;
    case 401:
    case 403: throw Error("AUTH_REQUIRED: Bitte erneut bei Torvane und Microsoft anmelden.");
    case 409:
        throw Error("Dieses Torvane- oder Minecraft-Konto ist bereits anders verknüpft. Bitte den Support "
                    "kontaktieren.");
    default: throw Error("Kontoverknüpfung ist momentan nicht verfügbar. Bitte erneut versuchen.");
    }
}
