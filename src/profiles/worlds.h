// The worlds of a profile: the folders in its "saves" that hold a level.dat.
#pragma once

#include "profiles/profiles.h"

struct WorldEntry {
    std::string name;
    std::string path;
    std::uint64_t sizeBytes = 0;  // 0 when sizes weren't asked for
    std::uint64_t modifiedAt = 0; // of level.dat, in Unix seconds
};

template <>
struct json::Describe<WorldEntry> {
    using R = WorldEntry;
    static constexpr Field fields[] = {
        field<&R::name>(),
        field<&R::path>(),
        field<&R::sizeBytes>(),
        field<&R::modifiedAt>(),
    };
    static constexpr Info info{"WorldEntry", fields};
};

/// The last played one first.
std::vector<WorldEntry> list_worlds(Profiles& profiles, const std::string& profile_id, bool include_size,
                                    std::stop_token stop = {});

/// Also by a game that another launcher has started. It goes on saving under the world's old name, and into
/// the midst of a copy.
bool is_world_played(const std::filesystem::path& world);
/// Throws "Die Welt '<name>' wird gerade gespielt. Bitte zuerst beenden."
void ensure_world_not_played(const std::filesystem::path& world);

void delete_world_folder(Profiles& profiles, const std::string& profile_id, const std::string& world_name,
                         std::stop_token stop = {});
void rename_world_folder(Profiles& profiles, const std::string& profile_id, const std::string& world_name,
                         const std::string& new_name, std::stop_token stop = {});

/// Gives the name of the copy, which is a free one in the target profile.
std::string copy_world_between_profiles(Profiles& profiles, const std::string& source_profile_id,
                                        const std::string& world_name, const std::string& target_profile_id,
                                        const std::optional<std::string>& target_name,
                                        std::stop_token stop = {});

void export_world_zip(Profiles& profiles, const std::string& profile_id, const std::string& world_name,
                      const std::filesystem::path& output, std::stop_token stop = {});

/// Gives the name of the new world: the given one, that of its folder in the archive or "Welt", made free.
/// What else the archive holds is left out.
std::string import_world_zip(Profiles& profiles, const std::string& profile_id,
                             const std::filesystem::path& archive, const std::optional<std::string>& name,
                             std::stop_token stop = {});
