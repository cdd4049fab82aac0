// Which versions of a mod loader there are for a version of the game.
#pragma once

#include "core/http/web.h"
#include "profiles/profile.h"

#include <array>
#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

struct LoaderVersion {
    std::string version; // as a profile names it
    bool stable = true;  // only Fabric tells
};

template <>
struct json::Describe<LoaderVersion> {
    static constexpr Field fields[] = {field<&LoaderVersion::version>(), field<&LoaderVersion::stable>()};
    static constexpr Info info{"LoaderVersion", fields};
};

/// The newest first. Asks the loader's service each time; a game that it doesn't know has no versions.
std::vector<LoaderVersion> list_loader_versions(http::Web& web, ModLoader loader,
                                                const std::string& game_version, std::stop_token stop = {});

/// By which versions are ordered: three numbers, and then one that puts a release after its previews.
std::array<std::uint64_t, 4> version_sort_key(std::string_view version);

/// The loader that one of the maker's modpacks names. Throws for a name that is none.
ModLoader parse_torvane_modpack_loader(std::string_view name);

struct ResolvedLoader {
    ModLoader loader = ModLoader::vanilla;
    std::optional<std::string> version; // none for vanilla
};
/// The loader of such a modpack in the version that it names, else in the newest stable one for its game.
ResolvedLoader resolve_torvane_modpack_loader_version(http::Web& web, const std::string& loader_name,
                                                      const std::optional<std::string>& loader_version,
                                                      const std::string& game_version,
                                                      std::stop_token stop = {});
