// The page's view into a game directory: list a folder, read and change a text file, copy files in. Paths are
// relative to the game directory and stay inside it.
#pragma once

#include "profiles/profiles.h"

struct ProfileDirEntry {
    std::string name;
    bool isDir = false; // false for a link
    std::uint64_t sizeBytes = 0;
    std::uint64_t modifiedAt = 0; // Unix seconds
};

template <>
struct json::Describe<ProfileDirEntry> {
    using R = ProfileDirEntry;
    static constexpr Field fields[] = {
        field<&R::name>(),
        field<&R::isDir>(),
        field<&R::sizeBytes>(),
        field<&R::modifiedAt>(),
    };
    static constexpr Info info{"ProfileDirEntry", fields};
};

/// Folders first, then by name; without hidden entries. A folder that doesn't exist is empty.
std::vector<ProfileDirEntry> list_profile_folder(Profiles& profiles, const std::string& profile_id,
                                                 const std::string& relative_path);

/// At most 2 MiB of UTF-8.
std::string read_profile_text_file(Profiles& profiles, const std::string& profile_id,
                                   const std::string& relative_path);

/// Replaces the content of a file that exists.
void write_existing_profile_file(Profiles& profiles, const std::string& profile_id,
                                 const std::string& relative_path, const std::string& content);

/// Copies files from anywhere into the folder, each under a free name; gives those names.
std::vector<std::string> copy_files_into_profile_folder(Profiles& profiles, const std::string& profile_id,
                                                        const std::string& relative_path,
                                                        const std::vector<std::string>& sources,
                                                        std::stop_token stop = {});
