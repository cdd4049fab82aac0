#include "modpacks/pack_search.h"

#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/pack_paths.h"
#include "modpacks/pack_releases.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace modpacks {
namespace {

struct Project {
    std::string id, name;
};

std::optional<Project> find_project(const Context& context, Platform platform, const std::string& name,
                                    std::stop_token stop) {
    const content::Search search{name, "modpack"};
    if (platform == Platform::modrinth) {
        for (const content::ModrinthMod& hit : context.modrinth.query_modrinth_search(search, stop)) {
            if (equal_ignoring_ascii_case(hit.title, name)) return {{hit.project_id, hit.title}};
        }
        return std::nullopt;
    }
    for (const content::CurseForgeMod& hit :
         context.content.curseforge.query_curseforge_search(search, stop)) {
        if (equal_ignoring_ascii_case(hit.name, name)) return {{std::to_string(hit.id), hit.name}};
    }
    return std::nullopt;
}

std::vector<std::string> override_paths(const PlatformPack& pack) {
    std::vector<std::string> paths;
    for (const Override& each : pack.overrides()) {
        if (each.target) paths.push_back(*each.target);
    }
    return paths;
}

/// What an import of the pack would write.
std::vector<std::string> managed_paths(const Context& context, const PlatformPack& pack,
                                       std::stop_token stop) {
    std::vector<std::string> paths;
    for (const ListedFile& file : pack.list_files(context.content.curseforge, stop)) {
        if (!file.fault) paths.push_back(file.target);
    }
    for (std::string& path : override_paths(pack)) paths.push_back(std::move(path));
    return paths;
}

// Among the imported archives -------------------------------------------------------------------------------

/// The oldest one when the archive doesn't tell, so that an update is on offer.
const PackRelease& release_of(const PlatformPack& pack, const std::string& file_name,
                              const std::vector<PackRelease>& releases) {
    for (const PackRelease& release : releases) {
        if (!pack.version) break;
        if (pack.platform == Platform::modrinth ? release.id == pack.version || release.label == pack.version
                                                : release.label.find(*pack.version) != std::string::npos)
            return release;
    }
    for (const PackRelease& release : releases) {
        if (release.on_curseforge && release.on_curseforge->fileName == file_name) return release;
    }
    return releases.back();
}

std::optional<ExternalPackState> identify_archive(const Context& context, Platform platform,
                                                  const fs::path& file, const std::string& profile_name,
                                                  std::stop_token stop) {
    std::optional<PlatformPack> pack;
    pass_over_errors([&] { pack.emplace(platform, file, stop); });
    if (!pack) return std::nullopt;
    const std::string name = pack->name.value_or("");
    if (!equal_ignoring_ascii_case(name, profile_name)) return std::nullopt;

    const std::optional<Project> project = find_project(context, platform, name, stop);
    if (!project) return std::nullopt;
    const std::vector<PackRelease> releases = fetch_pack_releases(context, platform, project->id, {}, stop);
    if (releases.empty()) return std::nullopt;
    return {{platform_name(platform), project->id, release_of(*pack, file.filename(), releases).id, name,
             managed_paths(context, *pack, stop)}};
}

// On the platforms ------------------------------------------------------------------------------------------

struct Candidate {
    std::size_t place = 0; // among the releases
    std::size_t score = 0;
    std::unique_ptr<DownloadedPack> archive;
};

/// The one with the most files in the game directory; of equals, the newer. Throws why the newest couldn't be
/// had when none could.
Candidate best_candidate(const Context& context, const std::vector<PackRelease>& releases,
                         const fs::path& game_dir, std::stop_token stop) {
    std::mutex mutex; // guards best
    Candidate best;
    std::string error_of_newest;
    const auto score = [&](std::size_t place, std::stop_token inner) {
        try {
            auto archive = std::make_unique<DownloadedPack>(context, releases[place], inner);
            const PlatformPack& pack = archive->pack;
            // The names of a CurseForge pack's mods would take requests for each candidate.
            const std::vector<std::string> paths = pack.platform == Platform::modrinth
                                                       ? managed_paths(context, pack, inner)
                                                       : override_paths(pack);
            const std::size_t present =
                std::count_if(paths.begin(), paths.end(), [&](const std::string& path) {
                    return path_exists(game_dir / path, Links::not_followed);
                });
            const std::lock_guard lock(mutex);
            if (!best.archive || present > best.score || (present == best.score && place < best.place))
                best = {place, present, std::move(archive)};
        } catch (const Error& error) {
            if (place == 0) error_of_newest = error.what();
        }
    };
    run_parallel(releases.size(), context.content.access.write_concurrency_limit(4), stop, score);
    if (!best.archive) throw Error(error_of_newest);
    return best;
}

std::optional<ExternalPackState> search_platform(const Context& context, Platform platform,
                                                 const Profile& profile, std::stop_token stop) {
    const bool on_modrinth = platform == Platform::modrinth;
    const std::optional<Project> project = find_project(context, platform, profile.name, stop);
    if (!project) return std::nullopt;
    std::vector<PackRelease> releases =
        fetch_pack_releases(context, platform, project->id, content::GameFilter::of(profile), stop);
    if (releases.empty()) return std::nullopt;
    releases.resize(std::min<std::size_t>(releases.size(), on_modrinth ? 8 : 5));

    Candidate best;
    try {
        best = best_candidate(context, releases, context.profiles.resolve_profile_game_dir(profile), stop);
    } catch (const Error&) {
        if (!on_modrinth) throw;
    }
    if (on_modrinth && best.score == 0) return std::nullopt; // CurseForge may have a pack of this name too
    return {{platform_name(platform), project->id, releases[best.place].id, project->name,
             managed_paths(context, best.archive->pack, stop)}};
}

} // namespace

std::optional<ExternalPackState> find_imported_pack_source(const Context& context, const Profile& profile,
                                                           std::stop_token stop) {
    std::vector<FolderEntry> entries;
    pass_over_errors([&] { entries = list_folder(context.imports_dir()); });
    for (const FolderEntry& entry : entries) {
        if (entry.kind != FolderEntry::Kind::file) continue;
        for (const Platform platform : {Platform::modrinth, Platform::curseforge}) {
            if (stop.stop_requested()) throw Stopped();
            if (auto found = identify_archive(context, platform, context.imports_dir() / entry.name,
                                              profile.name, stop))
                return found;
        }
    }
    return std::nullopt;
}

std::optional<ExternalPackState> relink_modpack_source(const Context& context, const Profile& profile,
                                                       std::stop_token stop) {
    if (auto found = find_imported_pack_source(context, profile, stop)) return found;
    if (auto found = search_platform(context, Platform::modrinth, profile, stop)) return found;
    if (!context.content.access.has_curseforge_key()) return std::nullopt;
    return search_platform(context, Platform::curseforge, profile, stop);
}

} // namespace modpacks
