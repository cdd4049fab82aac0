// Where this desktop keeps a user's files.
#pragma once

#include "core/environment.h"

#include <filesystem>

struct UserFolders {
    std::filesystem::path home;
    std::filesystem::path data;     // $XDG_DATA_HOME, else ~/.local/share
    std::filesystem::path settings; // $XDG_CONFIG_HOME, else ~/.config

    static UserFolders of(const Environment& environment);

    /// The launcher's own folder; asking for it doesn't make it.
    std::filesystem::path launcher_data_dir() const { return data / "torvane-launcher"; }
    /// What is kept beside it and belongs to this machine alone.
    std::filesystem::path launcher_cache_dir() const { return data / "TorvaneLauncher"; }
    /// What opens the vault's key. It lies apart, so that a copy of the data folder alone opens nothing.
    std::filesystem::path secret_file() const { return settings / "torvane-launcher.secret"; }

    /// Throws "Verknüpfter Pfad wird nicht verändert: <link>" when the path or a folder above it is a link.
    /// How the user's home, the launcher's data folder and the given one are reached doesn't count, and a
    /// folder directly in the data folder may be a link to a larger disk. Who works on a game directory gives
    /// that one: it may be a link itself.
    void ensure_path_not_linked(const std::filesystem::path& path,
                                const std::filesystem::path& folder = {}) const;
};
