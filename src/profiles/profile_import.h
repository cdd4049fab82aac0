// Looks into the archive of a profile from elsewhere, and makes a new profile of it.
#pragma once

#include "profiles/profiles.h"

/// What the user sees before anything is written.
struct ProfileImportPreview {
    std::string name;
    std::string version;
    std::string loader; // as the archive has it
    std::optional<std::string> loaderVersion;
    std::uint32_t minRamMb = 0;
    std::uint32_t maxRamMb = 0;
    std::string jvmArgs;
    std::optional<std::uint32_t> javaVersion;
    bool useCustomWindowSettings = false;
    bool gameFullscreen = false;
    std::uint32_t gameWindowWidth = 0;
    std::uint32_t gameWindowHeight = 0;
    bool useCustomEnvironmentVariables = false;
    bool useCustomHooks = false;
    std::optional<std::string> exportedAt;
    std::uint32_t modCount = 0;
    bool hasConfig = false;
    std::uint32_t resourcepackCount = 0;
    std::uint32_t shaderpackCount = 0;
    std::vector<std::string> worldNames;
    std::uint32_t screenshotCount = 0;
    std::uint64_t totalSizeBytes = 0; // unpacked
    bool checksumOk = false;
    std::vector<std::string> checksumMismatches;
    // Whoever made the archive chose what these run on the user's machine.
    bool useCustomMemorySettings = false;
    bool useCustomJavaArgs = false;
    std::string gameEnvironmentVariables;
    std::string gamePreLaunchHook;
    std::string gameWrapperHook;
    std::string gamePostExitHook;
};

template <>
struct json::Describe<ProfileImportPreview> {
    using R = ProfileImportPreview;
    static constexpr Field fields[] = {
        field<&R::name>(),
        field<&R::version>(),
        field<&R::loader>(),
        field<&R::loaderVersion>(),
        field<&R::minRamMb>(),
        field<&R::maxRamMb>(),
        field<&R::jvmArgs>(),
        field<&R::javaVersion>(),
        field<&R::useCustomWindowSettings>(),
        field<&R::gameFullscreen>(),
        field<&R::gameWindowWidth>(),
        field<&R::gameWindowHeight>(),
        field<&R::useCustomEnvironmentVariables>(),
        field<&R::useCustomHooks>(),
        field<&R::exportedAt>(),
        field<&R::modCount>(),
        field<&R::hasConfig>(),
        field<&R::resourcepackCount>(),
        field<&R::shaderpackCount>(),
        field<&R::worldNames>(),
        field<&R::screenshotCount>(),
        field<&R::totalSizeBytes>(),
        field<&R::checksumOk>(),
        field<&R::checksumMismatches>(),
        field<&R::useCustomMemorySettings>(),
        field<&R::useCustomJavaArgs>(),
        field<&R::gameEnvironmentVariables>(),
        field<&R::gamePreLaunchHook>(),
        field<&R::gameWrapperHook>(),
        field<&R::gamePostExitHook>(),
    };
    static constexpr Info info{"ProfileImportPreview", fields};
};

ProfileImportPreview preview_profile_archive(const std::filesystem::path& archive, std::stop_token stop = {});

/// Gives the new profile, named as wanted or as the archive says. Files that can't have a place in a game
/// directory are left out and named in the log. So are the archive's hooks, variables and Java arguments,
/// unless the user has seen them in the preview and keeps them.
Profile import_profile_archive(Profiles& profiles, DiagnosticLog& log, const std::filesystem::path& archive,
                               const std::optional<std::string>& name, bool keeps_commands = false,
                               std::stop_token stop = {});
