/*
 * Checks signing in to Spotify, keeping its tokens and steering its player, with PretendedSpotify
 * as the other side. A sign-in takes several steps: ask("login") gives the page's address,
 * redirect_after turns it into the redirect, browse delivers that to the launcher's local port,
 * and the state is asked until nothing is pending. The refresh token then lies in the vault, where
 * stored() looks it up. Tests move the launcher's clock to make tokens, polls and pauses run out.
 * The first test does all this from a game with the whole program, and the last two call the
 * summaries directly.
 */
#include "app/launcher.h"
#include "app/online_program.h"
#include "app/rooms.h"
#include "core/files/files.h"
#include "core/loopback.h"
#include "core/text/text.h"
#include "integrations/pretended_spotify.h"
#include "integrations/spotify/spotify_summaries.h"
#include "stand_ins/error_of.h"
#include "stand_ins/full_disk.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/pretended_browser.h"
#include "stand_ins/pretended_game.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using namespace integrations;

namespace {

const std::string accounts = PretendedSpotify::accounts, api = PretendedSpotify::api;
const std::string track_uri = PretendedSpotify::track_uri;
const std::string expired = "Spotify-Freigabe abgelaufen. Bitte erneut anmelden.";
const std::string sign_in_first = "Bitte zuerst bei Spotify anmelden.";
const std::string not_stored = "Spotify-Freigabe konnte nicht sicher gespeichert werden.";

/// With a Spotify of its own in the launcher, so that tests side by side don't want the same port.
class SpotifyTest : public LauncherTest {
protected:
    SpotifyTest() {
        // Clearing the accounts has to reach the tokens in memory too. The pointer is read when
        // that happens, so the Spotify made last by start_anew is the one that forgets.
        vault.before_deletion([this] { spotify->forget(); });
    }

    /// The answer's data, or the text of its error.
    json::Value ask(const std::string& cmd, json::Object request = {}) {
        // Adds the members that a bridge request carries besides those of the test. The request
        // then goes through the real reader as one line.
        request.insert({{"cmd", "spotify-" + cmd}, {"token", ""}, {"address", ""}, {"port", 0}});
        try {
            return spotify->handle_core_spotify_request(
                bridge::read_bridge_request(json::write_compact_json(request) + "\n"), {});
        } catch (const Error& error) {
            // The error becomes a JSON text, so one comparison covers both outcomes and find() on
            // it tells an answer from a failure.
            return error.what();
        }
    }
    void start_anew(std::chrono::milliseconds time_for_browser = 5min) {
        // The new Spotify has the same vault but nothing in memory, as after a restart. The
        // earlier ones stay in the list because tasks may still use them, and a list doesn't move
        // its elements when it grows.
        spotify = &made_.emplace_back(vault, launcher().web(), launcher().tasks(), clock(),
                                      SpotifyCallback{port, time_for_browser});
    }
    void wait_for_outcome() {
        // The redirect is answered before the tokens are fetched and stored, so the outcome has to
        // be waited for.
        EXPECT_TRUE(eventually([&] { return ask("state")["pending"] == json::Value(false); }));
    }
    /// Gives the note that it ends with, unless a poll has replaced that.
    std::string sign_in_with_browser(bool agrees = true) {
        browse(service.redirect_after(ask("login").text_at("url"), agrees));
        wait_for_outcome();
        return ask("state").text_at("note");
    }
    std::string stored() {
        // Gives an empty text when the vault holds no credentials.
        return vault.load_vault().spotifyCredentials.value_or(SpotifyCredentials()).refresh;
    }
    std::size_t polls() { return internet.requests(api, "/v1/me/player").size(); }

    void SetUp() override { start_anew(); }

    PretendedSpotify service{internet};
    Vault& vault = launcher().rooms().accounts.vault;
    const std::uint16_t port = free_port();
    Spotify* spotify = nullptr;

private:
    std::list<Spotify> made_; // go after the launcher's tasks
};

} // namespace

