/*
 * Plays an OAuth service with proof keys (PKCE) and a small social backend, all from memory.
 * `redirect_after` stands for the sign-in page and issues a code, `token` trades a code or a
 * refresh token for a new pair of tokens, and the other endpoints find the user by the access
 * token. Codes and both sorts of token share the map `users_` and are told apart by how they
 * begin. Handlers run with the mutex held, so they use the private methods, which don't lock.
 */
#include "stand_ins/pretended_torvane.h"

#include "core/crypto/crypto.h"
#include "core/http/address.h"
#include "core/http/form.h"
#include "core/json/records.h"
#include "core/torvane_services.h"
#include "stand_ins/pretended_browser.h"

#include <future>
#include <gtest/gtest.h>

#include <chrono>

namespace {

const TorvaneServices& at = TorvaneServices::get();

PretendedAnswer json_answer(json::Object body) {
    return {.body = json::write_compact_json(json::Value(std::move(body)))};
}

// A missing parameter and an empty one look the same to the caller.
std::string first(const http::Form& form, std::string_view key) {
    const std::vector<std::string> values = http::form_values(form, key);
    return values.empty() ? std::string() : values[0];
}

// The S256 method: base64url of the digest's raw bytes, not of its hex text.
std::string challenge_of(const std::string& verifier) {
    Digest digest(DigestKind::sha256);
    digest.add(verifier);
    return to_base64url(digest.bytes());
}

/// The middle part of an access token: it is good for an hour.
std::string claims() {
    // `exp` counts seconds since 1970 by the real clock, so at 1,000 it would be 4,600. Nothing
    // here reads it back: a token ends when it is taken out of `users_`.
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto expiry = std::chrono::duration_cast<std::chrono::seconds>(now).count() + 3600;
    return to_base64url(R"({"exp":)" + std::to_string(expiry) + "}");
}

} // namespace

PretendedTorvane::PretendedTorvane(PretendedInternet& internet) : service_(internet) {
    const std::string host = http::Address::parse(at.social).host;
    auto answer = [&](const std::string& path,
                      PretendedAnswer (PretendedTorvane::*handler)(const PretendedRequest&)) {
        // `this` and `handler` are captured by value because this function outlives the
        // constructor, unlike the helper around it. The lock lasts for the whole handler; calling
        // `bearer_of` inside one would deadlock.
        service_.answer(host, path, [this, handler](const PretendedRequest& request) {
            std::lock_guard lock(mutex_);
            return (this->*handler)(request);
        });
    };
    answer("/api/*", &PretendedTorvane::backend);
    answer("/api/oauth/token", &PretendedTorvane::token);
    answer("/api/oauth/userinfo", &PretendedTorvane::user_info);
    // Each launch of a user who is signed in asks this. Nobody wears anything until a test says so.
    internet.answer(http::Address::parse(at.content).host, "/api/cosmetics/player/*", json_answer({}));
}

void PretendedTorvane::next_user(const std::string& name) {
    std::lock_guard lock(mutex_);
    next_user_ = name;
}

std::string PretendedTorvane::redirect_after(const std::string& authorization_url) {
    const http::Address address = http::Address::parse(authorization_url);
    const http::Form query = http::read_form(address.query);
    EXPECT_EQ(address.path, "/api/oauth/authorize");
    EXPECT_EQ(first(query, "client_id"), at.clientId);
    EXPECT_EQ(first(query, "response_type"), "code");
    EXPECT_EQ(first(query, "code_challenge_method"), "S256");
    EXPECT_EQ(first(query, "scope"), "openid profile");

    std::lock_guard lock(mutex_);
    const std::string code = issue("code", next_user_);
    const std::string redirect = first(query, "redirect_uri");
    // The challenge and the redirect address are kept under the code, because `token` must compare
    // them with what the launcher sends later.
    sign_ins_[code] = {next_user_, first(query, "code_challenge"), redirect};
    // The state goes back unchanged. The redirect address must have no query of its own, since a
    // "?" is added.
    return redirect + "?" + http::write_form({{"code", code}, {"state", first(query, "state")}});
}

std::string PretendedTorvane::refresh_token_of(const std::string& user) {
    std::lock_guard lock(mutex_);
    return issue("refresh", user);
}

void PretendedTorvane::expire_access_tokens() {
    std::lock_guard lock(mutex_);
    // Refresh tokens stay, so the launcher can still renew its sign-in.
    std::erase_if(users_, [](const auto& entry) { return entry.first.starts_with("access"); });
}

std::string PretendedTorvane::bearer_of(const PretendedRequest& request) {
    std::lock_guard lock(mutex_);
    return user_of(request);
}

