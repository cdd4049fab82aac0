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
    return date.substr(0, std::string_view("2026-01-01T00:00:00").size());
}

/// Of a release that isn't listed for this game. A withdrawn one can't be had, or only by its number.
bool is_for_another_game(const Context& context, Platform platform, const std::string& id,
                         const content::GameFilter& game, std::stop_token stop) {
    std::vector<std::string> made_for;
    pass_over_errors([&] {
        if (platform == Platform::modrinth) {
            const content::ModrinthVersion version = context.modrinth.fetch_modrinth_version(id, stop);
            made_for = version.game_versions;
            made_for.insert(made_for.end(), version.loaders.begin(), version.loaders.end());
        } else if (const std::optional<std::uint64_t> number = parse_number(id)) {
            made_for = context.content.curseforge.fetch_curseforge_file(*number, stop, "").gameVersions;
        }
    });
    const auto is_named = [&](const std::string& wanted) {
        return std::ranges::any_of(
            made_for, [&](const std::string& known) { return equal_ignoring_ascii_case(known, wanted); });
    };
    return !made_for.empty() &&
           !(is_named(game.game_version) && (game.loader.empty() || is_named(game.loader)));
}

} // namespace

std::vector<PackRelease> fetch_pack_releases(const Context& context, Platform platform,
                                             const std::string& project_id, const content::GameFilter& filter,
                                             std::stop_token stop) {
    std::vector<PackRelease> releases;
    if (platform == Platform::modrinth) {
        for (const content::ModrinthVersion& version :
             context.modrinth.fetch_modrinth_project_versions(project_id, filter, stop)) {
            releases.push_back(
                {version.project_id, version.id, version.version_number, version.date_published});
            if (const content::ModrinthFile* archive = version.main_file())
                releases.back().on_modrinth = *archive;
        }
        return releases;
    }
    const std::optional<std::uint64_t> number = parse_number(project_id);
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
    const auto listed = std::ranges::find(releases, installed.versionId, &PackRelease::id);
    if (listed == releases.end() && !releases.empty() &&
        is_for_another_game(context, platform, installed.versionId, filter, stop))
        return releases;
    const std::string date = to_the_second(
        listed != releases.end() && !listed->date.empty() ? listed->date : installed.versionDate);
    std::erase_if(releases, [&](const PackRelease& release) {
        return !release.date.empty() && to_the_second(release.date) < date;
    });
    return releases;
}

DownloadedPack::DownloadedPack(const Context& context, const PackRelease& release, std::stop_token stop)
    : folder_(context.scratch_folder()),
      pack(release.on_curseforge ? Platform::curseforge : Platform::modrinth,
           download_archive(context, release, folder_.path() / "pack", stop), stop) {}

} // namespace modpacks