TEST(BuiltSpotify, IsSteeredFromTheGameAndStaysSignedIn) {
    TemporaryFolder folder;
    PretendedInternet internet;
    PretendedMicrosoft microsoft(internet);
    PretendedMinecraft minecraft(internet);
    PretendedSpotify spotify(internet);
    make_playable(minecraft);
    minecraft.publish();

    // An optional, so that emplace can later end this launcher and start another on the same
    // folder.
    std::optional<OnlineProgram> launcher(std::in_place, folder, internet);
    const json::Object player = launcher->sign_in();
    const fs::path dir = launcher->create_profile("Insel", minecraft.version);
    const auto state = [&] { return game_asks(dir, {{"cmd", "spotify-state"}}); };
    // Waits until the launcher itself has noticed the exit, so that it isn't ended with the game
    // still counted as running.
    const auto end_game = [&] {
        leave_game(dir);
        launcher->wait_for("game-status", "status", "exited");
    };
    launcher->run("launch_game", player);
    // Compares the raw line, because the game's side depends on the newline at its end.
    EXPECT_EQ(game_sends(dir, {{"cmd", "spotify-state"}}),
              R"({"data":{"connected":false,"note":"","pending":false},"ok":true})"
              "\n");

    // The port is one for the whole machine: another run of this test may have it for a moment.
    std::string url;
    ASSERT_TRUE(eventually([&] {
        url = game_asks(dir, {{"cmd", "spotify-login"}}).text_at("url");
        return !url.empty();
    }));
    const std::string redirect = spotify.redirect_after(url);
    EXPECT_TRUE(redirect.starts_with("http://127.0.0.1:42069/?"));
    EXPECT_TRUE(browse(redirect).starts_with("HTTP/1.1 200"));
    ASSERT_TRUE(eventually([&] { return state().text_at({"item", "title"}) == "Sweden"; }));
    EXPECT_EQ(state()["playing"], json::Value(true));
    EXPECT_EQ(game_asks(dir, {{"cmd", "spotify-control"}, {"action", "pause"}}),
              json::parse(R"({"ok":true})"));
    // The pause must show in the very next state, without waiting until another poll is due.
    EXPECT_EQ(state()["playing"], json::Value(false));
    end_game();
    EXPECT_EQ(launcher->end(), 0);

    // Nothing but the folder carries over, so being connected without a new sign-in shows that the
    // refresh token was read from the vault.
    launcher.emplace(folder, internet);
    launcher->run("launch_game", player);
    EXPECT_EQ(state().text_at("device"), "Küche");
    // This also signs Spotify out, while the game goes on running.
    launcher->run("clear_saved_accounts");
    EXPECT_EQ(state()["connected"], json::Value(false));
    end_game();
    EXPECT_EQ(launcher->end(), 0);
}

TEST_F(SpotifyTest, OneSignInWaitsForItsOwnStateUntilTheUserSignsOut) {
    {
        // Occupies the port until the end of this block. The login after it needs the port free.
        const Descriptor taken = listen_on_loopback(port);
        EXPECT_EQ(ask("login"),
                  "Spotify-Anmeldung nicht gestartet: Port " + std::to_string(port) +
                      " auf 127.0.0.1 ist belegt oder nicht verfuegbar. Bitte den Port freigeben "
                      "und erneut versuchen.");
    }
    const std::string first = service.redirect_after(ask("login").text_at("url"));
    EXPECT_EQ(ask("login"), "Spotify-Anmeldung läuft bereits.");
    // The state is the redirect's last parameter, so the "x" spoils it. The request is refused,
    // but the sign-in goes on waiting for the right one.
    EXPECT_TRUE(browse(first + "x").starts_with("HTTP/1.1 400"));
    EXPECT_EQ(ask("state"),
              json::parse(
                  R"({"connected":false,"note":"Spotify-Anmeldung im Browser bestätigen.","pending":true})"));

    // Ends the waiting sign-in as well and frees the port for the next login.
    EXPECT_EQ(ask("logout"), json::parse(R"({"connected":false})"));
    EXPECT_EQ(ask("state"), json::parse(R"({"connected":false,"note":"Spotify getrennt","pending":false})"));
    const std::string second = service.redirect_after(ask("login").text_at("url"));
    // The second sign-in listens on the same port but has a state of its own, so the first page's
    // redirect no longer counts.
    EXPECT_TRUE(browse(first).starts_with("HTTP/1.1 400"));
    // Neither opening a sign-in nor a redirect with a wrong state may lead to a request to
    // Spotify.
    EXPECT_TRUE(internet.requests().empty());
    browse(second);
    wait_for_outcome();
    EXPECT_EQ(stored(), "refresh-1");

    ask("logout");
    EXPECT_EQ(stored(), "");
    EXPECT_EQ(ask("devices"), sign_in_first);
}

