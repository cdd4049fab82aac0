// The launcher's program, for tests that talk to it as the page does, and the project that it was built from.
#pragma once

#include "core/files/files.h"

#include <filesystem>

/// It lies beside the program that runs the tests.
inline std::filesystem::path launcher_program() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "torvane-launcher";
}

inline std::filesystem::path project_folder() {
    return read_file(launcher_program().parent_path() / "project-folder.txt");
}
