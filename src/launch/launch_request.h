// Who starts which profile, and where the game is to begin.
#pragma once

#include "profiles/profile.h"

#include <cstdint>
#include <optional>
#include <string>

struct ServerAddress {
    std::string host;
    std::uint16_t port = 0;
};

struct LaunchRequest {
    Profile profile;
    std::optional<ServerAddress> serverJoin; // with one, `world` counts for nothing
    std::optional<std::string> world;        // the name of its folder
    std::string accessToken;
    std::string username;
    std::string uuid;
};

struct LaunchedGame {
    std::uint32_t pid = 0;
    std::string profileId;
    std::string profileName;
    std::string version; // its folder in "versions"
};

template <>
struct json::Describe<LaunchedGame> {
    using R = LaunchedGame;
    static constexpr Field fields[] = {
        field<&R::pid>(),
        field<&R::profileId>(),
        field<&R::profileName>(),
        field<&R::version>(),
    };
    static constexpr Info info{"LaunchedGame", fields};
};
