/*
 * Looks for another project to offer in place of one that has nothing for the wanted game, and
 * returns it as a choice or as nothing. find_substitute_project tries the fixed table of ports
 * first, then searches by name through SubstituteSearch. A hit must have the same name key and a
 * second sign, a common repository or, on the other platform, a common author. The project's own
 * platform is searched before the other, and the first candidate with a fitting release wins.
 */
#include "packs/resolve/substitutes.h"

#include "core/text/text.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace packs {
namespace {

using content::CurseForgeMod;
using content::ModrinthMod;
using content::ModrinthModDetail;

// Slug and id both serve to recognise a project; versions are asked for by the id alone.
struct PortedProject {
    std::string_view slug, id;
    std::string_view label; // when it stands in for the other one
};

/// The original for Fabric, and its port to Forge.
constexpr std::pair<PortedProject, PortedProject> ports[] = {
    {{"iris", "YL57xq9U", "Iris (Oculus-Grundlage)"}, {"oculus", "GchcoXML", "Oculus (Iris-Port)"}},
    {{"sodium", "AANobbMI", "Sodium (Embeddium-Grundlage)"},
     {"embeddium", "sk9rgfiA", "Embeddium (Sodium-Port)"}},
    {{"lithium", "gvQqBUqZ", "Lithium (Radium-Grundlage)"}, {"radium", "2gvRmQXx", "Radium (Lithium-Port)"}},
    {{"fabric-api", "P7dR8mSH", "Fabric API"}, {"forgified-fabric-api", "Aqlf1Shp", "Forgified Fabric API"}},
};

// Crosses from one side of the table to the other: "sodium" gives Embeddium for "neoforge", but
// nothing for "fabric", where it is on the right side already. An empty loader belongs to neither
// family and matches nothing. The pointer leads into the static table, so it stays valid.
const PortedProject* equivalent_loader_project(std::string_view project, std::string_view loader) {
    for (const auto& [original, port] : ports) {
        if (is_forge_family(loader) && is_one_of(project, original.slug, original.id)) return &port;
        if (is_fabric_family(loader) && is_one_of(project, port.slug, port.id)) return &original;
    }
    return nullptr;
}

std::optional<std::string> repository_of(const CurseForgeMod& mod) {
    return mod.links ? mod.links->sourceUrl : std::nullopt;
}

// A withdrawn project has no repository, and so can't match by one.
std::optional<std::string> repository_of(const std::optional<ModrinthModDetail>& project) {
    return project ? project->source_url : std::nullopt;
}

bool has_author(const CurseForgeMod& mod, std::string_view name) {
    return std::ranges::any_of(
        mod.authors, [&](const auto& author) { return equal_ignoring_ascii_case(author.name, name); });
}

// An equal name proves little by itself, so each search below asks for a second sign too.
bool has_same_name(std::string_view left, std::string_view right) {
    return project_name_key(left) == project_name_key(right);
}

// Meant for a single call: platforms and content_type refer to the caller's objects.
struct SubstituteSearch {
    Platforms& platforms;
    const std::string& content_type;
    const Game filter;
    const std::stop_token stop;

    // Nothing when no version fits, so that the caller goes on to its next candidate.
    Choice on_modrinth(const std::string& project_id, const std::string& label) const {
        const auto& version = platforms.newest_modrinth_version(project_id, filter, stop);
        return version ? Choice({"modrinth", *version, label}) : std::nullopt;
    }

    Choice on_curseforge(std::uint64_t mod_id, const std::string& label) const {
        const auto& file = platforms.curseforge_files(mod_id, filter, stop).newest;
        return file ? Choice({"curseforge", *file, label}) : std::nullopt;
    }

    /// A project's record has no author; only search hits do.
    std::optional<std::string> author_of(const ModrinthModDetail& project) const {
        // No game goes into this search: the project is being replaced because it has nothing for
        // that game, and a filter could hide it.
        for (const ModrinthMod& hit : platforms.search_modrinth({project.slug, content_type}, stop)) {
            if (hit.project_id == project.id) return hit.author;
        }
        // Without an author only the repository can vouch for a hit on CurseForge.
        return std::nullopt;
    }

