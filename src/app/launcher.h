// The one place where all parts are made and joined, in order.
#pragma once

#include "accounts/account_generation.h"
#include "accounts/consent_ledger.h"
#include "accounts/microsoft_sessions.h"
#include "accounts/microsoft_sign_in.h"
#include "accounts/minecraft_identity.h"
#include "accounts/torvane_sign_in.h"
#include "accounts/vault.h"
#include "core/clock.h"
#include "core/commands.h"
#include "core/diagnostic_log.h"
#include "core/environment.h"
#include "core/events.h"
#include "core/http/web.h"
#include "core/tasks/tasks.h"
#include "downloads/download_jobs.h"
#include "launch/launch_preparation.h"
#include "loaders/loader_installation.h"
#include "platform/autostart.h"
#include "platform/desktop.h"
#include "platform/user_folders.h"
#include "profiles/profiles.h"
#include "profiles/running_games.h"
#include "settings/settings.h"
#include "social/account_link.h"
#include "social/playing_activity.h"
#include "social/session_renewal.h"
#include "social/social_api.h"
#include "social/social_connection.h"
#include "social/social_session.h"
#include "versions/game_preparation.h"

#include <filesystem>

/// One launcher at a time uses a data directory.
class DataDirectoryLock {
public:
    /// Throws Error when another launcher has it.
    explicit DataDirectoryLock(const std::filesystem::path& data_dir);
    DataDirectoryLock(const DataDirectoryLock&) = delete;
    ~DataDirectoryLock();

private:
    int descriptor_ = -1;
};

class Launcher {
public:
    /// `program` is what the user's session is to start.
    explicit Launcher(Environment environment, std::filesystem::path program = "torvane-launcher");
    /// Stops all tasks and waits for them before the rooms go.
    ~Launcher();

    const Commands& commands() const { return commands_; }
    Events& events() { return events_; }
    Tasks& tasks() { return tasks_; }
    Clock& clock() { return clock_; }
    http::Web& web() { return web_; }

    /// Goes on with the downloads that were unfinished when the last launcher ended. One that answers a
    /// single call leaves them alone.
    void resume_downloads() { downloads_.start(); }

    /// Until everything has ended that commands have begun: downloads and games.
    void wait_for_work(std::stop_token stop = {}) {
        downloads_.wait_for_all(stop);
        game_watch_.wait_for_all(stop);
    }

private:
    const Environment environment_;
    const UserFolders folders_;
    const DataDirectoryLock lock_;
    Clock clock_;
    DiagnosticLog log_;
    Events events_;
    http::Web web_;

    Settings settings_;
    Autostart autostart_;
    Desktop desktop_;
    RunningGames running_games_;
    Profiles profiles_;
    Vault vault_;
    AccountGeneration account_generation_;
    ConsentLedger consents_;
    MicrosoftSessions microsoft_sessions_;
    MicrosoftSignIn microsoft_sign_in_;
    MinecraftIdentity minecraft_identity_;
    TorvaneSignIn torvane_sign_in_;
    GameDownloads game_downloads_;
    VersionList versions_;
    JavaRuntimes java_;
    LoaderInstallation loaders_;
    GamePreparation preparation_;
    SocialSession social_session_;
    SessionRenewal session_renewal_;
    SocialApi social_api_;
    SocialConnection social_connection_;
    AccountLink account_link_;
    ActivityHeartbeat activity_heartbeat_;
    GameWatch game_watch_;
    GameLaunch game_launch_;
    LaunchPreparation launch_preparation_;
    DownloadJobs download_jobs_;
    DownloadQueue downloads_;

    Commands commands_;
    Tasks tasks_;
};
