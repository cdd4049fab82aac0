// What is told of a modpack's installation, while it runs and when it has ended.
#pragma once

#include "content/manual_download.h"
#include "core/events.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace modpacks {

struct TorvaneInstallProgress {
    std::uint32_t total = 0; // files or mods
    std::uint32_t current = 0;
    std::string currentFile; // or a line for the user
    std::string phase;
    bool done = false;
    std::optional<std::string> profileId;
    std::optional<std::string> error;
};
inline constexpr EventOf<TorvaneInstallProgress> install_event{"torvane-modpack-install-progress"};
inline constexpr EventOf<TorvaneInstallProgress> import_event{"modpack-import-progress"};

/// A profile that a modpack was put into, and what is missing there.
struct InstalledModpack {
    std::string profileId;
    std::string profileName;
    std::vector<content::CurseForgeManualDownload> manualDownloads;
    std::vector<std::string> failedFiles;
};

/// The answer to an installation, repair or update.
struct ModpackInstallResult {
    std::string profileId;
    std::string profileName;
    std::uint32_t modsInstalled = 0; // files of any kind that a first installation put in place
    std::uint32_t modsRepaired = 0;  // the same of a repair or update
    std::uint32_t customFilesPreserved = 0;
    std::vector<std::string> failedFiles;
};

struct ModpackImportResult {
    std::string profileId;
    std::string profileName;
    std::uint32_t modsInstalled = 0;
    std::uint32_t overridesCopied = 0;
    std::vector<content::CurseForgeManualDownload> manualDownloads;
    std::vector<std::string> failedFiles;
};

struct ModpackUpdateStatus {
    std::string profileId;
    std::string source; // "torvane", "modrinth", "curseforge"
    std::string packName;
    std::optional<std::string> currentVersion;
    std::optional<std::string> latestVersion;
    bool updateAvailable = false;
};

} // namespace modpacks

template <>
struct json::Describe<modpacks::TorvaneInstallProgress> {
    using R = modpacks::TorvaneInstallProgress;
    static constexpr Field fields[] = {
        field<&R::total>(), field<&R::current>(),   field<&R::currentFile>(), field<&R::phase>().defaulted(),
        field<&R::done>(),  field<&R::profileId>(), field<&R::error>(),
    };
    static constexpr Info info{"TorvaneInstallProgress", fields};
};

template <>
struct json::Describe<modpacks::ModpackInstallResult> {
    using R = modpacks::ModpackInstallResult;
    static constexpr Field fields[] = {
        field<&R::profileId>(),    field<&R::profileName>(),          field<&R::modsInstalled>(),
        field<&R::modsRepaired>(), field<&R::customFilesPreserved>(), field<&R::failedFiles>()};
    static constexpr Info info{"ModpackInstallResult", fields};
};

template <>
struct json::Describe<modpacks::ModpackImportResult> {
    using R = modpacks::ModpackImportResult;
    static constexpr Field fields[] = {field<&R::profileId>(),       field<&R::profileName>(),
                                       field<&R::modsInstalled>(),   field<&R::overridesCopied>(),
                                       field<&R::manualDownloads>(), field<&R::failedFiles>()};
    static constexpr Info info{"ModpackImportResult", fields};
};

template <>
struct json::Describe<modpacks::ModpackUpdateStatus> {
    using R = modpacks::ModpackUpdateStatus;
    static constexpr Field fields[] = {field<&R::profileId>(),     field<&R::source>(),
                                       field<&R::packName>(),      field<&R::currentVersion>(),
                                       field<&R::latestVersion>(), field<&R::updateAvailable>()};
    static constexpr Info info{"ModpackUpdateStatus", fields};
};
