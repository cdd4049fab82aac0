// The user's launcher-wide settings, as settings.json and the page have them.
#pragma once

#include "core/json/records.h"

#include <cstdint>
#include <string>
#include <vector>

std::vector<std::string> default_visible_tabs();

/// The initialisers are the values that a reader gives an absent key, and the only place where defaults
/// stand.
struct LauncherSettings {
    std::string gameDir; // empty: the folder "minecraft" of the data directory
    bool discordRpcEnabled = true;
    std::string lanRelayAddr;
    bool autoUpdateEnabled = true;
    bool autoInstallEnabled = false;
    bool minimizeToTray = true;
    bool autostartEnabled = true;
    bool autostartInitialized = false;
    std::string updateChannel = "latest";
    std::vector<std::string> visibleTabs = default_visible_tabs();
    std::uint32_t navigationVersion = 0; // 0: written before the key existed
    bool gameFullscreen = false;
    bool gameDisableNarrator = true;
    std::uint32_t gameWindowWidth = 854;
    std::uint32_t gameWindowHeight = 480;
    std::uint32_t gameMemoryMb = 4096;
    std::string gameJavaArgs;
    std::string gameEnvironmentVariables; // one per line
    std::string gamePreLaunchHook;
    std::string gameWrapperHook;
    std::string gamePostExitHook;
    std::uint32_t maxConcurrentDownloads = 10;
    std::uint32_t maxConcurrentWrites = 10;
    std::string launcherAccentColor = "#a855f7";
    bool advancedRenderingEnabled = true;   // follows launcherQualityLevel
    bool interfaceAnimationsEnabled = true; // follows launcherAnimationLevel
    bool backgroundEffectsEnabled = true;
    std::string launcherTheme = "dark";
    std::string launcherFont = "inter";
    std::string launcherCornerStyle = "soft";
    std::string launcherBorderStyle = "subtle";
    std::uint32_t launcherUiScale = 100;
    std::string launcherAnimationLevel = "standard";
    std::string launcherQualityLevel = "high";
    std::string launcherBackgroundKind = "default";
    std::string launcherBackgroundSource;
    std::uint32_t launcherBackgroundBlur = 0;
    std::uint32_t launcherBackgroundOpacity = 100;
    std::uint32_t appearanceVersion = 0; // 0: written before the key existed
    bool analyticsEnabled = false;

    bool operator==(const LauncherSettings&) const = default;
};

template <>
struct json::Describe<LauncherSettings> {
    using R = LauncherSettings;
    static constexpr Field fields[] = {
        field<&R::gameDir>("gameDir"),
        field<&R::discordRpcEnabled>("discordRpcEnabled").defaulted(),
        field<&R::lanRelayAddr>("lanRelayAddr").defaulted(),
        field<&R::autoUpdateEnabled>("autoUpdateEnabled").defaulted(),
        field<&R::autoInstallEnabled>("autoInstallEnabled").defaulted(),
        field<&R::minimizeToTray>("minimizeToTray").defaulted(),
        field<&R::autostartEnabled>("autostartEnabled").defaulted(),
        field<&R::autostartInitialized>("autostartInitialized").defaulted(),
        field<&R::updateChannel>("updateChannel").defaulted(),
        field<&R::visibleTabs>("visibleTabs").defaulted(),
        field<&R::navigationVersion>("navigationVersion").defaulted(),
        field<&R::gameFullscreen>("gameFullscreen").defaulted(),
        field<&R::gameDisableNarrator>("gameDisableNarrator").defaulted(),
        field<&R::gameWindowWidth>("gameWindowWidth").defaulted(),
        field<&R::gameWindowHeight>("gameWindowHeight").defaulted(),
        field<&R::gameMemoryMb>("gameMemoryMb").defaulted(),
        field<&R::gameJavaArgs>("gameJavaArgs").defaulted(),
        field<&R::gameEnvironmentVariables>("gameEnvironmentVariables").defaulted(),
        field<&R::gamePreLaunchHook>("gamePreLaunchHook").defaulted(),
        field<&R::gameWrapperHook>("gameWrapperHook").defaulted(),
        field<&R::gamePostExitHook>("gamePostExitHook").defaulted(),
        field<&R::maxConcurrentDownloads>("maxConcurrentDownloads").defaulted(),
        field<&R::maxConcurrentWrites>("maxConcurrentWrites").defaulted(),
        field<&R::launcherAccentColor>("launcherAccentColor").defaulted(),
        field<&R::advancedRenderingEnabled>("advancedRenderingEnabled").defaulted(),
        field<&R::interfaceAnimationsEnabled>("interfaceAnimationsEnabled").defaulted(),
        field<&R::backgroundEffectsEnabled>("backgroundEffectsEnabled").defaulted(),
        field<&R::launcherTheme>("launcherTheme").defaulted(),
        field<&R::launcherFont>("launcherFont").defaulted(),
        field<&R::launcherCornerStyle>("launcherCornerStyle").defaulted(),
        field<&R::launcherBorderStyle>("launcherBorderStyle").defaulted(),
        field<&R::launcherUiScale>("launcherUiScale").defaulted(),
        field<&R::launcherAnimationLevel>("launcherAnimationLevel").defaulted(),
        field<&R::launcherQualityLevel>("launcherQualityLevel").defaulted(),
        field<&R::launcherBackgroundKind>("launcherBackgroundKind").defaulted(),
        field<&R::launcherBackgroundSource>("launcherBackgroundSource").defaulted(),
        field<&R::launcherBackgroundBlur>("launcherBackgroundBlur").defaulted(),
        field<&R::launcherBackgroundOpacity>("launcherBackgroundOpacity").defaulted(),
        field<&R::appearanceVersion>("appearanceVersion").defaulted(),
        field<&R::analyticsEnabled>("analyticsEnabled").defaulted(),
    };
    static constexpr Info info{"LauncherSettings", fields};
};
