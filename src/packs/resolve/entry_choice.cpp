/*
 * Tries the projects of an entry one after the other and takes the first release that fits the
 * game; find_substitute_project is asked only when none of them has one. The entry's own project
 * comes first, then the alternatives in their stored order. Questions go through the shared
 * Platforms, so entries that are resolved side by side use each other's answers.
 */
#include "packs/resolve/entry_choice.h"

#include "content/room.h"
#include "core/text/text.h"
#include "packs/data/data_paths.h"
#include "packs/resolve/substitutes.h"

namespace packs {
namespace {

std::optional<std::string> newest_release(Platforms& platforms, const PackAlternative& project,
                                          const std::string& content_type, const Game& game,
                                          const std::stop_token& stop) {
    if (!is_valid_content_ref(project.source, project.projectId)) throw Error("Ungültiges Ersatzprojekt");
    if (project.source == "modrinth") {
        // Comes first because it teaches Platforms the newest versions of many projects at once,
        // so that the next line often needs no request.
        platforms.ask_together(game, stop);
        return platforms.newest_modrinth_version(project.projectId, filter_for(game, content_type), stop);
    }
    if (project.source == "curseforge") {
        const std::optional<std::uint64_t> mod_id = parse_number(project.projectId);
        if (!mod_id) throw Error("Ungültige CurseForge-ID");
        return platforms.curseforge_files(*mod_id, filter_for(game, content_type), stop).newest;
    }
    for (const content::TorvaneCatalogContent& item :
         platforms.catalogue(content_type, game.game_version, stop)) {
        if (item.projectId == project.projectId) return item.releaseId;
    }
    return std::nullopt;
}

} // namespace

Choice resolve_pack_entry(Platforms& platforms, const PackMod& entry, const Game& game,
                          std::stop_token stop) {
    if (!entry.takes_part()) return std::nullopt;
    if (entry.legacy) {
        // Called for its exception: an entry without a download throws here instead of giving
        // nothing. The answer itself is kept in Platforms for the fetching later on.
        platforms.legacy_download(*entry.legacy, game, stop);
        return PackVersionChoice{"legacy", entry.key, entry.name};
    }
    const std::optional<std::string> project_id = project_id_in(entry.key);
    if (!project_id) throw Error("Ungültiger gespeicherter Projektschlüssel");
    if (entry.contentType == "mod" && !is_forge_family(game.loader) && !is_fabric_family(game.loader))
        return std::nullopt;

    std::vector<PackAlternative> candidates = entry.alternatives;
    // Must stand at the front, as the search for a substitute starts from candidates.front().
    candidates.insert(candidates.begin(), {entry.source, *project_id, entry.name});
    for (const PackAlternative& candidate : candidates) {
        if (const auto release = newest_release(platforms, candidate, entry.contentType, game, stop))
            return PackVersionChoice{candidate.source, *release, candidate.name};
    }
    return find_substitute_project(platforms, candidates.front(), entry.contentType, game, stop);
}

WorkAhead<Choice> resolve_pack_entries(const Context& context, Platforms& platforms,
                                       const std::vector<PackMod>& entries, const Game& game) {
    return {entries.size(), context.content.access.download_concurrency_limit(16),
            [&](std::size_t index, std::stop_token stop) {
                const PackMod& entry = entries[index];
                // Templates keep their place with an empty choice, so that an index means the same
                // in choices and entries.
                return entry.is_template() ? Choice() : resolve_pack_entry(platforms, entry, game, stop);
            }};
}

} // namespace packs
