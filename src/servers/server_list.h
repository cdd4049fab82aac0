// The maker's partner servers, as its site lists them. Every call asks again.
#pragma once

#include "content/torvane_catalog.h"
#include "content/torvane_records.h"

namespace servers {

struct TorvaneServer {
    std::string name;
    std::string address;
    std::uint16_t port = 0;
    std::string description;
    std::string category;
    std::optional<std::string> modpackId; // what a player needs to join
    std::optional<std::string> projectId;
    std::optional<std::string> projectName;
    std::optional<std::string> bannerImageUrl;
};

struct ServerList {
    std::vector<TorvaneServer> servers; // one that names no modpack has the first of its project
    std::vector<content::TorvaneModpack> modpacks;
};

/// A list that can't be had or read is empty.
ServerList fetch_server_list(const content::PlatformAccess& access, const content::TorvaneCatalog& catalog,
                             std::stop_token stop);

} // namespace servers

template <>
struct json::Describe<servers::TorvaneServer> {
    using R = servers::TorvaneServer;
    static constexpr Field fields[] = {
        field<&R::name>(),
        field<&R::address>(),
        field<&R::port>(),
        field<&R::description>(),
        field<&R::category>(),
        field<&R::modpackId>(),
        field<&R::projectId>(),
        field<&R::projectName>(),
        field<&R::bannerImageUrl>().also("banner", "bannerUrl"),
    };
    static constexpr Info info{"TorvaneServer", fields};
};
