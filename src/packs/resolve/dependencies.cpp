/*
 * Finds the Modrinth versions that a set of mods insists on. A Pass walks from the given versions
 * through their required dependencies and collects each fixed one as a demand. As a demand can
 * change which version is visited, and with it what is needed, check_fixed_dependency_constraints
 * repeats the walk with the demands as pins until they stay the same. Only then does a
 * contradiction count.
 */
#include "packs/resolve/dependencies.h"

#include "core/text/text.h"

namespace packs {
namespace {

using content::ModrinthVersion;

// Pins can alternate for ever, so the number of walks needs a limit.
constexpr int most_passes = 16;
// Counts the different versions of one walk; the 1001st ends it with an error.
constexpr std::size_t most_versions = 1000;

/// One walk through all that the versions need, with the pins that the walk before it has found.
struct Pass {
    Platforms& platforms;
    const Target& target;
    const PinnedVersions& pinned;
    const std::stop_token& stop;
    std::vector<std::string> to_visit; // taken from the end

    // Starts empty in each pass, so demands of versions that are no longer reached fall away.
    PinnedVersions demanded = {};
    std::map<std::string, std::string> demanded_by = {}; // versions' names by project id
    std::optional<std::string> conflict = {};            // may be gone once the pins are followed

    void walk() {
        std::set<std::string> visited;
        while (!to_visit.empty()) {
            if (stop.stop_requested()) throw Stopped();
            // The version named in the list has to fit the game even if a pin replaces it right
            // after.
            const ModrinthVersion* version = &fitting_version(to_visit.back());
            to_visit.pop_back();
            if (const auto pin = pinned.find(version->project_id); pin != pinned.end())
                version = &fitting_version(pin->second);
            // Tested after the pin is applied, so that two ids that lead to one pinned version
            // count once. This also ends circles of dependencies.
            if (!visited.insert(version->id).second) continue;
            if (visited.size() > most_versions) throw Error("Zu viele Pack-Abhängigkeiten");
            // The loop holds on to this version while others are looked up, so references from
            // Platforms have to stay valid meanwhile.
            for (const content::ModrinthDependency& listed : version->dependencies) {
                const std::optional<Dependency> needed = required_dependency(platforms, listed, target, stop);
                if (!needed) continue;
                to_visit.push_back(needed->version_id ? demand(*version, *needed)
                                                      : any_version(needed->project_id));
            }
        }
    }

    const ModrinthVersion& fitting_version(const std::string& id) const {
        const ModrinthVersion& version = platforms.modrinth_version(id, stop);
        if (std::ranges::count(version.game_versions, target.game.game_version) == 0 ||
            std::ranges::count(version.loaders, target.game.loader) == 0) {
            throw Error("Feste Abhängigkeit " + version.name + " (Version " + version.id +
                        ") passt nicht zu Minecraft " + describe(target.game));
        }
        return version;
    }

    std::string demand(const ModrinthVersion& by, const Dependency& needed) {
        const std::string &project = needed.project_id, &id = *needed.version_id;
        const ModrinthVersion& version = fitting_version(id);
        if (version.project_id != project) {
            throw Error("Ungültige Abhängigkeit von " + by.name + ": Version " + id +
                        " gehört zu einem anderen Projekt");
        }
        // Only noted, not thrown: the version that makes one of the demands may not be reached any
        // more once the pins are followed. The later demand wins for the next pass.
        if (const auto earlier = demanded.find(project); earlier != demanded.end() && earlier->second != id) {
            conflict = "Unvereinbare feste Abhängigkeiten für " + version.name + ": " + demanded_by[project] +
                       " benötigt Version " + earlier->second + ", " + by.name + " benötigt Version " + id +
                       ".";
        }
        demanded[project] = id;
        demanded_by[project] = by.name;
        return id;
    }

    std::string any_version(const std::string& project) const {
        // With a pin no newest version is looked for, so a project without a newest one for this
        // game doesn't fail here.
        if (const auto pin = pinned.find(project); pin != pinned.end()) return pin->second;
        if (const auto& newest = platforms.newest_modrinth_version(project, target.game, stop))
            return *newest;
        throw Error("Keine passende Pflichtabhängigkeit: Projekt " + project + ", Minecraft " +
                    describe(target.game));
    }
};

} // namespace

std::optional<Dependency> required_dependency(Platforms& platforms, const content::ModrinthDependency& listed,
                                              const Target& target, std::stop_token stop) {
    if (listed.dependency_type != "required" || (!listed.project_id && !listed.version_id))
        return std::nullopt;
    // A dependency may name only a version; its project then has to be looked up, as demands are
    // kept by project.
    const std::string& project = listed.project_id
                                     ? *listed.project_id
                                     : platforms.modrinth_version(*listed.version_id, stop).project_id;
    if (!is_forge_family(target.game.loader) || !is_one_of(project, "P7dR8mSH", "fabric-api"))
        return Dependency{project, listed.version_id};
    if (target.has_forgified_api) return std::nullopt;
    // The version asked for belongs to the Fabric API and means nothing in the other project, so
    // any fitting version will do.
    return Dependency{std::string(forgified_fabric_api), std::nullopt, true};
}

PinnedVersions check_fixed_dependency_constraints(Platforms& platforms,
                                                  const std::vector<std::string>& version_ids,
                                                  const Target& target, std::stop_token stop) {
    PinnedVersions pinned;
    for (int number = 0; number < most_passes; ++number) {
        Pass pass{platforms, target, pinned, stop, version_ids};
        pass.walk();
        // Without fixed dependencies the first pass ends here, both maps being empty. If a mod
        // demands c1 of project C, the first pass finds C at c1, and the second confirms it.
        if (pass.demanded == pinned) {
            if (pass.conflict) throw Error(*pass.conflict);
            return pinned;
        }
        pinned = pass.demanded;
    }
    // Suppose a2 is given and demands b1, b1 demands a1, and a1 needs nothing. The first pass pins
    // a1 and b1, the second visits only a1 and demands nothing, the third is like the first.
    throw Error("Die festen Pack-Abhängigkeiten ergeben keine stabile Versionsauswahl");
}

} // namespace packs