TEST_F(SpotifyTest, ASignInThatFailsSaysWhy) {
    EXPECT_EQ(sign_in_with_browser(false), "Spotify-Anmeldung abgebrochen.");
    // An access token of 32768 characters counts as none. Lifetimes of 30 and 86401 seconds are
    // refused but 31 isn't; that case fails later, because the pretended API answers the token "a"
    // with 401.
    const std::pair<std::string, const char*> token_replies[] = {
        {"[]", "Spotify-Zugang fehlt."},
        {R"({"access_token":")" + std::string(32768, 'a') + "\"}", "Spotify-Zugang fehlt."},
        {R"({"access_token":"a","expires_in":3600})", "Spotify-Freigabe fehlt."},
        {R"({"access_token":"a","refresh_token":"r","expires_in":30})", "Ungültige Spotify-Laufzeit."},
        {R"({"access_token":"a","refresh_token":"r","expires_in":86401})", "Ungültige Spotify-Laufzeit."},
        {R"({"access_token":"a","refresh_token":"r","expires_in":31})", expired.c_str()},
    };
    for (const auto& [reply, note] : token_replies) {
        internet.answer(accounts, "/api/token", {.body = reply});
        EXPECT_EQ(sign_in_with_browser(), note);
    }
    internet.unplug();
    EXPECT_EQ(sign_in_with_browser(), "Spotify-Anmeldung fehlgeschlagen.");
    // The browser gets one millisecond, so the sign-in runs out without a redirect. The note still
    // speaks of the usual five minutes.
    start_anew(1ms);
    ask("login");
    wait_for_outcome();
    EXPECT_EQ(ask("state")["note"],
              "Spotify-Anmeldung nach fünf Minuten abgelaufen. Bitte bei Bedarf erneut starten.");
    // None of the failures above may leave a token in the vault.
    EXPECT_EQ(stored(), "");
}

TEST_F(SpotifyTest, OnlyALackOfPremiumEndsAnEarlierSignIn) {
    EXPECT_EQ(sign_in_with_browser(), "Spotify verbunden");
    // The user declines a second sign-in. The tokens of the first stay and still work.
    sign_in_with_browser(false);
    EXPECT_EQ(stored(), "refresh-1");
    EXPECT_EQ(ask("devices"), json::parse(R"({"devices":[]})"));

    // A free account is a clear answer: it ends the new sign-in and the earlier one too.
    internet.answer(api, "/v1/me", {.body = R"({"product":"free"})"});
    EXPECT_EQ(sign_in_with_browser(),
              "Spotify wurde getrennt: Fuer diese Musiksteuerung ist Spotify Premium erforderlich.");
    EXPECT_EQ(stored(), "");
    EXPECT_EQ(ask("devices"), sign_in_first);
    // Spelled with a capital it is neither the known "premium" nor another plan for certain, so
    // the note says that the plan couldn't be confirmed.
    internet.answer(api, "/v1/me", {.body = R"({"product":"Premium"})"});
    EXPECT_TRUE(sign_in_with_browser().starts_with("Spotify-Abo konnte nicht bestaetigt werden."));
}