    /// A twin is known by what its original says of itself, so one that was withdrawn has none.
    Choice for_modrinth_project(const std::string& project_id) const {
        const std::optional<ModrinthModDetail>& original = platforms.modrinth_project(project_id, stop);
        if (!original) return std::nullopt;
        const ModrinthModDetail& base = *original;
        const content::Search search{base.title, content_type, filter};
        for (const ModrinthMod& hit : platforms.search_modrinth(search, stop)) {
            // The name is compared first, as the repository check below needs the record of each
            // hit that is left.
            if (hit.project_id == base.id || !has_same_name(hit.title, base.title)) continue;
            if (!same_source_repository(base.source_url,
                                        repository_of(platforms.modrinth_project(hit.project_id, stop))))
                continue;
            if (Choice found = on_modrinth(hit.project_id, hit.title + " (passendes Loader-Projekt)"))
                return found;
        }

        // With a key, a failure there is an error: else a mod that came from there would be taken out of the
        // profiles whenever CurseForge is down.
        if (!platforms.has_curseforge_key()) return std::nullopt;
        // This costs a search of its own, so it waits until the loop above has found nothing and a
        // key is known to be there.
        const std::optional<std::string> author = author_of(base);
        for (const CurseForgeMod& mod : platforms.search_curseforge(search, stop)) {
            if (!has_same_name(mod.name, base.title)) continue;
            // Between the platforms one sign is enough, author or repository.
            if (!(author && has_author(mod, *author)) &&
                !same_source_repository(base.source_url, repository_of(mod)))
                continue;
            if (Choice found = on_curseforge(mod.id, mod.name + " (gleiches Projekt, CurseForge)"))
                return found;
        }
        return std::nullopt;
    }

    // Mirrors for_modrinth_project, with CurseForge first. Its records carry authors and links
    // themselves, so the first loop needs nothing beyond the search.
    Choice for_curseforge_project(std::uint64_t mod_id) const {
        const std::optional<CurseForgeMod>& original = platforms.curseforge_mod(mod_id, stop);
        if (!original) return std::nullopt;
        const CurseForgeMod& base = *original;
        const content::Search search{base.name, content_type, filter};
        for (const CurseForgeMod& mod : platforms.search_curseforge(search, stop)) {
            if (mod.id == base.id || !has_same_name(mod.name, base.name)) continue;
            if (!same_source_repository(repository_of(base), repository_of(mod))) continue;
            if (Choice found = on_curseforge(mod.id, mod.name + " (passendes Loader-Projekt)")) return found;
        }

        for (const ModrinthMod& hit : platforms.search_modrinth(search, stop)) {
            if (!has_same_name(hit.title, base.name)) continue;
            // The author is compared first; the Modrinth record is only asked for when that fails.
            if (!has_author(base, hit.author) &&
                !same_source_repository(repository_of(platforms.modrinth_project(hit.project_id, stop)),
                                        repository_of(base)))
                continue;
            if (Choice found = on_modrinth(hit.project_id, hit.title + " (gleiches Projekt, Modrinth)"))
                return found;
        }
        return std::nullopt;
    }
};

// Makes different spellings of one link equal: "Owner/Tool.git/" loses the slash, then ".git", and
// becomes "owner/tool". Slashes go first, as ".git" is only found at the very end.
std::string plain_repository(std::string_view url) {
    while (url.ends_with('/')) url.remove_suffix(1);
    while (url.ends_with(".git")) url.remove_suffix(4);
    return to_lower(url);
}

} // namespace

// A CurseForge id must be a number, or value() throws.
Choice find_substitute_project(Platforms& platforms, const PackAlternative& project,
                               const std::string& content_type, const Game& game, std::stop_token stop) {
    const SubstituteSearch search{platforms, content_type, filter_for(game, content_type), std::move(stop)};
    if (project.source == "curseforge")
        return search.for_curseforge_project(parse_number(project.projectId).value());
    if (project.source != "modrinth") return std::nullopt;
    // Only a mod's filter has a loader.
    if (const PortedProject* port = equivalent_loader_project(project.projectId, search.filter.loader)) {
        // A port without a fitting version isn't the end: the search by name follows.
        if (Choice found = search.on_modrinth(std::string(port->id), std::string(port->label))) return found;
    }
    return search.for_modrinth_project(project.projectId);
}

// Collects letters and digits into words and joins those that don't name a loader: "NeoForge-Tool
// 2" gives "tool2". Only whole words are dropped, so "Transport" stays. The space added at the end
// closes the last word, which would otherwise never reach the key.
std::string project_name_key(std::string_view name) {
    const std::string lower = to_lower(name) + " ";
    std::string key, word;
    for (std::size_t next = 0; next < lower.size();) {
        const std::size_t start = next;
        UChar32 letter = 0;
        // Moves next past one whole character. Malformed bytes give a negative letter, which ends
        // a word as punctuation does.
        U8_NEXT(lower.data(), next, lower.size(), letter);
        if (u_isUAlphabetic(letter) || (U_GET_GC_MASK(letter) & U_GC_N_MASK) != 0) {
            word.append(lower, start, next - start);
            continue;
        }
        if (!is_one_of(word, "port", "forge", "quilt", "fabric", "neoforge")) key += word;
        word.clear();
    }
    return key;
}

// A missing link equals nothing, not even another missing one.
bool same_source_repository(const std::optional<std::string>& left, const std::optional<std::string>& right) {
    return left && right && !left->empty() && plain_repository(*left) == plain_repository(*right);
}

} // namespace packs
