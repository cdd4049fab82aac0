// Hands files and folders to the program that the user's desktop opens them with.
#pragma once

#include "core/environment.h"

#include <filesystem>

class Desktop {
public:
    explicit Desktop(const Environment& environment) : environment_(environment) {}

    /// Throws with the desktop's words when nothing opens the path.
    void open_with_system(const std::filesystem::path& path) const;

private:
    const Environment& environment_;
};
