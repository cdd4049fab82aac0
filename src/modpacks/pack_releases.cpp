/*
 * Lists a modpack's releases, picks those that can update an installed one, and downloads their
 * archives. Both platforms' answers become PackRelease records, in which on_modrinth or
 * on_curseforge holds what the download needs. fetch_pack_updates starts from the same list as
 * fetch_pack_releases and drops what is older than the installed release. DownloadedPack fetches
 * one archive into a scratch folder and opens it there.
 */
#include "modpacks/pack_releases.h"

#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/modpack_source.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace modpacks {
namespace {

fs::path download_archive(const Context& context, const PackRelease& release, const fs::path& target,
                          std::stop_token stop) {
    if (release.on_curseforge) {
        context.content.curseforge_files.download_curseforge_file(*release.on_curseforge, target, stop)
            .keep();
        return target;
    }
    // Such a release is still listed by fetch_pack_releases, and fails only here when it is to be
    // downloaded.
    if (!release.on_modrinth) throw Error("Modrinth-Modpack enthält keine Archivdatei");
    try {
        const http::Expected expected =
            http::expected_digest(release.on_modrinth->hashes.sha512.value_or(""));
        context.content.access.download_with_retries(release.on_modrinth->url, {target, expected}, stop)
            .keep();
    } catch (const http::WrongFile&) {
        throw Error("Download-Prüfsumme stimmt nicht mit Modrinth überein");
    }
    return target;
}

/// The platforms write all dates in UTC, with as many digits of a second as they like.
std::string to_the_second(const std::string& date) {
    // Dates are compared as text, where "10:20:30.5Z" would come before "10:20:30Z" because a dot
    // sorts before Z. Cut to 19 characters, both are equal. An empty date stays empty.
    return date.substr(0, std::string_view("2026-01-01T00:00:00").size());
}

/// Whether mod loaders are among what a release was made for, but not the wanted one.
bool is_for_another_loader(const std::vector<std::string>& made_for, const std::string& wanted) {
    // No wanted loader means that none is the wrong one.
    if (wanted.empty()) return false;
    bool names_loaders = false;
    for (const std::string& each : made_for) {
        const std::string name = to_lower_ascii(each); // CurseForge has "Fabric"
        if (name == wanted) return false;
        // Game versions and unknown names count as vanilla, thus as no loader. With "fabric"
        // wanted, {"1.20.1", "Forge"} gives true, {"1.20.1"} alone gives false, and {"Forge",
        // "Fabric"} gives false by the return above.
        names_loaders |= loader_named(name).value_or(ModLoader::vanilla) != ModLoader::vanilla;
    }
    return names_loaders;
}

/// What tells of a release that isn't listed for the profile's game whether it was made for another.
struct UnlistedRelease {
    std::vector<std::string> made_for; // game versions and loaders; some name no loader
    std::string date;
};

/// Empty for a withdrawn one, which can't be had, or only by its number.
UnlistedRelease look_up(const Context& context, Platform platform, const std::string& id,
                        std::stop_token stop) {
    UnlistedRelease release;
    // A failed request leaves the release empty, and fetch_pack_updates then goes by the recorded
    // date alone.
    pass_over_errors([&] {
        if (platform == Platform::modrinth) {
            content::ModrinthVersion version = context.modrinth.fetch_modrinth_version(id, stop);
            release = {std::move(version.game_versions), std::move(version.date_published)};
            release.made_for.insert(release.made_for.end(), version.loaders.begin(), version.loaders.end());
        } else if (const std::optional<std::uint64_t> number = parse_number(id)) {
            content::CurseForgeFile file =
                context.content.curseforge.fetch_curseforge_file(*number, stop, "");
            release = {std::move(file.gameVersions), std::move(file.fileDate)};
        }
    });
    return release;
}

} // namespace

std::vector<PackRelease> fetch_pack_releases(const Context& context, Platform platform,
                                             const std::string& project_id, const content::GameFilter& filter,
                                             std::stop_token stop) {
    std::vector<PackRelease> releases;
    if (platform == Platform::modrinth) {
        for (const content::ModrinthVersion& version :
             context.modrinth.fetch_modrinth_project_versions(project_id, filter, stop)) {
            // Modrinth lists a modpack's versions for every loader.
            if (is_for_another_loader(version.loaders, filter.loader)) continue;
            releases.push_back(
                {version.project_id, version.id, version.version_number, version.date_published});
            if (const content::ModrinthFile* archive = version.main_file())
                releases.back().on_modrinth = *archive;
        }
        return releases;
    }
    const std::optional<std::uint64_t> number = parse_number(project_id);
    // CurseForge is asked by number, so an ID that isn't one can't be looked up.
    if (!number) throw Error("Ungültige CurseForge-Projekt-ID: " + project_id);
    for (const content::CurseForgeFile& file :
         context.content.curseforge.fetch_curseforge_mod_files(*number, filter, stop))
        releases.push_back({project_id, std::to_string(file.id), file.displayName, file.fileDate, {}, file});
    return releases;
}

std::vector<PackRelease> fetch_pack_updates(const Context& context, Platform platform,
                                            const ExternalPackState& installed,
                                            const content::GameFilter& filter, std::stop_token stop) {
    std::vector<PackRelease> releases =
        fetch_pack_releases(context, platform, installed.projectId, filter, stop);
    std::string date = installed.versionDate;
    const auto listed = std::ranges::find(releases, installed.versionId, &PackRelease::id);
    if (listed != releases.end()) {
        // The platform's own date goes before the one recorded at installation, which stays in use
        // when the listing tells none.
        if (!listed->date.empty()) date = listed->date;
    } else if (!releases.empty()) {
        // Asked only when the installed release is missing from a list that isn't empty, since the
        // filter may have hidden it or it may be withdrawn.
        const UnlistedRelease own = look_up(context, platform, installed.versionId, stop);
        const auto is_this_game = [&](const std::string& version) {
            return equal_ignoring_ascii_case(version, filter.game_version);
        };
        // Dates don't count across games or loaders: for a profile moved from 1.20.1 to 1.21, even
        // a release older than the installed one may be the fitting one. An empty made_for proves
        // nothing, so the dates decide then.
        if (!own.made_for.empty() && (std::ranges::none_of(own.made_for, is_this_game) ||
                                      is_for_another_loader(own.made_for, filter.loader)))
            return releases;
        if (date.empty()) date = own.date;
    }
    // The installed release itself stays, as its date isn't less than its own. A release without a
    // date stays too, and when the installed one's date is unknown nothing is dropped, because no
    // text sorts before an empty one.
    std::erase_if(releases, [&](const PackRelease& release) {
        return !release.date.empty() && to_the_second(release.date) < to_the_second(date);
    });
    return releases;
}

// The folder has to be made before the pack, since the archive is downloaded into it while pack is
// initialized. Members are initialized in the order of their declaration, so folder_ must stay
// declared above pack.
DownloadedPack::DownloadedPack(const Context& context, const PackRelease& release, std::stop_token stop)
    : folder_(context.scratch_folder()),
      pack(release.on_curseforge ? Platform::curseforge : Platform::modrinth,
           download_archive(context, release, folder_.path() / "pack", stop), stop) {}

} // namespace modpacks
