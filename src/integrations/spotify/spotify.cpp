/*
 * Answers the bridge's Spotify requests: signs in through the browser and a callback on this
 * machine, keeps the tokens in memory and in the vault, and steers the player through the Web API.
 * A request first takes a turn, which guards state_, then catches up with a deletion of the vault
 * and loads the credentials. A sign-in runs as a task of its own and takes a turn only to store
 * its result. forget() comes without a turn, so what it touches, forgotten_ and login_stop_, is
 * under forget_mutex_ instead.
 */
#include "integrations/spotify/spotify.h"

#include "accounts/login_callback.h"
#include "core/loopback.h"
#include "core/text/text.h"
#include "core/with_text.h"
#include "integrations/spotify/spotify_summaries.h"

#include <algorithm>

namespace integrations {
namespace {

// The page may ask for the state as often as it likes; Spotify is asked at most this often, and
// less after a failure.
constexpr std::chrono::seconds between_polls(5), after_failed_poll(30), life_of_search(15);
constexpr std::uint64_t usual_pause = 60, longest_pause = 86400; // in seconds

constexpr const char* not_signed_in = "Bitte zuerst bei Spotify anmelden.";

// Turns a wish from the bridge into a request, and throws before anything is sent if a part of it
// isn't acceptable. The action becomes part of the path, so it must be one of the seven known
// words.
http::Request player_request(const bridge::BridgeRequest& wish) {
    const std::string& action = wish.action;
    if (!is_one_of(action, "play", "pause", "next", "previous", "seek", "volume"))
        throw Error("Unbekannte Spotify-Aktion.");
    http::Request request{.method = is_one_of(action, "next", "previous") ? "POST" : "PUT"};
    // Without a title, "play" has no body and resumes what was paused.
    if (action == "play" && !wish.uri.empty()) {
        if (!is_spotify_track_uri(wish.uri)) throw Error("Ungültiger Spotify-Titel.");
        request = http::Request::json("PUT", "", json::Object{{"uris", json::Array{wish.uri}}});
    }
    if (wish.deviceId.size() > 128 || !is_plain_word(wish.deviceId)) throw Error("Ungültiges Spotify-Gerät.");

    http::Form query;
    if (!wish.deviceId.empty()) query.emplace_back("device_id", wish.deviceId);
    // Too large a value is lowered, not refused: a volume of 150 is sent as 100.
    if (action == "seek")
        query.emplace_back("position_ms", std::to_string(std::min(wish.value, longest_track_milliseconds)));
    if (action == "volume")
        query.emplace_back("volume_percent", std::to_string(std::min<std::uint64_t>(wish.value, 100)));
    // For "volume" with 30 and no device this gives /v1/me/player/volume?volume_percent=30.
    request.url = "/v1/me/player/" + action + (query.empty() ? "" : "?" + http::write_form(query));
    return request;
}

} // namespace

Spotify::Spotify(Vault& vault, http::Web& web, Tasks& tasks, const Clock& clock, SpotifyCallback callback)
    : vault_(vault), tasks_(tasks), clock_(clock), callback_(callback), service_(web, clock) {}

json::Value Spotify::handle_core_spotify_request(const bridge::BridgeRequest& request, std::stop_token stop) {
    const OneAtATime::Turn turn = turns_.wait_for("", stop);
    load_spotify_credentials();
    // These three come before the test for a pause, so that signing in, signing out and the state
    // still work while Spotify wants to be left alone.
    if (request.cmd == "spotify-login") return start_login();
    if (request.cmd == "spotify-state") return status(stop);
    if (request.cmd == "spotify-logout") return logout();

    if (const auto pause = state_.paused_until - clock_.steady_now(); pause > pause.zero()) {
        // Rounded up: with 1.2 seconds left the user reads 2, and not 0 shortly before the end.
        const auto seconds = std::chrono::ceil<std::chrono::seconds>(pause).count();
        throw Error("Spotify-Anfragen pausiert: noch " + std::to_string(seconds) + " Sekunden.");
    }
    // Called for its exception; the token itself is fetched again when the request is sent. One
    // that has run out is renewed here already.
    spotify_access_token(); // who isn't signed in hears of that first
    if (request.cmd == "spotify-search") return search(trim(request.query), stop);
    if (request.cmd == "spotify-devices") return devices(stop);
    if (request.cmd == "spotify-control") return control(request, stop);
    throw Error("Unbekannte Spotify-Anfrage.");
}

// Signing in and out ----------------------------------------------------------------------------------------

json::Value Spotify::start_login() {
    if (state_.login_pending) throw Error("Spotify-Anmeldung läuft bereits.");
    const auto listeners = std::make_shared<std::vector<Descriptor>>();
    try {
        listeners->push_back(listen_on_loopback(callback_.port));
    } catch (const SystemError&) {
        throw Error("Spotify-Anmeldung nicht gestartet: Port " + std::to_string(callback_.port) +
                    " auf 127.0.0.1 ist belegt oder nicht verfuegbar. Bitte den Port freigeben und erneut "
                    "versuchen.");
    }
    // The IPv6 listener is an extra, for a machine that may have no IPv6. The one above must
    // succeed, as redirect_address() names 127.0.0.1.
    pass_over_errors([&] { listeners->push_back(listen_on_loopback(callback_.port, IpVersion::v6)); });

    std::stop_source ending;
    {
        // forget() may ask this source to stop from another thread, without a turn.
        std::lock_guard lock(forget_mutex_);
        login_stop_ = ending;
    }
    const OAuthPair pair = random_oauth_pair();
    state_.login_task = run_apart(tasks_, [this, listeners, pair, ending](std::stop_token quitting) mutable {
        // Passes a stop of the task itself on to the same source, so the sign-in has one token to
        // watch, whether it is ended by a logout, a deletion or the launcher's end.
        const std::stop_callback on_quitting(quitting, [&] { ending.request_stop(); });
        try {
            run_spotify_login(std::move(*listeners), pair, ending.get_token());
        } catch (const Stopped&) {
            // Whoever has ended it sees to the state.
        }
        return true;
    });
    // Set after the task has begun, yet the task can't have cleared it: it changes state_ in a
    // turn of its own, and this request still holds the current one.
    state_.login_pending = true;
    state_.note = "Spotify-Anmeldung im Browser bestätigen.";
    return json::Object{{"url", spotify_authorize_url(pair, redirect_address())}};
}

void Spotify::run_spotify_login(std::vector<Descriptor> listeners, const OAuthPair& pair,
                                std::stop_token stop) {
    std::optional<SpotifyCredentials> credentials;
    std::string note = "Spotify verbunden";
    bool lacks_premium = false;
    try {
        // Waiting for the browser happens without a turn, so other requests are answered
        // meanwhile.
        const std::string code = wait_for_code(std::move(listeners), pair.state, stop);
        credentials = service_.redeem(code, pair, redirect_address(), stop);
    } catch (const NoSpotifyPremium& refusal) {
        note = refusal.what();
        lacks_premium = true;
    } catch (const Error& error) {
        note = error.what(); // an earlier sign-in stays valid
    }

    // Has to heed the stop: end_login() waits for this task while its caller holds the turn, and
    // without the stop both would wait for each other.
    const OneAtATime::Turn turn = turns_.wait_for("", stop);
    // The stop may have come just as the turn was given. Then the result is dropped, and the state
    // is left to whoever asked for the stop.
    if (stop.stop_requested()) return;
    state_.login_pending = false;
    state_.note = note;
    try {
        if (lacks_premium) sign_out();
        if (!credentials) return;
        // Saved before memory changes: if the vault can't be written, this throws, and an earlier
        // sign-in goes on as it was.
        save_spotify_credentials(credentials);
        drop_from_memory(); // what is known may be another account's
        // After drop_from_memory(), which clears the credentials too.
        state_.credentials = credentials;
        state_.next_poll_at = {};
    } catch (const Error& error) {
        state_.note = lacks_premium ? note + " " + error.what() : error.what();
    }
}

/// The port is free again when it returns.
std::string Spotify::wait_for_code(std::vector<Descriptor> listeners, const std::string& state,
                                   std::stop_token stop) const {
    try {
        // No code and no error means that the time limit has passed.
        const std::optional<std::string> code =
            serve_login_callback(listeners, callback_.port, state, callback_.time_limit, std::move(stop));
        if (code) return *code;
    } catch (const Error& error) {
        // The callback server also serves the Microsoft sign-in, and its messages name that.
        throw Error(replace_all(error.what(), "Microsoft", "Spotify"));
    }
    throw Error("Spotify-Anmeldung nach fünf Minuten abgelaufen. Bitte bei Bedarf erneut starten.");
}

// Used both for the authorisation address and for redeeming the code, as OAuth demands the same
// address in both places.
std::string Spotify::redirect_address() const {
    return "http://127.0.0.1:" + std::to_string(callback_.port) + "/";
}

/// Waits until the port is free for the next sign-in.
void Spotify::end_login() {
    {
        // The lock is released before the wait below, because the task may need this mutex in
        // save_spotify_credentials() before it can end.
        std::lock_guard lock(forget_mutex_);
        login_stop_.request_stop();
    }
    // Taken out of the state first, so a second call finds no task and returns at once.
    if (const auto task = std::exchange(state_.login_task, nullptr)) task->wait({});
    state_.login_pending = false;
}

json::Value Spotify::logout() {
    // First the sign-in, then the tokens: a sign-in still running could otherwise store new
    // credentials after the old ones were removed.
    end_login();
    sign_out();
    state_.note = "Spotify getrennt";
    return json::Object{{"connected", false}};
}

// Doesn't wait for a turn, which a slow request may hold. It leaves a mark that
// load_spotify_credentials() acts on, and until then the mark keeps tokens from being written to
// the vault.
void Spotify::forget() {
    std::lock_guard lock(forget_mutex_);
    forgotten_ = true;
    login_stop_.request_stop();
}

// The tokens ------------------------------------------------------------------------------------------------

/// A vault that can't be read is tried again at the next request.
void Spotify::load_spotify_credentials() {
    std::unique_lock lock(forget_mutex_);
    const bool forgotten = std::exchange(forgotten_, false);
    // end_login() takes the same mutex, so it must be free by then.
    lock.unlock();
    if (forgotten) {
        end_login();
        drop_from_memory();
        state_.note.clear();
    }
    if (state_.loaded) return;
    pass_over_errors([&] {
        state_.credentials = vault_.load_vault().spotifyCredentials;
        // Reached only if the vault could be read. An account without Spotify counts as loaded
        // too, so the vault isn't read again for it.
        state_.loaded = true;
    });
}

void Spotify::save_spotify_credentials(const std::optional<SpotifyCredentials>& credentials) {
    std::lock_guard lock(forget_mutex_);
    // Tested under the mutex that is held until the write is done. Otherwise forget() could come
    // in between, and the tokens would return to a vault that is being deleted.
    if (forgotten_) throw Error(not_signed_in);
    with_text("Spotify-Freigabe konnte nicht sicher gespeichert werden.",
              [&] { vault_.change([&](SavedAccounts& saved) { saved.spotifyCredentials = credentials; }); });
}

void Spotify::drop_from_memory() {
    state_.credentials.reset();
    // Counts as loaded, so that the next request doesn't fetch the old credentials from a vault
    // that couldn't be written.
    state_.loaded = true;
    state_.player = nullptr;
    state_.search_query.clear();
    state_.search_result = nullptr;
}

/// The launcher is signed out also when the vault can't be written, and this throws.
void Spotify::sign_out() {
    drop_from_memory();
    save_spotify_credentials(std::nullopt);
}

std::string Spotify::spotify_access_token() {
    if (!state_.credentials) throw Error(not_signed_in);
    if (state_.credentials->expires > clock_.unix_seconds()) return state_.credentials->access;
    return renew_access_token();
}

/// The old refresh token may be spent by it: the new one is kept, in memory until the vault can be written.
std::string Spotify::renew_access_token() {
    const std::string spent = state_.credentials->refresh;
    // Isn't given a stop, so a request that is given up doesn't break off the exchange between
    // spending the old token and receiving the new one.
    const std::optional<SpotifyCredentials> renewed = service_.refresh(*state_.credentials);
    if (!renewed) {
        // No new credentials means that the sign-in is no longer valid, so the stored ones go as
        // well. Other failures don't come here and leave them in place.
        sign_out();
        throw Error(spotify_sign_in_expired);
    }
    std::lock_guard lock(forget_mutex_);
    if (forgotten_) throw Error(not_signed_in);
    vault_.change_or_keep([spent, renewed](SavedAccounts& saved) {
        // Replaces just the credentials that were renewed. If the entry was removed or belongs to
        // a newer sign-in by now, it stays as it is.
        if (saved.spotifyCredentials && saved.spotifyCredentials->refresh == spent)
            saved.spotifyCredentials = renewed;
    });
    state_.credentials = renewed;
    return renewed->access;
}

// The player ------------------------------------------------------------------------------------------------

/// Asks the Web API, and heeds an answer that signs the user out or asks for a pause.
http::Response Spotify::send(const http::Request& request, const char* failure, std::stop_token stop) {
    http::Response response = service_.ask(spotify_access_token(), request, failure, stop);
    if (response.status() == 401) {
        // How long a token lasts is counted by a clock that may have been set since.
        response = service_.ask(renew_access_token(), request, failure, stop);
        // Tried once more and no further: a fresh token that is refused too means signing out. The
        // answer is still returned, for the caller to report.
        if (response.status() == 401) sign_out();
    }
    if (response.status() == 429) {
        // Without a usable number the pause is 60 seconds. Otherwise it is kept between one second
        // and a day: 0 becomes 1, and 100000 becomes 86400.
        const std::uint64_t pause =
            parse_number(response.header("Retry-After").value_or("")).value_or(usual_pause);
        state_.paused_until =
            clock_.steady_now() + std::chrono::seconds(std::clamp<std::uint64_t>(pause, 1, longest_pause));
    }
    return response;
}

json::Value Spotify::ask(const http::Request& request, const char* failure, std::stop_token stop) {
    http::Response response = send(request, failure, std::move(stop));
    return read_spotify_reply(response);
}

/// Never fails: what went wrong is the note.
json::Value Spotify::status(std::stop_token stop) {
    json::Object status;
    if (state_.credentials && !state_.login_pending) {
        // The later of the two times counts, so control(), which resets next_poll_at, can't cut
        // short a pause that Spotify asked for.
        if (clock_.steady_now() >= std::max(state_.next_poll_at, state_.paused_until))
            poll_player(std::move(stop));
        status = summarize_spotify_player(state_.player);
        status["observedAtMs"] = state_.observed_at_ms;
    }
    // Set after the poll, which may have signed the user out or changed the note, and after the
    // summary, whose assignment replaces the whole object.
    status["connected"] = state_.credentials.has_value();
    status["note"] = state_.note;
    status["pending"] = state_.login_pending;
    return status;
}

void Spotify::poll_player(std::stop_token stop) {
    try {
        state_.player = ask({.url = "/v1/me/player"}, "Spotify-Verbindung unterbrochen.", std::move(stop));
        // An empty player is a success and not an error: the user is connected, but nothing is
        // ready to play.
        state_.note = state_.player.is_null() ? "Kein aktives Spotify-Gerät" : "Spotify verbunden";
        state_.observed_at_ms = clock_.unix_seconds() * 1000;
        state_.next_poll_at = clock_.steady_now() + between_polls;
    } catch (const Error& error) {
        // Forgets the last known player, so the page doesn't show a track as playing while the
        // connection is broken.
        state_.player = nullptr;
        state_.note = error.what();
        state_.next_poll_at = clock_.steady_now() + after_failed_poll;
    }
}

json::Value Spotify::search(std::string_view query, std::stop_token stop) {
    if (character_count(query) < 2 || query.size() > 160) throw Error("Suchbegriff: 2 bis 160 Zeichen.");
    // The same words within 15 seconds get the kept result without asking Spotify. Signing out or
    // changing the account clears it.
    if (query == state_.search_query && clock_.steady_now() < state_.search_at + life_of_search)
        return state_.search_result;
    const http::Form form{{"q", std::string(query)}, {"type", "track"}, {"limit", "10"}};
    const json::Value reply = ask({.url = "/v1/search?" + http::write_form(form)},
                                  "Spotify-Suche fehlgeschlagen.", std::move(stop));
    // Stored after the answer has been read, so a failed search leaves the previous result usable.
    state_.search_query = query;
    state_.search_at = clock_.steady_now();
    return state_.search_result = json::Object{{"items", summarize_spotify_search(reply)}};
}

json::Value Spotify::devices(std::stop_token stop) {
    const json::Value reply = ask({.url = "/v1/me/player/devices"},
                                  "Spotify-Geräte konnten nicht geladen werden.", std::move(stop));
    return json::Object{{"devices", summarize_spotify_devices(reply)}};
}

json::Value Spotify::control(const bridge::BridgeRequest& request, std::stop_token stop) {
    // What comes with a success is no JSON.
    check_spotify_status(send(player_request(request), "Spotify-Steuerung fehlgeschlagen.", std::move(stop)));
    // The command has changed the player, so the next state request polls without waiting out the
    // five seconds.
    state_.next_poll_at = {};
    return json::Object{{"ok", true}};
}

} // namespace integrations
