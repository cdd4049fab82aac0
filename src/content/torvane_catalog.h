// The client of what the maker publishes: its modpacks, its catalogue of resource packs and shader packs, and
// the mods that every profile must have. Lookups wait for their turn at the request guard.
// The records are in torvane_records.h.
#pragma once

#include "content/platform_access.h"

namespace content {

struct MandatoryModEntry;
struct TorvaneCatalogContent;
struct TorvaneModpack;
struct TorvaneModpackDetail;

/// For the questions that a launch has to wait for.
inline constexpr std::chrono::seconds time_limit_before_launch{45};

/// The maker's site has answered, and has no such modpack, or no longer.
class UnknownModpack : public Error {
public:
    using Error::Error;
};

class TorvaneCatalog {
public:
    TorvaneCatalog(const PlatformAccess& access, DiagnosticLog& log) : access_(access), log_(log) {}

    /// The newest release of each project, the newest first; without a game version, for all of them.
    std::vector<TorvaneCatalogContent> fetch_torvane_catalog_content(const std::string& content_type,
                                                                     const std::string& game_version,
                                                                     std::stop_token stop) const;
    /// That release among these. Throws when it isn't, or when its name, digest or address can't be trusted.
    static TorvaneCatalogContent checked_release(const std::vector<TorvaneCatalogContent>& catalog,
                                                 const std::string& project_id,
                                                 const std::string& release_id);
    /// A checked release's file, with three attempts: of the published SHA-256, and a ZIP archive.
    /// The caller keeps it.
    http::ReceivedFile download_release(const TorvaneCatalogContent& release,
                                        const std::filesystem::path& target, std::stop_token stop) const;

    /// What can be read of the list. What goes wrong is only told to the diagnostic log.
    std::vector<TorvaneModpack> fetch_torvane_modpack_list(const std::string& game,
                                                           std::stop_token stop) const;
    TorvaneModpackDetail
    fetch_torvane_modpack_detail(const std::string& id, std::stop_token stop,
                                 std::chrono::seconds time_limit = std::chrono::seconds(240)) const;
    /// Where a modpack's files can be had as one archive.
    static std::string modpack_archive_url(const std::string& id);

    /// Nothing when the list can't be had or read.
    std::optional<std::vector<MandatoryModEntry>>
    fetch_mandatory_mods_list(const GameFilter& game, std::stop_token stop,
                              std::chrono::seconds time_limit = std::chrono::seconds(300)) const;

private:
    const PlatformAccess& access_;
    DiagnosticLog& log_;
};

} // namespace content
