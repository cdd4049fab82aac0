#include "integrations/spotify/spotify_service.h"

#include "core/services.h"
#include "core/text/text.h"
#include "core/with_text.h"

template <>
struct json::Describe<integrations::SpotifyServices> {
    using R = integrations::SpotifyServices;
    static constexpr Field fields[] = {
        field<&R::clientId>(), field<&R::accounts>(),  field<&R::api>(),
        field<&R::player>(),   field<&R::imageHost>(),
    };
    static constexpr Info info{"SpotifyServices", fields};
};

namespace integrations {
namespace {

constexpr const char* scopes =
    "user-read-private user-read-playback-state user-read-currently-playing user-modify-playback-state";
constexpr std::size_t longest_reply = 512 << 10;
constexpr std::size_t longest_token = 32767;
constexpr std::uint64_t shortest_life = 31, longest_life = 86400; // of an access token, in seconds
constexpr std::uint64_t unused_seconds = 20;                      // at the end of that life

const char* meaning_of(int status) {
    switch (status) {
    case 401: return spotify_sign_in_expired;
    case 403: return "Spotify verweigert den Zugriff. Prüfe Premium, App-Freigabe und Berechtigungen.";
    case 404: return "Kein aktives Spotify-Gerät. Öffne Spotify und starte dort einmal die Wiedergabe.";
    case 429: return "Spotify begrenzt die Anfragen. Bitte kurz warten.";
    default: return "Spotify ist derzeit nicht erreichbar.";
    }
}

void check_spotify_premium(const json::Value& account) {
    const std::string product = account.text_at("product");
    if (product == "premium") return;
    if (is_one_of(product, "free", "open")) {
        throw NoSpotifyPremium(
            "Spotify wurde getrennt: Fuer diese Musiksteuerung ist Spotify Premium erforderlich.");
    }
    throw NoSpotifyPremium(
        "Spotify-Abo konnte nicht bestaetigt werden. Bitte erneut anmelden und den Zugriff "
        "auf Abodetails erlauben.");
}

http::Request token_request(const http::Form& form) {
    return http::Request::form(SpotifyServices::get().accounts + "/api/token", form);
}

} // namespace

const SpotifyServices& SpotifyServices::get() {
    static const auto services = read_services<SpotifyServices>("spotify");
    return services;
}

std::string spotify_authorize_url(const OAuthPair& pair, const std::string& redirect) {
    const SpotifyServices& spotify = SpotifyServices::get();
    return spotify.accounts + "/authorize?" +
           http::write_form({{"client_id", spotify.clientId},
                             {"response_type", "code"},
                             {"redirect_uri", redirect},
                             {"scope", scopes},
                             {"state", pair.state},
                             {"code_challenge", code_challenge(pair.verifier)},
                             {"code_challenge_method", "S256"}});
}

void check_spotify_status(const http::Response& response) {
    if (!response.ok()) throw Error(meaning_of(response.status()));
}

json::Value read_spotify_reply(http::Response& response) {
    check_spotify_status(response);
    if (response.status() == 204) return nullptr;
    std::string body;
    try {
        char piece[16384];
        while (const std::size_t count = response.read(piece, sizeof piece)) {
            if (body.size() + count > longest_reply) throw Error("Spotify-Antwort zu groß.");
            body.append(piece, count);
        }
        return body.empty() ? json::Value() : json::parse(body);
    } catch (const http::Failure&) {
        throw Error("Spotify-Antwort unvollständig.");
    } catch (const json::ReadError&) {
        throw Error("Ungültige Spotify-Antwort.");
    }
}

SpotifyCredentials SpotifyService::redeem(const std::string& code, const OAuthPair& pair,
                                          const std::string& redirect, std::stop_token stop) {
    http::Response tokens = send(token_request({{"grant_type", "authorization_code"},
                                                {"code", code},
                                                {"redirect_uri", redirect},
                                                {"client_id", SpotifyServices::get().clientId},
                                                {"code_verifier", pair.verifier}}),
                                 "Spotify-Anmeldung fehlgeschlagen.", stop);
    SpotifyCredentials credentials = parse_spotify_token_reply(read_spotify_reply(tokens), "");
    http::Response account =
        ask(credentials.access, {.url = "/v1/me"},
            "Spotify-Abo konnte wegen eines Verbindungsfehlers nicht geprueft werden.", stop);
    check_spotify_premium(read_spotify_reply(account));
    return credentials;
}

std::optional<SpotifyCredentials> SpotifyService::refresh(const SpotifyCredentials& old) {
    http::Response tokens = send(token_request({{"grant_type", "refresh_token"},
                                                {"refresh_token", old.refresh},
                                                {"client_id", SpotifyServices::get().clientId}}),
                                 "Spotify-Freigabe konnte nicht erneuert werden.", {});
    if (tokens.status() == 400 || tokens.status() == 401) return std::nullopt;
    return parse_spotify_token_reply(read_spotify_reply(tokens), old.refresh);
}

http::Response SpotifyService::ask(const std::string& access_token, http::Request request,
                                   const char* failure, std::stop_token stop) {
    request.url.insert(0, SpotifyServices::get().api);
    request.headers.emplace_back("Authorization", "Bearer " + access_token);
    return send(request, failure, std::move(stop));
}

http::Response SpotifyService::send(const http::Request& request, const char* failure, std::stop_token stop) {
    const http::Client client{.time_limit = std::chrono::seconds(10), .follows_redirects = false};
    return with_text(failure, [&] { return web_.send_guarded_request(client, request, stop); });
}

SpotifyCredentials
SpotifyService::parse_spotify_token_reply(const json::Value& reply,
                                          const std::string& previous_refresh_token) const {
    const auto is_token = [](const std::string& text) {
        return !text.empty() && text.size() <= longest_token;
    };
    const std::string access = reply.text_at("access_token");
    if (!is_token(access)) throw Error("Spotify-Zugang fehlt.");

    const std::string* given = reply.find<std::string>("refresh_token");
    const std::string& refresh = given ? *given : previous_refresh_token;
    if (!is_token(refresh)) throw Error("Spotify-Freigabe fehlt.");

    const std::uint64_t* life = reply.find<std::uint64_t>("expires_in");
    const std::uint64_t seconds = life ? *life : 0;
    if (seconds < shortest_life || seconds > longest_life) throw Error("Ungültige Spotify-Laufzeit.");
    return {access, refresh, clock_.unix_seconds() + seconds - unused_seconds};
}

} // namespace integrations
