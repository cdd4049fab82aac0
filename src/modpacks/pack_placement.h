// The files of a Modrinth or CurseForge modpack on their way into a game directory. Each comes by a rename,
// whole or not at all: for an import as soon as it is fetched, for an update when all are.
#pragma once

#include "modpacks/installation.h"
#include "modpacks/platform_pack.h"
#include "modpacks/side_by_side.h"

namespace modpacks {

class PackPlacement {
public:
    /// All these overrides have a target.
    PackPlacement(const Context& context, const PackArchive& archive, std::vector<Override> overrides,
                  std::filesystem::path game_dir);

    /// Calls `work` and `finished` for the files as place_side_by_side does. Meanwhile the overrides are
    /// unpacked out of sight.
    void for_each_file(const std::vector<ListedFile>& files, std::stop_token stop,
                       const std::function<void(std::size_t index, std::stop_token stop)>& work,
                       const std::function<void(std::size_t index)>& finished = {});
    /// Fetches a file, unless the one at its target has the published digest. Throws a text that names it.
    void place_file(const ListedFile& file, std::stop_token stop);
    /// The same in two steps: out of sight first, and into the game directory once all have come.
    void fetch_file(std::size_t index, const ListedFile& file, std::stop_token stop);
    void place_fetched_file(std::size_t index, const ListedFile& file, std::stop_token stop) const;

    const std::vector<Override>& overrides() const { return overrides_; }
    /// Throws what place_override would for the first that can't be unpacked.
    void check_overrides() const;
    /// After the files, so that it wins over them. Throws a text that names it.
    void place_override(std::size_t index, std::stop_token stop) const;

private:
    void unpack_overrides(std::stop_token stop);
    std::filesystem::path fetched_path(std::size_t index) const;
    http::ReceivedFile download(const ListedFile& file, const std::filesystem::path& target,
                                std::stop_token stop);

    const Context& context_;
    const PackArchive& archive_;
    const std::vector<Override> overrides_;
    const std::filesystem::path game_dir_;
    SilentServices silent_;
    /// Each override under its number, and fetched files under theirs. On the game directory's own disk, so
    /// that each file comes by a mere rename.
    const FolderInMaking unpacked_;
    std::vector<std::optional<std::string>> unpacking_errors_; // by that number
};

} // namespace modpacks
