/*
 * Sends a running game's requests to a launcher in the same process and checks the replies, the
 * files and the next start. A game is started with play() and asks through ask(); a sync or
 * renewal that answers "restart" has only been prepared. It is carried out when the game closes,
 * which restart() and failed_restart() bring about, one expecting a new game and the other an
 * error event. What a server wants is set with packs.bind and can change between two requests of
 * the same game. Time passes on clocks that the tests advance themselves.
 */
#include "app/launcher.h"
#include "app/rooms.h"
#include "folder_contents.h"
#include "launch/launch_fixture.h"
#include "stand_ins/pretended_backend.h"
#include "stand_ins/pretended_microsoft.h"
#include "stand_ins/pretended_modrinth.h"
#include "stand_ins/pretended_server_packs.h"

#include <future>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using json::Array, json::Object, json::Value;

namespace {

const std::string server = "play.example.net", uuid = PretendedMicrosoft::id_of("anna");

// Builds the reply that is expected. Accepted requests answer with such an object, refused ones
// with a plain string.
Value kind(const char* name, Object more = {}) {
    more["kind"] = name;
    return more;
}

/// Anna plays with one mod. A server wants that one, and another.
class GameRequestsTest : public LaunchTest {
protected:
    // The saved account takes the id and refresh token that the pretended Microsoft knows, and its
    // session is renewed before a game starts. The map.jar put into the profile has the same bytes
    // as the pack's, so only chat.jar is missing at first.
    GameRequestsTest() {
        microsoft.emplace(internet);
        change_account([&](Account& anna) {
            anna.uuid = uuid;
            anna.refreshToken = microsoft->refresh_token_of("anna");
        });
        Vault& vault = launcher().rooms().accounts.vault;
        launcher().rooms().accounts.microsoft_sessions.silently_renew_microsoft_session(
            vault.load_vault().microsoftAccounts[0], true, {});
        id = create_profile("Insel");
        dir = game_dir(id);
        put_file(dir / "mods/map.jar", "map");
        packs.bind(server, {map, chat});
    }

    void change_account(const std::function<void(Account&)>& change) {
        launcher().rooms().accounts.vault.change(
            [&](SavedAccounts& saved) { change(saved.microsoftAccounts[0]); });
    }
    // Changes the last profile in the store without looking at its id, so it still finds one whose
    // id a test has changed. A profile added after "Insel" would be changed in its place.
    void change_profile(const std::function<void(Profile&)>& change) {
        launcher().rooms().profiles.store.change([&](ProfileStore& store) { change(store.profiles.back()); });
    }
    // Gives the reply unchecked, so that a test can also look at a refusal.
    Value launch() {
        return call("launch_game",
                    {{"accessToken", "native-session:anna"}, {"username", "anna"}, {"uuid", uuid}});
    }
    /// Gives the line with the game's arguments.
    std::string play() {
        // Otherwise the wait could be satisfied by the line of an earlier start.
        forget_events();
        EXPECT_NE(launch().find("pid"), nullptr);
        return wait_for("arguments: ");
    }
    // Only closes the game; the launcher has to start the next one by itself. Needs a sync or
    // renewal that was answered with "restart".
    std::string restart() {
        forget_events();
        leave_game(dir);
        return wait_for("arguments: ");
    }
    // Gives the first error since the game was told to leave.
    std::string failed_restart() {
        forget_events();
        leave_game(dir);
        wait_for("server-sync-error");
        return *heard("server-sync-error").at(0).get<std::string>();
    }
    Value ask(const std::string& name, Object more = {}) {
        more.insert({{"cmd", name}, {"address", server}, {"port", 25565}});
        return game_asks(dir, more);
    }
    // Keeps the service's clock and the launcher's in step. A test that advances only clock() has
    // to state a fitting expiry itself.
    void let_pass(std::chrono::seconds time) {
        packs.clock.advance(time);
        clock().advance(time);
    }

    std::optional<PretendedMicrosoft> microsoft;
    PretendedTorvane torvane{internet};
    PretendedBackend backend{internet, torvane};
    PretendedCatalog catalog{internet};
    PretendedModrinth modrinth{internet}; // is asked what the profile's mods are
    PretendedServerPacks packs{internet, torvane, catalog};
    const Object map = catalog.modpack_mod("1", "map.jar", "map"),
                 chat = catalog.modpack_mod("2", "chat.jar", "chat");
    std::string id;
    fs::path dir;
};

// Works on a copy, so map and chat stay as they are and calls can be nested to change several
// keys.
Object with(Object object, const std::string& key, Value value) {
    object[key] = std::move(value);
    return object;
}

} // namespace

