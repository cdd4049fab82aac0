#include "accounts/microsoft_sign_in.h"

#include "accounts/microsoft_sign_in_flow.h"

#include <thread>

using namespace std::chrono_literals;

MicrosoftSignIn::MicrosoftSignIn(Vault& vault, AccountGeneration& generation, http::Web& web,
                                 SignInWindow window, Tasks& tasks, Events& events, const Clock& clock,
                                 DiagnosticLog& log)
    : vault_(vault), generation_(generation), web_(web), window_(std::move(window)), tasks_(tasks),
      events_(events), clock_(clock), log_(log) {}

Account MicrosoftSignIn::sign_in(std::stop_token stop) {
    const std::shared_ptr<Attempt> attempt = join_or_start();
    auto check_unchanged = [&] {
        if (generation_.microsoft.now() != attempt->generation) throw Error("Anmeldung wurde geändert.");
    };
    try {
        const Account account = *attempt->outcome.wait(stop);
        check_unchanged();
        return account;
    } catch (const Error&) {
        check_unchanged();
        throw;
    }
}

std::shared_ptr<MicrosoftSignIn::Attempt> MicrosoftSignIn::join_or_start() {
    std::lock_guard lock(mutex_);
    const std::uint64_t generation = generation_.microsoft.now();
    if (latest_) {
        const bool running = !latest_->succeeded_at;
        const bool counts = running || clock_.steady_now() < *latest_->succeeded_at + 60s;
        if (counts && latest_->generation == generation) return latest_;
        if (running) {
            throw Error("Der vorherige Anmeldeversuch wird noch beendet. Bitte kurz warten.");
        }
    }
    if (const std::optional<std::uint64_t> pause = web_.longest_auth_host_pause()) {
        throw Error("Microsoft-/Xbox-Anfragen sind noch " + std::to_string(*pause) +
                    " Sekunden pausiert. Es wurde kein neuer Anmeldeversuch gestartet.");
    }
    check_login_start_guard();
    auto attempt = std::make_shared<Attempt>();
    attempt->generation = generation;
    tasks_.start([this, attempt](std::stop_token stop) { run(attempt, stop); });
    return latest_ = attempt;
}

void MicrosoftSignIn::check_login_start_guard() {
    const auto now = clock_.steady_now();
    while (!starts_.empty() && now - starts_.front() >= 900s) starts_.pop_front();
    if (starts_.size() >= 3) {
        throw Error(
            "Drei Anmeldestarts innerhalb von 15 Minuten. Weitere Versuche sind vorübergehend pausiert.");
    }
    starts_.push_back(now);
}

void MicrosoftSignIn::run(const std::shared_ptr<Attempt>& attempt, std::stop_token stop) {
    try {
        Account account = sign_in_within_limits(attempt->generation, stop);
        {
            std::lock_guard lock(mutex_);
            attempt->succeeded_at = clock_.steady_now();
        }
        attempt->outcome.set(std::move(account));
    } catch (...) {
        {
            std::lock_guard lock(mutex_);
            latest_.reset(); // the next call starts anew
        }
        attempt->outcome.fail(std::current_exception());
    }
}

Account MicrosoftSignIn::sign_in_within_limits(std::uint64_t generation, std::stop_token stop) {
    std::stop_source ending;
    const std::stop_callback quitting(stop, [&] { ending.request_stop(); });
    std::atomic<const char*> reason = nullptr;
    const auto deadline = clock_.steady_now() + 300s;
    const std::jthread watching([&](std::stop_token done) {
        while (!reason && sleep_for(100ms, done)) {
            if (generation_.microsoft.now() != generation) reason = "Microsoft-Anmeldung abgebrochen.";
            if (clock_.steady_now() >= deadline) reason = "Anmeldung nach fünf Minuten beendet.";
        }
        if (reason) ending.request_stop();
    });

    try {
        events_.send(microsoft_login_event, "preparing");
        Account account = microsoft_sign_in_flow(web_, window_, events_, clock_, ending.get_token());
        commit_microsoft_login(generation, account);
        return account;
    } catch (const Stopped&) {
        if (reason) throw Error(reason.load());
        throw;
    }
}

void MicrosoftSignIn::commit_microsoft_login(std::uint64_t generation, const Account& account) {
    bool stored = false;
    try {
        stored = generation_.microsoft.store_unless_cancelled(generation, [&] {
            vault_.change([&](SavedAccounts& saved) { upsert_microsoft_account(saved, account); });
        });
    } catch (const Error& error) {
        log_.write_diagnostic_log("microsoft-login", error.what());
        throw Error("Anmeldung konnte nicht sicher gespeichert werden.");
    }
    if (!stored) throw Error("Anmeldung wurde abgebrochen oder geändert.");
    generation_.void_account_checks();
}
