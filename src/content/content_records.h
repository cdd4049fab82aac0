// What lies in a profile's content folders, as the page gets it.
#pragma once

#include "ownership/content_index.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace content {

using ownership::ContentIndexEntry;

struct ProfileContentItem {
    std::string filename;
    bool enabled = true;
    std::uint64_t size = 0;
    std::string displayName;
    bool required = false; // a mandatory mod
    std::string contentType;
    std::string folder;
    std::optional<std::string> source; // this and the rest are from the index
    std::optional<std::string> projectId;
    std::optional<std::string> title;
    std::optional<std::string> summary;
    std::optional<std::string> iconUrl;

    /// Shows it as what the entry says it is.
    void describe_by(const ContentIndexEntry& entry);
};

struct ModUpdateInfo {
    std::string filename;
    bool hasUpdate = false;
    std::optional<std::string> currentHash; // the SHA-512 that Modrinth was asked about
    std::optional<std::string> updateVersionId;
    std::optional<std::string> updateVersionName;
    std::optional<std::string> projectId;
};

} // namespace content

template <>
struct json::Describe<content::ProfileContentItem> {
    using R = content::ProfileContentItem;
    static constexpr Field fields[] = {
        field<&R::filename>(),  field<&R::enabled>(),     field<&R::size>(),    field<&R::displayName>(),
        field<&R::required>(),  field<&R::contentType>(), field<&R::folder>(),  field<&R::source>(),
        field<&R::projectId>(), field<&R::title>(),       field<&R::summary>(), field<&R::iconUrl>(),
    };
    static constexpr Info info{"ProfileContentItem", fields};
};

template <>
struct json::Describe<content::ModUpdateInfo> {
    using R = content::ModUpdateInfo;
    static constexpr Field fields[] = {
        field<&R::filename>(),        field<&R::hasUpdate>(),         field<&R::currentHash>(),
        field<&R::updateVersionId>(), field<&R::updateVersionName>(), field<&R::projectId>(),
    };
    static constexpr Info info{"ModUpdateInfo", fields};
};
