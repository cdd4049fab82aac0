/*
 * Takes starts of a game through the launcher inside the test's own process: from the page's call
 * over the session check, the hooks and Java to the events, the log and the files that remain.
 * `launch_game` answers once the game has been started, so tests use `wait_for`, `eventually` or
 * `wait_for_work` before they look at what its end leaves. The internet is pretended and keeps the
 * requests for counting, and the clock is moved by hand to let sessions age. At the end,
 * `write_options_txt` is tried without any launcher.
 */
#include "accounts/vault.h"
#include "app/launcher.h"
#include "app/rooms.h"
#include "core/files/files.h"
#include "core/http/address.h"
#include "core/torvane_services.h"
#include "launch/game_dir_files.h"
#include "launch_fixture.h"
#include "stand_ins/pretended_microsoft.h"
#include "stand_ins/pretended_torvane.h"

#include <future>
#include <sys/stat.h>

namespace {

// Texts keep their quotation marks here, so expected messages either carry them too or go through
// this function as well.
std::string text_of(const json::Value& value) { return json::write_compact_json(value); }

/// The names of all files in a folder that begin like this.
std::vector<std::string> files_in(const std::filesystem::path& folder, std::string_view beginning) {
    std::vector<std::string> names;
    // A folder that does not exist simply gives no names; without the error code the iterator
    // would throw.
    std::error_code missing;
    for (const auto& entry : std::filesystem::directory_iterator(folder, missing)) {
        if (std::string name = entry.path().filename(); name.starts_with(beginning)) names.push_back(name);
    }
    return names;
}

} // namespace

