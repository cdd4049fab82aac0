/*
 * Registers the page's commands for starting, listing and ending games and passes each on to the
 * part that does the work. Starting commands get their profile fixed when the call comes in,
 * before the launch itself runs. The handlers hold references, so the objects passed in must
 * outlive the commands.
 */
#include "launch/launch_commands.h"

std::function<void(json::Object& arguments)> name_selected_profile(Profiles& profiles) {
    return [&profiles](json::Object& arguments) {
        // Whatever the page sent under this name is dropped. If no profile can be read, the
        // argument stays missing and the launch gets an empty profile id.
        arguments.erase("profileId");
        // The launch says why there is none.
        pass_over_errors([&] { arguments.emplace("profileId", profiles.selected_profile().id); });
    };
}

void add_launch_commands(Commands& commands, LaunchPreparation& preparation, Hooks& hooks,
                         RunningGames& running, Profiles& profiles) {
    using Text = std::string;
    using ProfileId = std::optional<std::string>;

    // The names match the handler's parameters by position, after the stop token.
    commands
        .add("launch_game", {"accessToken", "username", "uuid", "profileId"},
             [&](std::stop_token stop, Text reference, Text username, Text uuid, ProfileId profile) {
                 return preparation.launch_profile({reference, username, uuid, profile}, stop);
             })
        .when_called = name_selected_profile(profiles);
    commands
        .add("launch_game_with_world", {"accessToken", "username", "uuid", "worldName", "profileId"},
             [&](std::stop_token stop, Text reference, Text username, Text uuid, Text world,
                 ProfileId profile) {
                 // The empty braces are the server to join, which stays unset here.
                 return preparation.launch_profile({reference, username, uuid, profile, {}, world}, stop);
             })
        .when_called = name_selected_profile(profiles);

    commands.add_immediate("list_game_instances", {}, [&] { return running.list_running_games(); })
        .same_as_event = game_instances_event.name;
    commands.add("kill_game", {}, [&](std::stop_token stop) { return running.kill_all_games(stop); });
    commands.add("kill_game_instance", {"pid"}, [&](std::stop_token stop, std::uint32_t pid) {
        return running.kill_game_process(pid, stop);
    });
    commands.add("kill_profile_instance", {"profileId"}, [&](std::stop_token stop, Text profile_id) {
        // A running game is ended first. Without one, the profile may be held in a launch that
        // waits for a hook, and then that hook is ended.
        if (const std::optional<GameInstance> game = running.find_running_instance(profile_id))
            return running.kill_game_process(game->pid, stop);
        const ProfileStore store = profiles.load_profile_store();
        const Profile* profile = store.find(profile_id);
        // False for an unknown profile, and when no launch waits for a hook in its directory.
        if (!profile || !hooks.end_awaited_hook(profiles.resolve_profile_game_dir(*profile), stop))
            return false;
        running.wait_for_end_of_launch(profile_id, stop); // the caller may want to start it again
        return true;
    });
}
