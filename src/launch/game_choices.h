// What the user has chosen for his game: each group of values comes from the profile when the profile has its
// own, else from the launcher's settings.
#pragma once

#include "profiles/profile.h"
#include "settings/launcher_settings.h"

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

struct GameChoices {
    std::uint32_t least_memory_mb = 0, most_memory_mb = 0;
    std::string java_arguments; // words

    std::uint32_t window_width = 0, window_height = 0; // within bounds that a game can show
    bool fullscreen = false;
    bool disables_narrator = false;

    std::map<std::string, std::string, std::less<>> variables;
    std::string pre_launch_hook, wrapper_hook, post_exit_hook;
};

GameChoices choices_for(const Profile& profile, const LauncherSettings& settings);

/// Reads "NAME=value" words between white space; the last one of a name counts.
std::map<std::string, std::string, std::less<>> parse_environment_variables(std::string_view text);
