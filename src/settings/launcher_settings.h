// The user's launcher-wide settings, as settings.json and the page have them.
#pragma once

#include "core/json/records.h"

#include <cstdint>
#include <string>
#include <vector>

// Keeps all launcher-wide settings in one flat record, with one table that describes it for JSON.
// A record fresh from the reader isn't ready for use: loading then migrates it by its two version
// numbers, repairs the appearance values and fills in an empty game folder. The default tabs come
// from a function because the migration needs the same list as the initialiser.
std::vector<std::string> default_visible_tabs();

/// The initialisers are the values that a reader gives an absent key,
/// and the only place where defaults stand.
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
    // The order counts. Migration replaces the list only when it equals the old default exactly,
    // so tabs that a user chose stay.
    std::vector<std::string> visibleTabs = default_visible_tabs();
    // Because the initialiser has to mean "no such key", code that makes fresh settings must set 1
    // itself, or the next load would take them for an old file.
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
    // After normalizing, always "#" and six digits in lower case, without white space.
    std::string launcherAccentColor = "#a855f7";
    // Derived: normalizing sets it to false for "low" and to true for any other level, so a change
    // to it alone is lost. It is a source only in files with appearanceVersion 0, where false
    // turns the level to "low".
    bool advancedRenderingEnabled = true;   // follows launcherQualityLevel
    // Derived in the same way: false for "off" only. In old files, false turns the level to "off".
    bool interfaceAnimationsEnabled = true; // follows launcherAnimationLevel
    bool backgroundEffectsEnabled = true;
    // This default and those of the other named choices stand in for unknown names, so each must
    // itself be among the names that normalize_appearance allows.
    std::string launcherTheme = "dark";
    std::string launcherFont = "inter";
    std::string launcherCornerStyle = "soft";
    std::string launcherBorderStyle = "subtle";
    // Kept from 80 to 140.
    std::uint32_t launcherUiScale = 100;
    std::string launcherAnimationLevel = "standard";
    std::string launcherQualityLevel = "high";
    // "image", "video" and "preset" need a source and fall back to "default" without one; "solid"
    // gets a colour instead.
    std::string launcherBackgroundKind = "default";
    // What it means depends on the kind: for "solid" it is a colour like the accent colour, for
    // the others any text that isn't blank.
    std::string launcherBackgroundSource;
    // Kept at 40 or less.
    std::uint32_t launcherBackgroundBlur = 0;
    // Kept from 10 to 100, so the background can't vanish altogether.
    std::uint32_t launcherBackgroundOpacity = 100;
    std::uint32_t appearanceVersion = 0; // 0: written before the key existed
    bool analyticsEnabled = false;

    // Compares the version numbers and the derived switches too, so records from before and after
    // normalizing may differ though the user changed nothing.
    bool operator==(const LauncherSettings&) const = default;
};

template <>
struct json::Describe<LauncherSettings> {
    using R = LauncherSettings;
    // A new member needs an entry here as well; without one it takes part in the comparison but
    // not in the JSON.
    static constexpr Field fields[] = {
        field<&R::gameDir>(),
        field<&R::discordRpcEnabled>().defaulted(),
        field<&R::lanRelayAddr>().defaulted(),
        field<&R::autoUpdateEnabled>().defaulted(),
        field<&R::autoInstallEnabled>().defaulted(),
        field<&R::minimizeToTray>().defaulted(),
        field<&R::autostartEnabled>().defaulted(),
        field<&R::autostartInitialized>().defaulted(),
        field<&R::updateChannel>().defaulted(),
        field<&R::visibleTabs>().defaulted(),
        field<&R::navigationVersion>().defaulted(),
        field<&R::gameFullscreen>().defaulted(),
        field<&R::gameDisableNarrator>().defaulted(),
        field<&R::gameWindowWidth>().defaulted(),
        field<&R::gameWindowHeight>().defaulted(),
        field<&R::gameMemoryMb>().defaulted(),
        field<&R::gameJavaArgs>().defaulted(),
        field<&R::gameEnvironmentVariables>().defaulted(),
        field<&R::gamePreLaunchHook>().defaulted(),
        field<&R::gameWrapperHook>().defaulted(),
        field<&R::gamePostExitHook>().defaulted(),
        field<&R::maxConcurrentDownloads>().defaulted(),
        field<&R::maxConcurrentWrites>().defaulted(),
        field<&R::launcherAccentColor>().defaulted(),
        field<&R::advancedRenderingEnabled>().defaulted(),
        field<&R::interfaceAnimationsEnabled>().defaulted(),
        field<&R::backgroundEffectsEnabled>().defaulted(),
        field<&R::launcherTheme>().defaulted(),
        field<&R::launcherFont>().defaulted(),
        field<&R::launcherCornerStyle>().defaulted(),
        field<&R::launcherBorderStyle>().defaulted(),
        field<&R::launcherUiScale>().defaulted(),
        field<&R::launcherAnimationLevel>().defaulted(),
        field<&R::launcherQualityLevel>().defaulted(),
        field<&R::launcherBackgroundKind>().defaulted(),
        field<&R::launcherBackgroundSource>().defaulted(),
        field<&R::launcherBackgroundBlur>().defaulted(),
        field<&R::launcherBackgroundOpacity>().defaulted(),
        field<&R::appearanceVersion>().defaulted(),
        field<&R::analyticsEnabled>().defaulted(),
    };
    static constexpr Info info{"LauncherSettings", fields};
};
