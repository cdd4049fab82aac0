/*
 * Works out which published modpack a profile came from, by its name and the files in its game
 * directory. relink_modpack_source tries the imported archives first, then a search on Modrinth,
 * then one on CurseForge, and the first answer wins. Both ways need a project named like the
 * profile and at least one of the pack's files present with the same content, which find_files_of
 * checks. An imported archive tells its release by version or file name. On a platform, some of
 * the newest releases are downloaded and compared instead.
 */
#include "modpacks/pack_search.h"

#include "content/room.h"
#include "core/text/text.h"
#include "modpacks/mod_archives.h"
#include "modpacks/pack_releases.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace modpacks {
namespace {

struct Project {
    std::string id, name;
};

// Takes the first hit whose whole name equals the wanted one but for ASCII case. A search also
// returns names that are merely similar, and those must not link a profile to a foreign pack.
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

/// Those of the pack's files that lie in the game directory with its content. Any other there may be the
/// user's, whatever it is called.
std::vector<std::string> find_files_of(const Context& context, const PlatformPack& pack,
                                       const fs::path& game_dir, std::stop_token stop) {
    std::mutex mutex; // guards found
    std::set<std::string> found;
    const std::size_t limit = context.content.access.write_concurrency_limit(8);
    const auto note = [&](const std::string& path) {
        const std::lock_guard lock(mutex);
        found.insert(path);
    };
    const auto look_at_file = [&](const ListedFile& file, std::stop_token inner) {
        // A file with a fault is left out of the comparison.
        if (file.fault) return;
        const std::string name = ownership::name_of(file.target);
        // A mod that the player switched off lies under another name but still belongs to the
        // pack. It is noted under its usual target either way, and the set counts it once even if
        // both are there.
        for (const fs::path& path : {game_dir / name, game_dir / ownership::switched_off(name)}) {
            if (has_digest(context.base.digests, path, file.digest, inner)) note(file.target);
        }
    };
    const auto look_at_override = [&](const Override& each, std::stop_token inner) {
        // Overrides have no published digest here, so the archive's entry itself is compared with
        // the file on the disk. One without a target has no place to look at.
        if (each.target && pack.archive.is_unpacked_at(each.entry, game_dir / *each.target, inner))
            note(*each.target);
    };
    const std::vector<ListedFile> files = pack.list_files(context.content.curseforge, stop);
    const std::vector<Override> overrides = pack.overrides();
    for_each_parallel(files, limit, stop, look_at_file);
    for_each_parallel(overrides, limit, stop, look_at_override);
    return {found.begin(), found.end()};
}

// Among the imported archives -------------------------------------------------------------------------------

/// The oldest one when the archive doesn't tell, so that an update is on offer.
const PackRelease& release_of(const PlatformPack& pack, const std::string& file_name,
                              const std::vector<PackRelease>& releases) {
    // The list must not be empty, because the last resort is its last element. The result refers
    // into the list, which has to outlive it.
    for (const PackRelease& release : releases) {
        if (!pack.version) break;
        // On Modrinth the version must equal the ID or the label. A CurseForge label is free text,
        // so there it is enough that it contains the version, as "Some Pack 1.4" does for "1.4".
        if (pack.platform == Platform::modrinth ? release.id == pack.version || release.label == pack.version
                                                : release.label.find(*pack.version) != std::string::npos)
            return release;
    }
    for (const PackRelease& release : releases) {
        if (release.on_curseforge && release.on_curseforge->fileName == file_name) return release;
    }
    // The lists come with the newest first, so the last is the oldest.
    return releases.back();
}

std::optional<ExternalPackState> identify_archive(const Context& context, Platform platform,
                                                  const fs::path& file, const Profile& profile,
                                                  std::stop_token stop) {
    // Each profile without a known pack has all archives looked into, and a stranger's may be huge.
    constexpr std::uint64_t longest = 8 << 20; // some 15,000 files
    std::optional<PlatformPack> pack;
    // An archive that can't be opened as this platform's pack leaves pack empty and is passed
    // over, so the search goes on with the next platform or file.
    pass_over_errors([&] { pack.emplace(platform, file, stop, longest); });
    if (!pack) return std::nullopt;
    const std::string name = pack->name.value_or("");
    // The name is compared before anything is asked of the platform, so archives of other packs
    // cost no requests.
    if (!equal_ignoring_ascii_case(name, profile.name)) return std::nullopt;

    const std::optional<Project> project = find_project(context, platform, name, stop);
    if (!project) return std::nullopt;
    // Not filtered by the profile's game, unlike in search_platform: the archive may be of a
    // release for another one.
    const std::vector<PackRelease> releases = fetch_pack_releases(context, platform, project->id, {}, stop);
    if (releases.empty()) return std::nullopt;
    std::vector<std::string> files =
        find_files_of(context, *pack, context.profiles.resolve_profile_game_dir(profile), stop);
    // Equal names alone don't prove that the profile came from this pack.
    if (files.empty()) return std::nullopt;
    const std::string file_name = file.filename();
    const PackRelease& release = release_of(*pack, file_name, releases);
    return {{platform_name(platform), project->id, release.id, name, std::move(files), release.date}};
}

// On the platforms ------------------------------------------------------------------------------------------

struct Candidate {
    std::size_t place = 0; // among the releases
    std::vector<std::string> files;
};

/// The one with the most of its files in the game directory; of equals, the newer. It may have none. Throws
/// why the newest couldn't be had when none could.
Candidate best_candidate(const Context& context, const std::vector<PackRelease>& releases,
                         const fs::path& game_dir, std::stop_token stop) {
    std::mutex mutex; // guards best
    std::optional<Candidate> best;
    std::string error_of_newest;
    const auto look_at = [&](std::size_t place, std::stop_token inner) {
        try {
            const DownloadedPack archive(context, releases[place], inner);
            std::vector<std::string> files = find_files_of(context, archive.pack, game_dir, inner);
            // Locked only after the download and the comparison, so that these run side by side.
            const std::lock_guard lock(mutex);
            // Workers finish in any order, so a tie has to be settled by place. With 40 files at
            // place 0 and 55 at place 2, place 2 wins; with 40 at both, place 0 does, whichever
            // came first.
            if (!best || files.size() > best->files.size() ||
                (files.size() == best->files.size() && place < best->place))
                best = {place, std::move(files)};
        } catch (const Error& error) {
            // Only the worker of place 0 writes this, so it needs no lock. Other failures are
            // dropped, as one release that could be had is enough.
            if (place == 0) error_of_newest = error.what();
        }
    };
    run_parallel(releases.size(), context.content.access.write_concurrency_limit(4), stop, look_at);
    if (!best) throw Error(error_of_newest);
    return std::move(*best);
}

std::optional<ExternalPackState> search_platform(const Context& context, Platform platform,
                                                 const Profile& profile, std::stop_token stop) {
    const bool on_modrinth = platform == Platform::modrinth;
    const std::optional<Project> project = find_project(context, platform, profile.name, stop);
    if (!project) return std::nullopt;
    std::vector<PackRelease> releases =
        fetch_pack_releases(context, platform, project->id, content::GameFilter::of(profile), stop);
    if (releases.empty()) return std::nullopt;
    // Each candidate's archive is downloaded, so only the newest 8 from Modrinth or 5 from
    // CurseForge are looked at.
    releases.resize(std::min<std::size_t>(releases.size(), on_modrinth ? 8 : 5));

    Candidate best;
    try {
        best = best_candidate(context, releases, context.profiles.resolve_profile_game_dir(profile), stop);
    } catch (const Error&) {
        // On Modrinth the failure leaves best without files, which ends in no answer below, and
        // relink_modpack_source can go on to CurseForge. That is the last place to look, so there
        // the player gets the error.
        if (!on_modrinth) throw;
    }
    if (best.files.empty()) return std::nullopt; // only called like the profile
    return {{platform_name(platform), project->id, releases[best.place].id, project->name,
             std::move(best.files), releases[best.place].date}};
}

} // namespace

