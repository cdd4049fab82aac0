// The outside services that the mod loaders come from. Each has a folder on the web: Fabric's and Quilt's
// services keep a record for each version there, Forge's and NeoForge's repositories an installer.
#pragma once

#include "core/http/web.h"
#include "profiles/profile.h"

#include <chrono>
#include <stop_token>
#include <string>

/// The address of the loader's folder.
std::string loader_address(ModLoader loader);

/// How long the service may take.
constexpr std::chrono::seconds time_for_loader_list(30), time_for_loader_record(60);

/// What lies under this path in the loader's folder. An error status is an http::ErrorStatus.
std::string fetch_loader_text(http::Web& web, ModLoader loader, const std::string& path,
                              std::chrono::seconds time_limit, std::stop_token stop);
/// The same with rules of its own for the answer.
std::string fetch_loader_text(http::Web& web, ModLoader loader, const std::string& path,
                              std::chrono::seconds time_limit, std::stop_token stop,
                              const http::ReadAnswer& read);
