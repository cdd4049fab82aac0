// What a profile's archive says about itself, in its entry "profile.json".
#pragma once

#include "profiles/folder_archive.h"
#include "profiles/profile.h"

struct ExportContents {
    bool resourcepacks = false;
    bool shaderpacks = false;
    bool worlds = false;
    bool screenshots = false;
};

template <>
struct json::Describe<ExportContents> {
    using R = ExportContents;
    static constexpr Field fields[] = {
        field<&R::resourcepacks>().defaulted(),
        field<&R::shaderpacks>().defaulted(),
        field<&R::worlds>().defaulted(),
        field<&R::screenshots>().defaulted(),
    };
    static constexpr Info info{"ExportContents", fields};
};

/// Most of it are the members of the profile that have the same names.
struct ExportManifest {
    static constexpr std::string_view entry_name = "profile.json";
    static constexpr std::string_view current_format = "torvane-pack-v3";
    static constexpr std::string_view known_formats = "torvane-pack"; // what a readable one begins with

    std::string format;
    std::string name;
    std::string version;
    std::string loader;
    std::optional<std::string> loaderVersion;
    std::uint32_t minRamMb = 0;
    std::uint32_t maxRamMb = 0;
    bool useCustomMemorySettings = false;
    bool useCustomJavaArgs = false;
    std::string jvmArgs;
    std::optional<std::uint32_t> javaVersion;
    bool useCustomWindowSettings = false;
    bool gameFullscreen = false;
    std::uint32_t gameWindowWidth = 854;
    std::uint32_t gameWindowHeight = 480;
    bool useCustomEnvironmentVariables = false;
    std::string gameEnvironmentVariables;
    bool useCustomHooks = false;
    std::string gamePreLaunchHook;
    std::string gameWrapperHook;
    std::string gamePostExitHook;
    std::optional<std::string> exportedAt; // Unix seconds
    std::optional<std::string> icon;       // see profile_icon_text
    ExportContents contents;
    Checksums checksums; // of all other entries
};

template <>
struct json::Describe<ExportManifest> {
    using R = ExportManifest;
    static constexpr Field fields[] = {
        field<&R::format>(),
        field<&R::name>(),
        field<&R::version>(),
        field<&R::loader>(),
        field<&R::loaderVersion>(),
        field<&R::minRamMb>(),
        field<&R::maxRamMb>(),
        field<&R::useCustomMemorySettings>().defaulted(),
        field<&R::useCustomJavaArgs>().defaulted(),
        field<&R::jvmArgs>(),
        field<&R::javaVersion>().left_out_when_empty(),
        field<&R::useCustomWindowSettings>().defaulted(),
        field<&R::gameFullscreen>().defaulted(),
        field<&R::gameWindowWidth>().defaulted(),
        field<&R::gameWindowHeight>().defaulted(),
        field<&R::useCustomEnvironmentVariables>().defaulted(),
        field<&R::gameEnvironmentVariables>().defaulted(),
        field<&R::useCustomHooks>().defaulted(),
        field<&R::gamePreLaunchHook>().defaulted(),
        field<&R::gameWrapperHook>().defaulted(),
        field<&R::gamePostExitHook>().defaulted(),
        field<&R::exportedAt>().left_out_when_empty(),
        field<&R::icon>(),
        field<&R::contents>().defaulted(),
        field<&R::checksums>().defaulted(),
    };
    static constexpr Info info{"ExportManifest", fields};
};

/// "diamond", or "custom:" and the picture. What no icon is called gives the first one.
std::string profile_icon_text(const ProfileIcon& icon);
ProfileIcon parse_profile_icon_text(std::string_view text);

template <class Holder>
void clear_hooks(Holder& holder) {
    holder.gamePreLaunchHook.clear();
    holder.gameWrapperHook.clear();
    holder.gamePostExitHook.clear();
}

/// What a game is started with, but for the loader, which a manifest has as text: of a profile into its
/// manifest, and of a manifest into its preview or a new profile.
template <class From, class To>
void copy_game_settings(const From& from, To& to) {
    to.name = from.name;
    to.version = from.version;
    to.loaderVersion = from.loaderVersion;
    to.minRamMb = from.minRamMb;
    to.maxRamMb = from.maxRamMb;
    to.useCustomMemorySettings = from.useCustomMemorySettings;
    to.useCustomJavaArgs = from.useCustomJavaArgs;
    to.jvmArgs = from.jvmArgs;
    to.javaVersion = from.javaVersion;
    to.useCustomWindowSettings = from.useCustomWindowSettings;
    to.gameFullscreen = from.gameFullscreen;
    to.gameWindowWidth = from.gameWindowWidth;
    to.gameWindowHeight = from.gameWindowHeight;
    to.useCustomEnvironmentVariables = from.useCustomEnvironmentVariables;
    to.gameEnvironmentVariables = from.gameEnvironmentVariables;
    to.useCustomHooks = from.useCustomHooks;
    to.gamePreLaunchHook = from.gamePreLaunchHook;
    to.gameWrapperHook = from.gameWrapperHook;
    to.gamePostExitHook = from.gamePostExitHook;
}