TEST_F(LaunchTest, RunsAGameToItsEnd) {
    const std::filesystem::path wrapper = folder / "wrapper";
    // Prints a byte that is no UTF-8 with a Windows line end, then insists on its own `-x` before
    // it becomes the game. If the launcher lost or moved that argument, no game would run.
    write_file_atomic(wrapper,
                      "#!/bin/sh\nprintf 'no text: \\377\\r\\n'\n[ $1 = -x ] && shift && exec \"$@\"\n");
    std::filesystem::permissions(wrapper, std::filesystem::perms(0755));
    // The last hook copies the log as it finds it and then fails with 4, which must not replace
    // the game's own exit code 3.
    const std::string id =
        create_profile("Insel", {{"useCustomMemorySettings", true},
                                 {"maxRamMb", 300u},
                                 {"minRamMb", 100u},
                                 {"useCustomHooks", true},
                                 {"gamePreLaunchHook", " pwd > before "},
                                 {"gameWrapperHook", wrapper.string() + " -x"},
                                 {"gamePostExitHook", "cp logs/latest.log after; exit 4"}});
    const std::filesystem::path dir = game_dir(id);
    json::Object arguments = player("anna");
    // Quotation marks, a line break and something like an option in one name: it has to reach the
    // game as a single argument, through the argument file.
    arguments["worldName"] = "Meine \"Welt\"\n-x";
    const json::Value launched = call("launch_game_with_world", arguments);
    // The pid differs in each run, so it is taken from the answer and built into all texts
    // expected below.
    const std::string pid = text_of(*launched.find("pid"));
    EXPECT_EQ(text_of(launched), R"({"pid":)" + pid + R"(,"profileId":")" + id +
                                     R"(","profileName":"Insel","version":"1.20.4"})");
    wait_for("the game runs");
    EXPECT_EQ(read_file(dir / "before"), dir.string() + "\n");
    // Found at position 0, so the message has to begin with these words.
    EXPECT_EQ(call("launch_game", player("anna")).get<std::string>()->find("Dieses Profil läuft bereits"),
              0u);
    EXPECT_EQ(call("list_game_instances").get<json::Array>()->size(), 1u);
    struct stat status {};
    const std::vector<std::string> argument_files = files_in(dir, ".torvane-launch-args");
    ASSERT_EQ(argument_files.size(), 1u);
    stat((dir / argument_files[0]).c_str(), &status);
    // The file holds the access token, so nobody but its owner may read it.
    EXPECT_EQ(status.st_mode & 0777, 0600u);

    // Until this file appears the game runs on, which gives the checks above their time. The 3
    // becomes its exit code.
    write_file_atomic(dir / "end", "3");
    const std::string end = R"(,"profileId":")" + id + R"(","profileName":"Insel"})";
    wait_for("abgestürzt");
    const std::string instance = R"({"pid":)" + pid + R"(,"profileId":")" + id +
                                 R"(","profileName":"Insel","version":"1.20.4","loader":"","startedAt":)";
    // The order counts: the list of games is told first, then the start, and the crash comes last.
    const std::vector<std::string> events = heard();
    ASSERT_GT(events.size(), 6u);
    EXPECT_TRUE(events[0].starts_with("game-instances [" + instance)) << events[0];
    EXPECT_TRUE(events[0].ends_with(R"(,"onServer":false}])")) << events[0];
    EXPECT_EQ(events[1], R"(game-status {"status":"started","pid":)" + pid +
                             R"(,"exitCode":null,"message":"Insel wird gestartet")" + end);
    EXPECT_EQ(events.back(), R"(game-status {"status":"crashed","pid":)" + pid +
                                 R"(,"exitCode":3,"message":)" +
                                 text_of("Minecraft ist abgestürzt (Exit-Code 3)") + end);

    // The byte that was no text has become a replacement character and the carriage return is
    // gone, so the log is valid UTF-8.
    const std::string log = read_file(dir / "logs/latest.log");
    for (const std::string& line : std::vector<std::string>{
             "[launcher] Start Profil 'Insel' (" + id + ") mit 1.20.4", "[stdout] no text: \uFFFD",
             "[stdout] profile: " + id, "[stdout] folder: " + dir.string(), "[stderr] a warning",
             "[stdout] the last words", "[launcher] Minecraft ist abgestürzt (Exit-Code 3)"}) {
        EXPECT_NE(log.find("[Torvane]" + line + "\n"), std::string::npos) << line;
    }
    for (const char* given : {"|--accessToken|token-of-anna|", "|--quickPlaySingleplayer|Meine \"Welt\"\n"}) {
        EXPECT_NE(log.find(given), std::string::npos) << given << " in " << log;
    }
    // Java may round the limit of 300 MB, so only the first digit is compared.
    EXPECT_NE(log.find("memory: 3"), std::string::npos) << log;
    // The game's last output was in the log before the hook began to copy it.
    EXPECT_NE(read_file(dir / "after").find("the last words"), std::string::npos);
    EXPECT_EQ(read_file(dir / "options.txt"),
              "fullscreen:false\noverrideWidth:854\noverrideHeight:480\nnarrator:0\n");
    EXPECT_EQ(files_in(dir, ".torvane-launch-args").size(), 0u);
    EXPECT_EQ(text_of(call("list_game_instances")), "[]");
    launcher().wait_for_work();
}

TEST_F(LaunchTest, StartsWhatWasSelectedWhenTheCallCame) {
    const std::string first = create_profile(
        "first", {{"useCustomEnvironmentVariables", true}, {"gameEnvironmentVariables", "GAME_EXIT=0"}});
    create_profile("second");
    // A new profile is selected as soon as it is created, so the first one has to be chosen again.
    call("select_profile", {{"profileId", first}});
    const Command& command = launcher().commands().find("launch_game");
    json::Object arguments = player("anna");
    // Called at the moment the page asks, while `run` may come later. The selection changes
    // between the two, and the one from the moment of asking has to hold.
    command.when_called(arguments);
    call("select_profile", {{"profileId", "second"}});
    EXPECT_EQ(json::parse(command.run(arguments, {})).text_at("profileName"), "first");
    wait_for("\"exited\"");
    launcher().wait_for_work();
    const json::Value profiles = call("get_profiles");
    EXPECT_NE(text_of(profiles).find("lastPlayed\":\"1"), std::string::npos) << text_of(profiles);
}

