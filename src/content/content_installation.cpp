/*
 * Brings content from Modrinth, CurseForge and the Torvane catalogue into a profile. Each way in
 * first builds an Offer, which holds the index entry, the checksum and a function that downloads
 * the file; install then hands it to a Receiver, which places it. Modpacks leave this path: they
 * are downloaded to "imports" and go back to the caller or to import_modpack_. Updates place the
 * new file before they remove the old one, and fetch_mod_again uses the index to find a damaged
 * mod's source.
 */
#include "content/content_installation.h"

#include "content/content_lookup.h"
#include "content/curseforge_records.h"
#include "content/file_checks.h"
#include "content/index_entries.h"
#include "content/installed_content.h"
#include "content/modrinth_records.h"
#include "content/torvane_records.h"
#include "core/files/folders.h"
#include "core/text/text.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace content {

namespace {

constexpr std::string_view no_file_metadata = "Datei-Metadaten nicht gefunden";
constexpr const char* not_found = "Die Datei wurde nicht gefunden oder ist deaktiviert.";

// Folder and type are only a start. The queue's jobs and the updates set another type, and install
// derives the folder from it.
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

// Refuses only when both ids are known and differ. With an old file of project "12", a new one of
// "34" is refused, while one without an id passes.
void refuse_other_project(const ProfileContentItem& old, const std::string& project_id) {
    const std::string own = old.projectId.value_or("");
    if (!own.empty() && !project_id.empty() && own != project_id)
        throw Error("Diese Version gehoert zu einem anderen Projekt.");
}

/// Where neither the index nor the jars tell that both are one project.
void remove_old_file(const InstalledContent& installed, const ProfileContentItem& old, const Placed& placed) {
    const fs::path path = placed.game_dir / old.folder / old.filename;
    // If the new version has the same name it has taken the old one's place, and deleting would
    // remove what was just installed. The old file may also be gone already.
    if (is_same_file(path, placed.path) || !path_exists(path, Links::followed)) return;
    try {
        installed.delete_content_file(old.filename, old.contentType);
    } catch (const Error& error) {
        // The new file stays where it is. The text has to say so, because the update as a whole is
        // reported as failed.
        throw Error("Die neue Version wurde geladen, aber die alte Datei \"" + old.filename +
                    "\" konnte nicht entfernt werden (" + error.what() +
                    "). Bitte loesche sie von Hand, sonst startet das Spiel mit einem doppelten Mod.");
    }
}

} // namespace

ContentInstallation::ContentInstallation(Foundation& base, ProfilesRoom& profiles, ContentLookup& lookup,
                                         const Modrinth& modrinth, const CurseForge& curseforge,
                                         const CurseForgeFiles& curseforge_files,
                                         const TorvaneCatalog& catalog, ImportModpack import_modpack)
    : base_(base), profiles_(profiles), lookup_(lookup), modrinth_(modrinth), curseforge_(curseforge),
      curseforge_files_(curseforge_files), catalog_(catalog), import_modpack_(std::move(import_modpack)) {}

// What the platforms offer ----------------------------------------------------------------------------------

Offer ContentInstallation::offer_of(const ModrinthVersion& version) const {
    if (version.main_file() == nullptr) throw Error("Keine Download-Datei in dieser Version gefunden");
    const ModrinthFile file = *version.main_file();
    // The title is the file name without its endings: "lib.jar.jar" gives "lib". It stands until a
    // project's title replaces it.
    std::string_view title = file.filename;
    while (title.ends_with(".jar")) title.remove_suffix(4);
    // The download function holds its own copy of the file's record, as the offer is used after
    // the version it was made from may be gone.
    return {entry_for(file.filename, "modrinth", version.project_id, std::string(title)),
            file.hashes.sha512.value_or(""), version.id,
            [this, file](const fs::path& target, std::stop_token stop) {
                return modrinth_.download_modrinth_file(file, target, stop);
            },
            version.date_published};
}

