// Whether the maker has published a newer launcher on a channel. Nothing is stored or fetched here.
#pragma once

#include "platform/foundation.h"

namespace integrations {

struct LauncherUpdateInfo {
    bool available = false;
    std::string currentVersion;
    std::string remoteVersion;
    std::string notes;
    std::string downloadUrl; // empty when there is no installer for this system
    std::uint64_t fileSize = 0;
    std::string publishedAt;
};

/// With `whatever_its_version`, for a change of channel, every build that has an installer is offered.
LauncherUpdateInfo check_for_launcher_update(Foundation& base, std::string_view channel,
                                             bool whatever_its_version, std::stop_token stop);

/// The numbers before the first "-" decide;
/// where they are equal, the pre-release does as in Semantic Versioning.
bool is_newer_version(std::string_view remote, std::string_view current);

} // namespace integrations

template <>
struct json::Describe<integrations::LauncherUpdateInfo> {
    using R = integrations::LauncherUpdateInfo;
    static constexpr Field fields[] = {
        field<&R::available>(),   field<&R::currentVersion>(), field<&R::remoteVersion>(), field<&R::notes>(),
        field<&R::downloadUrl>(), field<&R::fileSize>(),       field<&R::publishedAt>(),
    };
    static constexpr Info info{"LauncherUpdateInfo", fields};
};
