// From the release that was chosen for an entry to all the files that it needs, in the pack's store. A
// required dependency is never left out, and no project comes in two versions.
#pragma once

#include "packs/resolve/dependencies.h"
#include "packs/resolve/downloads.h"
#include "packs/resolve/entry_choice.h"

namespace packs {

struct FetchedPackFile {
    std::string project_id;
    std::string version_id;
    std::string title;
    std::string file_name;
    std::string hash;
};

/// What is the same for all entries that go into one game directory.
struct Fetching {
    Platforms& platforms;
    Downloads& downloads;
    const std::filesystem::path& game_dir;
    const Target& target;
    const PinnedVersions& pinned;
};

/// The entry's own file first.
std::vector<FetchedPackFile> fetch_entry_files(const Fetching& fetching, const PackMod& entry,
                                               const PackVersionChoice& choice, std::stop_token stop);

} // namespace packs
