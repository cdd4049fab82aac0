// The bridge between a running game and its launcher ("Core" in the texts): a port on the loopback for each
// game, where one line of JSON is answered by one.
// Any program can reach the port; only the game has been given the capability.
#pragma once

#include "bridge/requests.h"
#include "core/files/descriptor.h"

#include <memory>

class FileDigests;
class Tasks;
struct Profile;

namespace bridge {

/// The variables in which a game finds its bridge.
inline constexpr const char* port_variable = "TORVANE_CORE_PORT";
inline constexpr const char* capability_variable = "TORVANE_CORE_CAPABILITY";

/// An open bridge. Dropping it stops it.
class CoreBridgeHandle {
public:
    CoreBridgeHandle() = default;
    CoreBridgeHandle(const CoreBridgeHandle&) = delete;
    ~CoreBridgeHandle() { stop_core_bridge(); }

    std::uint16_t port = 0;
    std::string capability;

    /// From now on the port refuses. Who is connected already still gets his answer.
    void stop_core_bridge();

private:
    friend class CoreBridge;
    std::shared_ptr<const Descriptor> listener_;
    std::stop_source ended_;
};

class CoreBridge {
public:
    CoreBridge(const Requests& requests, FileDigests& digests, Tasks& tasks)
        : requests_(requests), digests_(digests), tasks_(tasks) {}

    /// For a game that is about to start. Throws when its mods can't be listed or there is no port.
    std::shared_ptr<CoreBridgeHandle> start_core_bridge(const Profile& profile,
                                                        const std::filesystem::path& game_dir,
                                                        const std::string& account_uuid);

private:
    const Requests& requests_;
    FileDigests& digests_;
    Tasks& tasks_;
};

} // namespace bridge
