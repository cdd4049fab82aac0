// The archive of a Modrinth or CurseForge modpack becomes a new profile. The profile stays whatever goes
// wrong after it was made.
#pragma once

#include "modpacks/install_records.h"
#include "modpacks/installation.h"

namespace content {
struct DownloadedModpack;
}

namespace modpacks {

struct ImportWish {
    std::filesystem::path archive;
    std::optional<std::string> profile_name = {}; // none: the pack's
    QueuedJob job = {};
    const content::DownloadedModpack* origin = nullptr; // of one from its platform
};

/// Throws when one of the listed files fails, after all others have come.
ModpackImportResult import_mrpack_file(const Context& context, const ImportWish& wish, std::stop_token stop);
/// The result names what failed, and what the player has to fetch by hand.
ModpackImportResult import_curseforge_zip(const Context& context, const ImportWish& wish,
                                          std::stop_token stop);

/// Either of them, for a pack that was just fetched from its platform.
/// The profile records that, for its updates.
ModpackImportResult import_downloaded_modpack(const Context& context,
                                              const content::DownloadedModpack& modpack, std::stop_token stop,
                                              const QueuedJob& job = {});

} // namespace modpacks
