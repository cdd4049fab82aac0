#include "app/launcher.h"

#include "accounts/account_commands.h"
#include "core/files/files.h"
#include "downloads/download_commands.h"
#include "launch/game_dir_files.h"
#include "launch/launch_commands.h"
#include "loaders/loader_commands.h"
#include "platform/desktop_commands.h"
#include "profiles/profile_commands.h"
#include "settings/settings_commands.h"
#include "social/connection_commands.h"
#include "versions/version_commands.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

DataDirectoryLock::DataDirectoryLock(const std::filesystem::path& data_dir) {
    std::error_code ignored;
    std::filesystem::create_directories(data_dir, ignored);
    descriptor_ = open((data_dir / "launcher.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
    // A disk that is full or can't be written is no reason not to start.
    if (descriptor_ < 0) return;
    if (flock(descriptor_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return;
    close(descriptor_);
    throw Error("Der Launcher läuft bereits mit diesem Datenordner: " + data_dir.string());
}

DataDirectoryLock::~DataDirectoryLock() {
    if (descriptor_ >= 0) close(descriptor_);
}

Launcher::Launcher(Environment environment, std::filesystem::path program)
    : environment_(std::move(environment)), folders_(UserFolders::of(environment_)),
      lock_(folders_.launcher_data_dir()), log_(folders_.launcher_data_dir(), clock_),
      web_(environment_, clock_, log_, folders_.launcher_cache_dir() / "network-backoff.json"),
      settings_(folders_.launcher_data_dir(), environment_, clock_, log_), autostart_(folders_, program),
      desktop_(environment_),
      profiles_(folders_, settings_, clock_, log_,
                {.is_running =
                     [this](const std::string& profile_id) {
                         return running_games_.is_running_or_starting(profile_id);
                     },
                 .is_signed_in =
                     [this](const std::string& account_uuid) {
                         return find_stored_microsoft_account(vault_.load_vault(), account_uuid) != nullptr;
                     }}),
      vault_(folders_), consents_(folders_.launcher_data_dir(), clock_),
      microsoft_sessions_(vault_, account_generation_, profiles_, web_, tasks_, events_, clock_, log_),
      microsoft_sign_in_(vault_, account_generation_, web_, sign_in_window(environment_, program), tasks_,
                         events_, clock_, log_),
      minecraft_identity_(web_, account_generation_, clock_),
      torvane_sign_in_(vault_, consents_, web_, environment_), game_downloads_(web_),
      versions_(folders_.launcher_data_dir(), clock_, web_, game_downloads_),
      java_(folders_.launcher_data_dir(), environment_, web_, events_),
      loaders_(settings_, game_downloads_, web_, environment_),
      preparation_(settings_, profiles_, versions_, java_, game_downloads_, events_,
                   {.is_installed = [this](const Profile& profile) { return loaders_.is_installed(profile); },
                    .install = [this](const Profile& profile, const std::string& java,
                                      std::stop_token stop) { loaders_.install(profile, java, stop); }}),
      social_session_(profiles_),
      session_renewal_(social_session_, vault_, account_generation_, web_, tasks_, environment_, log_),
      social_api_(social_session_, session_renewal_, web_, clock_),
      social_connection_(social_session_, session_renewal_, social_api_, vault_),
      account_link_(social_connection_, social_api_, social_session_, microsoft_sessions_, vault_,
                    account_generation_, web_, tasks_, clock_),
      activity_heartbeat_(social_connection_, social_api_, social_session_, session_renewal_, tasks_, clock_),
      game_watch_(running_games_, profiles_, social_connection_, activity_heartbeat_, events_, tasks_, clock_,
                  environment_),
      game_launch_(settings_, profiles_, running_games_, preparation_, game_watch_, events_, clock_,
                   environment_),
      launch_preparation_(profiles_, vault_, microsoft_sessions_, minecraft_identity_, social_connection_,
                          social_session_, game_launch_, tasks_, events_),
      download_jobs_(profiles_, running_games_, preparation_, java_, loaders_, clock_),
      downloads_(folders_.launcher_data_dir(), clock_, log_, events_, tasks_,
                 [this](const DownloadTask& task, const DownloadQueue::Tell& tell, std::stop_token stop) {
                     return download_jobs_.run(task, tell, stop);
                 }) {
    add_settings_commands(commands_, settings_, autostart_, [this](const LauncherSettings& saved) {
        profiles_.apply_settings_to_profiles(saved);
    });
    add_desktop_commands(commands_, desktop_, folders_);
    add_profile_commands(commands_, profiles_);
    add_profile_file_commands(commands_, profiles_, web_);
    add_profile_transfer_commands(commands_, profiles_, log_);
    add_recording_commands(commands_, profiles_, desktop_);
    add_account_commands(
        commands_, vault_, account_generation_, microsoft_sign_in_, consents_, profiles_, log_,
        {.disconnect = [this](std::stop_token stop) { social_connection_.disconnect_social_session(stop); },
         .sync_torvane_account_link =
             [this](const Account& active, std::stop_token stop) {
                 account_link_.sync_torvane_account_link(active, stop);
             }});
    add_connection_commands(commands_, torvane_sign_in_, social_session_, social_connection_, account_link_,
                            vault_, account_generation_);
    add_version_commands(
        commands_, versions_, java_, profiles_, preparation_,
        [this](const std::string& profile_id) { return running_games_.begin_profile_launch(profile_id); });
    add_loader_commands(commands_, web_, profiles_, preparation_, java_, loaders_);
    add_launch_commands(commands_, launch_preparation_, running_games_, profiles_);
    add_download_commands(commands_, downloads_, download_jobs_);

    remove_left_temporary_files(folders_.launcher_data_dir());
    remove_left_argument_files(profiles_);
    microsoft_sessions_.keep_microsoft_session_fresh();
    tasks_.repeat(std::chrono::minutes(1), std::chrono::minutes(1),
                  [this](std::stop_token) { vault_.write_kept_changes(); });
}

Launcher::~Launcher() { tasks_.stop(); }
