/*
 * Merges a profile with the launcher's settings into the values for one start. Memory, Java
 * arguments, window, variables and hooks each have a switch in the profile that moves the whole
 * group, so values of one group don't mix. The narrator comes from the settings alone.
 */
#include "launch/game_choices.h"

#include "core/text/text.h"

#include <algorithm>

namespace {

/// Profiles and settings call the values of a group the same.
template <class Source>
void take_window(GameChoices& choices, const Source& source) {
    // Applies to both sources: a stored width of 100 becomes 320, and one of 10000 becomes 7680.
    choices.window_width = std::clamp(source.gameWindowWidth, 320u, 7680u);
    choices.window_height = std::clamp(source.gameWindowHeight, 240u, 4320u);
    choices.fullscreen = source.gameFullscreen;
}

template <class Source>
void take_hooks(GameChoices& choices, const Source& source) {
    choices.pre_launch_hook = source.gamePreLaunchHook;
    choices.wrapper_hook = source.gameWrapperHook;
    choices.post_exit_hook = source.gamePostExitHook;
}

} // namespace

GameChoices choices_for(const Profile& profile, const LauncherSettings& settings) {
    GameChoices choices;
    // Only the launcher-wide value is held within bounds; a profile's own maximum is taken as it
    // is.
    const std::uint32_t most_memory =
        profile.useCustomMemorySettings ? profile.maxRamMb : std::clamp(settings.gameMemoryMb, 512u, 49152u);
    choices.least_memory_mb = profile.minRamMb;
    // Java refuses to start when its first heap is larger than its greatest. With a minimum of
    // 4096 and a maximum of 2048, both become 4096.
    choices.most_memory_mb = std::max(most_memory, profile.minRamMb);
    choices.java_arguments = profile.useCustomJavaArgs ? profile.jvmArgs : settings.gameJavaArgs;
    profile.useCustomWindowSettings ? take_window(choices, profile) : take_window(choices, settings);
    choices.disables_narrator = settings.gameDisableNarrator;
    choices.variables = parse_environment_variables(profile.useCustomEnvironmentVariables
                                                        ? profile.gameEnvironmentVariables
                                                        : settings.gameEnvironmentVariables);
    profile.useCustomHooks ? take_hooks(choices, profile) : take_hooks(choices, settings);
    return choices;
}

std::map<std::string, std::string, std::less<>> parse_environment_variables(std::string_view text) {
    std::map<std::string, std::string, std::less<>> variables;
    for (const std::string_view word : split_white_space(text)) {
        const std::size_t equals = word.find('=');
        // Words without a name or without "=" are skipped, not reported. "A=1 B =2 A=x=y" gives
        // just A with "x=y", as only the first "=" divides.
        if (equals == std::string_view::npos || equals == 0) continue;
        variables.insert_or_assign(std::string(word.substr(0, equals)), std::string(word.substr(equals + 1)));
    }
    return variables;
}