// Three calls at once, two of them for the same profile. One of these two must be refused,
// whichever comes later.
TEST_F(LaunchTest, TwoGamesAtOnceAndBothAreEnded) {
    std::vector<std::string> ids = {create_profile("one"), create_profile("two")};
    auto start = [&](const std::string& id) {
        json::Object arguments = player("anna");
        arguments["profileId"] = id;
        // The arguments are copied, as `start` returns before the thread has read them.
        return std::async(std::launch::async, [this, arguments] { return call("launch_game", arguments); });
    };
    auto one = start(ids[0]), two = start(ids[1]), again = start(ids[0]);
    // Holds if exactly one of the two calls won: either `one` got the game and `again` did not, or
    // the other way round. Two games or two refusals would make the sides differ.
    EXPECT_EQ(one.get().text_at("profileName") == "one", again.get().text_at("profileName") != "one");
    EXPECT_EQ(two.get().text_at("profileName"), "two");
    EXPECT_EQ(text_of(call("kill_profile_instance", {{"profileId", ids[1]}})), "true");
    // The ended game has left the list by the time the call returns.
    EXPECT_EQ(call("list_game_instances").get<json::Array>()->size(), 1u);
    // 143 is 128 and 15, the number of SIGTERM: the game was asked to end and not killed outright.
    wait_for("(Exit-Code 143)");
    EXPECT_EQ(text_of(call("kill_game")), "true");
    launcher().wait_for_work();
    // With no game left there is nothing to end, which is an answer and no error.
    EXPECT_EQ(text_of(call("kill_game")), "false");
    EXPECT_EQ(internet.requests("api.minecraftservices.com").size(), 1u) << "one check for all";
}

TEST_F(LaunchTest, AFailureLeavesNothingBehind) {
    struct Case {
        json::Object changes;
        std::string error;
    };
    // These fail at different points: in the hook before the game, when the process is started,
    // and before either for want of a version. The first word of a wrapper is always taken as the
    // program, so `MANGOHUD=1` is looked for as a file and not set as a variable.
    for (const Case& c : std::vector<Case>{
             {{{"gamePreLaunchHook", "exit 3"}}, "Pre-Launch-Hook fehlgeschlagen: exit code: 3"},
             {{{"gameWrapperHook", "/no/such/program -x"}},
              "Minecraft konnte nicht gestartet werden: /no/such/program: No such file or directory (os "
              "error 2)"},
             {{{"gameWrapperHook", "MANGOHUD=1 gamemoderun"}},
              "Minecraft konnte nicht gestartet werden: MANGOHUD=1: No such file or directory (os error 2)"},
             {{{"version", ""}}, "Im Profil ist keine Minecraft-Version gesetzt"},
         }) {
        json::Object changes = c.changes;
        // Without this the hooks of the cases would be ignored.
        changes["useCustomHooks"] = true;
        const std::string id = create_profile("p", changes);
        EXPECT_EQ(text_of(call("launch_game", player("anna"))), text_of(c.error));
        // No process came to be, so pid and exit code are null, but the page still has to hear
        // that the start is over.
        EXPECT_EQ(heard().back(), R"(game-status {"status":"crashed","pid":null,"exitCode":null,"message":)" +
                                      text_of(c.error) + R"(,"profileId":null,"profileName":null})");
        EXPECT_EQ(text_of(call("list_game_instances")), "[]");
        // It may be tried again, and the profile may go.
        EXPECT_EQ(text_of(call("launch_game", player("anna"))), text_of(c.error));
        // An argument file left behind would keep the access token on the disk.
        EXPECT_EQ(files_in(game_dir(id), ".torvane-launch-args").size(), 0u);
        // Deleting would be refused if the failed start still counted as running.
        EXPECT_EQ(text_of(call("delete_profile", {{"profileId", id}, {"deleteFiles", true}})), "null");
    }
}

