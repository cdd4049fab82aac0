// Start with the user's session: a desktop entry in the folder that sessions start their programs from.
#pragma once

#include "platform/user_folders.h"

#include <filesystem>

class Autostart {
public:
    /// `program` is what the session starts.
    Autostart(const UserFolders& folders, std::filesystem::path program);

    bool is_enabled() const;
    /// Throws SystemError when the entry can't be written or removed.
    void enable() const;
    void disable() const;

private:
    std::filesystem::path entry_;
    std::filesystem::path program_;
};
