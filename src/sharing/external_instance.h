// An instance of another launcher, as a scan finds it and as the page sends it back for the import.
#pragma once

#include "core/json/records.h"

namespace sharing {

enum class ExternalLauncherKind { multimc, prism, curseforge, modrinth };

struct ExternalInstance {
    ExternalLauncherKind kind = ExternalLauncherKind::multimc;
    std::string launcherLabel;
    std::string instancePath;
    std::string gameDir; // the instance's folder or one in it; need not exist
    std::string name;
    // None where the instance's files don't tell.
    std::optional<std::string> mcVersion;
    std::optional<std::string> loader;        // may be one that this launcher doesn't know
    std::optional<std::string> loaderVersion; // without the game's version: "47.2.0"
    std::uint32_t modsCount = 0;
    bool hasConfig = false;
    bool hasResourcepacks = false;
    bool hasShaderpacks = false;
    bool hasWorlds = false;
    bool hasScreenshots = false;
    bool hasOptions = false;
};

} // namespace sharing

template <>
struct json::Describe<sharing::ExternalLauncherKind> {
    static constexpr std::string_view names[] = {"multimc", "prism", "curseforge", "modrinth"};
};

template <>
struct json::Describe<sharing::ExternalInstance> {
    using R = sharing::ExternalInstance;
    static constexpr Field fields[] = {
        field<&R::kind>(),
        field<&R::launcherLabel>(),
        field<&R::instancePath>(),
        field<&R::gameDir>(),
        field<&R::name>(),
        field<&R::mcVersion>(),
        field<&R::loader>(),
        field<&R::loaderVersion>(),
        field<&R::modsCount>(),
        field<&R::hasConfig>(),
        field<&R::hasResourcepacks>(),
        field<&R::hasShaderpacks>(),
        field<&R::hasWorlds>(),
        field<&R::hasScreenshots>(),
        field<&R::hasOptions>(),
    };
    static constexpr Info info{"ExternalInstance", fields};
};
