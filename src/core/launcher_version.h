// Which launcher this is.
#pragma once

#include <string_view>

inline constexpr std::string_view launcher_version = "0.7.13";
/// The update channel that this build is published on.
inline constexpr std::string_view build_channel = "latest";
