// Every file and folder below a game directory,
// each with whether the user may pick it for an export or a share.
#pragma once

#include "profiles/profiles.h"

struct ProfileTreeEntry {
    std::string path; // from the tree's root, with "/"
    bool directory = false;
    std::uint64_t size = 0;
    bool selectable = false;
    std::optional<std::string> reason; // why it can't be picked
};

template <>
struct json::Describe<ProfileTreeEntry> {
    using R = ProfileTreeEntry;
    static constexpr Field fields[] = {
        field<&R::path>(),       field<&R::directory>(), field<&R::size>(),
        field<&R::selectable>(), field<&R::reason>(),
    };
    static constexpr Info info{"ProfileTreeEntry", fields};
};

/// The tree below any folder, sorted by path. Throws when the folder is missing, or holds more than the page
/// can show.
std::vector<ProfileTreeEntry> build_profile_tree_root(const std::filesystem::path& root);

/// Of a profile's game directory, or else of a folder that the user chose, which no link may lead to.
std::vector<ProfileTreeEntry> build_profile_file_tree(Profiles& profiles,
                                                      const std::optional<std::string>& profile_id,
                                                      const std::optional<std::string>& directory);
