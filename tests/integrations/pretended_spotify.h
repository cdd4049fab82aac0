// Spotify in the pretended internet. It checks the proof key, takes each code and refresh token once, and
// honours only the last access token that it has given.
#pragma once

#include "core/crypto/crypto.h"
#include "core/http/address.h"
#include "core/json/records.h"
#include "stand_ins/pretended_internet.h"

#include <gtest/gtest.h>

// The test calls redirect_after in place of the user, and the launcher's requests end up in token
// and web_api. They share the sign-in page's parameters and issued_, the number that names the
// valid pair of tokens.
class PretendedSpotify {
public:
    static constexpr const char *accounts = "accounts.spotify.com", *api = "api.spotify.com";
    static constexpr const char* track_uri = "spotify:track:4uLU6hMCjMI75M1A2tKUQC";

    explicit PretendedSpotify(PretendedInternet& internet) : service_(internet) {
        // The token address has its own handler, and "*" leaves the API's paths to web_api. Tests
        // replace single answers through PretendedInternet.
        service_.answer(accounts, "/api/token", [this](const auto& request) { return token(request); });
        service_.answer(api, "*", [this](const auto& request) { return web_api(request); });
    }

    /// Where the browser is sent from this page when the user has agreed, or hasn't.
    std::string redirect_after(const std::string& authorize_url, bool agrees = true) {
        const auto page = http::Address::parse(authorize_url);
        EXPECT_EQ(page.host + page.path, "accounts.spotify.com/authorize");
        std::lock_guard lock(mutex_);
        // The page's query is kept as a request's path so that parameter() can read it. Another
        // call replaces it, and the code then belongs to the newer sign-in.
        sign_in_.path = "?" + page.query;
        EXPECT_EQ(sign_in_.parameter("response_type"), "code");
        EXPECT_EQ(sign_in_.parameter("code_challenge_method"), "S256");
        EXPECT_EQ(sign_in_.parameter("scope"), "user-read-private user-read-playback-state "
                                               "user-read-currently-playing user-modify-playback-state");
        // The state goes back in both cases, so the launcher can tell its own sign-in even when
        // the user has refused.
        return sign_in_.parameter("redirect_uri") + (agrees ? "?code=granted" : "?error=access_denied") +
               "&state=" + sign_in_.parameter("state");
    }

private:
    PretendedAnswer token(const PretendedRequest& request) {
        std::lock_guard lock(mutex_);
        Digest proof(DigestKind::sha256);
        proof.add(request.parameter("code_verifier"));
        const std::string grant = request.parameter("grant_type");
        // The code counts only with the redirect address of the sign-in page and with a verifier
        // whose SHA-256, in base64url, is the challenge given there.
        const bool redeems = grant == "authorization_code" && request.parameter("code") == "granted" &&
                             request.parameter("redirect_uri") == sign_in_.parameter("redirect_uri") &&
                             to_base64url(proof.bytes()) == sign_in_.parameter("code_challenge");
        // Checked before issued_ grows: after the first sign-in only "refresh-1" renews. That
        // makes the pair number 2, and from then on "access-1" and "refresh-1" are refused.
        const bool renews =
            grant == "refresh_token" && request.parameter("refresh_token") == given("refresh");
        if ((!redeems && !renews) || request.parameter("client_id").size() != 32)
            return {.status = 400, .body = R"({"error":"invalid_grant"})"};
        // Without the challenge and the redirect address the same code can't be redeemed again.
        if (redeems) sign_in_ = {};
        // Has to come before the reply is built, since given() takes the new tokens' names from
        // this number.
        ++issued_;
        return {.body = json::write_compact_json(json::Object{{"access_token", given("access")},
                                                              {"refresh_token", given("refresh")},
                                                              {"token_type", "Bearer"},
                                                              {"expires_in", 3600}})};
    }

    PretendedAnswer web_api(const PretendedRequest& request) {
        std::lock_guard lock(mutex_);
        if (request.header("authorization") != "Bearer " + given("access")) return {.status = 401};
        const std::string track =
            R"({"name":"Sweden","duration_ms":215000,"artists":[{"name":"C418"}],"uri":")" +
            std::string(track_uri) + "\"}";
        if (request.path == "/v1/me") return {.body = R"({"id":"anna","product":"premium"})"};
        if (request.path.starts_with("/v1/search?"))
            return {.body = R"({"tracks":{"items":[)" + track + "]}}"};
        if (request.path == "/v1/me/player") {
            return {.body = R"({"device":{"id":"d1","name":"Küche","volume_percent":40},"progress_ms":1500,)"
                            R"("is_playing":)" +
                            std::string(plays_ ? "true" : "false") + R"(,"item":)" + track + "}"};
        }
        // Other reads, such as the list of devices, get an empty list. What comes after this line
        // are commands to the player.
        if (request.method == "GET") return {.body = R"({"devices":[]})"};
        // Commands must state their length even when they have no body.
        if (!request.headers.contains("content-length")) return {.status = 411};
        // Any command but pause sets the player going, a seek or a volume change included.
        plays_ = !request.path.starts_with("/v1/me/player/pause");
        // A success whose body isn't meant to be parsed, so the launcher has to go by the status.
        return {.body = "AAAAAQ8yZ3hhbXBsZQ", .type = "text/plain"}; // not the 204 of its documentation
    }

    std::string given(const std::string& kind) const { return kind + "-" + std::to_string(issued_); }

    std::mutex mutex_; // guards what follows
    PretendedRequest sign_in_;
    int issued_ = 0;
    bool plays_ = true;

    // Declared last, so it goes first, before the mutex and the state that its handlers use.
    PretendedService service_;
};
