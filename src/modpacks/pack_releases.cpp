#include "modpacks/pack_releases.h"

#include "content/room.h"
#include "core/text/text.h"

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

} // namespace

std::vector<PackRelease> fetch_pack_releases(const Context& context, Platform platform,
                                             const std::string& project_id, const content::GameFilter& filter,
                                             std::stop_token stop) {
    std::vector<PackRelease> releases;
    if (platform == Platform::modrinth) {
        for (const content::ModrinthVersion& version :
             context.modrinth.fetch_modrinth_project_versions(project_id, filter, stop)) {
            releases.push_back({version.project_id, version.id, version.version_number});
            if (const content::ModrinthFile* archive = version.main_file())
                releases.back().on_modrinth = *archive;
        }
        return releases;
    }
    const std::optional<std::uint64_t> number = parse_number(project_id);
    if (!number) throw Error("Ungültige CurseForge-Projekt-ID: " + project_id);
    for (const content::CurseForgeFile& file :
         context.content.curseforge.fetch_curseforge_mod_files(*number, filter, stop))
        releases.push_back({project_id, std::to_string(file.id), file.displayName, {}, file});
    return releases;
}

DownloadedPack::DownloadedPack(const Context& context, const PackRelease& release, std::stop_token stop)
    : folder_(context.scratch_folder()),
      pack(release.on_curseforge ? Platform::curseforge : Platform::modrinth,
           download_archive(context, release, folder_.path() / "pack", stop), stop) {}

} // namespace modpacks
