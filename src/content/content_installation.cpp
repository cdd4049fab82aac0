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
    std::string version_date = {}; // when it was published
};

/// A file that has come whole, and the game directory that it is for, as that is now that its turn has come.
struct ContentInstallation::Arrival {
    http::ReceivedFile file;
    InstalledContent into;
    fs::path target;
    OneAtATime::Turn turn;

    /// Gives the file its name.
    void keep(FileDigests& digests) { digests.remember(target, file.keep()); }
};

/// The profile that a file is on its way into. Before the file has come it may be deleted, or play elsewhere.
class ContentInstallation::Receiver {
public:
    /// An id that no profile has is served like any other, and can't be deleted.
    Receiver(Foundation& base, Profiles& profiles, const std::string& id)
        : base_(base), profiles_(profiles), id_(id), was_there_(is_there()), content(base, profiles, id) {}
    Receiver(Foundation& base, Profiles& profiles, const Profile& profile)
        : base_(base), profiles_(profiles), id_(profile.id), was_there_(true),
          content(base, id_, profiles.resolve_profile_game_dir(profile)) {}

    /// Downloads the file for its place below the game directory, and then waits for the directory's turn.
    Arrival receive(const fs::path& place,
                    const std::function<http::ReceivedFile(const fs::path& target)>& download,
                    std::stop_token stop) const {
        const fs::path target = content.game_dir / place;
        try {
            http::ReceivedFile file = download(target);
            auto [game_dir, turn] = take_turn(stop);
            const fs::path now = game_dir / place;
            if (!is_same_folder(game_dir, content.game_dir))
                file =
                    http::ReceivedFile(file.file().readable_path(), {now, {.also = {.sha512 = true}}}, stop);
            file.file().flush_to_disk(); // the file that it replaces is about to go
            return {std::move(file), {base_, id_, game_dir}, now, std::move(turn)};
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

    std::pair<fs::path, OneAtATime::Turn> take_turn(std::stop_token stop) const {
        if (!was_there_) return {content.game_dir, profiles_.take_turns({content.game_dir}, stop)};
        Profiles::AtWork work = profiles_.take_turn(id_, stop);
        return {std::move(work.game_dir), std::move(work.turn)};
    }

    Foundation& base_;
    Profiles& profiles_;
    const std::string id_;
    const bool was_there_; // asked before the game directory is, so that no deletion falls between

public:
    const InstalledContent content; // as it was at the beginning
};

namespace {

constexpr std::string_view no_file_metadata = "Datei-Metadaten nicht gefunden";
constexpr const char* not_found = "Die Datei wurde nicht gefunden oder ist deaktiviert.";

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

/// What its folder wouldn't list would only take the other's place away.
void refuse_other_folder(const std::string& old, const ContentType& old_type,
                         const ContentIndexEntry& entry) {
    if (content_type(entry.contentType).folder == old_type.folder && is_listed_as(old_type, entry.filename))
        return;
    throw Error(entry.filename + " gehört in einen anderen Ordner und kann " + old + " nicht ersetzen.");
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
            },
            version.date_published};
}

ContentInstallation::Offer ContentInstallation::offer_of(const CurseForgeFile& file) const {
    const std::string project_id = file.modId == 0 ? "" : std::to_string(file.modId);
    return {
        entry_for(validate_curseforge_file_name(file.fileName), "curseforge", project_id, file.displayName),
        false, std::to_string(file.id),
        [this, file](const fs::path& target, std::stop_token stop) {
            return curseforge_files_.download_curseforge_file(file, target, stop);
        },
        file.fileDate};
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

ContentInstallation::Arrival ContentInstallation::install(const Offer& offer, const Receiver& receiver,
                                                          std::stop_token stop,
                                                          const ProfileContentItem* old) const {
    ContentIndexEntry entry = offer.entry;
    const ContentType& type = content_type(entry.contentType);
    entry.folder = type.folder;
    const fs::path place = fs::path(entry.folder) / entry.filename;
    if (!child_inside(receiver.content.game_dir / entry.folder, entry.filename))
        throw Error("Ungültiger Dateiname: " + entry.filename);
    if (offer.is_described) {
        for (const std::string& other : receiver.content.other_versions_of(entry))
            refuse_other_folder(other, type, entry);
    }

    Arrival arrival = receiver.receive(
        place, [&](const fs::path& target) { return offer.download(target, stop); }, stop);
    // The user may have deleted it meanwhile, switched it off, or moved the profile elsewhere.
    if (old != nullptr && !path_exists(arrival.into.path_of(*old), Links::followed)) throw Error(not_found);
    arrival.keep(base_.digests);
    if (offer.is_described) {
        pass_over_errors([&] { arrival.into.index.record_content_index_entries({entry}); });
        arrival.into.remove_replaced_project_files(entry);
    }
    return arrival;
}

DownloadedModpack ContentInstallation::download_modpack(const Offer& offer, std::stop_token stop) {
    const std::string nameless = "modpack-" + std::to_string(base_.clock.unix_milliseconds()) + ".mrpack";
    const fs::path archive =
        base_.data_dir / "imports" / last_path_part(offer.entry.filename).value_or(nameless);
    offer.download(archive, stop).keep();
    return {archive, offer.entry.source, offer.entry.projectId, offer.version_id, offer.version_date};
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
    item.size = install(offer, receiver, stop).file.digests().size;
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
    const std::vector<ProfileContentItem> items = receiver.content.list_installed_content();
    const auto old = std::ranges::find_if(
        items, [&](const ProfileContentItem& item) { return item.enabled && item.filename == filename; });
    if (old == items.end()) throw Error(not_found);
    if (old->required) throw Error("Pflicht-Mods werden vom Pack aktualisiert, nicht einzeln.");
    if (old->source != "modrinth" && (old->source != "curseforge" || old->contentType != "mod"))
        throw Error("Fuer diese Quelle ist kein automatisches Update moeglich.");

    const Offer offer = old->source == "modrinth" ? modrinth_update(*old, version_id, stop)
                                                  : curseforge_update(*old, version_id, stop);
    if (offer.entry.contentType == "modpack") {
        // It becomes a profile of its own, and replaces nothing in this one.
        import_modpack_(download_modpack(offer, stop), stop);
    } else {
        refuse_other_folder(old->filename, content_type(old->contentType), offer.entry);
        const Arrival placed = install(offer, receiver, stop, &*old);
        remove_old_file(placed.into, *old, placed.target);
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

// What was damaged ------------------------------------------------------------------------------------------

bool ContentInstallation::fetch_mod_again(const Profiles::AtWork& work, const std::string& filename,
                                          std::stop_token stop) const {
    const ownership::IndexEntries entries =
        ownership::ContentIndex(work.game_dir, base_.clock, base_.log).load_content_index();
    const auto entry = entries.find(ownership::index_key("mods", filename));
    if (entry == entries.end()) return false;
    std::optional<Offer> offer = offer_named(entry->second, GameFilter::of(work.profile), stop);
    if (!offer)
        offer = offer_named(entry->second, {}, stop); // made for another game, and it ran all the same
    if (!offer) return false;
    const fs::path target = work.game_dir / "mods" / filename;
    http::ReceivedFile file = offer->download(target, stop);
    file.file().flush_to_disk();
    base_.digests.remember(target, file.keep());
    return true;
}

/// The newest of the project's files that has this name.
std::optional<ContentInstallation::Offer> ContentInstallation::offer_named(const ContentIndexEntry& entry,
                                                                           const GameFilter& game,
                                                                           std::stop_token stop) const {
    if (entry.source == "modrinth") {
        for (ModrinthVersion& version :
             modrinth_.fetch_modrinth_project_versions(entry.projectId, game, stop)) {
            std::erase_if(version.files,
                          [&](const ModrinthFile& file) { return file.filename != entry.filename; });
            if (!version.files.empty()) return offer_of(version);
        }
    }
    const std::optional<std::uint64_t> number = parse_number(entry.projectId);
    if (entry.source == "curseforge" && number) {
        for (const CurseForgeFile& file : curseforge_.fetch_curseforge_mod_files(*number, game, stop)) {
            if (file.fileName == entry.filename) return offer_of(file);
        }
    }
    return std::nullopt;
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
    const ContentIndexEntry entry{release.filename, content_kind_folder(type), "torvane", project_id,
                                  release.name,     release.description,       {},        type};
    const fs::path place = fs::path(entry.folder) / entry.filename;
    const auto is_there = [&](const fs::path& target) {
        if (!path_exists(target, Links::not_followed)) return false;
        if (file_matches_checksum(base_.digests, target, release.sha256, stop)) return true;
        throw Error("Eine abweichende lokale Datei mit diesem Namen existiert bereits. Bitte zuerst sichern "
                    "oder umbenennen.");
    };

    is_there(receiver.content.game_dir / place); // spares a download that would be refused
    Arrival arrival = receiver.receive(
        place, [&](const fs::path& target) { return catalog_.download_release(release, target, stop); },
        stop);
    if (!is_there(arrival.target)) arrival.keep(base_.digests);
    arrival.into.index.record_content_index_entries({entry});
    arrival.into.remove_replaced_project_files(entry);
}

} // namespace content
