// What mods need of each other on Modrinth. A dependency names a project, of which any fitting version will
// do, or one version of it: a fixed dependency, which wins over every other choice.
#pragma once

#include "packs/resolve/platforms.h"

namespace packs {

/// What the dependencies of a game directory's mods are looked up for.
struct Target {
    Game game;
    bool has_forgified_api = false; // of its own, not from the pack
};

/// Version ids by project id.
using PinnedVersions = std::map<std::string, std::string>;

inline constexpr std::string_view forgified_fabric_api = "Aqlf1Shp";

struct Dependency {
    std::string project_id;
    std::optional<std::string> version_id;
    bool stands_in_for_fabric_api = false;
};

/// Nothing for one that isn't required or names nothing. On Forge and NeoForge the Forgified Fabric API takes
/// the place of the Fabric API, unless the target has it already.
std::optional<Dependency> required_dependency(Platforms& platforms, const content::ModrinthDependency& listed,
                                              const Target& target, std::stop_token stop);

/// The versions that the given ones and all they need insist on. Throws when those contradict each other.
PinnedVersions check_fixed_dependency_constraints(Platforms& platforms,
                                                  const std::vector<std::string>& version_ids,
                                                  const Target& target, std::stop_token stop);

} // namespace packs
