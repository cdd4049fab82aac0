/*
 * Fetches servers and modpacks side by side into one list, then joins the two: a server that names
 * only a project gets the id of a modpack from it. The join needs both halves, so it comes after
 * both fetches have ended.
 */
#include "servers/server_list.h"

#include "core/tasks/tasks.h"
#include "core/torvane_services.h"

namespace {

struct ServersApiResponse {
    std::vector<servers::TorvaneServer> servers;
};

} // namespace

template <>
struct json::Describe<ServersApiResponse> {
    static constexpr Field fields[] = {field<&ServersApiResponse::servers>()};
    static constexpr Info info{"ServersApiResponse", fields};
};

namespace servers {
namespace {

// An id that came with the server is kept. For project "p" with modpacks "a" and "b", in that
// order, the server gets "a"; with no match it stays without an id.
void fill_server_modpack_ids(ServerList& list) {
    for (TorvaneServer& server : list.servers) {
        if (server.modpackId || !server.projectId) continue;
        const auto modpack =
            std::ranges::find(list.modpacks, *server.projectId, &content::TorvaneModpack::projectId);
        if (modpack != list.modpacks.end()) server.modpackId = modpack->id;
    }
}

} // namespace

ServerList fetch_server_list(const content::PlatformAccess& access, const content::TorvaneCatalog& catalog,
                             std::stop_token stop) {
    ServerList list;
    const auto fetch_servers = [&](std::stop_token inner) {
        // The servers are assigned only after the whole reply has been parsed, so an error or an
        // unsuccessful status leaves them empty and the modpacks unaffected.
        pass_over_errors([&] {
            http::Response response =
                access.send({.url = TorvaneServices::get().site + "/api/servers?game=minecraft"}, inner);
            if (response.ok()) list.servers = response.json<ServersApiResponse>().servers;
        });
    };
    const auto fetch_modpacks = [&](std::stop_token inner) {
        list.modpacks = catalog.fetch_torvane_modpack_list("minecraft", inner);
    };
    // The two fetches write to different members of the list, which is why they need no lock.
    run_together(stop, {fetch_servers, fetch_modpacks});
    fill_server_modpack_ids(list);
    return list;
}

} // namespace servers
