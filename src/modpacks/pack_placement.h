// The files of a Modrinth or CurseForge modpack before they enter a game directory: fetched and unpacked out
// of sight, on the directory's own disk, so that each comes by a mere rename.
#pragma once

#include "modpacks/installation.h"
#include "modpacks/platform_pack.h"
#include "modpacks/side_by_side.h"

namespace modpacks {

class PackPlacement {
public:
    /// All these overrides have a target.
    PackPlacement(const Context& context, const PackArchive& archive, std::vector<Override> overrides,
                  const std::filesystem::path& game_dir);

    /// Calls `work` and `finished` for the files as place_side_by_side does. Meanwhile the overrides are
    /// unpacked.
    void for_each_file(const std::vector<ListedFile>& files, std::stop_token stop,
                       const std::function<void(std::size_t index, std::stop_token stop)>& work,
                       const std::function<void(std::size_t index)>& finished = {});
    /// Throws a text that names the file.
    ownership::Arrival fetch_file(std::size_t index, const ListedFile& file, std::stop_token stop);

    const std::vector<Override>& overrides() const { return overrides_; }
    /// Where these files and the overrides are to lie, in the order of their paths.
    std::vector<std::string> targets_with(const std::vector<ListedFile>& files) const;
    /// After for_each_file. Throws a text that names it.
    ownership::Arrival unpacked_override(std::size_t index) const;

private:
    void unpack_overrides(std::stop_token stop);
    http::ReceivedFile download(const ListedFile& file, const std::filesystem::path& target,
                                std::stop_token stop);

    const Context& context_;
    const PackArchive& archive_;
    const std::vector<Override> overrides_;
    SilentServices silent_;
    const FolderInMaking folder_; // each override under its number, and each file
    struct Unpacked {
        Digests digests;
        std::optional<std::string> error;
    };
    std::vector<Unpacked> unpacked_; // by the overrides' numbers
};

} // namespace modpacks
