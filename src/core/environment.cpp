#include "core/environment.h"

#include <pwd.h>
#include <unistd.h>

Environment Environment::of_process() {
    Environment environment;
    for (char** entry = environ; *entry != nullptr; ++entry) {
        std::string_view text = *entry;
        std::size_t equals = text.find('=');
        if (equals == std::string_view::npos) continue;
        environment.variables.emplace(text.substr(0, equals), text.substr(equals + 1));
    }
    // Some that start programs leave it out. Without it the player's profiles would seem to be gone.
    if (environment.get("HOME").empty()) {
        const passwd* user = getpwuid(getuid());
        if (user != nullptr && user->pw_dir != nullptr) environment.variables["HOME"] = user->pw_dir;
    }
    return environment;
}

std::string Environment::get(std::string_view name) const {
    auto found = variables.find(name);
    return found == variables.end() ? std::string() : found->second;
}
