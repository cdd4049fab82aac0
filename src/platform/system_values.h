// What differs between operating systems, in one table.
#pragma once

#include <array>
#include <string_view>

struct SystemValues {
    std::string_view name; // in the rules of version records, and for the natives of their libraries
    std::string_view natives_architecture; // stands for "${arch}" in the names of those natives
    char class_path_separator;

    std::string_view java_program;                // inside a Java runtime
    std::array<std::string_view, 4> java_folders; // where the system's own packages put Java runtimes
    std::string_view java_service_system;         // as the Java service calls system and processor
    std::string_view java_service_architecture;

    std::string_view shell; // for hooks, when the user's environment names none
    std::string_view shell_option;

    std::string_view update_platform; // the key of this system's installer in the manifest of an update
};

inline constexpr SystemValues this_system{
    .name = "linux",
    .natives_architecture = "64",
    .class_path_separator = ':',
    .java_program = "bin/java",
    .java_folders = {"/usr/lib/jvm", "/usr/lib64/jvm", "/usr/java", "/opt/java"},
    .java_service_system = "linux",
    .java_service_architecture = "x64",
    .shell = "/bin/sh",
    .shell_option = "-c",
    .update_platform = "linux-x86_64",
};