TEST_F(GameRequestsTest, APreflightSaysWhatIsMissing) {
    play();
    // Address and port must both match the bound server; one that differs is enough to make it an
    // ordinary server.
    EXPECT_EQ(ask("preflight", {{"address", "other.example.net"}}), kind("ordinary"));
    EXPECT_EQ(ask("sync", {{"port", 25566}}), kind("ordinary"));

    // The first has the name of the loaded map.jar but other bytes. The second can't be
    // downloaded, but isn't required, so it must neither count as missing nor cause an error.
    Array mods{catalog.modpack_mod("1", "map.jar", "a newer map"),
               with(with(chat, "required", false), "fileUrl", nullptr)};
    // 39 more, from 10.jar to 48.jar. With the changed map that makes 40 missing files, while the
    // lists in the reply stop at 32.
    for (int i = 10; i < 49; ++i) mods.push_back(with(chat, "fileName", std::to_string(i) + ".jar"));
    packs.bind(server, mods);
    // The case of the address doesn't matter.
    Value reply = ask("preflight", {{"address", "PLAY.example.net"}});
    ASSERT_EQ(reply.text_at("kind"), "sync") << json::write_compact_json(reply);
    EXPECT_EQ(reply["missingCount"], 40);
    EXPECT_EQ(reply["missing"].get<Array>()->size(), 32u);
    EXPECT_EQ(reply.text_at("revision").size(), 64u);
    const Array& details = *reply["details"].get<Array>();
    ASSERT_EQ(details.size(), 32u);
    EXPECT_EQ(details[0].text_at("reason"), "Prüfsumme der beim Spielstart erfassten Moddatei weicht ab");
    EXPECT_TRUE(details[0].text_at("actual").starts_with(sha256_hex("map") + ":"));
    // The entry after the map is already 10.jar, as the optional chat.jar is passed over. It has
    // no "actual", because no such file was loaded.
    EXPECT_EQ(details[1], Value(Object{{"file", "mods/10.jar"},
                                       {"reason", "Pflichtdatei war beim Spielstart nicht geladen"},
                                       {"expected", sha256_hex("chat")}}));

    // Service and site must both say forge, or the reply would be about their disagreement and not
    // about the profile.
    packs.bind(server, {map}, {}, {{"loader", "forge"}, {"loaderVersion", "49"}});
    catalog.set_modpack("skyblock", {map}, {}, {{"loader", "forge"}});
    EXPECT_EQ(ask("sync"), json::parse(R"({"kind":"incompatible","minecraftVersion":"1.20.4","loader":"forge",
        "loaderVersion":"49","actualMinecraftVersion":"1.20.4","actualLoader":"vanilla","actualLoaderVersion":null,
        "reasons":["Modloader: benötigt forge, dein Profil vanilla."]})"));
}