TEST_F(SpotifyTest, RenewsItsTokenWhenItIsDueAndOnlyOnce) {
    sign_in_with_browser();
    // The token lasts 3600 seconds. With 200 left it is still used as it is.
    clock().advance(3400s);
    ask("devices");
    EXPECT_EQ(stored(), "refresh-1");
    // Now 3581 seconds have passed and 19 are left: the token is renewed before it runs out.
    clock().advance(181s);
    // Four requests find the same token due. Each refresh token is taken once, so the others have
    // to wait for the one renewal and use its result; a second renewal would fail or store
    // "refresh-3".
    run_parallel(4, 4, {}, [&](auto, auto) { EXPECT_TRUE(ask("devices").find("devices")); });
    EXPECT_EQ(stored(), "refresh-2");

    // An hour makes any token in this test due, so each call goes through a renewal with the given
    // answer.
    const auto renewed_by = [&](PretendedAnswer answer) {
        clock().advance(1h);
        internet.answer(accounts, "/api/token", std::move(answer));
        return ask("devices");
    };
    EXPECT_EQ(renewed_by({.status = 500}), "Spotify ist derzeit nicht erreichbar.");
    // Without a refresh token in the answer the old one stays valid and is kept. The pretended API
    // accepts "access-2", since that is the last token it gave out itself.
    EXPECT_TRUE(renewed_by({.body = R"({"access_token":"access-2","expires_in":60})"}).find("devices"));
    EXPECT_EQ(stored(), "refresh-2");
    // A 400 means that the permission is gone, so the tokens are deleted. The 500 above said
    // nothing about them and changed nothing.
    EXPECT_EQ(renewed_by({.status = 400}), expired);
    EXPECT_EQ(stored(), "");
    EXPECT_EQ(ask("devices"), sign_in_first);
}

TEST_F(SpotifyTest, AFullDiskCostsNoToken) {
    sign_in_with_browser();
    // Opens a second Vault on the same folder, so it sees what is in the file and not what the
    // launcher keeps in memory.
    const auto on_disk = [&] { return Vault(UserFolders::of(environment)).load_vault().spotifyCredentials; };
    {
        const FullDisk full;
        // The first renewal uses up "refresh-1", the only one on disk. The second works only if
        // "refresh-2" was kept in memory.
        for (int i = 0; i < 2; ++i) {
            clock().advance(1h);
            EXPECT_TRUE(ask("devices").find("devices"));
        }
        EXPECT_EQ(on_disk()->refresh, "refresh-1");
    }
    // With room on the disk again the kept change is written, and it is the newest token, not the
    // one that failed first.
    vault.write_kept_changes();
    EXPECT_EQ(on_disk()->refresh, "refresh-3");
}

TEST_F(SpotifyTest, ARefusedAccessTokenIsRenewedBeforeTheUserIsSignedOut) {
    sign_in_with_browser();
    // It has run out, though not by a clock that was corrected since.
    const auto refuse_first_token = [&](const std::string& path, PretendedAnswer then) {
        internet.answer(api, path, [then](const PretendedRequest& request) {
            return request.header("authorization") == "Bearer access-1" ? PretendedAnswer{.status = 401}
                                                                        : then;
        });
    };
    refuse_first_token("/v1/me/player/next", {.status = 204});
    refuse_first_token("/v1/me/player/devices", {.body = "{}"});
    internet.answer(accounts, "/api/token", {.status = 500});
    // The refusal leads to a renewal, and that fails for a passing reason. The error is told and
    // the user stays signed in.
    EXPECT_EQ(ask("devices"), "Spotify ist derzeit nicht erreichbar.");
    EXPECT_EQ(stored(), "refresh-1");

    internet.answer(accounts, "/api/token",
                    {.body = R"({"access_token":"access-2","refresh_token":"refresh-2","expires_in":3600})"});
    internet.forget_requests();
    EXPECT_EQ(ask("control", {{"action", "next"}}), json::parse(R"({"ok":true})"));
    // One request with the refused token and one repeated with the new token, so the user's
    // command isn't lost.
    EXPECT_EQ(internet.requests(api).size(), 2u);
    EXPECT_EQ(stored(), "refresh-2");

    // Now the renewed token is refused as well. Another renewal wouldn't help, so the sign-in
    // ends.
    internet.answer(api, "/v1/me/player/devices", {.status = 401});
    EXPECT_EQ(ask("devices"), expired);
    EXPECT_EQ(stored(), "");
}

