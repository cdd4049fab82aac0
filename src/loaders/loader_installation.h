// Puts mod loaders into the folder that all games share. Of Fabric and Quilt their services have a record
// that can be started; Forge and NeoForge come as a Java program that makes one, and with it a changed game.
#pragma once

#include "core/environment.h"
#include "core/http/web.h"
#include "core/tasks/one_at_a_time.h"
#include "profiles/profile.h"
#include "settings/settings.h"
#include "versions/game_downloads.h"
#include "versions/java_runtimes.h"

#include <chrono>
#include <filesystem>
#include <stop_token>
#include <string>

class LoaderInstallation {
public:
    LoaderInstallation(const Settings& settings, GameDownloads& downloads, JavaRuntimes& java, http::Web& web,
                       const Environment& environment,
                       std::chrono::milliseconds installer_time = std::chrono::minutes(5));

    /// Whether the record of the profile's version is there, from an installation that came to its end.
    bool is_installed(const Profile& profile) const;

    /// Installs the loader version that the profile names, and gives the name of its folder in "versions".
    /// What is there stays, but an installer runs again: it puts right what was damaged.
    std::string install(const Profile& profile, const JavaRuntimeInfo& java, std::stop_token stop);

private:
    void install_from_service(const Profile& profile, std::stop_token stop);
    void run_installer(const Profile& profile, const JavaRuntimeInfo& java, std::stop_token stop);
    std::filesystem::path record_of(const Profile& profile) const;
    GameFile installer_of(const Profile& profile) const;

    const Settings& settings_;
    GameDownloads& downloads_;
    JavaRuntimes& java_;
    http::Web& web_;
    const Environment& environment_;
    const std::chrono::milliseconds installer_time_;
    OneAtATime installations_;
};
