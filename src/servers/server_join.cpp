/*
 * Turns a click on a listed server into a running game through two separate calls that meet only
 * in the download queue. The first fetches the list anew, finds the server by address and port and
 * gives its modpack to the queue, where a fitting task is taken up instead of a new one. The
 * second gets that task's id back, insists that the task has completed, and selects the profile it
 * filled before the launch. An id passed on too early ends in an error, not in a wait.
 */
#include "servers/server_join.h"

#include "modpacks/pack_state.h"
#include "servers/server_list.h"
#include "versions/download_progress.h"

namespace servers {
namespace {

/// What a download is to bring; nothing when it is no modpack of the maker's.
const ModpackRequest* modpack_of(const DownloadTask& task) {
    // The request is a variant within a variant: a task that is no download and a download that is
    // no modpack both end as null. The pointer leads into the task and mustn't outlive it.
    const auto* request = std::get_if<DownloadRequest>(&task.request);
    return request ? std::get_if<ModpackRequest>(request) : nullptr;
}

} // namespace

std::optional<std::string> ServerJoin::prepare_server_join_task(const ServerAddress& server,
                                                                std::stop_token stop) {
    const ServerList list = fetch_server_list(content_.access, content_.catalog, stop);
    const auto listed = std::ranges::find_if(list.servers, [&](const TorvaneServer& one) {
        return one.address == server.host && one.port == server.port;
    });
    if (listed == list.servers.end())
        throw Error("Server ist nicht mehr in der Torvane-Serverliste vorhanden");
    // The list has already filled in ids by project. A server still without one needs no modpack
    // if it names no project either; if it does name one, joining without the modpack would be
    // wrong.
    if (!listed->modpackId) {
        if (!listed->projectId) return std::nullopt;
        throw Error("Für das Server-Projekt " + *listed->projectId +
                    " ist derzeit kein installierbares Modpack verfügbar");
    }
    const std::string& modpack_id = *listed->modpackId;
    const auto modpack = std::ranges::find(list.modpacks, modpack_id, &content::TorvaneModpack::id);
    if (modpack != list.modpacks.end()) modpacks::check_modpack_has_version_and_loader(*modpack);

    const ModpackRequest request{modpack_id, listed->name + " Server", profile_with_modpack(modpack_id)};
    // A second click, or another server with the same modpack, mustn't make a second profile. The one that a
    // download has begun to fill is found by now.
    const auto brings_it = [&](const DownloadTask& task) {
        // Two clicks before any profile exists both ask without a profile and match by the first
        // comparison. Later the new request names "p1" while the old one named none, but its
        // task's target is "p1", so the second matches. The test of request.profileId keeps two
        // absent ids from counting as equal there.
        const ModpackRequest* other = modpack_of(task);
        return other && other->modpackId == modpack_id &&
               (other->profileId == request.profileId ||
                (request.profileId && task.targetProfileId == request.profileId));
    };
    return downloads_.queue.find_or_add(downloads_.jobs.new_task(request, std::nullopt, stop), brings_it);
}

LaunchedGame ServerJoin::launch_server_join(LaunchWish wish, const std::optional<std::string>& task_id,
                                            std::stop_token stop) {
    // The check of the download comes first and throws, so a failed or unfinished one leaves the
    // selected profile unchanged.
    if (task_id) {
        wish.profile_id = profile_of_download(*task_id);
        profiles_.set_selected_profile(*wish.profile_id);
        emit_download_init(events_, "Minecraft wird vorbereitet…", 13);
    }
    return launch_.launch_profile(std::move(wish), stop);
}

std::optional<std::string> ServerJoin::profile_with_modpack(const std::string& modpack_id) {
    // The first profile in the store's order wins when several hold the modpack. The match is by
    // pack id alone, whatever the profile is called.
    for (const Profile& profile : profiles_.load_profile_store().profiles) {
        const auto state = modpacks::load_torvane_pack_state(profiles_.resolve_profile_game_dir(profile));
        if (state && state->packId == modpack_id) return profile.id;
    }
    return std::nullopt;
}

std::string ServerJoin::profile_of_download(const std::string& task_id) {
    const std::vector<DownloadTask> tasks = downloads_.queue.snapshot().tasks;
    const auto task = std::ranges::find(tasks, task_id, &DownloadTask::id);
    if (task == tasks.end()) throw Error("Server-Modpack-Download nicht gefunden");
    if (!modpack_of(*task)) throw Error("Der angegebene Download gehört nicht zu einem Modpack");
    // Tested before the general case below, which would otherwise tell the user that a failed
    // download is still running.
    if (task->status == DownloadTaskStatus::failed)
        throw Error(task->error.value_or("Der Modpack-Download ist fehlgeschlagen"));
    if (task->status != DownloadTaskStatus::completed)
        throw Error("Das Server-Modpack wird noch heruntergeladen");
    if (!task->targetProfileId) throw Error("Der Modpack-Download enthält kein Zielprofil");
    return *task->targetProfileId;
}

} // namespace servers
