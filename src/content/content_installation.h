// A file of a platform or of the maker's catalogue, from the page's wish to its place in a profile. How it
// gets there is the same for all of them (receiver.h).
#pragma once

#include "content/curseforge_files.h"
#include "content/modrinth.h"
#include "content/receiver.h"
#include "content/torvane_catalog.h"
#include "ownership/content_index.h"
#include "profiles/room.h"

namespace content {

/// A file that has turned out to be a modpack. It is still to become a profile.
struct DownloadedModpack {
    std::filesystem::path archive; // in "imports"
    std::string source;            // "modrinth", "curseforge"
    std::string projectId;
    std::string versionId; // on CurseForge the file's id
    std::string versionDate;
};
using ImportModpack = std::function<void(const DownloadedModpack&, std::stop_token)>;

/// Where a download of the queue is to go. What its project says of its type holds over this one.
struct WantedPlace {
    std::optional<std::string> profile_id;
    std::string content_type;
};

class ContentInstallation {
public:
    ContentInstallation(Foundation& base, ProfilesRoom& profiles, ContentLookup& lookup,
                        const Modrinth& modrinth, const CurseForge& curseforge,
                        const CurseForgeFiles& curseforge_files, const TorvaneCatalog& catalog,
                        ImportModpack import_modpack);

    /// Into "mods", whatever it is, in the place of its project's other version.
    ProfileContentItem download_modrinth_mod(const std::string& version_id, const std::string& profile_id,
                                             std::stop_token stop);
    ProfileContentItem download_curseforge_mod(std::uint64_t file_id, const std::string& profile_id,
                                               std::stop_token stop);

    /// The same into the folder of its type. A modpack is only fetched.
    std::optional<DownloadedModpack> run_modrinth_file_job(const std::string& version_id,
                                                           const WantedPlace& place, std::stop_token stop);
    std::optional<DownloadedModpack> run_curseforge_file_job(std::uint64_t file_id, const WantedPlace& place,
                                                             std::stop_token stop);

    /// Puts another version of its project in the place of an installed file. Gives the new file's name.
    std::string update_installed_content(const std::string& profile_id, const std::string& filename,
                                         const std::string& version_id, std::stop_token stop);

    /// It never replaces a different file of the same name.
    void install_torvane_content(const std::string& project_id, const std::string& release_id,
                                 const std::string& type, const std::string& profile_id,
                                 std::stop_token stop);

    /// Fetches a damaged file in "mods" once more under its name, if the index knows its project, its
    /// platform still has it and no other version of it lies there. False when not. For whoever has the
    /// directory's turn.
    bool fetch_mod_again(const Profiles::AtWork& work, const std::string& filename,
                         std::stop_token stop) const;

private:
    Offer offer_of(const ModrinthVersion& version) const;
    Offer offer_of(const CurseForgeFile& file) const;
    Offer described_offer_of(const ModrinthVersion& version, const std::string& type,
                             std::stop_token stop) const;
    Offer curseforge_update(const ProfileContentItem& old, const std::string& file_id,
                            std::stop_token stop) const;
    Offer modrinth_update(const ProfileContentItem& old, const std::string& version_id,
                          std::stop_token stop) const;
    std::optional<Offer> offer_named(const ContentIndexEntry& entry, const GameFilter& game,
                                     std::stop_token stop) const;

    std::optional<DownloadedModpack> run_file_job(const Offer& offer, const WantedPlace& place,
                                                  std::stop_token stop);
    DownloadedModpack download_modpack(const Offer& offer, std::stop_token stop);
    ProfileContentItem download_into_mods(const Offer& offer, const Receiver& into, std::stop_token stop);
    Receiver receiver(const std::string& profile_id) const;
    Placed install(Offer offer, const Receiver& into, std::stop_token stop,
                   const Receiver::Check& check = {}) const;

    Foundation& base_;
    ProfilesRoom& profiles_;
    ContentLookup& lookup_;
    const Modrinth& modrinth_;
    const CurseForge& curseforge_;
    const CurseForgeFiles& curseforge_files_;
    const TorvaneCatalog& catalog_;
    const ImportModpack import_modpack_;
};

} // namespace content
