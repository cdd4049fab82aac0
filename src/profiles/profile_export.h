// Carries a profile elsewhere: its settings and a choice of its files, in one archive.
#pragma once

#include "profiles/profiles.h"

struct ExportOptions {
    /// Exactly these files, by their paths in the game directory. Without it: mods, settings and "config",
    /// and the folders below.
    std::optional<std::vector<std::string>> selectedPaths = {};
    bool includeResourcepacks = false;
    bool includeShaderpacks = false;
    bool includeWorlds = false;
    bool includeScreenshots = false;
};

template <>
struct json::Describe<ExportOptions> {
    using R = ExportOptions;
    static constexpr Field fields[] = {
        field<&R::selectedPaths>().defaulted(),      field<&R::includeResourcepacks>().defaulted(),
        field<&R::includeShaderpacks>().defaulted(), field<&R::includeWorlds>().defaulted(),
        field<&R::includeScreenshots>().defaulted(),
    };
    static constexpr Info info{"ExportOptions", fields};
};

/// Replaces what is at `output` once the archive is whole. Secrets stay out, whatever is chosen.
void export_profile_archive(Profiles& profiles, const std::string& profile_id,
                            const std::filesystem::path& output, const ExportOptions& options,
                            std::stop_token stop = {});
