/*
 * Waits for a game to end, checks that its profile still fits, and starts it again, on a task of
 * its own. Both kinds of restart read the profiles after the wait, because they may have changed
 * while the game ran, and both hold the profile's launch mark until the call that launches the
 * game returns. A sync also installs the prepared pack while it holds the game directory's turn. A
 * failure that is an Error reaches the page as an event.
 */
#include "servers/relaunch.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text.h"
#include "core/with_text.h"
#include "ownership/game_files.h"
#include "servers/pack/server_pack_checks.h"
#include "social/hosted_session.h"
#include "social/relay_file.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace servers {
namespace {

constexpr auto time_to_close_game = 120s;
/// So that the old game's end is told before the new one's start, unless its hook takes long.
constexpr auto patience_with_aftermath = 5s;

// A profile without an account of its own doesn't count as changed.
bool account_uuid_changed(const Profile& profile, const bridge::BridgeLaunchContext& game) {
    return profile.accountUuid && !is_same_uuid(*profile.accountUuid, game.account_uuid);
}

} // namespace

Relaunch::Relaunch(Foundation& base, ProfilesRoom& profiles, AccountsRoom& accounts, SocialRoom& social,
                   LaunchRoom& launch)
    : base_(base), profiles_(profiles), accounts_(accounts), social_(social), launch_(launch) {}

// The account comes renewed from the caller, so unlike the sync this one doesn't ask the vault.
// restart.game must be set.
void Relaunch::start_after_renewal(Restart restart, Account renewed) {
    start([this, restart = std::move(restart), renewed = std::move(renewed)](std::stop_token stop) {
        if (!wait_for_game_exit(restart.pid, stop)) throw Error("Spiel wurde nicht geschlossen.");
        const bridge::BridgeLaunchContext& game = *restart.game;
        const ProfileStore store = load_profiles_for_check();
        const Profile* profile = store.find(game.profile.id);
        if (!profile) throw Error("Profil wurde entfernt");
        if (!plays_in(*profile, game.game_dir)) throw Error("Profilverzeichnis wurde geändert.");
        if (account_uuid_changed(*profile, game))
            throw Error("Profilkonto wurde geändert. Neustart abgebrochen.");
        refuse_other_game_in(game.game_dir);
        const std::shared_ptr<void> starting = profiles_.games.begin_profile_launch(profile->id);
        relaunch_game(restart, *profile, renewed, stop);
    });
}

// sync holds a reference to its FileDigests, which must outlive the task. staging keeps the folder
// and its lock alive through the wait for the game.
void Relaunch::start_after_sync(Restart restart, PackSync sync, std::shared_ptr<StagingFolder> staging) {
    start([this, restart = std::move(restart), sync = std::move(sync),
           staging = std::move(staging)](std::stop_token stop) mutable {
        if (!wait_for_game_exit(restart.pid, stop))
            throw Error("Spiel wurde nicht rechtzeitig geschlossen; Profil bleibt unverändert.");
        const bridge::BridgeLaunchContext& game = *restart.game;
        // The installation must not run beside the old game's post-exit hook in the same
        // directory.
        launch_.hooks.wait_for_post_exit_hook(game.game_dir, stop);
        // This and the launch mark outlive the turn: the relaunch below needs the profile, and the
        // mark must cover the gap after the turn is given back.
        Profile profile;
        std::shared_ptr<void> starting;
        {
            // With the turn, no other game can begin in this directory between the look and the installation.
            const OneAtATime::Turn turn = profiles_.store.take_turns({game.game_dir}, stop);
            profile = with_text("Profil nicht gefunden",
                                [&] { return profiles_.store.find_profile(game.profile.id); });
            if (!manifest_fits_profile(sync.manifest, profile) || !plays_in(profile, game.game_dir))
                throw Error("Profil wurde inzwischen geändert; Synchronisierung abgebrochen.");
            refuse_other_game_in(game.game_dir);
            if (account_uuid_changed(profile, game))
                throw Error("Profilkonto wurde geändert. Synchronisierung abgebrochen.");
            starting = profiles_.games.begin_profile_launch(profile.id);
            // Built on the turn, so it must not leave this block.
            ownership::GameFiles files(base_, game.game_dir, profiles_.store.playing_in(game.game_dir), turn);
            sync.apply_prepared_server_pack(*staging, files, stop);
            // Gives up this flow's share before the new game starts; if it is the last, the folder
            // is cleared while the turn is still held.
            staging.reset();
        }
        // A renewal may wait on the network, so it comes after the turn is given back.
        relaunch_game(restart, profile, fresh_account(game.account_uuid, stop), stop);
    });
}

