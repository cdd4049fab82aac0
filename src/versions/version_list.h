// Which versions of the game exist:
// the list for the page, kept for half an hour, and the way to one version's record.
#pragma once

#include "core/clock.h"
#include "core/http/web.h"
#include "core/tasks/asked_together.h"
#include "versions/game_downloads.h"

#include <filesystem>
#include <string>
#include <vector>

struct McVersion {
    std::string id;
    std::string type; // "release", "snapshot", ...
    std::string url;  // of the version's record
    std::string releaseTime;
};

template <>
struct json::Describe<McVersion> {
    using R = McVersion;
    static constexpr Field fields[] = {field<&R::id>(), field<&R::type>(), field<&R::url>(),
                                       field<&R::releaseTime>()};
    static constexpr Info info{"McVersion", fields};
};

class VersionList {
public:
    VersionList(const std::filesystem::path& launcher_data_dir, const Clock& clock, http::Web& web,
                GameDownloads& downloads);

    /// All versions in the service's order. When the service can't be reached, the last list stands in.
    std::vector<McVersion> get_versions(std::stop_token stop = {});

    /// Fetches the record of a version. Throws "Version '<id>' nicht im Mojang Manifest gefunden".
    void find_version_in_manifest(const std::string& id, const std::filesystem::path& record,
                                  std::stop_token stop = {});

private:
    std::string fetch_manifest(std::stop_token stop);
    std::vector<McVersion> fetch_versions(std::stop_token stop);

    const std::filesystem::path cache_; // version_cache.json
    const Clock& clock_;
    http::Web& web_;
    GameDownloads& downloads_;
    AskedTogether<std::vector<McVersion>> lists_;
};