std::optional<ExternalPackState> find_imported_pack_source(const Context& context, const Profile& profile,
                                                           std::stop_token stop) {
    std::vector<FolderEntry> entries;
    // A folder that can't be listed counts as an empty one, and the platforms can still be
    // searched.
    pass_over_errors([&] { entries = list_folder(context.imports_dir()); });
    for (const FolderEntry& entry : entries) {
        if (entry.kind != FolderEntry::Kind::file) continue;
        // The file's name doesn't tell its platform, so each archive is tried as a pack of both,
        // Modrinth first.
        for (const Platform platform : {Platform::modrinth, Platform::curseforge}) {
            // Checked before each attempt, so that a stop doesn't have to wait until the whole
            // folder is looked through.
            if (stop.stop_requested()) throw Stopped();
            if (auto found =
                    identify_archive(context, platform, context.imports_dir() / entry.name, profile, stop))
                return found;
        }
    }
    return std::nullopt;
}

std::optional<ExternalPackState> relink_modpack_source(const Context& context, const Profile& profile,
                                                       std::stop_token stop) {
    if (auto found = find_imported_pack_source(context, profile, stop)) return found;
    if (auto found = search_platform(context, Platform::modrinth, profile, stop)) return found;
    // Without a key the search on CurseForge is left out, and the answer is that nothing was
    // found, not an error.
    if (!context.content.access.has_curseforge_key()) return std::nullopt;
    return search_platform(context, Platform::curseforge, profile, stop);
}

} // namespace modpacks
