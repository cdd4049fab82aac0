// The launcher's own files that hold tokens: the copies of the social session and the game's arguments in a
// game directory, the vault and its keys.
// They are never exported, copied or shown, whichever name or link leads there.
#pragma once

#include "profiles/profiles.h"

#include <set>

class TokenFiles {
public:
    /// Notes those that there are now, of all profiles.
    explicit TokenFiles(Profiles& profiles);

    bool contains(const std::filesystem::path& file) const;
    /// Throws "Sitzungs- oder Zugangsdaten werden nicht übertragen" for one of them.
    void refuse(const std::filesystem::path& file) const;
    /// The same for what is to leave the profile, and so also for what is for the user alone.
    void refuse_to_pack(const std::filesystem::path& file) const;

private:
    std::set<std::pair<std::uint64_t, std::uint64_t>> places_; // device and number on it
};
