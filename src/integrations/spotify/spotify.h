// The user's Spotify, steered from the running game: the sign-in in his browser, what plays, his devices, a
// search, and the player's buttons. The page has no part in it. Requests are served one after another.
#pragma once

#include "accounts/vault.h"
#include "bridge/requests.h"
#include "core/files/descriptor.h"
#include "core/tasks/one_at_a_time.h"
#include "core/tasks/outcome.h"
#include "integrations/spotify/spotify_service.h"

namespace integrations {

/// Where the browser comes back after a sign-in.
struct SpotifyCallback {
    std::uint16_t port = 42069; // Spotify sends it only to the address that is registered there
    std::chrono::milliseconds time_limit = std::chrono::minutes(5);
};

class Spotify {
public:
    Spotify(Vault& vault, http::Web& web, Tasks& tasks, const Clock& clock, SpotifyCallback callback = {});

    /// Throws the text that the game shows.
    json::Value handle_core_spotify_request(const bridge::BridgeRequest& request, std::stop_token stop);

    /// For whoever is about to delete the vault: drops the tokens in memory and a sign-in under way, so that
    /// nothing stores them again. Doesn't wait for the network.
    void forget();

private:
    using Time = std::chrono::steady_clock::time_point; // no setting of the clock moves it

    struct SpotifyState {
        std::string note; // for the player: how the last sign-in or poll went
        std::optional<SpotifyCredentials> credentials;
        bool loaded = false; // the vault need not be read again
        bool login_pending = false;
        std::shared_ptr<Outcome<bool>> login_task;

        json::Value player;
        std::uint64_t observed_at_ms = 0; // Unix time
        Time next_poll_at;
        Time paused_until;

        std::string search_query;
        json::Value search_result;
        Time search_at;
    };

    // The requests.
    json::Value start_login();
    json::Value status(std::stop_token stop);
    json::Value logout();
    json::Value search(std::string_view query, std::stop_token stop);
    json::Value devices(std::stop_token stop);
    json::Value control(const bridge::BridgeRequest& request, std::stop_token stop);

    // The sign-in; its task takes a turn only to note the outcome.
    void run_spotify_login(std::vector<Descriptor> listeners, const OAuthPair& pair, std::stop_token stop);
    std::string wait_for_code(std::vector<Descriptor> listeners, const std::string& state,
                              std::stop_token stop) const;
    std::string redirect_address() const;
    void end_login();

    // The tokens.
    void load_spotify_credentials();
    void save_spotify_credentials(const std::optional<SpotifyCredentials>& credentials);
    void drop_from_memory();
    void sign_out();
    std::string spotify_access_token();
    std::string renew_access_token();

    /// Any status comes back, and has had its effect on the sign-in and the pause.
    http::Response send(const http::Request& request, const char* failure, std::stop_token stop);
    json::Value ask(const http::Request& request, const char* failure, std::stop_token stop);
    void poll_player(std::stop_token stop);

    Vault& vault_;
    Tasks& tasks_;
    const Clock& clock_;
    const SpotifyCallback callback_;
    SpotifyService service_;

    // In the order in which they are taken; the vault's locks come after both.
    OneAtATime turns_; // its one turn guards state_, and is held while Spotify is asked
    SpotifyState state_;
    std::mutex forget_mutex_; // guards what follows, and is held while the vault is written
    bool forgotten_ = false;  // forget() was called; the next request clears state_
    std::stop_source login_stop_;
};

} // namespace integrations