std::string PretendedTorvane::issue(const std::string& kind, const std::string& user,
                                    const std::string& end) {
    // One counter serves all kinds, so no two tokens are alike. A first sign-in gets code-token-1,
    // then an access token that begins with access-token-2, then refresh-token-3.
    const std::string token = kind + "-token-" + std::to_string(++issued_) + end;
    users_[token] = user;
    return token;
}

PretendedAnswer PretendedTorvane::token(const PretendedRequest& request) {
    EXPECT_EQ(request.parameter("client_id"), at.clientId);
    EXPECT_EQ(request.header("authorization"), "");
    std::string user;
    if (request.parameter("grant_type") == "authorization_code") {
        // An unknown or used code gives an empty entry, which the next line removes again. Its
        // empty challenge matches no verifier, so the test fails, and the empty user leads to the
        // 400 below.
        const SignIn sign_in = sign_ins_[request.parameter("code")];
        sign_ins_.erase(request.parameter("code"));
        EXPECT_EQ(challenge_of(request.parameter("code_verifier")), sign_in.challenge);
        EXPECT_EQ(request.parameter("redirect_uri"), sign_in.redirect);
        user = sign_in.user;
    } else {
        EXPECT_EQ(request.parameter("grant_type"), "refresh_token");
        // The token is taken out before it is judged, so a second use finds nothing and gets the
        // 400. An access token or a code sent here is lost too, but gives no user.
        const auto spent = users_.extract(request.parameter("refresh_token"));
        if (spent && spent.key().starts_with("refresh")) user = spent.mapped();
    }
    if (user.empty()) return {.status = 400, .body = R"({"error":"invalid_grant"})"};
    return json_answer({{"access_token", issue("access", user, "." + claims() + ".signature")},
                        {"refresh_token", issue("refresh", user)},
                        {"token_type", "Bearer"}});
}

std::string PretendedTorvane::user_of(const PretendedRequest& request) const {
    const std::string header = request.header("authorization");
    // The prefix keeps refresh tokens and codes, which are in the same map, from passing as access
    // tokens. "Bearer " is the seven characters cut off below.
    if (!header.starts_with("Bearer access")) return {};
    const auto found = users_.find(header.substr(7));
    return found == users_.end() ? std::string() : found->second;
}

PretendedAnswer PretendedTorvane::user_info(const PretendedRequest& request) {
    const std::string user = user_of(request);
    if (user.empty()) return {.status = 401, .body = "{}"};
    // `sub` is built like the `id` in `backend`, so both name the same account.
    return json_answer({{"sub", "id-of-" + user}, {"preferred_username", user}, {"email", "unused"}});
}

PretendedAnswer PretendedTorvane::backend(const PretendedRequest& request) {
    const std::string user = user_of(request);
    if (user.empty()) return {.status = 401, .body = "{}"};
    // This path is answered before the scope is checked, so it needs none.
    if (request.path == "/api/accounts/minecraft/link") return {};
    EXPECT_EQ(request.parameter("serviceScope"), at.clientId) << request.path;
    // The "?" limits the profile to exactly this path; anything longer, such as
    // "/api/users/@me/x", gets the plain answer with the user's name.
    if (!request.path.starts_with("/api/users/@me?")) return json_answer({{"data", user}});
    const json::Value privacy =
        json::Object{{"presence", "friends"}, {"partyInvites", "friends"}, {"messages", "everyone"}};
    return json_answer({{"data", json::Object{{"id", "id-of-" + user},
                                              {"username", user},
                                              {"displayName", "The " + user},
                                              {"privacy", privacy}}}});
}

void PretendedTorvane::sign_in(const std::string& user, const RunCommand& run) {
    json::Object consent;
    for (const std::string document : {"launcher", "mcService", "homepage", "nerrit"}) {
        // Each document gives two members, such as "launcherVersion" and "launcherAccepted".
        consent[document + "Version"] = "2026-09-02";
        consent[document + "Accepted"] = true;
    }
    next_user(user);
    const json::Value start = run("start_torvane_login", {{"consent", consent}});
    // The browser runs on its own thread, so that completing the login can wait for the redirect
    // it brings. The future's destructor waits for that thread, which keeps `start` alive as long
    // as it is used. The mutex must not be held here, since `redirect_after` and the handlers take
    // it.
    const auto browser =
        std::async(std::launch::async, [&] { browse(redirect_after(start.text_at("authorizationUrl"))); });
    run("complete_torvane_login", {{"sessionId", start.text_at("sessionId")}});
}
