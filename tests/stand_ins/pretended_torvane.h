// The maker's service in the pretended internet: it signs users in and is their social backend. It checks
// what the real one checks: proof keys, that each code and refresh token is used once, bearer tokens and the
// scope. A wrong request is refused and fails the test; a token that isn't good any more is just refused. Of
// the backend it knows only the user's own profile: PretendedBackend has the rest.
#pragma once

#include "core/json/value.h"
#include "stand_ins/pretended_internet.h"

#include <map>
#include <mutex>
#include <string>

class PretendedTorvane {
public:
    explicit PretendedTorvane(PretendedInternet& internet);

    using RunCommand = std::function<json::Value(const std::string& command, const json::Object& arguments)>;
    /// The whole sign-in at a launcher, as its page and the user's browser go through it.
    void sign_in(const std::string& user, const RunCommand& run);

    /// Who signs in next.
    void next_user(const std::string& name);
    /// Where the service sends the browser from this page when the user has signed in.
    std::string redirect_after(const std::string& authorization_url);

    /// A refresh token from an earlier sign-in.
    std::string refresh_token_of(const std::string& user);
    /// The access tokens given so far aren't good any more.
    void expire_access_tokens();
    /// Whose access token the request bears; empty when it isn't good.
    std::string bearer_of(const PretendedRequest& request);

private:
    struct SignIn {
        std::string user, challenge, redirect;
    };

    PretendedAnswer token(const PretendedRequest& request);
    PretendedAnswer user_info(const PretendedRequest& request);
    PretendedAnswer backend(const PretendedRequest& request);

    std::string issue(const std::string& kind, const std::string& user, const std::string& end = {});
    std::string user_of(const PretendedRequest& request) const;

    std::mutex mutex_; // guards what follows
    std::string next_user_ = "anna";
    int issued_ = 0;
    std::map<std::string, std::string> users_; // by token
    std::map<std::string, SignIn> sign_ins_;   // by code

    PretendedService service_;
};
