/*
 * Answers which versions exist and fetches the record of a single one. The list comes from a cache
 * file while that is fresh; otherwise callers go through `lists_` to one fetch, which looks at the
 * cache again, asks the service and writes the file anew. If the service fails, the old cache is
 * the answer. The way to a single record skips the cache and reads the manifest itself.
 */
#include "versions/version_list.h"

#include "core/files/files.h"
#include "versions/minecraft_services.h"

#include <iostream>

namespace {

/// The content of version_cache.json.
struct VersionCache {
    std::uint64_t fetched_at = 0; // Unix seconds
    std::vector<McVersion> versions;
};

/// The service's list.
struct VersionManifest {
    std::vector<McVersion> versions;
};

} // namespace

// A specialization can't stand inside the unnamed namespace, and it must come before the first use
// of the record, so the namespace is closed here and opened again below.
template <>
struct json::Describe<VersionCache> {
    static constexpr Field fields[] = {field<&VersionCache::fetched_at>(), field<&VersionCache::versions>()};
    static constexpr Info info{"VersionCache", fields};
};

template <>
struct json::Describe<VersionManifest> {
    static constexpr Field fields[] = {field<&VersionManifest::versions>()};
    static constexpr Info info{"VersionManifest", fields};
};

namespace {

std::optional<VersionCache> read_version_cache(const std::filesystem::path& file) {
    // A cache that can't be read counts as none, so the list is fetched and the file written anew.
    try {
        return json::read_record_text<VersionCache>(read_file(file));
    } catch (const Error&) {
        return {};
    }
}

bool is_fresh(const std::optional<VersionCache>& cache, const Clock& clock) {
    // In seconds: an age of 1799 is fresh, 1800 is not.
    constexpr std::uint64_t lifetime = 30 * 60;
    // A time in the future gives a huge age.
    return cache && clock.unix_seconds() - cache->fetched_at < lifetime;
}

void write_version_cache(const std::filesystem::path& file, const VersionCache& cache) {
    try {
        write_file_atomic(file, json::write_compact_json(cache));
    } catch (const Error&) {
        // The next call asks the service again.
    }
}

} // namespace

VersionList::VersionList(const std::filesystem::path& launcher_data_dir, const Clock& clock, http::Web& web,
                         GameDownloads& downloads)
    : cache_(launcher_data_dir / "version_cache.json"), clock_(clock), web_(web), downloads_(downloads) {}

std::string VersionList::fetch_manifest(std::stop_token stop) {
    return web_.ask_together({.time_limit = std::chrono::seconds(30)},
                             MinecraftServices::read().versionManifest, std::move(stop),
                             [](http::Response& response) { return response.text(); });
}

std::vector<McVersion> VersionList::get_versions(std::stop_token stop) {
    std::optional<VersionCache> cache = read_version_cache(cache_);
    if (is_fresh(cache, clock_)) return std::move(cache->versions);
    return lists_.ask({}, stop, [&] { return fetch_versions(stop); });
}

std::vector<McVersion> VersionList::fetch_versions(std::stop_token stop) {
    std::optional<VersionCache> cache = read_version_cache(cache_);
    if (is_fresh(cache, clock_)) return std::move(cache->versions); // somebody else has asked meanwhile
    try {
        auto manifest = json::read_record_text<VersionManifest>(fetch_manifest(stop));
        // The cache gets a copy of the list first; the move in the next line empties the original.
        write_version_cache(cache_, {clock_.unix_seconds(), manifest.versions});
        return std::move(manifest.versions);
    } catch (const Error& error) {
        // Even a stale cache will do here. Its time is not renewed, so the next call tries the
        // service again.
        if (!cache) throw;
        std::cerr << "Using cached versions (fetch failed: " << error.what() << ")\n";
        return std::move(cache->versions);
    }
}

void VersionList::find_version_in_manifest(const std::string& id, const std::filesystem::path& record,
                                           std::stop_token stop) {
    // Parsed as a plain value because `McVersion` has no field for the SHA-1, which the download
    // below is checked against.
    const json::Value manifest = json::parse(fetch_manifest(stop));
    GameFile file{record, {}, {}};
    if (const json::Array* list = manifest.find<json::Array>("versions")) {
        auto found = std::find_if(list->begin(), list->end(),
                                  [&](const json::Value& version) { return version.text_at("id") == id; });
        if (found != list->end()) {
            file.url = found->text_at("url");
            file.expected.sha1 = found->text_at("sha1");
        }
    }
    // An empty address covers both a manifest without a list and an id that is not in it.
    if (file.url.empty()) throw Error("Version '" + id + "' nicht im Mojang Manifest gefunden");
    downloads_.ensure(file, FileCheck::digest, stop);
}
