#include "launch/launch_preparation.h"

#include "core/tasks/outcome.h"
#include "launch/command_line.h"
#include "social/relay_file.h"
#include "versions/download_progress.h"

#include <iostream>

using namespace std::chrono_literals;

namespace {

/// With all services together, from the launch's beginning, as far as the game can do without their answers.
constexpr std::chrono::seconds patience_with_services(5);

} // namespace

LaunchPreparation::LaunchPreparation(Foundation& base, ProfilesRoom& profiles, AccountsRoom& accounts,
                                     SocialRoom& social, cosmetics::Room& cosmetics,
                                     FinishInterruptedWork finish_work, Hooks& hooks,
                                     ContentBeforeLaunch& content, GameLaunch& launch)
    : base_(base), profiles_(profiles), accounts_(accounts), social_(social), cosmetics_(cosmetics),
      finish_work_(std::move(finish_work)), hooks_(hooks), content_(content), launch_(launch) {}

LaunchedGame LaunchPreparation::launch_profile(LaunchWish wish, std::stop_token stop) {
    const auto end_of_patience = std::chrono::steady_clock::now() + patience_with_services;
    emit_download_init(base_.events, "Microsoft-Sitzung wird geprüft…", 0);
    // Whoever asks the social backend for something renews a session that is about to run out.
    // The player doesn't wait until a pause of the backend is over.
    const auto social_profile = run_apart(base_.tasks, [this](std::stop_token quitting) {
        return social_.connection.fetch_my_social_profile(quitting, http::Admission::awaited_unless_paused);
    });
    const Account chosen = select_launch_account(wish);
    const cosmetics::Equipment::Refresh worn = ask_what_is_worn(chosen);
    std::optional<ContentBeforeLaunch::Questions> questions;
    pass_over_errors([&] { questions = content_.ask(wished_profile(wish)); });
    const Account account = renew_session(chosen, end_of_patience, stop);
    std::shared_ptr<void> starting;
    try {
        verify(account, stop);
        starting = begin_launch(wish, stop);
    } catch (const Error& error) {
        emit_launch_failed_status(base_.events, error.what());
        throw;
    }
    if (questions) content_.bring_up_to_date(*questions, end_of_patience, stop);
    pass_over_errors([&] { social_profile->wait_until(stop, end_of_patience); });
    export_social_session(wish, worn(stop), stop);

    emit_download_init(base_.events, "Launcher wird gestartet…", 14);
    try {
        return launch_.launch_minecraft(request_for(wish, account), stop);
    } catch (const Error& error) {
        std::cerr << "[Torvane] Launch failed after prelaunch: " + std::string(error.what()) + "\n";
        emit_launch_failed_status(base_.events, error.what());
        throw;
    }
}

/// A token that isn't due for its renewal is good for hours: the game may start with it, and the renewal goes
/// on by itself.
Account LaunchPreparation::renew_session(const Account& account,
                                         std::chrono::steady_clock::time_point end_of_patience,
                                         std::stop_token stop) {
    if (accounts_.microsoft_sessions.is_renewal_due(account))
        return accounts_.microsoft_sessions.silently_renew_microsoft_session(account, false, stop);
    const auto renewal = run_apart(base_.tasks, [this, account](std::stop_token quitting) {
        return accounts_.microsoft_sessions.silently_renew_microsoft_session(account, false, quitting);
    });
    return renewal->wait_until(stop, end_of_patience).value_or(account);
}

/// Why a session has run out is known from its last renewal.
void LaunchPreparation::verify(const Account& account, std::stop_token stop) {
    try {
        accounts_.minecraft_identity.verify_minecraft_identity(account.uuid, account.accessToken,
                                                               std::move(stop));
    } catch (const SessionRefused&) {
        if (const std::string refusal = accounts_.microsoft_sessions.refusal_of(account); !refusal.empty())
            throw Error(refusal);
        throw;
    }
}

