// What is told of a modpack's installation, while it runs and when it has ended.
#pragma once

#include "content/manual_download.h"
#include "core/json/records.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace modpacks {

/// The payload of "torvane-modpack-install-progress" and "modpack-import-progress".
struct TorvaneInstallProgress {
    std::uint32_t total = 0; // files or mods
    std::uint32_t current = 0;
    std::string currentFile; // or a line for the user
    std::string phase;
    bool done = false;
    std::optional<std::string> profileId;
    std::optional<std::string> error;
};

/// A profile that a modpack was put into, and what is missing there.
struct InstalledModpack {
    std::string profileId;
    std::string profileName;
    std::vector<content::CurseForgeManualDownload> manualDownloads;
    std::vector<std::string> failedFiles;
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
