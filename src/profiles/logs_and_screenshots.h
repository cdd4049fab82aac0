// What the game leaves in the folders "logs" and "screenshots" of its game directory.
#pragma once

#include "profiles/profiles.h"

struct ProfileFileEntry {
    std::string filename;
    std::string path;
    std::uint64_t sizeBytes = 0;
    std::uint64_t modifiedAt = 0; // Unix seconds
};

template <>
struct json::Describe<ProfileFileEntry> {
    using R = ProfileFileEntry;
    static constexpr Field fields[] = {
        field<&R::filename>(),
        field<&R::path>(),
        field<&R::sizeBytes>(),
        field<&R::modifiedAt>(),
    };
    static constexpr Info info{"ProfileFileEntry", fields};
};

/// The newest first.
std::vector<ProfileFileEntry> list_profile_logs(Profiles& profiles, const std::string& profile_id);
std::vector<ProfileFileEntry> list_profile_screenshots(Profiles& profiles, const std::string& profile_id);

void delete_screenshot_file(Profiles& profiles, const std::string& profile_id, const std::string& filename);

/// The first 5000 lines that hold both texts, whatever their letters' case; an empty filter lets all pass.
std::vector<std::string> read_profile_log_lines(Profiles& profiles, const std::string& profile_id,
                                                const std::string& filename,
                                                const std::optional<std::string>& text_filter,
                                                const std::optional<std::string>& level_filter,
                                                std::stop_token stop = {});

/// A log to be shared, unpacked when its name ends in ".gz": of a damaged one what could be unpacked. Of more
/// than 32 MiB come the last whole lines, some 16 MiB or more. The paste service keeps less.
std::string read_log_text(Profiles& profiles, const std::filesystem::path& path, std::stop_token stop = {});
