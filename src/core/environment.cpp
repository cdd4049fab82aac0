#include "core/environment.h"

#include <unistd.h>

Environment Environment::of_process() {
    Environment environment;
    for (char** entry = environ; *entry != nullptr; ++entry) {
        std::string_view text = *entry;
        std::size_t equals = text.find('=');
        if (equals == std::string_view::npos) continue;
        environment.variables.emplace(text.substr(0, equals), text.substr(equals + 1));
    }
    return environment;
}

std::string Environment::get(std::string_view name) const {
    auto found = variables.find(name);
    return found == variables.end() ? std::string() : found->second;
}