Offer ContentInstallation::offer_of(const CurseForgeFile& file) const {
    // Zero means that no project is named. As "0" it would count as a known id, and
    // refuse_other_project would compare it.
    const std::string project_id = file.modId == 0 ? "" : std::to_string(file.modId);
    // The name is checked here, before it is used as part of a path.
    return {
        entry_for(validate_curseforge_file_name(file.fileName), "curseforge", project_id, file.displayName),
        file.sha1().value_or(""), std::to_string(file.id),
        [this, file](const fs::path& target, std::stop_token stop) {
            return curseforge_files_.download_curseforge_file(file, target, stop);
        },
        file.fileDate};
}

/// A project that can't be read fails nothing.
Offer ContentInstallation::described_offer_of(const ModrinthVersion& version, const std::string& type,
                                              std::stop_token stop) const {
    Offer offer = offer_of(version);
    // Set before the project is asked for, so that the wanted type holds when the request fails.
    // When it succeeds, the whole entry is replaced and the project's own type wins where it has
    // one.
    offer.entry.contentType = type;
    pass_over_errors([&] {
        const ModrinthModDetail project = modrinth_.fetch_modrinth_project(version.project_id, stop);
        offer.entry = index_entry_for(offer.entry.filename, project, type);
    });
    return offer;
}

Receiver ContentInstallation::receiver(const std::string& profile_id) const {
    return {base_, profiles_.store, lookup_, profile_id};
}

Placed ContentInstallation::install(Offer offer, const Receiver& into, std::stop_token stop,
                                    const Receiver::Check& check) const {
    // The folder is derived last, since the type may have changed after the entry was built. An
    // offer that began as "mod" in "mods" and was then given another type would otherwise land in
    // the wrong folder.
    offer.entry.folder = content_type(offer.entry.contentType).folder;
    return into.place(offer, stop, check);
}

DownloadedModpack ContentInstallation::download_modpack(const Offer& offer, std::stop_token stop) {
    // Takes the place of an offered name that has no usable last part. Only that last part is
    // used, so the archive lies directly in "imports".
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
    const Receiver into = receiver(profile_id);
    // The project's type isn't looked up here: "mod" and "mods" from entry_for stand.
    return download_into_mods(offer_of(modrinth_.fetch_modrinth_version(version_id, stop)), into, stop);
}

ProfileContentItem ContentInstallation::download_curseforge_mod(std::uint64_t file_id,
                                                                const std::string& profile_id,
                                                                std::stop_token stop) {
    const Receiver into = receiver(profile_id);
    return download_into_mods(offer_of(curseforge_.fetch_curseforge_file(file_id, stop, no_file_metadata)),
                              into, stop);
}

/// The answer tells the file, and the list its project.
ProfileContentItem ContentInstallation::download_into_mods(const Offer& offer, const Receiver& into,
                                                           std::stop_token stop) {
    // A copy, because two titles are needed: this one goes to the index with the project's title,
    // while the answer below is filled from the untouched offer.
    Offer titled = offer;
    const ProjectKey project(offer.entry.source, offer.entry.projectId);
    if (!offer.entry.projectId.empty()) {
        // Without a title for the project, the index gets the one made from the file.
        const auto titles = lookup_.titles_of({project}, stop);
        if (const auto title = titles.find(project); title != titles.end())
            titled.entry.title = title->second;
    }
    ProfileContentItem item;
    item.size = install(titled, into, stop).size;
    item.filename = offer.entry.filename;
    item.displayName = offer.entry.title;
    item.contentType = offer.entry.contentType;
    item.folder = offer.entry.folder;
    item.source = offer.entry.source;
    // Left unset when unknown, not set to an empty id.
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
    // The wanted type has to be set before the guarded block, which may end early or fail and then
    // leaves the offer as it is here.
    offer.entry.contentType = place.content_type;
    pass_over_errors([&] {
        // Leaves only this block. The job goes on with what the file itself tells.
        if (file.modId == 0) return;
        offer.entry = index_entry_for(offer.entry.filename,
                                      curseforge_.fetch_curseforge_mod(file.modId, stop), place.content_type);
    });
    return run_file_job(offer, place, stop);
}

