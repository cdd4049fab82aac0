// Spotify's accounts service and Web API: the requests, and what their answers mean. Every Error here has a
// text for the player; the web's own texts never reach him.
#pragma once

#include "accounts/account_records.h"
#include "accounts/oauth_pair.h"
#include "core/http/web.h"

namespace integrations {

struct SpotifyServices {
    std::string clientId;
    std::string accounts; // signs the user in and hands out tokens
    std::string api;
    std::string player;    // where the tracks have their public pages
    std::string imageHost; // the only one whose covers the game is told of

    static const SpotifyServices& get();
};

/// The account may not steer the playback.
class NoSpotifyPremium : public Error {
public:
    using Error::Error;
};

inline constexpr const char* spotify_sign_in_expired = "Spotify-Freigabe abgelaufen. Bitte erneut anmelden.";

/// Where the user's browser is to go.
std::string spotify_authorize_url(const OAuthPair& pair, const std::string& redirect);

/// Throws for every status outside 200 to 299.
void check_spotify_status(const http::Response& response);
/// The answer's JSON; null when it has no content. Checks the status, too.
json::Value read_spotify_reply(http::Response& response);

class SpotifyService {
public:
    SpotifyService(http::Web& web, const Clock& clock) : web_(web), clock_(clock) {}

    /// Exchanges the code that the browser has brought, and checks the account. Throws NoSpotifyPremium too.
    SpotifyCredentials redeem(const std::string& code, const OAuthPair& pair, const std::string& redirect,
                              std::stop_token stop);

    /// Nothing when Spotify no longer honours them. It can't be stopped: the answer may hold the only refresh
    /// token that is still good.
    std::optional<SpotifyCredentials> refresh(const SpotifyCredentials& old);

    /// A request to the Web API, with a path in the place of its address. Any status comes back; when no
    /// answer comes, `failure` is thrown.
    http::Response ask(const std::string& access_token, http::Request request, const char* failure,
                       std::stop_token stop);

private:
    http::Response send(const http::Request& request, const char* failure, std::stop_token stop);
    SpotifyCredentials parse_spotify_token_reply(const json::Value& reply,
                                                 const std::string& previous_refresh_token) const;

    http::Web& web_;
    const Clock& clock_;
};

} // namespace integrations