TEST_F(LaunchTest, WaitsForTheDiskThatAProfileWasPlayedOn) {
    const std::filesystem::path disk = folder / "disk", game_dir = disk / "games/Insel";
    const std::string id = create_profile(
        "Insel", {{"useCustomEnvironmentVariables", true}, {"gameEnvironmentVariables", "GAME_EXIT=0"}});
    // Changes the folder of the only profile. The answer is the saved profile, or the error if the
    // folder cannot be used.
    const auto move_to = [&](const std::filesystem::path& dir) {
        json::Value profile = run("get_profiles").get<json::Array>()->front().get<json::Array>()->back();
        profile["gameDir"] = dir.string();
        return text_of(call("update_profile", {{"profile", profile}}));
    };
    const auto play = [&] {
        const std::string answer = text_of(call("launch_game", player("anna")));
        launcher().wait_for_work();
        // Only failures are worth comparing word for word; an answer with a pid differs each time.
        return answer.find("\"pid\"") == answer.npos ? answer : "played";
    };
    move_to(game_dir);
    // The profile has never been played here, so a missing folder is simply made again.
    std::filesystem::remove_all(disk);
    EXPECT_EQ(play(), "played") << "nothing of his can be missing yet";
    // Now it has been played. A missing folder means that the disk with the player's worlds is
    // away, and a fresh empty one would hide that.
    std::filesystem::rename(disk, folder / "elsewhere");
    const std::string error =
        text_of("Der Spielordner fehlt: " + game_dir.string() +
                ". Bitte das Laufwerk einbinden oder im Profil einen anderen Ordner wählen.");
    EXPECT_EQ(play(), error);
    EXPECT_EQ(text_of(call("repair_profile_files", {{"profileId", id}})), error);
    // Neither the start nor the repair may have made the folder in the place where the disk
    // belongs.
    EXPECT_FALSE(std::filesystem::exists(disk));

    std::filesystem::rename(folder / "elsewhere", disk);
    EXPECT_EQ(play(), "played");
    // The new folder has not been played in, so its absence is no error again.
    EXPECT_TRUE(move_to(folder / "new/Insel").starts_with("{"));
    EXPECT_EQ(play(), "played");
    // A file stands where a folder is needed. The move is refused as a whole and the profile keeps
    // the folder it had.
    put_file(folder / "file");
    EXPECT_EQ(move_to(folder / "file/Insel"),
              text_of((folder / "file/Insel").string() + ": Not a directory (os error 20)"));
    EXPECT_EQ(play(), "played") << "where it was";
}

TEST_F(LaunchTest, OldJavaGetsItsArgumentsDirectly) {
    PretendedMinecraft old(internet, "b1.7.3");
    make_playable(old);
    // Old records give their arguments as one text, which is split at the blanks.
    old.record["minecraftArguments"] = "${auth_player_name} ${auth_session}";
    old.publish();
    const std::string id = create_profile("old", {{"version", "b1.7.3"},
                                                  {"useCustomEnvironmentVariables", true},
                                                  {"gameEnvironmentVariables", "GAME_EXIT=0"}});
    const std::filesystem::path program = data_dir / "java/jre-8/bin/java";
    // Java reads arguments from a file only since version 9. A version that cannot be read is
    // treated like an old one, as direct arguments work everywhere.
    for (const std::string version : {R"(java version "1.8.0_1")", "none that can be read"}) {
        // Answers the question for its version on the error stream, as Java does, and exits with 7
        // if it is given an argument file. Otherwise the real Java takes over.
        write_file_atomic(program, "#!/bin/sh\n[ \"$1\" = -version ] && echo '" + version +
                                       "' >&2 && exit\ncase $1 in @*) exit 7;; esac\nexec java \"$@\"\n");
        std::filesystem::permissions(program, std::filesystem::perms(0755));
        call("launch_game", player("anna"));
        launcher().wait_for_work();
        const std::string log = read_file(game_dir(id) / "logs/latest.log");
        EXPECT_NE(log.find("arguments: anna|token:token-of-anna:anna|--width"), std::string::npos) << log;
    }
}