TEST_F(SpotifyTest, AVaultThatCannotBeReadIsTriedAgainAndNeverWrittenOver) {
    sign_in_with_browser();
    const std::string whole = read_file(data_dir / "vault.dat");
    put_file(data_dir / "vault.dat", "damaged");
    // Drops the tokens in memory, so the next request depends on the damaged file.
    start_anew();
    EXPECT_EQ(ask("devices"), sign_in_first);
    put_file(data_dir / "vault.dat", whole);
    // The failed read isn't remembered as "signed out": the vault is read again with the next
    // request, without a restart.
    EXPECT_TRUE(ask("devices").find("devices"));

    put_file(data_dir / "vault.dat", "damaged");
    // Signing out would have to write a file whose contents are unknown, so it fails with a note.
    EXPECT_EQ(ask("logout"), not_stored);
    EXPECT_EQ(sign_in_with_browser(), not_stored);
    // A sign-in that couldn't be stored isn't used from memory either.
    EXPECT_EQ(ask("devices"), sign_in_first);
    // The file may still hold other accounts that can be saved, so not a byte of it is changed.
    EXPECT_EQ(read_file(data_dir / "vault.dat"), "damaged");
}

TEST_F(SpotifyTest, NothingUnderWayBringsClearedAccountsBack) {
    sign_in_with_browser();
    const std::string redirect = service.redirect_after(ask("login").text_at("url"));
    PretendedService meanwhile(internet);
    // Clears the accounts in the middle of a renewal and then gives a perfectly valid answer.
    // Storing it would sign the user in again after everything was cleared.
    meanwhile.answer(accounts, "/api/token", [&](const PretendedRequest&) {
        run("clear_saved_accounts");
        return PretendedAnswer{.body = R"({"access_token":"late","refresh_token":"late","expires_in":60})"};
    });
    // Makes the token due, so the next request runs into the handler above.
    clock().advance(1h);
    EXPECT_EQ(ask("devices"), sign_in_first);
    EXPECT_EQ(ask("state"), json::parse(R"({"connected":false,"note":"","pending":false})"));
    EXPECT_NE(error_of([&] { browse(redirect); }), "") << "nobody waits for the browser any more";
    // Neither the late answer nor the waiting sign-in may write the vault anew.
    EXPECT_FALSE(fs::exists(data_dir / "vault.dat"));
}

