// From the release that was chosen for an entry to all the files that it needs, in the pack's store. No
// project comes in two versions. What a mod requires is never left out; a resource pack or shader pack also
// comes without a mod that doesn't exist for the profile's loader.
#pragma once

#include "packs/resolve/dependencies.h"
#include "packs/resolve/downloads.h"
#include "packs/resolve/entry_choice.h"

namespace packs {

struct FetchedPackFile {
    std::string source;
    std::string project_id;
    std::string version_id;
    std::string title;
    std::string file_name;
    std::string hash;
    std::string content_type; // whose folder it goes into

    bool operator==(const FetchedPackFile&) const = default;
    std::string project() const { return source + ":" + project_id; }
};

struct EntryFiles {
    std::vector<FetchedPackFile> files;
    std::vector<std::string> missing; // titles of what the entry requires and comes without
};

/// What is the same for all entries that go into one game directory.
struct Fetching {
    Platforms& platforms;
    Downloads& downloads;
    const std::filesystem::path& game_dir;
    const Target& target;
    const PinnedVersions& pinned;
};

EntryFiles fetch_entry_files(const Fetching& fetching, const PackMod& entry, const PackVersionChoice& choice,
                             std::stop_token stop);

} // namespace packs

template <>
struct json::Describe<packs::FetchedPackFile> {
    using R = packs::FetchedPackFile;
    static constexpr Field fields[] = {
        field<&R::source>(),    field<&R::project_id>(), field<&R::version_id>(),   field<&R::title>(),
        field<&R::file_name>(), field<&R::hash>(),       field<&R::content_type>(),
    };
    static constexpr Info info{"FetchedPackFile", fields};
};
