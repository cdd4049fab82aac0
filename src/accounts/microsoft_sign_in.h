// Signs Microsoft accounts in. A sign-in takes minutes and goes on when the call that asked for it is gone;
// later calls join it.
#pragma once

#include "accounts/account_generation.h"
#include "accounts/vault.h"
#include "core/clock.h"
#include "core/diagnostic_log.h"
#include "core/events.h"
#include "core/http/web.h"
#include "core/tasks/outcome.h"
#include "platform/sign_in_window.h"

#include <chrono>
#include <deque>
#include <memory>
#include <mutex>

class MicrosoftSignIn {
public:
    MicrosoftSignIn(Vault& vault, AccountGeneration& generation, http::Web& web, SignInWindow window,
                    Tasks& tasks, Events& events, const Clock& clock, DiagnosticLog& log);

    /// The account that the user signs in, stored and active. Joins a sign-in that is under way, or one that
    /// succeeded less than a minute ago. Throws the text for the user.
    Account sign_in(std::stop_token stop);

private:
    struct Attempt {
        std::uint64_t generation = 0; // what AccountGeneration::microsoft was when it began
        std::optional<std::chrono::steady_clock::time_point> succeeded_at;
        Outcome<Account> outcome;
    };

    std::shared_ptr<Attempt> join_or_start();
    void check_login_start_guard();
    void run(const std::shared_ptr<Attempt>& attempt, std::stop_token stop);
    Account sign_in_within_limits(std::uint64_t generation, std::stop_token stop);
    void commit_microsoft_login(std::uint64_t generation, const Account& account);

    Vault& vault_;
    AccountGeneration& generation_;
    http::Web& web_;
    const SignInWindow window_;
    Tasks& tasks_;
    Events& events_;
    const Clock& clock_;
    DiagnosticLog& log_;

    std::mutex mutex_;                                         // guards what follows; held for moments only
    std::shared_ptr<Attempt> latest_;                          // none when it failed
    std::deque<std::chrono::steady_clock::time_point> starts_; // of the last quarter of an hour
};
