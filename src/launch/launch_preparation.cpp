#include "launch/launch_preparation.h"

#include "launch/command_line.h"
#include "versions/download_progress.h"

#include <iostream>

LaunchPreparation::LaunchPreparation(Profiles& profiles, const Vault& vault, MicrosoftSessions& sessions,
                                     MinecraftIdentity& identity, GameLaunch& launch, Events& events)
    : profiles_(profiles), vault_(vault), sessions_(sessions), identity_(identity), launch_(launch),
      events_(events) {}

LaunchedGame LaunchPreparation::launch_profile(LaunchWish wish, std::stop_token stop) {
    emit_download_init(events_, "Microsoft-Sitzung wird geprüft…", 0);
    const Account account =
        sessions_.silently_renew_microsoft_session(select_launch_account(wish), false, stop);
    try {
        identity_.verify_minecraft_identity(account.uuid, account.accessToken, stop);
    } catch (const Stopped&) {
        throw;
    } catch (const Error& error) {
        emit_launch_failed_status(events_, error.what());
        throw;
    }

    emit_download_init(events_, "Launcher wird gestartet…", 14);
    try {
        return launch_.launch_minecraft(request_for(wish, account), stop);
    } catch (const Stopped&) {
        throw;
    } catch (const Error& error) {
        std::cerr << "[Torvane] Launch failed after prelaunch: " + std::string(error.what()) + "\n";
        emit_launch_failed_status(events_, error.what());
        throw;
    }
}

Profile LaunchPreparation::wished_profile(const LaunchWish& wish) {
    if (!wish.profile_id) return profiles_.selected_profile();
    const ProfileStore store = profiles_.load_profile_store();
    const Profile* profile = store.find(*wish.profile_id);
    if (!profile) throw Error("Das ausgewählte Profil wurde nicht gefunden");
    return *profile;
}

/// The page's account, or the one that the profile is linked to. From here on the wish names its profile.
Account LaunchPreparation::select_launch_account(LaunchWish& wish) {
    Account shown = resolve_native_session(vault_, wish.reference);
    if (shown.uuid != wish.uuid || shown.username != wish.username) throw Error("Anmeldung wurde geändert.");
    std::optional<std::string> linked;
    try {
        const Profile profile = wished_profile(wish);
        wish.profile_id = profile.id;
        linked = profile.accountUuid;
    } catch (const Error&) {
        // The launch fails by it once the account is checked.
    }
    if (!linked || linked == shown.uuid) return shown;
    const SavedAccounts saved = vault_.load_vault();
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