std::optional<DownloadedModpack>
ContentInstallation::run_file_job(const Offer& offer, const WantedPlace& place, std::stop_token stop) {
    // The offer's type decides, not the one that was asked for, as the project may have named
    // another. A modpack needs no profile, so this comes before the check for one.
    if (offer.entry.contentType == "modpack") return download_modpack(offer, stop);
    if (!place.profile_id) throw Error("Bitte wähle zuerst ein Profil aus.");
    install(offer, receiver(profiles_.store.find_profile(*place.profile_id).id), stop);
    // Nothing is left for the caller to import: the file is in its profile.
    return std::nullopt;
}

// Another version -------------------------------------------------------------------------------------------

std::string ContentInstallation::update_installed_content(const std::string& profile_id,
                                                          const std::string& filename,
                                                          const std::string& version_id,
                                                          std::stop_token stop) {
    const Receiver into = receiver(profile_id);
    const std::vector<ProfileContentItem> items = into.content.list_installed_content(filename);
    // The name has to match exactly and the file has to be switched on; a disabled one is reported
    // as not found.
    const auto old = std::ranges::find_if(
        items, [&](const ProfileContentItem& item) { return item.enabled && item.filename == filename; });
    if (old == items.end()) throw Error(not_found);
    // These refusals come before anything is fetched, so they cost no request and change nothing.
    if (old->required) throw Error("Pflicht-Mods werden vom Pack aktualisiert, nicht einzeln.");
    if (old->source != "modrinth" && old->source != "curseforge")
        throw Error("Fuer diese Quelle ist kein automatisches Update moeglich.");

    const Offer offer = old->source == "modrinth" ? modrinth_update(*old, version_id, stop)
                                                  : curseforge_update(*old, version_id, stop);
    if (offer.entry.contentType == "modpack") {
        // It becomes a profile of its own, and replaces nothing in this one.
        import_modpack_(download_modpack(offer, stop), stop);
    } else {
        // Asked before the download, so that a refusal leaves the profile untouched.
        refuse_other_folder(old->filename, content_type(old->contentType), offer.entry.filename,
                            content_type(offer.entry.contentType));
        const Placed placed = install(offer, into, stop, [&](const fs::path& game_dir) {
            // It may have been deleted meanwhile, or switched off.
            if (!path_exists(game_dir / old->folder / old->filename, Links::followed)) throw Error(not_found);
        });
        // Only after the new file is in place. If the download or the check fails, the old version
        // is still there and the game can start with it.
        remove_old_file({base_, profile_id, placed.game_dir}, *old, placed);
    }
    // The new file often has another name, and the caller needs it to find the entry again. For a
    // modpack it is the name of the offered archive.
    return offer.entry.filename;
}

Offer ContentInstallation::modrinth_update(const ProfileContentItem& old, const std::string& version_id,
                                           std::stop_token stop) const {
    const ModrinthVersion version = modrinth_.fetch_modrinth_version(version_id, stop);
    // Compared before the project is asked for, on the id that the version itself names.
    refuse_other_project(old, version.project_id);
    // The old type serves as the fallback. An example of what follows: for an installed resource
    // pack whose project says shader, the entry arrives as a shader and is set back to the old
    // type, unless the version is a mod or data pack. Title, summary and icon of the project stay.
    Offer offer = described_offer_of(version, old.contentType, stop);
    // Modrinth calls some resource packs shaders, and a project may become one or publish mods, too.
    if (offer.entry.contentType != "modpack")
        offer.entry.contentType = version.is_mod_or_data_pack() ? "mod" : old.contentType;
    return offer;
}

/// The project isn't asked for: it is described as the old file was.
Offer ContentInstallation::curseforge_update(const ProfileContentItem& old, const std::string& file_id,
                                             std::stop_token stop) const {
    const std::optional<std::uint64_t> number = parse_number(file_id);
    if (!number) throw Error("Ungueltige CurseForge-Datei-ID.");
    Offer offer = offer_of(curseforge_.fetch_curseforge_file(*number, stop, no_file_metadata));
    ContentIndexEntry& entry = offer.entry;
    // Has to come before the next line, which fills a missing id from the old file and would make
    // the comparison pointless.
    refuse_other_project(old, entry.projectId);
    if (entry.projectId.empty()) entry.projectId = old.projectId.value_or("");
    // Without an old title, the file's display name from offer_of remains.
    if (!old.title.value_or("").empty()) entry.title = *old.title;
    entry.contentType = old.contentType;
    entry.summary = old.summary;
    entry.iconUrl = old.iconUrl;
    return offer;
}

