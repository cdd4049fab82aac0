/*
 * Connects the page's commands with the work behind them: the server list, a server's status, and
 * the way onto a server. Joining takes two steps, a prepare that may give a task and a launch that
 * takes that task's id; join_server does both in one where no task comes up. The room also
 * registers the requests that running games send.
 */
#include "servers/room.h"

#include "launch/launch_commands.h"
#include "servers/server_list.h"
#include "servers/server_status.h"

namespace servers {

Room::Room(Foundation& base, ProfilesRoom& profiles, BridgeRoom& bridge, AccountsRoom& accounts,
           SocialRoom& social, content::Room& content, LaunchRoom& launch, DownloadsRoom& downloads)
    : join(base.events, profiles.store, content, launch.preparation, downloads),
      game_requests(base, profiles, accounts, social, content, launch) {
    // The members are built before this body, so the requests are complete when the bridge gets
    // them.
    game_requests.add_to(bridge.requests);

    using Text = std::string;
    using Id = std::optional<std::string>;
    using Port = std::uint16_t;
    using Stop = std::stop_token;
    Commands& commands = base.commands;

    commands.add("get_server_list", {}, [&content](Stop stop) {
        return fetch_server_list(content.access, content.catalog, stop).servers;
    });
    commands.add("query_server_status", {"address", "port"}, [](Stop stop, Text address, Port port) {
        return request_server_status(address, port, stop);
    });
    commands.add("ping_server", {"address", "port"},
                 [](Stop stop, Text address, Port port) { return ping_server(address, port, stop); });

    // The lambda keeps `this`, so the room must stay where it is for as long as the commands can
    // be called.
    commands.add("prepare_server_join", {"address", "port"}, [this](Stop stop, Text address, Port port) {
        return PreparedServerJoin{join.prepare_server_join_task({address, port}, stop)};
    });
    // taskId is optional: without one the launch gets nullopt, just as from join_server.
    commands
        .add("launch_prepared_server_join",
             {"address", "port", "taskId", "accessToken", "username", "uuid", "profileId"},
             [this](Stop stop, Text address, Port port, Id task, Text reference, Text username, Text uuid,
                    Id profile) {
                 const ServerAddress server{address, port};
                 return join.launch_server_join({reference, username, uuid, profile, server}, task, stop);
             })
        .when_called = name_selected_profile(profiles.store);
    commands
        .add(
            "join_server", {"address", "port", "accessToken", "username", "uuid", "profileId"},
            [this](Stop stop, Text address, Port port, Text reference, Text username, Text uuid, Id profile) {
                const ServerAddress server{address, port};
                // This command has no way to hand a task id to the page, so when the preparation
                // gives a task it throws and doesn't launch.
                if (join.prepare_server_join_task(server, stop)) {
                    throw Error("Server-Modpack wurde zum Download-Manager hinzugefügt. Bitte den Launcher "
                                "aktualisieren, damit der Fortschritt angezeigt wird.");
                }
                return join.launch_server_join({reference, username, uuid, profile, server}, std::nullopt,
                                               stop);
            })
        .when_called = name_selected_profile(profiles.store);
}

} // namespace servers
