/*
 * Lists the versions of a loader that fit a game, and picks one for a modpack. Fabric's and
 * Quilt's services are asked about the game itself and answer with JSON; for Forge and NeoForge
 * the repository's whole list is fetched and filtered by a prefix made from the game's version.
 * Either way the result is a vector of LoaderVersion, which is empty for vanilla or when nothing
 * fits. The choice for a modpack falls back on that list when the pack names no version.
 */
#include "loaders/loader_versions.h"

#include "core/text/text.h"
#include "loaders/loader_services.h"

#include <algorithm>
#include <limits>

namespace {

/// An entry of the list that Fabric's service gives; it has more members.
struct FabricLoaderEntry {
    LoaderVersion loader;
};

struct QuiltLoaderMeta {
    std::string version;
};
struct QuiltLoaderEntry {
    QuiltLoaderMeta loader;
};

} // namespace

// Specializations of a template in json can't stand in an unnamed namespace, so that one is closed
// before them and opened again afterwards.
template <>
struct json::Describe<FabricLoaderEntry> {
    static constexpr Field fields[] = {field<&FabricLoaderEntry::loader>()};
    static constexpr Info info{"FabricLoaderEntry", fields};
};
template <>
struct json::Describe<QuiltLoaderMeta> {
    static constexpr Field fields[] = {field<&QuiltLoaderMeta::version>()};
    static constexpr Info info{"QuiltLoaderMeta", fields};
};
template <>
struct json::Describe<QuiltLoaderEntry> {
    static constexpr Field fields[] = {field<&QuiltLoaderEntry::loader>()};
    static constexpr Info info{"QuiltLoaderEntry", fields};
};

namespace {

/// What Fabric's or Quilt's service lists for a game.
/// One that it doesn't know gets an error's status: Fabric's 400 with an empty list, Quilt's 404.
std::string fetch_list(http::Web& web, ModLoader loader, const std::string& game_version,
                       std::stop_token stop) {
    return fetch_loader_text(web, loader, "/" + percent_encode(game_version), time_for_loader_list, stop,
                             [loader](http::Response& response) -> std::string {
                                 // These two answers mean that the game has no versions. Other
                                 // errors throw, so that a service out of order isn't mistaken for
                                 // an empty list.
                                 if (response.status() == 400 && trim(response.text()) == "[]") return "[]";
                                 if (response.status() == 404 && loader == ModLoader::quilt) return "[]";
                                 response.fail_unless_ok();
                                 return response.text();
                             });
}

// Keeps the order of the service, unlike the list for Quilt, which is sorted here.
std::vector<LoaderVersion> list_fabric_versions(const std::string& answer) {
    std::vector<LoaderVersion> versions;
    for (FabricLoaderEntry& entry : json::read_record_text<std::vector<FabricLoaderEntry>>(answer))
        versions.push_back(std::move(entry.loader));
    return versions;
}

std::vector<LoaderVersion> list_quilt_versions(const std::string& answer) {
    std::vector<LoaderVersion> versions;
    for (QuiltLoaderEntry& entry : json::read_record_text<std::vector<QuiltLoaderEntry>>(answer))
        versions.push_back({std::move(entry.loader.version)});
    // Newest first: "0.20.0" comes before "0.20.0-beta.9", since a release has the greatest
    // possible last number in its key. Equal keys keep the service's order.
    std::stable_sort(versions.begin(), versions.end(), [](const LoaderVersion& a, const LoaderVersion& b) {
        return version_sort_key(a.version) > version_sort_key(b.version);
    });
    return versions;
}

/// The versions that a Maven repository has of something, in its order.
std::vector<std::string_view> parse_maven_metadata_versions(std::string_view document) {
    constexpr std::string_view opening = "<version>", closing = "</version>";
    // The views point into the document's text, which must outlive them.
    std::vector<std::string_view> versions;
    for (;;) {
        // The text searched for ends with its bracket, so the enclosing "versions" element doesn't
        // match.
        const std::size_t begin = document.find(opening);
        if (begin == std::string_view::npos) return versions;
        document.remove_prefix(begin + opening.size());
        const std::size_t end = document.find(closing);
        // An element cut off at the end of the text is dropped; those read before it stay.
        if (end == std::string_view::npos) return versions;
        versions.push_back(document.substr(0, end));
        document.remove_prefix(end + closing.size());
    }
}

/// How NeoForge's versions for a game begin: "20.4." for 1.20.4, "21.0." for 1.21, "26.1.0." for 26.1. Empty
/// for a name that is no number.
std::string neoforge_version_prefix(const std::string& game_version) {
    std::vector<std::string_view> parts = split(game_version, '.');
    // A snapshot such as "24w14a" ends here, as its first part is no number.
    if (!parse_number(parts[0])) return {};
    if (parts[0] == "1") {
        if (parts.size() == 1) return {};
        parts.erase(parts.begin());
        parts.resize(2, "0");
    } else {
        parts.resize(3, "0");
    }
    std::string prefix;
    // The dot after the last part keeps "20.4." from matching "20.40.1".
    for (const std::string_view part : parts) prefix.append(part).append(".");
    return prefix;
}

/// Those of a repository's versions that begin so, without their first characters. They come newest first by
/// all their numbers ("14.23.5.2860"), as the repositories keep no order that can be relied on.
std::vector<LoaderVersion> list_repository_versions(const std::string& document, const std::string& prefix,
                                                    std::size_t dropped) {
    std::vector<LoaderVersion> versions;
    for (const std::string_view version : parse_maven_metadata_versions(document)) {
        // An empty prefix would match every version, so it has to give none. For Forge,
        // "1.20.1-47.2.0" loses the 7 characters of "1.20.1-" and becomes "47.2.0"; NeoForge drops
        // 0 and keeps the whole name.
        if (!prefix.empty() && version.starts_with(prefix))
            versions.push_back({std::string(version.substr(dropped))});
    }
    // Turned round first because the sort below is stable: of versions with equal numbers, such as
    // "21.0.1-beta" and "21.0.1", the one later in the document comes first.
    std::reverse(versions.begin(), versions.end());
    std::ranges::stable_sort(versions, std::greater(), [](const LoaderVersion& entry) {
        // What follows a dash doesn't count, and a part that is no number counts as 0. The vectors
        // compare number by number, so 2860 beats 288, which it would not as text.
        std::vector<std::uint64_t> numbers;
        for (const std::string_view part :
             split(std::string_view(entry.version).substr(0, entry.version.find('-')), '.'))
            numbers.push_back(parse_number(part).value_or(0));
        return numbers;
    });
    return versions;
}

} // namespace

