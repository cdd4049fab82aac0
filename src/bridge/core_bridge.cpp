/*
 * Opens one port on the loopback for each game and answers the requests that arrive there.
 * start_core_bridge lists the mods, opens the listener and starts two tasks: one reads the mods'
 * digests, the other is Listening, which takes the connections. An admitted request gets a task of
 * its own, and all tasks of one game share its BridgeLaunchContext. The handle and Listening hold
 * the same listener and the same stop state, which is how dropping the handle ends the accepting.
 */
#include "bridge/core_bridge.h"

#include "bridge/launch_context.h"
#include "core/loopback.h"
#include "core/text/text.h"
#include "core/with_text.h"

#include <sys/socket.h>

namespace bridge {
namespace {

constexpr LoopbackRules rules{.end_of_request = "\n",
                              .longest_request = 8192,
                              .time_for_request = std::chrono::seconds(3),
                              .most_connections = 8,
                              .turns_away = true};

// The closing line break ends the answer as it ends the request. A failure carries its text under
// "error", where a success has "data".
std::string reply(bool ok, json::Value said) {
    const json::Value line = json::Object{{"ok", ok}, {ok ? "data" : "error", std::move(said)}};
    return json::write_compact_json(line) + "\n";
}

/// The task behind one game's port.
struct Listening {
    const Requests& requests;
    Tasks& tasks;
    std::shared_ptr<const Descriptor> listener;
    std::string capability;
    std::stop_source ended;
    std::shared_ptr<const BridgeLaunchContext> game;

    void operator()(std::stop_token quitting) {
        // The quitting launcher stops the game's own source as well. The loop below therefore
        // needs to watch one token only, game->ended, which belongs to this source.
        const std::stop_callback pass_on(quitting, [&] { ended.request_stop(); });
        LoopbackServer server(std::span(listener.get(), 1), rules);
        try {
            for (;;) serve_core_connection(*server.next_request(game->ended));
        } catch (const Stopped&) {
        } catch (const SystemError&) {
            // The listener was shut between two looks at the token.
        }
        // Those who connected before the end are still served. This second round waits on the
        // launcher's token, because the game's has already been stopped.
        server.stop_accepting();
        while (std::optional<LoopbackRequest> last = server.next_request(quitting))
            serve_core_connection(*std::move(last));
    }

    /// A stranger is answered here, and gets no thread.
    void serve_core_connection(LoopbackRequest received) const {
        // Shared, since the task answers on it later, and the catch below does when the request
        // never becomes a task.
        const auto connection = std::make_shared<LoopbackRequest>(std::move(received));
        try {
            const BridgeRequest request = read_bridge_request(connection->text);
            const Requests::Handler& handler = requests.admit(request, capability);
            // The handler is held by reference and must outlive the task; the request is copied,
            // and the context is kept alive by `asking`.
            tasks.start([connection, request, &handler, asking = game](std::stop_token stop) {
                try {
                    connection->answer(reply(true, handler(request, *asking, stop)));
                } catch (const Stopped&) {
                    // The launcher quits: the game finds the connection closed.
                } catch (const std::exception& error) {
                    connection->answer(reply(false, to_valid_utf8(error.what())));
                }
            });
        } catch (const Error& error) {
            connection->answer(reply(false, error.what()));
        }
    }
};

} // namespace

void CoreBridgeHandle::stop_core_bridge() {
    // The stop comes first, so that a listener failing because of the shutdown finds the token
    // already set.
    ended_.request_stop();
    if (listener_) shutdown(listener_->number(), SHUT_RDWR);
}

std::shared_ptr<CoreBridgeHandle> CoreBridge::start_core_bridge(const Profile& profile,
                                                                const std::filesystem::path& game_dir,
                                                                const std::string& account_uuid) {
    std::vector<ListedMod> mods = list_profile_mods(game_dir);

    auto handle = std::make_shared<CoreBridgeHandle>();
    handle->listener_ = std::make_shared<Descriptor>(
        with_text("Core-Anbindung kann nicht gestartet werden", [] { return listen_on_loopback(0); }));
    handle->port = with_text("Core-Anbindung fehlt", [&] { return port_of(*handle->listener_); });
    handle->capability = without_hyphens(random_uuid() + random_uuid());

    const auto game = std::make_shared<BridgeLaunchContext>();
    game->profile = profile;
    game->game_dir = game_dir;
    game->account_uuid = account_uuid;
    game->ended = handle->ended_.get_token();
    game->mods_being_read =
        run_apart(tasks_, [this, mods = std::move(mods), ended = game->ended](std::stop_token) {
            try {
                return read_mod_digests(mods, digests_, ended);
            } catch (const Stopped&) {
                // As Stopped it would close the connection of a waiting request without a word; as
                // an Error its text reaches the game.
                throw Error("Minecraft-Instanz wurde beendet");
            }
        });
    tasks_.start(Listening{requests_, tasks_, handle->listener_, handle->capability, handle->ended_, game});
    return handle;
}

} // namespace bridge