// What was damaged ------------------------------------------------------------------------------------------

bool ContentInstallation::fetch_mod_again(const Profiles::AtWork& work, const std::string& filename,
                                          std::stop_token stop) const {
    const auto entries = ownership::ContentIndex(work.game_dir, base_.clock, base_.log).load_content_index();
    const auto known = entries.find(ownership::index_key("mods", filename));
    // The index is the only source for where the mod came from. False tells the caller that the
    // file couldn't be fetched this way.
    if (known == entries.end()) return false;
    // The first search asks for files made for the profile's game, and the second, without a
    // filter, is made only when that finds nothing.
    std::optional<Offer> offer = offer_named(known->second, GameFilter::of(work.profile), stop);
    if (!offer)
        offer = offer_named(known->second, {}, stop); // made for another game, and it ran all the same
    if (!offer) return false;
    // Download and checksum are those of the file just found, but the record stays as it was, with
    // its title, summary, icon and type.
    offer->entry = known->second;
    return fetch_again(base_, profiles_.store, work, *offer, stop);
}

/// The newest of the project's files that has this name.
std::optional<Offer> ContentInstallation::offer_named(const ContentIndexEntry& entry, const GameFilter& game,
                                                      std::stop_token stop) const {
    if (entry.source == "modrinth") {
        for (ModrinthVersion& version :
             modrinth_.fetch_modrinth_project_versions(entry.projectId, game, stop)) {
            // Files of other names are dropped first, since offer_of takes the version's main
            // file, which might be a different one.
            std::erase_if(version.files,
                          [&](const ModrinthFile& file) { return file.filename != entry.filename; });
            if (!version.files.empty()) return offer_of(version);
        }
    }
    const std::optional<std::uint64_t> number = parse_number(entry.projectId);
    // An entry of another source, or one whose id is no number, ends with no offer, as does a
    // Modrinth entry without a matching file.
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
    // Has to live until the end of the method, because `profile` refers into it.
    const ProfileStore store = profiles_.store.load_profile_store();
    if (store.find(profile_id) == nullptr) throw Error("Profil fehlt");
    const Profile& profile = *store.find(profile_id);
    // Asked before the catalogue, so a running or starting game costs no request.
    if (profiles_.games.is_running_or_starting(profile_id))
        throw Error("Bitte das Zielprofil zuerst beenden");
    const TorvaneCatalogContent release = TorvaneCatalog::checked_release(
        catalog_.fetch_torvane_catalog_content(type, profile.version, stop), project_id, release_id);

    const Offer offer{{release.filename,
                       content_kind_folder(type),
                       "torvane",
                       project_id,
                       release.name,
                       release.description,
                       {},
                       type},
                      release.sha256,
                      release.releaseId,
                      [&](const fs::path& target, std::stop_token its_stop) {
                          // Captures by reference, which holds because this offer is used up
                          // inside the method. The offers of offer_of are returned and therefore
                          // copy what they need.
                          return catalog_.download_release(release, target, its_stop);
                      }};
    // A file of this name may already be there. With the release's SHA-256 it is accepted and the
    // installation goes on; with another one it is left alone and the method throws. Links aren't
    // followed in the first question, so a link whose target is missing also counts as existing.
    install(offer, receiver(profile_id), stop, [&](const fs::path& game_dir) {
        const fs::path target = game_dir / offer.entry.folder / offer.entry.filename;
        if (path_exists(target, Links::not_followed) &&
            !file_matches_checksum(base_.digests, target, release.sha256, stop))
            throw Error("Eine abweichende lokale Datei mit diesem Namen existiert bereits. Bitte zuerst "
                        "sichern oder umbenennen.");
    });
}

} // namespace content