// A player who is signed in to Torvane as well. The saved token must be in the vault before
// `social_connect`, and `torvane` is ready by then because members are made before the
// constructor's body runs.
class ConnectedLaunchTest : public LaunchTest {
protected:
    ConnectedLaunchTest() {
        const std::string token = torvane.refresh_token_of("anna");
        Vault(UserFolders::of(environment)).change([&](SavedAccounts& saved) {
            saved.socialRefreshToken = token;
        });
        call("social_connect");
    }

    PretendedTorvane torvane{internet};
    const std::string social_host = http::Address::parse(TorvaneServices::get().social).host;
};

TEST_F(ConnectedLaunchTest, FriendsSeeTheGameAndItKnowsThem) {
    const std::string id = create_profile("p");
    call("launch_game", player("anna"));
    // The file is already there when the call returns, so the game can read it from its beginning.
    const json::Value session = json::parse(read_file(game_dir(id) / ".torvane/session.json"));
    EXPECT_TRUE(session.text_at("jwt").starts_with("access-token-"));

    const auto told = [&] { return internet.requests(social_host, "/api/me/activity"); };
    // The second round closes the launcher and opens it again while the game plays on. The new one
    // has to tell friends about a game that it did not start.
    for (const bool is_opened_again : {false, true}) {
        if (is_opened_again) {
            quit();
            // Otherwise the requests of the first round would satisfy the wait below at once.
            internet.forget_requests();
            launcher().resume_activity();
        }
        ASSERT_TRUE(eventually([&] { return !told().empty(); }));
        // Told once, not once for each part of the launcher that notices the game.
        ASSERT_EQ(told().size(), 1u);
        EXPECT_NE(told()[0].body.find(R"("status":"Minecraft 1.20.4")"), std::string::npos);
    }
    call("kill_game");
    EXPECT_TRUE(eventually([&] { return told().back().method == "DELETE"; }));
}

TEST_F(ConnectedLaunchTest, TheEndOfTheMakersSessionKeepsNobodyFromPlaying) {
    // The access token no longer holds and the refresh token is refused, so this session cannot be
    // saved.
    torvane.expire_access_tokens();
    internet.answer(social_host, "/api/oauth/token",
                    PretendedAnswer{.status = 400, .body = R"({"error":"invalid_grant"})"});
    // Microsoft's answer comes when the session has just ended.
    const AccountGeneration& generation = launcher().rooms().accounts.generation;
    // Read before the launch: the change of this number is the sign that the session has ended.
    const std::uint64_t before = generation.link_checks();
    PretendedService service(internet);
    // Holds the answer back until then, which places the end of the one session in the middle of
    // the check of the other. Without it the order would be left to chance.
    service.answer("api.minecraftservices.com", "/minecraft/profile", [&](const PretendedRequest&) {
        EXPECT_TRUE(eventually([&] { return generation.link_checks() != before; }));
        return PretendedAnswer{.body = R"({"id":"anna"})"};
    });

    const std::string id = create_profile("p");
    EXPECT_EQ(call("launch_game", player("anna")).text_at("profileName"), "p");
    // A session that has ended is not handed to the game.
    EXPECT_FALSE(std::filesystem::exists(game_dir(id) / ".torvane/session.json"));
    call("kill_game");
}

TEST_F(LaunchTest, JoinsNoWorldThatTheGameBeforeWasRestartedFor) {
    const std::filesystem::path dir = game_dir(create_profile("p"));
    // The first and the third differ only in `relayOtp`, and that key decides: without it the file
    // is left from an earlier restart and goes before the game can read it. An empty file goes as
    // well.
    const std::pair<std::string, bool> files[] = {
        {R"({"autoJoin":true,"joinCode":"c","sessionId":"s"})", false},
        {"", false}, // the restart was cut short
        // The page's, for this start.
        {R"({"autoJoin":true,"joinCode":"c","relayOtp":"","sessionId":"s"})", true},
    };
    for (const auto& [relay, stays] : files) {
        put_file(dir / ".torvane/relay-session.json", relay);
        // Lets the game end by itself, so that `wait_for_work` returns.
        put_file(dir / "end", "0");
        EXPECT_TRUE(call("launch_game", player("anna")).find("pid"));
        launcher().wait_for_work();
        EXPECT_EQ(std::filesystem::exists(dir / ".torvane/relay-session.json"), stays) << relay;
    }
}

