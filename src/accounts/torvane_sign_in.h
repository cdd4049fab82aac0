// Signs the user in to the maker's service in his own browser: the page opens the address that the start
// gives, and the service sends the browser back to a port of this machine.
#pragma once

#include "accounts/account_generation.h"
#include "accounts/account_records.h"
#include "accounts/consent_ledger.h"
#include "accounts/vault.h"
#include "core/environment.h"
#include "core/files/descriptor.h"
#include "core/http/web.h"

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

struct LoginStart {
    std::string sessionId; // completes the sign-in, once
    std::string authorizationUrl;
    bool browserOpened = false; // opening it is the page's part
};

template <>
struct json::Describe<LoginStart> {
    using R = LoginStart;
    static constexpr Field fields[] = {
        field<&R::sessionId>(),
        field<&R::authorizationUrl>(),
        field<&R::browserOpened>(),
    };
    static constexpr Info info{"LoginStart", fields};
};

class TorvaneSignIn {
public:
    TorvaneSignIn(Vault& vault, AccountGeneration& generation, ConsentLedger& consents, http::Web& web,
                  const Environment& environment,
                  std::chrono::milliseconds time_for_browser = std::chrono::seconds(180));

    /// Ends a sign-in that was started before.
    LoginStart start_torvane_login(const ConsentSubmission& consent);

    /// Waits until the user has signed in. The vault has his account and the session's refresh token then,
    /// and the ledger his consent. Stores nothing and throws `sign_in_overtaken` when `generation.maker` has
    /// moved since `began_under`. `replaced` is called as soon as the vault has the new session, also when
    /// the sign-in fails then.
    TorvaneAccount await_account(
        const std::string& session_id, std::uint64_t began_under, std::stop_token stop,
        const std::function<void()>& replaced = [] {});

    static constexpr const char* sign_in_overtaken = "Anmeldung wurde abgebrochen oder geändert.";

private:
    struct TorvaneLoginSession {
        std::string id;
        std::string redirectUri; // as it was configured
        std::string state;
        std::string codeVerifier;
        ConsentSubmission consent;
        Descriptor listener;
        bool taken = false;      // a session is completed once
        std::stop_source ending; // of the wait at the listener
        std::mutex waiting;      // held as long as that lasts
    };

    std::shared_ptr<TorvaneLoginSession> take_session(const std::string& id);
    void end_latest_session();
    std::string wait_for_code(TorvaneLoginSession& session, std::stop_token stop);
    TorvaneAccount load_user(const std::string& access_token, std::stop_token stop);

    Vault& vault_;
    AccountGeneration& generation_;
    ConsentLedger& consents_;
    http::Web& web_;
    const Environment& environment_;
    const std::chrono::milliseconds time_for_browser_;

    std::mutex mutex_; // guards latest_ and what it says of being taken; taken before a session's own
    std::shared_ptr<TorvaneLoginSession> latest_;
};