/// Marks the profile as starting for as long as the result is held; a second launch is refused here, before
/// any file is touched.
std::shared_ptr<void> LaunchPreparation::begin_launch(const LaunchWish& wish, std::stop_token stop) {
    if (!wish.profile_id) return nullptr; // the launch fails by that further down
    std::shared_ptr<void> starting = profiles_.games.begin_profile_launch(*wish.profile_id);
    const std::filesystem::path game_dir = profiles_.store.resolve_profile_game_dir(wished_profile(wish));
    // What is brought up to date for this game is what the hook after the last one may still be saving.
    hooks_.wait_for_post_exit_hook(game_dir, stop);
    const OneAtATime::Turn turn = profiles_.store.take_turns({game_dir}, stop);
    finish_work_(game_dir, turn);
    social::remove_left_relay_file(game_dir);
    return starting;
}

/// Only a game that gets a copy of the social session can be told. Whether there is one shows when it is
/// written: the page may be connecting just now.
cosmetics::Equipment::Refresh LaunchPreparation::ask_what_is_worn(const Account& account) {
    bool has_maker_account = false;
    pass_over_errors([&] { has_maker_account = accounts_.vault.load_vault().torvaneAccount.has_value(); });
    if (has_maker_account) return cosmetics_.equipment.refresh_equipped_cosmetics_cache(account.uuid);
    return [](std::stop_token) { return cosmetics::PlayerEquipped(); };
}

/// Gives the game a copy of the session with the social backend, or takes an old one away.
/// The game does without it, too.
void LaunchPreparation::export_social_session(const LaunchWish& wish, const cosmetics::PlayerEquipped& worn,
                                              std::stop_token stop) {
    try {
        const std::filesystem::path game_dir = profiles_.store.resolve_profile_game_dir(wished_profile(wish));
        const auto written = run_apart(base_.tasks, [this, game_dir, worn](std::stop_token) {
            social_.session.write_game_session_export(game_dir, json::to_json_value(worn));
            return true;
        });
        if (!written->wait(stop, 2s))
            std::cerr << "[Torvane] Social session file write timed out; continuing launch\n";
    } catch (const Error& error) {
        std::cerr << "[Torvane] Social session file skipped: " + std::string(error.what()) + "\n";
    }
}

Profile LaunchPreparation::wished_profile(const LaunchWish& wish) {
    if (!wish.profile_id) return profiles_.store.selected_profile();
    const ProfileStore store = profiles_.store.load_profile_store();
    const Profile* profile = store.find(*wish.profile_id);
    if (!profile) throw Error("Das ausgewählte Profil wurde nicht gefunden");
    return *profile;
}

/// The page's account, or the one that the profile is linked to. From here on the wish names its profile.
Account LaunchPreparation::select_launch_account(LaunchWish& wish) {
    Account shown = resolve_native_session(accounts_.vault, wish.reference);
    if (!is_same_uuid(shown.uuid, wish.uuid) || shown.username != wish.username)
        throw Error("Anmeldung wurde geändert.");
    std::optional<std::string> linked;
    try {
        const Profile profile = wished_profile(wish);
        wish.profile_id = profile.id;
        linked = profile.accountUuid;
    } catch (const Error&) {
        // The launch fails by it once the account is checked.
    }
    if (!linked || is_same_uuid(*linked, shown.uuid)) return shown;
    const SavedAccounts saved = accounts_.vault.load_vault();
    const Account* account = find_stored_microsoft_account(saved, *linked);
    if (!account) throw Error("Das mit diesem Profil verknüpfte Microsoft-Konto ist nicht mehr angemeldet.");
    return *account;
}

LaunchRequest LaunchPreparation::request_for(const LaunchWish& wish, const Account& account) {
    LaunchRequest request;
    request.profile = wished_profile(wish);
    request.serverJoin = wish.server;
    request.world = wish.world;
    const std::string& version = request.profile.version;
    if (wish.world && !wish.server && !supports_quick_play(version)) {
        throw Error("Minecraft " + version +
                    " unterstützt kein direktes Starten einer Welt (Quick Play). Öffne die Welt stattdessen "
                    "im Spielmenü.");
    }
    request.accessToken = account.accessToken;
    request.username = account.username;
    request.uuid = account.uuid;
    return request;
}