TEST_F(SpotifyTest, PollsThePlayerSparingly) {
    // From here on time passes only through advance, so the polls don't depend on how fast the
    // test runs.
    clock().stop();
    sign_in_with_browser();
    json::Value state = ask("state");
    // The time of observation is checked to be recent and then set to 0, because its exact value
    // isn't known beforehand.
    EXPECT_GT(*state["observedAtMs"].get<std::uint64_t>(), clock().unix_milliseconds() - 100'000);
    state["observedAtMs"] = 0;
    EXPECT_EQ(state,
              json::parse(R"({"connected":true,"device":"Küche","deviceId":"d1","note":"Spotify verbunden",
        "observedAtMs":0,"pending":false,"playing":true,"progressMs":1500,"volume":40,
        "item":{"artist":"C418","cover":"","durationMs":215000,"title":"Sweden",
                "uri":"spotify:track:4uLU6hMCjMI75M1A2tKUQC",
                "url":"https://open.spotify.com/track/4uLU6hMCjMI75M1A2tKUQC"}})"));

    // Tells whether asking for the state after this pause has led to a request to the player. It
    // also leaves the answer in state for the lines that follow.
    const auto polls_after = [&](std::chrono::seconds pause) {
        const std::size_t before = polls();
        clock().advance(pause);
        state = ask("state");
        return polls() > before;
    };
    EXPECT_TRUE(polls_after(5s));
    // Asked again at the same moment, the state comes from the last poll.
    EXPECT_FALSE(polls_after(0s));
    // A 204 is no error: nothing is playing, so the item is null and the note says why.
    internet.answer(api, "/v1/me/player", {.status = 204});
    EXPECT_TRUE(polls_after(5s));
    EXPECT_EQ(state["note"], "Kein aktives Spotify-Gerät");
    EXPECT_EQ(state["item"], nullptr);

    const json::Value observed = state["observedAtMs"];
    internet.answer(api, "/v1/me/player", {.status = 502});
    EXPECT_TRUE(polls_after(5s));
    // After a failure the next poll waits longer: 15 seconds are too few, though 5 were enough
    // after a success. With the 30 below, 45 have passed and it is tried again.
    EXPECT_FALSE(polls_after(15s));
    EXPECT_EQ(state["note"], "Spotify ist derzeit nicht erreichbar.");
    // The failed poll keeps the time of the last good one, so that old data don't pass for new.
    EXPECT_EQ(state["observedAtMs"], observed);

    internet.answer(api, "/v1/me/player", {.status = 401});
    EXPECT_TRUE(polls_after(30s));
    EXPECT_EQ(state["connected"], json::Value(false));
    // The state in which the refusal is noticed still has the player's members. The next one has
    // just the three of a signed-out user.
    EXPECT_TRUE(state.find("playing"));
    EXPECT_EQ(ask("state"),
              json::Value(json::Object{{"connected", false}, {"note", expired}, {"pending", false}}));
    EXPECT_EQ(stored(), "");
}

TEST_F(SpotifyTest, TellsWhatAnAnswerMeans) {
    sign_in_with_browser();
    // 2 + 524286 = 524288 bytes, which is 512 KiB and the largest answer taken. One blank more is
    // refused.
    const std::string longest = "{}" + std::string(524286, ' ');
    // An empty body counts as an answer without devices, but one of blanks is invalid. A body that
    // ends early gets its own text, and a redirect isn't followed.
    const std::pair<PretendedAnswer, json::Value> cases[] = {
        {{.body = longest}, json::parse(R"({"devices":[]})")},
        {{.body = ""}, json::parse(R"({"devices":[]})")},
        {{.body = longest + " "}, "Spotify-Antwort zu groß."},
        {{.body = longest, .cut_off_after = 10}, "Spotify-Antwort unvollständig."},
        {{.body = "  "}, "Ungültige Spotify-Antwort."},
        {{.status = 403}, "Spotify verweigert den Zugriff. Prüfe Premium, App-Freigabe und Berechtigungen."},
        {{.status = 404}, "Kein aktives Spotify-Gerät. Öffne Spotify und starte dort einmal die Wiedergabe."},
        {{.status = 307, .headers = {{"Location", "/elsewhere"}}}, "Spotify ist derzeit nicht erreichbar."},
    };
    for (const auto& [answer, expected] : cases) {
        internet.answer(api, "/v1/me/player/devices", answer);
        EXPECT_EQ(ask("devices"), expected);
    }
}

TEST_F(SpotifyTest, PausesAsLongAsItIsAskedTo) {
    clock().stop();
    sign_in_with_browser();
    // The header as it came and the pause that it leads to. "-5" is no usable number and gives 60
    // seconds, and 100000 is cut to a day.
    const std::pair<const char*, std::uint64_t> cases[] = {{"+200", 200}, {"-5", 60}, {"100000", 86400}};
    for (const auto& [header, seconds] : cases) {
        internet.answer(api, "/v1/me/player/devices", {.status = 429, .headers = {{"Retry-After", header}}});
        EXPECT_EQ(ask("devices"), "Spotify begrenzt die Anfragen. Bitte kurz warten.");
        clock().advance(10s);
        // The clock jumps back an hour. A pause that is measured by the time of day would now last
        // an hour longer.
        clock().set(clock().now() - 1h); // which doesn't make it longer
        internet.forget_requests();
        const std::string text = *ask("control", {{"action", "stop"}}).get<std::string>();
        ASSERT_TRUE(text.starts_with("Spotify-Anfragen pausiert: noch ") && text.ends_with(" Sekunden."));
        // The number begins after the 32 characters checked above. The range is from 40 to 10
        // seconds below the full pause: for 200 it is 160 to 190, which covers the 10 seconds
        // passed and some time for the test itself.
        EXPECT_NEAR(std::stod(text.substr(32)), static_cast<double>(seconds - 25), 15);
        // During the pause the state is still answered, from what was last known and without a
        // request.
        EXPECT_EQ(ask("state").text_at("device"), "Küche");
        EXPECT_TRUE(internet.requests().empty());
        // More than the longest pause of a day, so the next case starts without one.
        clock().advance(48h);
    }
}

TEST_F(SpotifyTest, SendsThePlayerOnlyWhatIsWellFormed) {
    sign_in_with_browser();
    // Each case gives either the request that reaches the API or the error. A uri is ignored
    // unless the action is play, a seek is limited to a day (86400000 ms) and the volume to 100.
    // Action names, track ids and device ids must be well formed; a device id of 129 characters
    // isn't.
    const std::pair<json::Object, std::string> cases[] = {
        {{{"action", "play"}}, "PUT play "},
        {{{"action", "play"}, {"uri", track_uri}, {"deviceId", "a_1-B"}},
         R"(PUT play?device_id=a_1-B {"uris":[")" + track_uri + "\"]}"},
        {{{"action", "pause"}, {"uri", "anything"}}, "PUT pause "},
        {{{"action", "next"}}, "POST next "},
        {{{"action", "previous"}}, "POST previous "},
        {{{"action", "seek"}, {"value", 90'000'000}, {"deviceId", "d"}},
         "PUT seek?device_id=d&position_ms=86400000 "},
        {{{"action", "volume"}, {"value", 150}}, "PUT volume?volume_percent=100 "},
        {{{"action", "PLAY"}}, "Unbekannte Spotify-Aktion."},
        {{{"action", "play"}, {"uri", track_uri + "x"}}, "Ungültiger Spotify-Titel."},
        {{{"action", "play"}, {"uri", replace_all(track_uri, "4", "_")}}, "Ungültiger Spotify-Titel."},
        {{{"action", "next"}, {"deviceId", "a&b"}}, "Ungültiges Spotify-Gerät."},
        {{{"action", "next"}, {"deviceId", std::string(129, 'a')}}, "Ungültiges Spotify-Gerät."},
    };
    for (const auto& [request, expected] : cases) {
        internet.forget_requests();
        const json::Value answer = ask("control", request);
        // A success is an object and adds nothing here. An error adds its text, and any request
        // sent in spite of it would follow and spoil the comparison.
        std::string outcome = answer.get<std::string>() ? *answer.get<std::string>() : "";
        for (const PretendedRequest& sent : internet.requests())
            outcome += sent.method + " " + replace_all(sent.path, "/v1/me/player/", "") + " " + sent.body;
        EXPECT_EQ(outcome, expected);
    }
}