TEST_F(GameRequestsTest, TrustsNoPackThatServiceAndSiteDontAgreeOn) {
    play();
    for (const Object& where : {Object{{"address", ""}}, Object{{"address", "a\tb"}}, Object{{"port", 0}}})
        EXPECT_EQ(ask("sync", where), "Ungültige Serveradresse");

    const std::string step = "Prüfschritt: Pflicht-Mods aus dem Homepage-Clientpack\nClient-Mod chat.jar: ";
    // The pack's only mod, what the service's answer says differently, and how the error begins.
    // Just the beginning is compared, since the disagreement over the revision ends with one that
    // isn't written out here.
    const std::tuple<Object, Object, std::string> packs_and_errors[] = {
        {chat, {{"name", "unknown"}}, "Ungültige Pack-Antwort"},
        {chat, {{"address", "other.example.net"}}, "Ungültige Server-Pack-Zuordnung."},
        {chat, {{"clientPackId", "gone"}}, "Homepage-Client-Pack konnte nicht geladen werden"},
        {chat,
         {{"revision", "old"}},
         "Prüfschritt: Homepage-Zuordnung\nGrund: PELK-Zuordnung und Homepage-Clientpack unterscheiden "
         "sich.\nPELK: Pack "
         "skyblock, Projekt project-skyblock, Minecraft 1.20.4, Loader vanilla, Revision old\nHomepage: Pack "
         "skyblock, "
         "Projekt project-skyblock, Minecraft 1.20.4, Loader vanilla, Seite client, Revision "},
        {with(chat, "fileHash", nullptr), {}, step + "Prüfsumme fehlt im Homepage-Pack."},
        {with(chat, "fileUrl", nullptr), {}, step + "Homepage-Pack enthält einen nicht aufgelösten Download"},
        {with(chat, "fileUrl", "https://evil.example/a.jar"),
         {},
         step + "Nicht freigegebene Downloadadresse"},
        {with(chat, "fileName", "../../a.jar"),
         {},
         "Prüfschritt: Homepage-Dateikatalog\nDatei: mods/../../a.jar\n"},
    };
    // One game serves for all cases: a refused sync leaves nothing pending that would block the
    // next.
    for (const auto& [mod, changes, error] : packs_and_errors) {
        packs.bind(server, {mod}, {}, changes);
        const Value reply = ask("sync");
        EXPECT_TRUE(reply.get<std::string>() && reply.get<std::string>()->starts_with(error))
            << json::write_compact_json(reply);
    }

    packs.bind(server, {chat});
    // A redirect to another host fails the download of a mod and, further down, the question to
    // the pack service.
    const PretendedAnswer elsewhere{.status = 302, .headers = {{"Location", "https://evil.example/"}}};
    internet.answer(catalog.content, "/files/chat.jar", elsewhere);
    EXPECT_EQ(ask("sync"), "chat.jar konnte nicht heruntergeladen werden");
    // The third body is one byte longer than 512 KiB and is refused for its size, before its
    // content matters.
    const std::pair<PretendedAnswer, std::string> answers[] = {
        {{.body = "{}"}, "Pack-Antwort fehlt"},
        {{.body = R"({"data":null})"}, "Ungültige Pack-Antwort"},
        {{.body = std::string(524'289, ' ')}, "Antwort zu groß"},
        {elsewhere, "Server-Pack-Dienst ist derzeit nicht erreichbar."},
    };
    for (const auto& [answer, error] : answers) {
        internet.answer(catalog.content, packs.base + "servers/resolve", answer);
        EXPECT_EQ(ask("sync"), error);
    }
    // Neither the refused packs nor the failed download have left prepared files behind.
    EXPECT_TRUE(staging_folders(dir).empty());
}

TEST_F(GameRequestsTest, OnlyAServerThatRequiresTheLauncherNeedsItsSession) {
    packs.bind(server, {map});
    play();
    // Without a sign-in there is no lease, and a server that doesn't insist on the launcher is
    // ready all the same.
    EXPECT_EQ(ask("preflight"), kind("ready", {{"leaseId", nullptr}}));
    packs.bind(server, {map}, {}, {{"launcherRequired", true}});
    EXPECT_EQ(ask("preflight"), "Torvane-Anmeldung im Launcher erforderlich.");

    sign_in_with_maker(torvane, "anna");
    const std::string foreign = "Launcher-Sitzung gehört nicht zu diesem Profil",
                      unconfirmed = "Ungültige Bestätigung des Launcher-Nachweises.";
    // What the service's confirmation says differently, and the refusal. Types count too: 1.0 is
    // no whole number and "true" no boolean. An expiry must lie ahead, but 300 seconds are too
    // far; 90 seconds are accepted at the end.
    const std::pair<Object, std::string> cases[] = {
        {{{"schemaVersion", 1.0}}, foreign},
        {{{"minecraftUuid", uuid}}, foreign},
        {{{"profileId", "other"}}, foreign},
        {{{"sessionId", "../other"}}, "Ungültige Launcher-Sitzung"},
        {{{"serverId", "SERVER-7"}}, unconfirmed},
        {{{"verified", "true"}}, unconfirmed},
        {{{"expiresAtMs", clock().unix_milliseconds()}}, unconfirmed},
        {{{"expiresAtMs", clock().unix_milliseconds() + 300'000}}, unconfirmed},
        {{{"padding", std::string(65'536, ' ')}}, "Antwort zu groß"},
    };
    for (const auto& [said, error] : cases) {
        packs.say(said);
        // The message is cut short because one case carries 64 KiB of padding.
        EXPECT_EQ(ask("preflight"), error) << json::write_compact_json(said).substr(0, 80);
    }
    // The service no longer accepts the token while the launcher still takes it for valid, so the
    // proof fails.
    torvane.expire_access_tokens();
    EXPECT_EQ(ask("preflight"), "Launcher-Nachweis konnte nicht bestätigt werden.");
    clock().advance(1h); // now the session is known to have run out
    // Only the launcher's clock was advanced, so the expiry is given by that clock.
    packs.say({{"expiresAtMs", clock().unix_milliseconds() + 90'000}});
    EXPECT_EQ(ask("preflight").text_at("kind"), "ready");
}

TEST_F(GameRequestsTest, ProvesItsPresenceFromJoiningToLeaving) {
    packs.bind(server, {map});
    sign_in_with_maker(torvane, "anna");
    play();
    // Waits for exactly this number, as proofs are sent in the background. One too many fails as
    // well.
    const auto proofs_reach = [&](const char* lease, std::size_t count) {
        return eventually([&] { return packs.proofs(lease).size() == count; });
    };
    const Value acknowledged = kind("acknowledged");
    // The first session is never joined, the second is left, the third gives way to the next check.
    EXPECT_EQ(ask("preflight"), kind("ready", {{"leaseId", "Lease-1"}}));
    // Neither report starts further proofs, though both are acknowledged: the first spells the
    // lease differently, the second names another port. Lease-1 stays at the single proof from its
    // preflight.
    EXPECT_EQ(ask("joined", {{"leaseId", "lease-1"}}), acknowledged);
    EXPECT_EQ(ask("joined", {{"leaseId", "Lease-1"}, {"port", 1}}), acknowledged);
    let_pass(30s);

    ask("preflight");
    // Joining twice mustn't double the proofs: after the preflight's one, Lease-2 gets one more
    // per 30 seconds, so 2 and then 3.
    for (int twice = 0; twice < 2; ++twice)
        ask("joined", {{"leaseId", "Lease-2"}, {"address", "PLAY.example.net"}});
    // Leaving an earlier lease doesn't end the current one.
    EXPECT_EQ(ask("leave", {{"leaseId", "Lease-1"}}), acknowledged);
    for (const std::size_t count : {2, 3}) {
        let_pass(30s);
        EXPECT_TRUE(proofs_reach("Lease-2", count));
    }
    ask("leave", {{"leaseId", "Lease-2"}});
    // A lease that was left can't be joined again; its count must still be 3 at the end.
    ask("joined", {{"leaseId", "Lease-2"}});
    let_pass(30s);

    // The preflight for Lease-4 ends Lease-3, although that one was joined and never left.
    for (const char* lease : {"Lease-3", "Lease-4"}) {
        ask("preflight");
        ask("joined", {{"leaseId", lease}});
    }
    let_pass(30s);
    // Waited for first, so that the round of proofs has taken place before the others are checked
    // for having got none.
    EXPECT_TRUE(proofs_reach("Lease-4", 2));
    EXPECT_EQ(packs.proofs("Lease-1").size(), 1u);
    EXPECT_EQ(packs.proofs("Lease-2").size(), 3u);
    EXPECT_EQ(packs.proofs("Lease-3").size(), 1u);
}

TEST_F(GameRequestsTest, OneSyncAtATimeAndNoneForEver) {
    std::promise<void> release;
    const std::shared_future<void> released = release.get_future();
    // Holds the download until the test releases it. The shared future is captured by value, so
    // the handler can be copied and has its own hold on the state.
    internet.answer(catalog.content, "/files/chat.jar", [released](const PretendedRequest&) {
        released.wait();
        return PretendedAnswer{.body = "chat"};
    });
    play();
    // On a thread of its own, since the reply comes only when the sync ends.
    auto held_up = std::async(std::launch::async, [&] { return ask("sync"); });
    // Once the download has been requested, the sync is certainly running and the next preflight
    // must be refused.
    EXPECT_TRUE(eventually([&] { return !internet.requests(catalog.content, "/files/*").empty(); }));
    EXPECT_EQ(ask("preflight"), "Server-Abgleich läuft bereits");
    EXPECT_EQ(ask("leave"), kind("acknowledged"));
    // The sync has to give up at its time limit although the download still hangs, so its reply is
    // fetched before the release.
    let_pass(900s);
    EXPECT_EQ(held_up.get(), "Synchronisierung dauerte zu lange; Profil bleibt unverändert.");
    release.set_value();

    // The sync that ran out of time no longer blocks a new one. This one succeeds and waits for
    // the game to close, which in turn blocks a further sync and a renewal.
    EXPECT_EQ(ask("sync"), kind("restart"));
    EXPECT_EQ(ask("sync"), "Synchronisierung läuft bereits");
    EXPECT_EQ(ask("renew"), "Neustart wird bereits vorbereitet");
    // The player doesn't close the game.
    EXPECT_TRUE(eventually([&] { return let_pass(120s), !heard("server-sync-error").empty(); }));
    EXPECT_EQ(heard("server-sync-error").at(0),
              "Spiel wurde nicht rechtzeitig geschlossen; Profil bleibt unverändert.");
    EXPECT_TRUE(staging_folders(dir).empty());
    // After giving up, the same game may ask again.
    EXPECT_EQ(ask("sync"), kind("restart"));
}

TEST_F(GameRequestsTest, InstallsNothingIntoAProfileThatHasChanged) {
    // Changes made between the prepared sync and the end of the game, with the error that must
    // follow. They are noticed only when the installation is due.
    const std::pair<std::function<void(Profile&)>, std::string> cases[] = {
        {[](Profile& p) { p.version = "1.21"; },
         "Profil wurde inzwischen geändert; Synchronisierung abgebrochen."},
        {[&](Profile& p) { p.gameDir = folder / "elsewhere"; },
         "Profil wurde inzwischen geändert; Synchronisierung abgebrochen."},
        {[](Profile& p) { p.accountUuid = "ben"; },
         "Profilkonto wurde geändert. Synchronisierung abgebrochen."},
        {[](Profile& p) { p.id = "another"; }, "Profil nicht gefunden"},
    };
    // Fetched by id before the last case changes it; each round puts this state back.
    const Profile original = launcher().rooms().profiles.store.find_profile(id);
    for (const auto& [change, error] : cases) {
        // A failed restart leaves no game running, so each round starts one.
        play();
        ASSERT_EQ(ask("sync"), kind("restart"));
        change_profile(change);
        EXPECT_EQ(failed_restart(), error);
        EXPECT_EQ(contents_of(dir / "mods"), (Contents{{"map.jar", "map"}}));
        EXPECT_TRUE(staging_folders(dir).empty());
        change_profile([&](Profile& profile) { profile = original; });
        run("select_profile", {{"profileId", id}});
    }
}

TEST_F(GameRequestsTest, InstallsNothingUnderAnotherGame) {
    play();
    ASSERT_EQ(ask("sync"), kind("restart"));
    // The neighbour's path differs as text but leads to the same folder, so comparing the paths as
    // they are written wouldn't reveal the other game.
    fs::create_directory_symlink(dir, folder / "same");
    create_profile("Nachbar", {{"gameDir", (folder / "same").native()}});
    play();
    // Ends the first game by its profile, since both games share the folder that leave_game goes
    // by. The installation is then due while the neighbour still plays.
    run("kill_profile_instance", {{"profileId", id}});
    wait_for(R"(server-sync-error "Ein anderes Spiel verwendet dasselbe Profilverzeichnis.")");
    EXPECT_FALSE(fs::exists(dir / "mods/chat.jar"));
}

TEST_F(GameRequestsTest, TheProfileCountsAsStartingFromTheInstallationOn) {
    sign_in_with_maker(torvane, "anna");
    const std::string world = backend.host_world(
        "anna", "CODE-1",
        {{"mcVersion", "1.20.4"}, {"loader", "vanilla"}, {"modpack", Object{{"id", "skyblock"}}}});
    play();
    ASSERT_EQ(ask("hosted-sync", {{"sessionId", world}}), kind("restart"));
    // The world is looked up once more between the installation and the launch.
    std::promise<Value> meanwhile;
    // Runs while the launcher is restarting the game and tries a launch of its own at that moment.
    // It may be asked only once, as setting the promise a second time would throw.
    internet.answer(backend.host(), "/api/sessions/" + world, [&](const PretendedRequest&) {
        meanwhile.set_value(launch());
        return PretendedBackend::data(Object{});
    });
    // Returns when the new game has printed its arguments; the second launch was answered before
    // that.
    restart();
    EXPECT_EQ(meanwhile.get_future().get(), "Dieses Profil wird bereits gestartet");
}

TEST_F(GameRequestsTest, JoinsAFriendsWorldWithItsPack) {
    sign_in_with_maker(torvane, "anna");
    // Hosts a new world at each call and gives the part of the request that names it.
    const auto world = [&](const char* loader, Value modpack) {
        const Object record{
            {"mcVersion", "1.20.4"}, {"loader", loader}, {"modpack", Object{{"id", modpack}}}};
        return Object{{"sessionId", backend.host_world("anna", "CODE-1", record)}};
    };
    play();
    EXPECT_EQ(ask("hosted-preflight"), "Weltkennung fehlt");
    EXPECT_EQ(ask("hosted-preflight", {{"sessionId", "../me"}}), "Ungültige Weltkennung");
    // The loader is compared regardless of case. A world without a pack has nothing to install, so
    // even a sync is answered with "ready".
    EXPECT_EQ(ask("hosted-sync", world("Vanilla", nullptr)), kind("ready", {{"packBound", false}}));
    EXPECT_EQ(ask("hosted-sync", world("forge", "")),
              kind("incompatible", {{"minecraftVersion", "1.20.4"}, {"loader", "forge"}}));
    EXPECT_EQ(ask("hosted-sync", world("vanilla", "a/b")), "Ungültige Client-Pack-Zuordnung");
    // The world says forge and the pack on the site vanilla; this is refused before the profile is
    // compared.
    EXPECT_EQ(ask("hosted-sync", world("forge", "skyblock")),
              "Welt und Homepage-Client-Pack stimmen nicht überein.");

    // The pack names no version of a loader.
    const Object friends = world("vanilla", "skyblock");
    packs.bind(server, {map, chat}, {catalog.modpack_file("config/chat.toml", "quiet")});
    // map.jar isn't listed, because the profile already has it with the same bytes. Files other
    // than mods count as well.
    EXPECT_EQ(ask("hosted-preflight", friends)["missing"], Value(Array{"mods/chat.jar", "config/chat.toml"}));
    ASSERT_EQ(ask("hosted-sync", friends), kind("restart"));
    // The game isn't sent to the server's address this time. It learns from relay-session.json
    // which world to join.
    EXPECT_EQ(restart().find(server), std::string::npos);
    EXPECT_EQ(read_file(dir / "config/chat.toml"), "quiet");
    EXPECT_EQ(read_file(dir / ".torvane/relay-session.json"),
              R"({"autoJoin":true,"joinCode":"CODE-1","sessionId":")" +
                  *friends.at("sessionId").get<std::string>() + "\"}");
    EXPECT_EQ(ask("hosted-preflight", friends), kind("ready", {{"packBound", true}}));

    // The sync brought chat.jar, so it has to go when the pack drops it. map.jar was there before
    // and stays when the pack below no longer lists it.
    packs.bind(server, {map});
    EXPECT_EQ(ask("hosted-preflight", friends)["missing"], Value(Array{"Entfernen: mods/chat.jar"}));
    packs.bind(server, {chat});
    EXPECT_EQ(ask("hosted-preflight", friends), kind("ready", {{"packBound", true}}))
        << "the map is the player's";
}

TEST_F(GameRequestsTest, RenewsAndComesBackToWhereItWas) {
    const std::string first = play();
    EXPECT_EQ(ask("renew", {{"sessionId", "no id"}}), "Ungültige Weltkennung");
    EXPECT_EQ(ask("renew", {{"port", 0}}), "Ungültige Serveradresse");
    // It came from a friend's world.
    put_file(dir / ".torvane/relay-session.json", R"({"autoJoin":true,"joinCode":"c","sessionId":"s"})");
    ASSERT_EQ(ask("renew"), kind("restart"));
    // The renewal was asked for at the server's address, so that is where the next game goes.
    EXPECT_NE(restart().find(server), std::string::npos);
    EXPECT_FALSE(fs::exists(dir / ".torvane/relay-session.json")) << "it would go back there";

    // localhost isn't passed on as a server to return to, but the token is still renewed.
    ASSERT_EQ(ask("renew", {{"address", "localhost"}}), kind("restart"));
    const std::string third = restart();
    EXPECT_EQ(third.find("localhost"), std::string::npos);
    EXPECT_NE(third, first) << "another token";

    ASSERT_EQ(ask("renew"), kind("restart"));
    // The renewal is already prepared; the account is compared once more when the game closes.
    change_profile([](Profile& profile) { profile.accountUuid = "ben"; });
    EXPECT_EQ(failed_restart(), "Profilkonto wurde geändert. Neustart abgebrochen.");
}

TEST_F(GameRequestsTest, DoesntRestartWithoutANewToken) {
    play();
    // The refused token has an effect beyond its own reply: the second renewal no longer finds a
    // sign-in and gives another error.
    change_account([](Account& anna) { anna.refreshToken = "revoked"; });
    EXPECT_EQ(ask("renew"), microsoft_session_expired);
    EXPECT_EQ(ask("renew"), "Minecraft-Anmeldung fehlt");
    sign_in(uuid); // without a refresh token
    EXPECT_EQ(ask("renew"), "Minecraft-Sitzung konnte nicht erneuert werden. Bitte im Launcher prüfen.");
}