TEST_F(LaunchTest, PlaysWithTheRightAccountOnly) {
    sign_in("ben");
    create_profile("p");
    auto failure = [&](const json::Object& account) { return text_of(call("launch_game", account)); };
    json::Object changed = player("anna");
    changed["username"] = "Anna";
    EXPECT_EQ(failure(changed), R"("Anmeldung wurde geändert.")");
    changed["accessToken"] = "token-of-anna";
    EXPECT_EQ(failure(changed), R"("Bitte einmal mit Microsoft neu anmelden.")");
    // Both were refused before the start began, so no event was sent.
    EXPECT_EQ(heard().size(), 0u);

    internet.answer("api.minecraftservices.com", "/minecraft/profile",
                    PretendedAnswer{.body = R"({"id":"somebody"})"});
    const std::string wrong =
        "\"Microsoft-Sitzung passt nicht zum gespeicherten Minecraft-Profil. Bitte erneut "
        "anmelden.\"";
    EXPECT_EQ(failure(player("anna")), wrong);
    // This refusal comes after the start has begun and is told as an event.
    EXPECT_EQ(heard().size(), 1u);
    json::Object written_otherwise = player("anna");
    // Capital letters and hyphens make no difference: `AN-NA` is the same account as `anna`.
    written_otherwise["uuid"] = "AN-NA";
    EXPECT_EQ(failure(written_otherwise), wrong);
    // The second try was refused without asking again, so the first answer was remembered for this
    // account.
    EXPECT_EQ(internet.requests("api.minecraftservices.com").size(), 1u);

    // The account that the profile is linked to plays, whoever the page shows.
    create_profile("of ben", {{"accountUuid", "BE-N"}});
    failure(player("anna"));
    EXPECT_EQ(internet.requests("api.minecraftservices.com").back().header("authorization"),
              "Bearer token-of-ben");
    // Once the linked account is gone the start fails. It must not fall back on anna, whose
    // account the page has sent.
    Vault(UserFolders::of(environment)).change([](SavedAccounts& saved) {
        drop_account_by_uuid(saved, "ben");
    });
    EXPECT_EQ(failure(player("anna")),
              R"("Das mit diesem Profil verknüpfte Microsoft-Konto ist nicht mehr angemeldet.")");
}

TEST_F(LaunchTest, PlaysWhileTheServiceThatRenewsSessionsIsDown) {
    PretendedMicrosoft microsoft(internet);
    sign_in("anna");
    Vault(UserFolders::of(environment)).change([&](SavedAccounts& saved) {
        saved.microsoftAccounts.front().refreshToken = microsoft.refresh_token_of("anna");
    });
    internet.answer("api.minecraftservices.com", "/authentication/login_with_xbox", {.status = 503});
    // Old enough for a renewal to be tried, but the token itself still holds, so a failing service
    // must not keep anybody from playing.
    clock().advance(std::chrono::hours(21));
    create_profile("p");
    // Twice, as a failed renewal must not spoil the next start either.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(call("launch_game", player("anna")).text_at("profileName"), "p");
        call("kill_game");
        launcher().wait_for_work();
    }
    // Makes sure that a renewal was tried at all; without that the test would show nothing.
    EXPECT_FALSE(internet.requests("api.minecraftservices.com", "/authentication/*").empty());
}