TEST_F(SpotifyTest, RemembersTheLastSearchForAMoment) {
    sign_in_with_browser();
    // 81 "ä" are well under 160 characters but take 162 bytes. The single "ä" takes two bytes but
    // is one character. Both are refused, so the lower limit counts characters and the upper one
    // bytes.
    std::string too_long;
    for (int i = 0; i < 81; ++i) too_long += "ä";
    for (const std::string& query : {std::string(" ä "), too_long})
        EXPECT_EQ(ask("search", {{"query", query}}), "Suchbegriff: 2 bis 160 Zeichen.");

    // The blanks around the query are removed before it is sent, and "&" is encoded so that it
    // stays part of q.
    json::Value found = ask("search", {{"query", " a&b "}});
    EXPECT_EQ(found["items"].get<json::Array>()->at(0).text_at("title"), "Sweden");
    EXPECT_EQ(internet.requests().back().path, "/v1/search?q=a%26b&type=track&limit=10");
    internet.answer(api, "/v1/search", {.body = "{}"});
    // The API would now answer with nothing. Getting the earlier result shows that it was
    // remembered, and under the trimmed query.
    EXPECT_EQ(ask("search", {{"query", "a&b"}}), found);
    // After 15 seconds the result is no longer used, and the API is asked again.
    clock().advance(15s);
    EXPECT_EQ(ask("search", {{"query", "a&b"}}), json::parse(R"({"items":[]})"));
}

