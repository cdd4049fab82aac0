// Joining a partner server from the list, in two steps: its modpack is queued as a download, and when the
// page has seen that end, the game is started onto the server. Neither step waits for the download.
#pragma once

#include "content/room.h"
#include "downloads/room.h"
#include "launch/launch_preparation.h"

namespace servers {

struct PreparedServerJoin {
    std::optional<std::string> taskId; // of the modpack's download
};

class ServerJoin {
public:
    ServerJoin(Events& events, Profiles& profiles, content::Room& content, LaunchPreparation& launch,
               DownloadsRoom& downloads)
        : events_(events), profiles_(profiles), content_(content), launch_(launch), downloads_(downloads) {}

    /// Gives the id of the download; nothing for a server that needs no modpack.
    std::optional<std::string> prepare_server_join_task(const ServerAddress& server, std::stop_token stop);

    /// With a download, its profile is selected and plays; else the one that the wish names.
    LaunchedGame launch_server_join(LaunchWish wish, const std::optional<std::string>& task_id,
                                    std::stop_token stop);

private:
    std::optional<std::string> profile_with_modpack(const std::string& modpack_id);
    std::string profile_of_download(const std::string& task_id);

    Events& events_;
    Profiles& profiles_;
    content::Room& content_;
    LaunchPreparation& launch_;
    DownloadsRoom& downloads_;
};

} // namespace servers

template <>
struct json::Describe<servers::PreparedServerJoin> {
    static constexpr Field fields[] = {field<&servers::PreparedServerJoin::taskId>()};
    static constexpr Info info{"PreparedServerJoin", fields};
};