// The clock goes from 21 to 25, 26 and 27 hours. At 21 the old token still lets the player in
// although the renewal is refused. After that each start fails, and the message has to name the
// reason that holds at that time.
TEST_F(LaunchTest, SaysWhyTheAccountIsRefused) {
    PretendedMicrosoft microsoft(internet);
    sign_in("anna");
    Vault(UserFolders::of(environment)).change([&](SavedAccounts& saved) {
        saved.microsoftAccounts.front().refreshToken = microsoft.refresh_token_of("anna");
    });
    internet.answer("xsts.auth.xboxlive.com", "/xsts/authorize",
                    {.status = 401, .body = R"({"XErr":2148916238})"});
    clock().advance(std::chrono::hours(21));
    create_profile("p");
    EXPECT_EQ(call("launch_game", player("anna")).text_at("profileName"), "p"); // its token still holds
    call("kill_game");
    launcher().wait_for_work();

    // At 25 hours the session has to be checked, but a 503 only says that the service is down. It
    // must not be shown as a refused account.
    clock().advance(std::chrono::hours(4));
    internet.answer("api.minecraftservices.com", "/minecraft/profile", {.status = 503});
    EXPECT_EQ(call("launch_game", player("anna")),
              "Microsoft-Sitzung konnte nicht geprüft werden: HTTP 503 Service Unavailable");
    // At 26 hours the old token is refused with a 401, so the reason why the renewal failed, the
    // Xbox error, is now what the player needs to know.
    clock().advance(std::chrono::hours(1));
    internet.answer("api.minecraftservices.com", "/minecraft/profile", {.status = 401});
    EXPECT_EQ(call("launch_game", player("anna")),
              "Xbox-Anmeldung abgelehnt (XErr 2148916238). Bitte Xbox-Profil und Kontoeinstellungen prüfen.");

    // Microsoft itself has ended the session since.
    clock().advance(std::chrono::hours(1));
    internet.answer("login.live.com", "/oauth20_token.srf",
                    {.status = 400, .body = R"({"error":"invalid_grant"})"});
    EXPECT_EQ(call("launch_game", player("anna")),
              "Microsoft-Sitzung wurde abgelehnt. Es erfolgt keine automatische Neuanmeldung.");
}

TEST_F(LaunchTest, WaitsForASilentRenewalOnlyWhenItIsDue) {
    PretendedMicrosoft microsoft(internet);
    sign_in("anna");
    Vault(UserFolders::of(environment)).change([&](SavedAccounts& saved) {
        saved.microsoftAccounts.front().refreshToken = microsoft.refresh_token_of("anna");
    });
    create_profile("p");
    // After one hour the service would stay silent for 100 seconds, and the start must not wait
    // for it. After 21 more the renewal is due, and the start waits the 8 seconds until it has
    // failed.
    for (const auto& [age, silence] :
         {std::pair(std::chrono::hours(1), 100'000), {std::chrono::hours(21), 8000}}) {
        internet.answer("api.minecraftservices.com", "/authentication/login_with_xbox",
                        {.status = 503, .delay_milliseconds = silence});
        clock().advance(age);
        EXPECT_EQ(call("launch_game", player("anna")).text_at("profileName"), "p");
        // Read directly after the answer: if the failure is in the log by now, the start has
        // waited for it.
        const std::string log = read_file_if_present(data_dir / "logs/launcher.log").value_or("");
        const bool renewal_has_ended = log.find("Stille Erneuerung fehlgeschlagen") != std::string::npos;
        EXPECT_EQ(renewal_has_ended, age.count() == 21);
        call("kill_game");
        quit(); // with the renewal
    }
}

TEST_F(LaunchTest, NobodyPlaysWhoHasSignedOutMeanwhile) {
    // The hook holds the start at a known point, between the check of the account and the game,
    // until `go` appears.
    const std::string id =
        create_profile("p", {{"useCustomHooks", true},
                             {"gamePreLaunchHook", "touch begun; while [ ! -e go ]; do sleep 0.01; done"}});
    // The call blocks in the hook, so it needs a thread of its own while the test signs the player
    // out.
    std::future<json::Value> launch =
        std::async(std::launch::async, [&] { return call("launch_game", player("anna")); });
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(game_dir(id) / "begun"); }));
    // The account was good when the start began, so it has to be looked up again after the hook.
    run("clear_saved_microsoft_account");
    put_file(game_dir(id) / "go");
    EXPECT_EQ(launch.get(), "Dieses Microsoft-Konto ist nicht angemeldet.");
    EXPECT_EQ(call_text("list_game_instances"), "[]");
    EXPECT_TRUE(files_in(game_dir(id), ".torvane-launch-args").empty());
}