TEST(SpotifySummaries, KeepTracksShortAndSafe) {
    const auto summary = [](const std::string& members) {
        json::Value item = json::parse("{" + members + "}");
        // insert leaves members alone that are already there, so a uri or name given by the test
        // wins over these.
        item.get<json::Object>()->insert({{"uri", track_uri}, {"name", "Sweden"}});
        return summarize_spotify_player(json::Object{{"item", item}})["item"];
    };
    // Control characters are removed. Here nothing is left of the name, and a track without a name
    // is no item.
    EXPECT_EQ(summary(R"("name":"\n\u0085")"), nullptr);
    EXPECT_EQ(summary(R"("uri":"spotify:episode:4uLU6hMCjMI75M1A2tKU")"), nullptr);
    // The tab goes first, then the title is cut to 96 characters: one "ü" and 95 "a". Counted in
    // bytes, one "a" less would fit.
    EXPECT_EQ(summary(R"("name":"\tü)" + std::string(200, 'a') + "\"")["title"], "ü" + std::string(95, 'a'));
    // The first four artists are taken. The 5 is no artist and leaves an empty place, and the
    // fifth entry is dropped.
    EXPECT_EQ(summary(R"("artists":[{"name":"a"},5,{"name":"c\u007f"},{"name":"d"},{"name":"e"}])")["artist"],
              "a, , c, d");
    // A duration that is negative or no whole number becomes 0, and one that is too long is cut to
    // a day.
    for (const auto& [given, told] : {std::pair("-1", 0), {"1.5", 0}, {"99999999999", 86'400'000}})
        EXPECT_EQ(summary(R"("duration_ms":)" + std::string(given))["durationMs"], json::Value(told));

    const auto cover = [&](const std::string& last) {
        // Puts the address between a good one and a null. The last image that has an address is
        // chosen, so the null is passed over.
        return summary(R"("album":{"images":[{"url":"https://i.scdn.co/large"},{"url":")" + last +
                       R"("},{"url":null}]})")["cover"];
    };
    EXPECT_EQ(cover("https://i.scdn.co/small"), "https://i.scdn.co/small");
    // Only https with exactly this host is accepted, without a user name, a port or a null
    // character. A refused address gives no cover at all, not the large image before it.
    for (const char* url :
         {"http://i.scdn.co/a", "https://i.scdn.co.example.net/a", "https://me@i.scdn.co/a",
          "https://i.scdn.co:8443/a", "i.scdn.co/a", R"(https://i.scdn.co\u0000@example.net)"})
        EXPECT_EQ(cover(url), "") << url;
    // 18 + 495 = 513 characters, which is too long.
    EXPECT_EQ(cover("https://i.scdn.co/" + std::string(495, 'a')), "");
}

TEST(SpotifySummaries, ListTheFirstDevicesThatCanBeSteered) {
    json::Array given(40, json::Object{{"id", 7}, {"name", std::string(200, 'n')}, {"is_active", "yes"}});
    // A restricted device can't be steered and is left out, so "d1" from the second place comes
    // first in the result.
    given[0] = json::Object{{"id", "tv"}, {"is_restricted", true}};
    given[1] = json::Object{{"id", "d1"}, {"name", "Küche"}, {"is_active", true}};
    const json::Array devices = summarize_spotify_devices(json::Object{{"devices", given}});
    // 40 are given and 31 remain: the first 32 without the restricted one.
    ASSERT_EQ(devices.size(), 31u);
    EXPECT_EQ(devices[0], json::parse(R"({"active":true,"id":"d1","name":"Küche"})"));
    // Members of the wrong type don't drop a device: the id 7 becomes empty and "yes" counts as
    // not active. The name is cut to 80 characters.
    EXPECT_EQ(devices[1],
              json::Value(json::Object{{"active", false}, {"id", ""}, {"name", std::string(80, 'n')}}));
}
