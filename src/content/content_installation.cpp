#include "content/content_installation.h"

#include "content/curseforge_records.h"
#include "content/file_checks.h"
#include "content/index_entries.h"
#include "content/installed_content.h"
#include "content/modrinth_records.h"
#include "content/torvane_records.h"
#include "core/files/folders.h"
#include "core/files/names.h"
#include "core/text/text.h"

#include <unistd.h>

#include <algorithm>

namespace fs = std::filesystem;

namespace content {

/// A file that can be had, whoever has it.
struct ContentInstallation::Offer {
    ContentIndexEntry entry;   // its folder follows from its type
    bool is_described = false; // its project is known: only then is it recorded, and replaces others
    std::string version_id;
    std::function<http::ReceivedFile(const fs::path& target, std::stop_token stop)> download;
};

/// A file that has its name. The turn lasts as long as this does.
struct ContentInstallation::Placed {
    fs::path path;
    std::uint64_t size;
    OneAtATime::Turn turn;
};

/// The profile that a file is on its way into. It may be deleted before the file has come.
class ContentInstallation::Receiver {
public:
    /// An id that no profile has is served like any other, and can't be deleted.
    Receiver(Foundation& base, Profiles& profiles, const std::string& id)
        : profiles_(profiles), id_(id), was_there_(is_there()), content(base, profiles, id) {}
    Receiver(Foundation& base, Profiles& profiles, const Profile& profile)
        : profiles_(profiles), id_(profile.id), was_there_(true),
          content(base, id_, profiles.resolve_profile_game_dir(profile)) {}

    /// Downloads the file that is to be `target`, and then waits for the game directory's turn.
    std::pair<http::ReceivedFile, OneAtATime::Turn>
    receive(const fs::path& target, const std::function<http::ReceivedFile()>& download,
            std::stop_token stop) const {
        try {
            http::ReceivedFile file = download();
            file.file().flush_to_disk(); // the file that it replaces is about to go
            OneAtATime::Turn turn = profiles_.take_turns({content.game_dir}, stop);
            if (!is_deleted()) return {std::move(file), std::move(turn)};
        } catch (const std::runtime_error&) {
            if (!is_deleted()) throw;
        }
        // The download has made its folders again. They go when they are empty and nobody else plays there.
        const auto plays_there = [&](const Profile& other) {
            return is_same_folder(profiles_.resolve_profile_game_dir(other), content.game_dir);
        };
        if (std::ranges::none_of(profiles_.load_profile_store().profiles, plays_there)) {
            for (const fs::path& folder : {target.parent_path(), content.game_dir}) rmdir(folder.c_str());
        }
        throw Error("Profil nicht gefunden");
    }

private:
    bool is_there() const { return profiles_.load_profile_store().find(id_) != nullptr; }
    bool is_deleted() const { return was_there_ && !is_there(); }