TEST_F(LaunchTest, OpensWorldsOfAnyNameWithoutAUtf8Locale) {
    struct Case {
        const char* locale;
        std::string players_own;
        bool opens;
    };
    // Java takes the encoding of file names from the locale, and with plain C, or one that is not
    // installed, `ü` would be lost. The launcher has to provide a UTF-8 locale, except where the
    // player sets another himself.
    for (const Case& c : std::vector<Case>{{"", "", true},
                                           {"C", "", true},
                                           {"de_XX.UTF-8", "", true},
                                           {"C.UTF-8", "", true},
                                           {"", " LC_CTYPE=C", false}}) { // he may have his reasons
        environment.variables["LANG"] = c.locale;
        const std::string id = create_profile(
            "p", {{"useCustomEnvironmentVariables", true},
                  {"gameEnvironmentVariables", "GAME_EXIT=0 GAME_WORLD=Wüste" + c.players_own}});
        // The folder must exist already, since the lock file can be made only in a world that is
        // found under its right name.
        std::filesystem::create_directories(game_dir(id) / "saves/Wüste");
        run("launch_game", player("anna"));
        launcher().wait_for_work();
        EXPECT_EQ(std::filesystem::exists(game_dir(id) / "saves/Wüste/session.lock"), c.opens)
            << c.locale << c.players_own;
        // The next round needs a launcher that starts with the changed environment.
        quit();
    }
}

TEST(OptionsTxt, ChangesNothingElse) {
    TemporaryFolder folder;
    const std::filesystem::path file = folder / "options.txt";
    GameChoices choices;
    choices.window_width = 320;
    choices.window_height = 4320;
    // Windows line ends, a line to be replaced, one to be kept, an empty one and no line break at
    // the end.
    write_file_atomic(file, "fullscreen:true\r\noverrideWidth:1\nnarrator:2\n\nlang:de_de");
    write_options_txt(folder, choices);
    const std::string set = "fullscreen:false\noverrideWidth:320\noverrideHeight:4320\n";
    // The old lines for the window are taken out wherever they stood and written anew at the end.
    // The others keep their order, and the narrator is left alone until the choice asks for it.
    EXPECT_EQ(read_file(file), "narrator:2\n\nlang:de_de\n" + set);
    choices.disables_narrator = true;
    write_options_txt(folder, choices);
    EXPECT_EQ(read_file(file), "\nlang:de_de\n" + set + "narrator:0\n");

    // An old Windows has written it.
    write_file_atomic(file, "lang:\xff\nnarrator:1");
    write_options_txt(folder, choices);
    EXPECT_EQ(read_file(file), "lang:\xff\n" + set + "narrator:0\n");
}

TEST(OptionsTxt, ComesFromTheModpackWhenThatHasOne) {
    // A pack that brings its own options gets no file from the launcher at first, as this would
    // stand in the way of the copy that a mod makes. In the last case the pack has a folder for
    // defaults but no options in it, so the file is made.
    for (const auto& [from_the_pack, is_made] : {std::pair("config/defaultoptions/options.txt", false),
                                                 {"config/yosbr/options.txt", false},
                                                 {"config/modpack_defaults/options.txt", false},
                                                 {"configureddefaults/options.txt", false},
                                                 {"config/yosbr/config/a.toml", true}}) {
        TemporaryFolder folder;
        std::filesystem::create_directories((folder / from_the_pack).parent_path());
        write_file_atomic(folder / from_the_pack, "lang:de_de\n");
        write_options_txt(folder, {});
        EXPECT_EQ(std::filesystem::exists(folder / "options.txt"), is_made) << from_the_pack;

        // A mod has copied it, and the game has started once.
        write_file_atomic(folder / "options.txt", "lang:de_de\n");
        // The file exists now, so the launcher sets the window in it like in any other.
        write_options_txt(folder, {});
        EXPECT_NE(read_file(folder / "options.txt").find("overrideWidth:"), std::string::npos);
    }
}