std::vector<LoaderVersion> list_loader_versions(http::Web& web, ModLoader loader,
                                                const std::string& game_version, std::stop_token stop) {
    auto fetch_all = [&] {
        return fetch_loader_text(web, loader, "/maven-metadata.xml", time_for_loader_list, stop);
    };
    // The dash at the end keeps game "1.20" from taking the versions of "1.20.1".
    const std::string with_game = game_version + "-"; // "1.20.1-47.2.0"
    switch (loader) {
    case ModLoader::vanilla: break;
    case ModLoader::fabric: return list_fabric_versions(fetch_list(web, loader, game_version, stop));
    case ModLoader::quilt: return list_quilt_versions(fetch_list(web, loader, game_version, stop));
    case ModLoader::forge: return list_repository_versions(fetch_all(), with_game, with_game.size());
    case ModLoader::neoforge:
        return list_repository_versions(fetch_all(), neoforge_version_prefix(game_version), 0);
    }
    return {};
}

std::array<std::uint64_t, 4> version_sort_key(std::string_view version) {
    // "0.20.0-beta.9" gives 0, 20, 0, 9, and "0.20.0" gives 0, 20, 0 and the maximum. Numbers that
    // are missing stay 0. A fourth one before the dash is dropped, so "14.23.5.2859" and
    // "14.23.5.2860" get the same key.
    std::array<std::uint64_t, 4> key{};
    std::size_t found = 0;
    for (const std::string_view part : split(version.substr(0, version.find('-')), '.')) {
        const std::optional<std::uint64_t> number = parse_number(part);
        if (number && found < 3) key[found++] = *number;
    }
    const bool is_preview = version.find('-') != std::string_view::npos;
    // A preview counts by what follows its last dot; in "1.0-beta" that is "0-beta", which is no
    // number and gives 0.
    key[3] = is_preview ? parse_number(split(version, '.').back()).value_or(0)
                        : std::numeric_limits<std::uint64_t>::max();
    return key;
}

ModLoader parse_torvane_modpack_loader(std::string_view name) {
    // Case and surrounding blanks don't matter. An unknown name throws below instead of counting
    // as vanilla, so that a pack doesn't lose its loader unnoticed.
    const std::string plain = to_lower_ascii(trim(name));
    if (plain == "neo_forge" || plain == "neo-forge") return ModLoader::neoforge;
    if (const std::optional<ModLoader> loader = loader_named(plain)) return *loader;
    throw Error("Nicht unterstützter Modloader im Torvane-Modpack: " + plain);
}

ResolvedLoader resolve_torvane_modpack_loader_version(http::Web& web, const std::string& loader_name,
                                                      const std::optional<std::string>& loader_version,
                                                      const std::string& game_version, std::stop_token stop) {
    // In this function loader_name is the parameter, which hides the function of the same name.
    const ModLoader loader = parse_torvane_modpack_loader(loader_name);
    if (loader == ModLoader::vanilla) return {loader, {}};
    // A version that the pack names is taken as it is, only trimmed, without asking the service
    // whether it exists. Blank text counts as none.
    if (loader_version && !trim(*loader_version).empty()) return {loader, std::string(trim(*loader_version))};
    const std::vector<LoaderVersion> versions = list_loader_versions(web, loader, game_version, stop);
    if (versions.empty())
        throw Error("Keine " + loader_name + "-Version für Minecraft " + game_version + " gefunden");
    // The first stable entry wins even if others stand before it; if none is marked stable, the
    // front of the list is taken, which exists because an empty list has thrown above.
    auto stable = std::find_if(versions.begin(), versions.end(), [](const auto& v) { return v.stable; });
    return {loader, (stable == versions.end() ? versions.front() : *stable).version};
}
