// The launcher's program, for tests that talk to it as the page does.
#pragma once

#include <filesystem>

/// It lies beside the program that runs the tests.
inline std::filesystem::path launcher_program() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "torvane-launcher";
}
