// Where the game itself comes from.
#pragma once

#include "core/services.h"

struct MinecraftServices {
    std::string versionManifest; // the list of all versions
    std::string assetObjects;    // the folder of all assets

    static MinecraftServices read() { return read_services<MinecraftServices>("minecraft"); }
};

template <>
struct json::Describe<MinecraftServices> {
    using R = MinecraftServices;
    static constexpr Field fields[] = {field<&R::versionManifest>(), field<&R::assetObjects>()};
    static constexpr Info info{"MinecraftServices", fields};
};