void Relaunch::start(std::function<void(std::stop_token)> flow) {
    launch_.watch.wait_also_for(
        run_apart(base_.tasks, [this, flow = std::move(flow)](std::stop_token stop) mutable {
            try {
                // What it holds is given up before anybody hears of a failure and tries again.
                std::exchange(flow, nullptr)(stop);
            } catch (const Error& error) {
                // A failed renewal uses this event as well. The text may hold bytes that aren't
                // UTF-8, hence the conversion.
                base_.events.send(server_sync_error_event, to_valid_utf8(error.what()));
            }
            return true;
        }));
}

// Answers false only when the time is up; a stop throws. With 120 seconds and a look every 100 ms,
// that is at most some 1200 looks. A pid that isn't listed goes straight on to the aftermath.
bool Relaunch::wait_for_game_exit(std::uint32_t pid, std::stop_token stop) {
    const auto end = base_.clock.steady_now() + time_to_close_game;
    while (std::ranges::count(profiles_.games.list_running_games(), pid, &GameInstance::pid) > 0) {
        if (base_.clock.steady_now() >= end) return false;
        if (!sleep_for(100ms, stop)) throw Stopped();
    }
    launch_.watch.wait_for_aftermath(pid, patience_with_aftermath, stop);
    return true;
}

ProfileStore Relaunch::load_profiles_for_check() {
    return with_text("Profile können nicht geprüft werden",
                     [&] { return profiles_.store.load_profile_store(); });
}

/// Whether its game directory is this folder on the disk, however it is reached.
bool Relaunch::plays_in(const Profile& profile, const fs::path& game_dir) const {
    return is_same_folder(profiles_.store.resolve_profile_game_dir(profile), game_dir);
}

// Would count the old game too as long as it is listed, so wait_for_game_exit must come first. A
// running game whose profile has been removed is passed over.
void Relaunch::refuse_other_game_in(const fs::path& game_dir) {
    const ProfileStore store = load_profiles_for_check();
    for (const GameInstance& running : profiles_.games.list_running_games()) {
        const Profile* profile = store.find(running.profileId);
        if (profile && plays_in(*profile, game_dir))
            throw Error("Ein anderes Spiel verwendet dasselbe Profilverzeichnis.");
    }
}

// Looks the account up anew by the game's uuid and renews it only when that is due.
Account Relaunch::fresh_account(const std::string& uuid, std::stop_token stop) {
    const SavedAccounts saved = with_text("Anmeldung fehlt", [&] { return accounts_.vault.load_vault(); });
    const Account* account = find_stored_microsoft_account(saved, uuid);
    if (!account) throw Error("Minecraft-Anmeldung fehlt");
    MicrosoftSessions& sessions = accounts_.microsoft_sessions;
    return sessions.is_renewal_due(*account)
               ? sessions.silently_renew_microsoft_session(*account, false, stop)
               : *account;
}

/// Names the world that the game is to join by itself.
void Relaunch::write_relay_session_file(const fs::path& game_dir, const std::string& world_id,
                                        std::stop_token stop) {
    // Asked for first, so that a failure here leaves the file as it was.
    const json::Value world = social::get_hosted_session(social_.api, world_id, stop);
    const fs::path file = path_without_links(game_dir, ".torvane/relay-session.json");
    const json::Object join{
        {"autoJoin", true}, {"joinCode", world.text_at("joinCode")}, {"sessionId", world_id}};
    with_text("Beitritt kann nicht vorbereitet werden", [&] { create_folders(file.parent_path()); });
    // It carries a join code, so other users of the machine don't get to read it.
    with_text("Beitritt kann nicht gespeichert werden",
              [&] { write_file_atomic(file, json::write_compact_json(join), Access::owner_only); });
}

/// Without the steps that bring mods and packs up to date: they might take back what the server wants.
void Relaunch::relaunch_game(const Restart& restart, const Profile& profile, const Account& account,
                             std::stop_token stop) {
    const fs::path& game_dir = restart.game->game_dir;
    // A file left from an earlier join could send the game into that world, so it is removed when
    // no world is wanted.
    if (restart.hosted_world)
        write_relay_session_file(game_dir, *restart.hosted_world, stop);
    else
        social::remove_left_relay_file(game_dir);
    launch_.game.launch_minecraft(
        {profile, restart.server, std::nullopt, account.accessToken, account.username, account.uuid}, stop);
}

} // namespace servers
