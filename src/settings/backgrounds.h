// The user's own pictures and videos, of which the page shows one behind itself.
#pragma once

#include "core/json/records.h"

struct LauncherBackgroundEntry {
    enum class Kind { image, video };
    std::string name;
    Kind kind = Kind::image;
    std::uint64_t sizeBytes = 0;
};

/// The plain files of the folder that are one of the two by their ending, in byte order of their names.
std::vector<LauncherBackgroundEntry> list_launcher_backgrounds(const std::filesystem::path& folder);

template <>
struct json::Describe<LauncherBackgroundEntry::Kind> {
    static constexpr std::string_view names[] = {"image", "video"};
};

template <>
struct json::Describe<LauncherBackgroundEntry> {
    using R = LauncherBackgroundEntry;
    static constexpr Field fields[] = {field<&R::name>(), field<&R::kind>(), field<&R::sizeBytes>()};
    static constexpr Info info{"LauncherBackgroundEntry", fields};
};
