/*
 * Builds the rooms one after another, each from references to those it needs. Where a room needs
 * one that is made after it, it gets functions that hold this and look the other room up when they
 * are called. They may therefore be called only once the constructor is through, and the Rooms
 * object must stay where it is.
 */
#include "app/rooms.h"

#include "modpacks/pack_import.h"

namespace {

// Holds no room, unlike the functions below: the game folder is all it needs.
FinishInterruptedWork finish_interrupted_work() {
    return [](const std::filesystem::path& game_dir, const OneAtATime::Turn&) {
        servers::StagingFolder::clear_left_behind(game_dir);
    };
}

} // namespace

// One room a line, in the order of the table.
// clang-format off
Rooms::Rooms(Foundation& base)
    : platform(base)
    , settings(base, platform, std::bind_front(&Rooms::apply_saved_settings, this))
    , profiles(base, platform, settings, profile_neighbours())
    , bridge(base)
    , versions(base, settings, profiles, loader_installer())
    , loaders(base, settings, profiles, versions)
    , accounts(base, profiles, social_neighbour())
    , social(base, settings, profiles, accounts)
    , cosmetics(base, settings, bridge, accounts)
    , store(base, bridge, accounts, social)
    , content(base, settings, profiles, import_modpack())
    , modpacks(base, profiles, content)
    , packs(base, settings, profiles, content)
    , sharing(base, settings, profiles, accounts, social, cosmetics)
    , integrations(base, settings, profiles, bridge, accounts, social)
    , launch(base, settings, profiles, bridge, versions, accounts, social, cosmetics, content, modpacks, packs,
             finish_interrupted_work())
    , downloads(base, profiles, versions, loaders, content, modpacks)
    , servers(base, profiles, bridge, accounts, social, content, launch, downloads)
{}
// clang-format on

void Rooms::apply_saved_settings(const LauncherSettings& saved) {
    // Settings are made before both rooms used here, so nothing may be saved while the constructor
    // runs.
    profiles.store.apply_settings_to_profiles(saved);
    integrations.discord.restart_discord_presence();
}

// Accounts, content and packs are themselves made from profiles, so profiles can't take references
// to them.
ProfileNeighbours Rooms::profile_neighbours() {
    ProfileNeighbours later;
    later.is_signed_in = [this](const std::string& account_uuid) {
        // The vault is read for each question, so a sign-in or sign-out shows at once. The pointer
        // leads into a temporary and is good only for this comparison.
        return find_stored_microsoft_account(accounts.vault.load_vault(), account_uuid) != nullptr;
    };

    // The new profile is stored already, and its first launch waits for the list as long as it takes.
    later.sync_mandatory_mods = [this](const Profile& profile, std::stop_token stop) {
        content.mandatory_mods.sync_mandatory_mods(profile, stop, std::chrono::seconds(5));
    };

    later.remove_profile_from_sync_packs = [this](const std::string& profile_id) {
        packs.store.remove_profile_from_sync_packs(profile_id);
    };
    return later;
}

// Versions need loaders to install, and loaders are made from versions; these functions close the
// circle.
LoaderInstaller Rooms::loader_installer() {
    LoaderInstaller later;
    later.is_installed = [this](const Profile& profile) {
        return loaders.installation.is_installed(profile);
    };
    later.install = [this](const Profile& profile, const JavaRuntimeInfo& java, std::stop_token stop) {
        loaders.installation.install(profile, java, stop);
    };
    return later;
}

content::ImportModpack Rooms::import_modpack() {
    return [this](const content::DownloadedModpack& modpack, std::stop_token stop) {
        // Before the two colons the name means the namespace, before the dot the room.
        modpacks::import_downloaded_modpack(modpacks.context, modpack, stop);
    };
}

// Accounts are made before social, which takes a reference to them. The caller's stop token is
// passed on, so stopping the caller's work reaches the connection too.
SocialNeighbour Rooms::social_neighbour() {
    SocialNeighbour later;
    later.disconnect = [this](std::stop_token stop) { social.connection.disconnect_social_session(stop); };
    later.sync_torvane_account_link = [this](const Account& active, std::stop_token stop) {
        social.link.sync_torvane_account_link(active, stop);
    };
    return later;
}
