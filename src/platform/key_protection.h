// Wraps a key so that only this user can open it. The secret for that is a file of his own outside the
// launcher's data folder: whoever gets hold of a copy of the data folder can open nothing in it.
#pragma once

#include "platform/user_folders.h"

#include <filesystem>
#include <string>
#include <string_view>

class KeyProtection {
public:
    explicit KeyProtection(const UserFolders& folders);

    /// Makes the user's secret when he has none. Throws SystemError.
    std::string protect(std::string_view key) const;
    /// Throws when the secret is missing or another one.
    std::string unprotect(std::string_view wrapped) const;

private:
    std::filesystem::path secret_file_;
};
