// A file that CurseForge gives to its own page's visitors only: the player has to fetch it by hand.
#pragma once

#include "core/json/records.h"

#include <cstdint>
#include <string>

namespace content {

struct CurseForgeManualDownload {
    std::uint64_t fileId = 0;
    std::uint64_t projectId = 0;
    std::string fileName;
    std::string displayName;
    std::uint64_t expectedSize = 0;
    std::string pageUrl;
};

} // namespace content

template <>
struct json::Describe<content::CurseForgeManualDownload> {
    using R = content::CurseForgeManualDownload;
    static constexpr Field fields[] = {
        field<&R::fileId>(),      field<&R::projectId>(),    field<&R::fileName>(),
        field<&R::displayName>(), field<&R::expectedSize>(), field<&R::pageUrl>(),
    };
    static constexpr Info info{"CurseForgeManualDownload", fields};
};
