// The environment variables, read once when the program starts. Parts take them from here, so that tests can
// give each launcher folders, proxies and settings of its own.
#pragma once

#include <map>
#include <string>
#include <string_view>

struct Environment {
    std::map<std::string, std::string, std::less<>> variables;

    /// A missing HOME is taken from the system's list of users.
    static Environment of_process();

    /// Empty when the variable isn't set.
    std::string get(std::string_view name) const;
    bool has(std::string_view name) const { return variables.find(name) != variables.end(); }
};
