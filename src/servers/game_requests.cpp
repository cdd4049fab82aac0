/*
 * Answers what a running game asks and, where needed, prepares its restart. A pack check ends the
 * game's former session, resolves the manifest of the server or world and compares it with the
 * game folder and the mods loaded at launch. It then reports the differences, opens a launcher
 * session, or stages the pack and hands it to `relaunch_`. A renewal fetches a fresh account and
 * ends in `relaunch_` as well. Two flags per game keep checks from overlapping and refuse a second
 * restart; the restart flag travels inside `Restart` and so outlives the answer.
 */
#include "servers/game_requests.h"

#include "core/tasks/clock_wait.h"
#include "core/text/identifier.h"
#include "core/text/text.h"
#include "core/with_text.h"
#include "servers/pack/server_pack_checks.h"
#include "servers/pack/server_pack_lookup.h"
#include "social/hosted_session.h"

namespace servers {
namespace {

constexpr std::chrono::seconds time_for_preparation(900);
constexpr std::size_t most_entries_told = 32;
constexpr const char* game_has_ended = "Minecraft-Instanz wurde beendet";

/// One of each for every game. They refuse; nobody waits for them.
struct Flags {
    std::atomic<bool> checking = false;   // a pack check or a renewal is being answered
    std::atomic<bool> restarting = false; // until the next game runs, or it is clear that none will
};

/// The flag stays set as long as what this gives is held.
std::shared_ptr<void> raise(const bridge::BridgeLaunchContext& game, std::atomic<bool> Flags::*which,
                            const char* refusal) {
    std::atomic<bool>& flag = game.state<Flags>().*which;
    // Setting and testing are one step, so of two requests at the same moment one gets through and
    // the other is refused.
    if (flag.exchange(true)) throw Error(refusal);
    // The pointer owns nothing but the duty to clear the flag. It keeps the game alive as well,
    // because the flag lies in the game's state and may be cleared long after the request is over.
    return {&flag, [kept = game.shared_from_this()](std::atomic<bool>* raised) { *raised = false; }};
}

json::Value reply(const char* kind, json::Object more = {}) {
    more["kind"] = kind;
    return more;
}

// For a world that is bound to no pack, version and loader alone decide. The version must match
// exactly, while the world's loader is put in lower case before it is compared.
json::Value reply_without_pack(const json::Value& world, const Profile& profile) {
    const std::string version = world.text_at("mcVersion"), loader = world.text_at("loader");
    if (version == profile.version && to_lower(loader) == loader_name(profile.loader))
        return reply("ready", {{"packBound", false}});
    return reply("incompatible", {{"minecraftVersion", version}, {"loader", loader}});
}

// Tells why an entry counts as a change, by the first case that fits: the manifest doesn't list
// it, the game didn't load it at launch, or it was loaded with another checksum. Just the last
// case can name both checksums.
json::Value pack_check_details(const std::string& entry, const PackSync& sync) {
    const auto file = std::ranges::find(sync.manifest.files, entry, pack_file_target);
    if (file == sync.manifest.files.end())
        return json::Object{{"file", entry}, {"reason", "Pack-Datei fehlt oder soll entfernt werden"}};
    const auto loaded = sync.launch_mods.find(entry);
    if (loaded == sync.launch_mods.end()) {
        return json::Object{{"file", entry},
                            {"reason", "Pflichtdatei war beim Spielstart nicht geladen"},
                            {"expected", file->hash}};
    }
    return json::Object{{"file", entry},
                        {"reason", "Prüfsumme der beim Spielstart erfassten Moddatei weicht ab"},
                        {"expected", file->hash},
                        {"actual", loaded->second}};
}

// The lists are cut but the count is not: with 40 changes, 32 entries are told and `missingCount`
// says 40.
json::Value reply_with_changes(const std::vector<std::string>& changes, const PackSync& sync) {
    json::Array missing, details;
    for (const std::string& entry : std::span(changes).first(std::min(changes.size(), most_entries_told))) {
        missing.push_back(entry);
        details.push_back(pack_check_details(entry, sync));
    }
    return reply("sync", {{"missing", missing},
                          {"missingCount", changes.size()},
                          {"details", details},
                          {"revision", sync.manifest.revision}});
}

} // namespace

GameRequests::GameRequests(Foundation& base, ProfilesRoom& profiles, AccountsRoom& accounts,
                           SocialRoom& social, content::Room& content, LaunchRoom& launch)
    : base_(base), games_(profiles.games), accounts_(accounts), social_(social), content_(content),
      sessions_(base.web, social.api, base.clock, base.tasks),
      relaunch_(base, profiles, accounts, social, launch) {}

void GameRequests::add_to(bridge::Requests& requests) {
    // The guard lives until the answer has been made. Checks and renewals share one flag, so a
    // renewal during a preflight is refused too. "joined" and "leave" go without it and get
    // through while a check is running.
    const auto one_at_a_time = [this](auto answer) {
        return [this, answer](const Request& request, const Game& game, std::stop_token stop) {
            const std::shared_ptr<void> guard =
                raise(game, &Flags::checking, "Server-Abgleich läuft bereits");
            return (this->*answer)(request, game, stop);
        };
    };
    for (const char* name : {"preflight", "sync", "hosted-preflight", "hosted-sync"})
        requests.add(name, one_at_a_time(&GameRequests::check_pack));
    requests.add("renew", one_at_a_time(&GameRequests::renew));
    requests.add("joined", [this](const Request& request, const Game& game, std::stop_token) {
        sessions_.joined(game, request);
        return reply("acknowledged");
    });
    requests.add("leave", [this](const Request& request, const Game& game, std::stop_token) {
        sessions_.leave(game, request);
        return reply("acknowledged");
    });
}

json::Value GameRequests::check_pack(const Request& request, const Game& game, std::stop_token stop) {
    // This comes before anything that can throw. The old lease is given up even if the check
    // fails, and its proofs end with it.
    sessions_.forget(game);
    const bool is_world = request.cmd.starts_with("hosted-");
    std::optional<Manifest> manifest;
    if (is_world) {
        if (!request.sessionId) throw Error("Weltkennung fehlt");
        const json::Value world = social::get_hosted_session(social_.api, *request.sessionId, stop);
        manifest = resolve_world_pack(content_.catalog, *request.sessionId, world, stop);
        if (!manifest) return reply_without_pack(world, game.profile);
    } else {
        manifest = resolve_server_pack(base_.web, content_.catalog, request.address, request.port, stop);
        if (!manifest) return reply("ordinary");
    }
    // A pack that doesn't fit the profile ends the matter here, for a sync as well, so nothing is
    // staged and the game isn't restarted for it.
    if (!manifest_fits_profile(*manifest, game.profile)) return incompatible_reply(*manifest, game.profile);

    PackSync sync{*std::move(manifest), game.game_dir, game.mod_digests(stop), base_.digests};
    const std::vector<std::string> changes = sync.list_server_pack_changes();
    // This also matches "hosted-sync". A sync goes on to the restart whatever the list of changes
    // holds, even when it is empty.
    if (request.cmd.ends_with("sync")) {
        // The flag is raised before the long preparation. If that throws, `Restart` is destroyed
        // and the flag falls again; if it succeeds, the flag goes on to `relaunch_` together with
        // the rest.
        Restart restart{game.shared_from_this(),
                        raise(game, &Flags::restarting, "Synchronisierung läuft bereits")};
        if (is_world)
            restart.hosted_world = request.sessionId;
        else
            restart.server = {request.address, request.port};
        synchronise(std::move(restart), std::move(sync), stop);
        return reply("restart");
    }
    // From here on it is a preflight. A lease is opened just for a server whose pack has no
    // changes left, so a game that must sync first doesn't register a session in vain.
    if (!changes.empty()) return reply_with_changes(changes, sync);
    if (is_world) return reply("ready", {{"packBound", true}});
    return reply("ready", {{"leaseId", open_launcher_session(game, sync.manifest, stop)}});
}

/// The lease; null when there is none and the server does without.
json::Value GameRequests::open_launcher_session(const Game& game, const Manifest& manifest,
                                                std::stop_token stop) {
    try {
        return sessions_.open(game, manifest, stop);
    } catch (const Error&) {
        // Without this requirement a failed registration doesn't keep the player out: the answer
        // is still "ready", with a null lease.
        if (manifest.launcherRequired) throw;
        return nullptr;
    }
}

void GameRequests::synchronise(Restart restart, PackSync sync, std::stop_token stop) {
    // The origins are looked up after the files have been identified, and both before the staging
    // folder is made, so a failure there leaves no folder behind.
    content_.lookup.identify_files(sync.game_dir, stop);
    sync.find_origins(content_.lookup, stop);
    auto staging = std::make_shared<StagingFolder>(sync.game_dir);
    prepare_in_time(sync, *staging, *restart.game, stop);
    // The process is looked up after the preparation, which can take up to 15 minutes. A game that
    // ended meanwhile throws here and nothing is handed over.
    restart.pid = pid_of(*restart.game, game_has_ended);
    relaunch_.start_after_sync(std::move(restart), std::move(sync), std::move(staging));
}

/// Gives up, too, when the game has ended and nobody waits for the answer any more.
void GameRequests::prepare_in_time(const PackSync& sync, const StagingFolder& staging, const Game& game,
                                   std::stop_token stop) {
    // Three reasons to stop meet in this one source: the end of the game, a stop from the caller
    // and the timer. It is declared first because the callbacks and the timer refer to it and must
    // be gone before it is.
    std::stop_source giving_up;
    const auto give_up = [&] { giving_up.request_stop(); };
    const std::stop_callback with_game(game.ended, give_up), with_launcher(stop, give_up);
    // When the work is done early, the thread's destructor asks it to stop and waits for it. The
    // sleep then gives false, and `give_up` isn't called.
    const std::jthread timer(
        [&, end = base_.clock.steady_now() + time_for_preparation](std::stop_token done) {
            if (sleep_until(base_.clock, end, done)) give_up();
        });
    // A redirect could lead away from the hosts that are allowed.
    http::Client client = content_.access.mod_platform_client();
    client.follows_redirects = false;
    try {
        sync.prepare_server_pack(staging, base_.web, client, giving_up.get_token());
    } catch (const Stopped&) {
        // A stop from the caller is passed on as it is. The other two become a text for the game,
        // and the end of the game is asked about first, so that it isn't reported as a timeout.
        if (stop.stop_requested()) throw;
        throw Error(game.ended.stop_requested()
                        ? game_has_ended
                        : "Synchronisierung dauerte zu lange; Profil bleibt unverändert.");
    }
}

json::Value GameRequests::renew(const Request& request, const Game& game, std::stop_token stop) {
    Restart restart{game.shared_from_this(),
                    raise(game, &Flags::restarting, "Neustart wird bereits vorbereitet")};
    Account renewed = renew_account(game.account_uuid, stop);
    // The game may have ended while the account was being renewed, so its process is looked up
    // afterwards.
    restart.pid = pid_of(game, "Spiel wurde beendet");
    if (request.sessionId && !is_plain_identifier(*request.sessionId)) throw Error("Ungültige Weltkennung");
    if (!request.address.empty()) check_server_address(request.address, request.port);

    // A restart leads to a world or a server, not both: with a session id the address is left out,
    // even if the request gives one.
    restart.hosted_world = request.sessionId;
    // What this game reaches on its own machine ends with it.
    if (!request.sessionId && !is_one_of(request.address, "", "127.0.0.1", "localhost"))
        restart.server = {request.address, request.port};
    relaunch_.start_after_renewal(std::move(restart), std::move(renewed));
    return reply("restart");
}

// Reads the vault before and after the renewal. The second reading notices when the account was
// removed in the meantime, so that a game isn't started with an account the launcher no longer
// has.
Account GameRequests::renew_account(const std::string& uuid, std::stop_token stop) {
    const auto load_vault = [&] { return accounts_.vault.load_vault(); };
    const SavedAccounts before = with_text("Minecraft-Anmeldung fehlt", load_vault);
    const Account* stored = find_stored_microsoft_account(before, uuid);
    if (!stored) throw Error("Minecraft-Anmeldung fehlt");

    Account renewed = accounts_.microsoft_sessions.silently_renew_microsoft_session(*stored, true, stop);
    const SavedAccounts after = with_text("Minecraft-Anmeldung konnte nicht gelesen werden", load_vault);
    if (!find_stored_microsoft_account(after, uuid)) throw Error(std::string(microsoft_session_expired));
    // An unchanged token counts as a failure, since a restart would bring the game back with the
    // very session it wanted replaced.
    if (renewed.accessToken == stored->accessToken)
        throw Error("Minecraft-Sitzung konnte nicht erneuert werden. Bitte im Launcher prüfen.");
    if (!is_same_uuid(renewed.uuid, uuid))
        throw Error("Minecraft-Konto wurde geändert. Bitte im Launcher anmelden.");
    accounts_.minecraft_identity.verify_minecraft_identity(uuid, renewed.accessToken, stop);
    return renewed;
}

// Throws the given text instead of returning a process that could belong to a later game of the
// same profile, which the search by profile id would find just as well.
std::uint32_t GameRequests::pid_of(const Game& game, const char* text_when_ended) const {
    const std::optional<GameInstance> running = games_.find_running_instance(game.profile.id);
    // The profile may be playing again already.
    if (!running || game.ended.stop_requested()) throw Error(text_when_ended);
    return running->pid;
}

} // namespace servers