    Profiles& profiles_;
    const std::string id_;
    const bool was_there_; // asked before the game directory is, so that no deletion falls between

public:
    const InstalledContent content;
};

namespace {

constexpr std::string_view no_file_metadata = "Datei-Metadaten nicht gefunden";

ContentIndexEntry entry_for(std::string filename, std::string source, std::string project_id,
                            std::string title) {
    return {std::move(filename),
            "mods",
            std::move(source),
            std::move(project_id),
            std::move(title),
            {},
            {},
            "mod"};
}

void refuse_other_project(const ProfileContentItem& old, const std::string& project_id) {
    const std::string own = old.projectId.value_or("");
    if (!own.empty() && !project_id.empty() && own != project_id)
        throw Error("Diese Version gehoert zu einem anderen Projekt.");
}

/// Where the project can't be read, the file's name has to tell where it belongs.
void refuse_other_folder(const ProfileContentItem& old, const ContentIndexEntry& entry, bool is_described) {
    const ContentType& type = content_type(entry.contentType);
    if (type.folder != old.folder || (!is_described && !is_listed_as(type, entry.filename)))
        throw Error(entry.filename + " gehört in einen anderen Ordner und kann " + old.filename +
                    " nicht ersetzen.");
}

void remove_old_file(const InstalledContent& installed, const ProfileContentItem& old,
                     const fs::path& new_file) {
    const fs::path path = installed.path_of(old);
    if (is_same_file(path, new_file) || !path_exists(path, Links::followed)) return;
    try {
        installed.delete_content_file(old.filename, old.contentType);
    } catch (const Error& error) {
        throw Error("Die neue Version wurde geladen, aber die alte Datei \"" + old.filename +
                    "\" konnte nicht entfernt werden (" + error.what() +
                    "). Bitte loesche sie von Hand, sonst startet das Spiel mit einem doppelten Mod.");
    }
}

} // namespace

ContentInstallation::ContentInstallation(Foundation& base, ProfilesRoom& profiles, const Modrinth& modrinth,
                                         const CurseForge& curseforge,
                                         const CurseForgeFiles& curseforge_files,
                                         const TorvaneCatalog& catalog, ImportModpack import_modpack)
    : base_(base), profiles_(profiles), modrinth_(modrinth), curseforge_(curseforge),
      curseforge_files_(curseforge_files), catalog_(catalog), import_modpack_(std::move(import_modpack)) {}

// What the platforms offer ----------------------------------------------------------------------------------

ContentInstallation::Offer ContentInstallation::offer_of(const ModrinthVersion& version) const {
    if (version.main_file() == nullptr) throw Error("Keine Download-Datei in dieser Version gefunden");
    const ModrinthFile file = *version.main_file();
    std::string_view title = file.filename;
    while (title.ends_with(".jar")) title.remove_suffix(4);
    return {entry_for(file.filename, "modrinth", version.project_id, std::string(title)), false, version.id,
            [this, file](const fs::path& target, std::stop_token stop) {
                return modrinth_.download_modrinth_file(file, target, stop);
            }};
}

ContentInstallation::Offer ContentInstallation::offer_of(const CurseForgeFile& file) const {
    const std::string project_id = file.modId == 0 ? "" : std::to_string(file.modId);
    return {
        entry_for(validate_curseforge_file_name(file.fileName), "curseforge", project_id, file.displayName),
        false, std::to_string(file.id), [this, file](const fs::path& target, std::stop_token stop) {
            return curseforge_files_.download_curseforge_file(file, target, stop);
        }};
}

/// A project that can't be read fails nothing.
ContentInstallation::Offer ContentInstallation::described_offer_of(const ModrinthVersion& version,
                                                                   const std::string& type,
                                                                   std::stop_token stop) const {
    Offer offer = offer_of(version);
    offer.entry.contentType = type;
    pass_over_errors([&] {
        const ModrinthModDetail project = modrinth_.fetch_modrinth_project(version.project_id, stop);
        offer.entry = index_entry_for(offer.entry.filename, project, type);
        offer.is_described = true;
    });
    return offer;
}

// The way into a profile ------------------------------------------------------------------------------------

ContentInstallation::Placed ContentInstallation::install(const Offer& offer, const Receiver& receiver,
                                                         std::stop_token stop) {
    const InstalledContent& into = receiver.content;
    ContentIndexEntry entry = offer.entry;
    entry.folder = content_type(entry.contentType).folder;
    const std::optional<fs::path> target = child_inside(into.game_dir / entry.folder, entry.filename);
    if (!target) throw Error("Ungültiger Dateiname: " + entry.filename);

    auto [file, turn] = receiver.receive(
        *target, [&] { return offer.download(*target, stop); }, stop);
    Placed placed{*target, file.digests().size, std::move(turn)};
    base_.digests.remember(*target, file.keep());
    if (offer.is_described) {
        pass_over_errors([&] { into.index.record_content_index_entries({entry}); });
        into.remove_replaced_project_files(entry);
    }
    return placed;
}

DownloadedModpack ContentInstallation::download_modpack(const Offer& offer, std::stop_token stop) {
    const std::string nameless = "modpack-" + std::to_string(base_.clock.unix_milliseconds()) + ".mrpack";
    const fs::path archive =
        base_.data_dir / "imports" / last_path_part(offer.entry.filename).value_or(nameless);
    offer.download(archive, stop).keep();
    return {archive, offer.entry.source, offer.entry.projectId, offer.version_id};
}

// Straight into "mods" --------------------------------------------------------------------------------------

ProfileContentItem ContentInstallation::download_modrinth_mod(const std::string& version_id,
                                                              const std::string& profile_id,
                                                              std::stop_token stop) {
    const Receiver receiver(base_, profiles_.store, profile_id);
    return download_into_mods(offer_of(modrinth_.fetch_modrinth_version(version_id, stop)), receiver, stop);
}

ProfileContentItem ContentInstallation::download_curseforge_mod(std::uint64_t file_id,
                                                                const std::string& profile_id,
                                                                std::stop_token stop) {
    const Receiver receiver(base_, profiles_.store, profile_id);
    return download_into_mods(offer_of(curseforge_.fetch_curseforge_file(file_id, stop, no_file_metadata)),
                              receiver, stop);
}

ProfileContentItem ContentInstallation::download_into_mods(const Offer& offer, const Receiver& receiver,
                                                           std::stop_token stop) {
    ProfileContentItem item;
    item.size = install(offer, receiver, stop).size;
    item.filename = offer.entry.filename;
    item.displayName = offer.entry.title;
    item.contentType = offer.entry.contentType;
    item.folder = offer.entry.folder;
    item.source = offer.entry.source;
    if (!offer.entry.projectId.empty()) item.projectId = offer.entry.projectId;
    return item;
}

// The queue's jobs ------------------------------------------------------------------------------------------

std::optional<DownloadedModpack> ContentInstallation::run_modrinth_file_job(const std::string& version_id,
                                                                            const WantedPlace& place,
                                                                            std::stop_token stop) {
    return run_file_job(
        described_offer_of(modrinth_.fetch_modrinth_version(version_id, stop), place.content_type, stop),
        place, stop);
}

std::optional<DownloadedModpack> ContentInstallation::run_curseforge_file_job(std::uint64_t file_id,
                                                                              const WantedPlace& place,
                                                                              std::stop_token stop) {
    const CurseForgeFile file = curseforge_.fetch_curseforge_file(file_id, stop, no_file_metadata);
    Offer offer = offer_of(file);
    offer.entry.contentType = place.content_type;
    pass_over_errors([&] {
        if (file.modId == 0) return;
        offer.entry = index_entry_for(offer.entry.filename,
                                      curseforge_.fetch_curseforge_mod(file.modId, stop), place.content_type);
        offer.is_described = true;
    });
    return run_file_job(offer, place, stop);
}

std::optional<DownloadedModpack>
ContentInstallation::run_file_job(const Offer& offer, const WantedPlace& place, std::stop_token stop) {
    if (offer.entry.contentType == "modpack") return download_modpack(offer, stop);
    if (!place.profile_id) throw Error("Bitte wähle zuerst ein Profil aus.");
    install(offer, Receiver(base_, profiles_.store, profiles_.store.find_profile(*place.profile_id)), stop);
    return std::nullopt;
}

// Another version -------------------------------------------------------------------------------------------

std::string ContentInstallation::update_installed_content(const std::string& profile_id,
                                                          const std::string& filename,
                                                          const std::string& version_id,
                                                          std::stop_token stop) {
    const Receiver receiver(base_, profiles_.store, profile_id);
    const InstalledContent& installed = receiver.content;
    const std::vector<ProfileContentItem> items = installed.list_installed_content();
    const auto old = std::ranges::find_if(
        items, [&](const ProfileContentItem& item) { return item.enabled && item.filename == filename; });
    if (old == items.end()) throw Error("Die Datei wurde nicht gefunden oder ist deaktiviert.");
    if (old->required) throw Error("Pflicht-Mods werden vom Pack aktualisiert, nicht einzeln.");
    if (old->source != "modrinth" && (old->source != "curseforge" || old->contentType != "mod"))
        throw Error("Fuer diese Quelle ist kein automatisches Update moeglich.");

    const Offer offer = old->source == "modrinth" ? modrinth_update(*old, version_id, stop)
                                                  : curseforge_update(*old, version_id, stop);
    if (offer.entry.contentType == "modpack") {
        // It becomes a profile of its own, and replaces nothing in this one.
        import_modpack_(download_modpack(offer, stop), stop);
    } else {
        refuse_other_folder(*old, offer.entry, offer.is_described);
        const Placed placed = install(offer, receiver, stop);
        remove_old_file(installed, *old, placed.path);
    }
    return offer.entry.filename;
}

ContentInstallation::Offer ContentInstallation::modrinth_update(const ProfileContentItem& old,
                                                                const std::string& version_id,
                                                                std::stop_token stop) const {
    const ModrinthVersion version = modrinth_.fetch_modrinth_version(version_id, stop);
    refuse_other_project(old, version.project_id);
    return described_offer_of(version, old.contentType, stop);
}

/// The project isn't asked for: it is described as the old file was.
ContentInstallation::Offer ContentInstallation::curseforge_update(const ProfileContentItem& old,
                                                                  const std::string& file_id,
                                                                  std::stop_token stop) const {
    const std::optional<std::uint64_t> number = parse_number(file_id);
    if (!number) throw Error("Ungueltige CurseForge-Datei-ID.");
    Offer offer = offer_of(curseforge_.fetch_curseforge_file(*number, stop, no_file_metadata));
    ContentIndexEntry& entry = offer.entry;
    refuse_other_project(old, entry.projectId);
    if (entry.projectId.empty()) entry.projectId = old.projectId.value_or("");
    if (!old.title.value_or("").empty()) entry.title = *old.title;
    entry.summary = old.summary;
    entry.iconUrl = old.iconUrl;
    offer.is_described = true;
    return offer;
}

// The maker's catalogue -------------------------------------------------------------------------------------

void ContentInstallation::install_torvane_content(const std::string& project_id,
                                                  const std::string& release_id, const std::string& type,
                                                  const std::string& profile_id, std::stop_token stop) {
    if (project_id.empty()) throw Error("Torvane-Projekt fehlt");
    const ProfileStore store = profiles_.store.load_profile_store();
    if (store.find(profile_id) == nullptr) throw Error("Profil fehlt");
    const Profile& profile = *store.find(profile_id);
    if (profiles_.games.is_running_or_starting(profile_id))
        throw Error("Bitte das Zielprofil zuerst beenden");
    const TorvaneCatalogContent release = TorvaneCatalog::checked_release(
        catalog_.fetch_torvane_catalog_content(type, profile.version, stop), project_id, release_id);

    const Receiver receiver(base_, profiles_.store, profile);
    const InstalledContent& into = receiver.content;
    const ContentIndexEntry entry{release.filename, content_kind_folder(type), "torvane", project_id,
                                  release.name,     release.description,       {},        type};
    const fs::path target = into.game_dir / entry.folder / entry.filename;
    const auto is_there = [&] {
        if (!path_exists(target, Links::not_followed)) return false;
        if (file_matches_checksum(base_.digests, target, release.sha256, stop)) return true;
        throw Error("Eine abweichende lokale Datei mit diesem Namen existiert bereits. Bitte zuerst sichern "
                    "oder umbenennen.");
    };

    is_there(); // spares a download that would be refused
    auto [file, turn] = receiver.receive(
        target, [&] { return catalog_.download_release(release, target, stop); }, stop);
    if (!is_there()) base_.digests.remember(target, file.keep());
    into.index.record_content_index_entries({entry});
    into.remove_replaced_project_files(entry);
}

} // namespace content
