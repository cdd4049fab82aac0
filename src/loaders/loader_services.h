// The outside services that the mod loaders come from. Each has a folder on the web: Fabric's and Quilt's
// services keep a record for each version there, Forge's and NeoForge's repositories an installer.
#pragma once

#include "core/http/web.h"
#include "profiles/profile.h"

#include <stop_token>
#include <string>

/// The address of the loader's folder.
std::string loader_address(ModLoader loader);

/// The answer for this path in the loader's folder, whatever its status.
http::Response ask_loader_service(http::Web& web, ModLoader loader, const std::string& path,
                                  std::stop_token stop);
/// What lies under that path. An error status is an http::ErrorStatus.
std::string fetch_loader_text(http::Web& web, ModLoader loader, const std::string& path,
                              std::stop_token stop);
