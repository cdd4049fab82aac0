// What the platforms know of a profile's files. Files are told by their content, not by their names: Modrinth
// knows them by SHA-512, CurseForge by fingerprint. Nothing here waits for a turn.
#pragma once

#include "content/curseforge.h"
#include "content/file_checks.h"
#include "content/modrinth.h"
#include "profiles/room.h"

namespace content {

class InstalledContent;
struct ModUpdateInfo;
struct ProfileContentItem;

/// A platform and what it calls the project: {"modrinth", "AANobbMI"}.
using ProjectKey = std::pair<std::string, std::string>;

class ContentLookup {
public:
    ContentLookup(Foundation& base, Profiles& profiles, const PlatformAccess& access,
                  const Modrinth& modrinth, const CurseForge& curseforge)
        : base_(base), profiles_(profiles), access_(access), modrinth_(modrinth), curseforge_(curseforge) {}

    /// The profile's list, after the switched-on files that the index doesn't know were looked up and
    /// recorded. A shader pack among the resource packs, or the other way round, is moved.
    std::vector<ProfileContentItem> lookup_installed_content_metadata(const std::string& profile_id,
                                                                      std::stop_token stop);

    /// For each file, or each of those named: whether its platform offers another version for the profile's
    /// game. What it recognises on the way is recorded. A platform that doesn't tell fails it: "no update"
    /// would be a guess.
    std::vector<ModUpdateInfo> check_content_updates(const std::string& profile_id,
                                                     const std::optional<std::vector<std::string>>& filenames,
                                                     std::stop_token stop);

    /// In one request a platform. What can't be had is missing.
    std::map<ProjectKey, std::string> titles_of(const std::set<ProjectKey>& projects,
                                                std::stop_token stop) const;

private:
    struct Candidate;
    using Candidates = std::vector<Candidate*>;

    Candidates with_digests(Candidates candidates, std::stop_token stop);
    std::vector<std::pair<CurseForgeFile, Candidates>> match_on_curseforge(const Candidates& candidates,
                                                                           std::stop_token stop);

    void identify_on_modrinth(const Candidates& candidates, std::stop_token stop) const;
    void describe_by_projects(const Candidates& candidates, const VersionsOfFiles& versions,
                              std::stop_token stop) const;
    void identify_on_curseforge(Candidates candidates, std::stop_token stop);
    static void record_identified(const InstalledContent& installed, const Candidates& candidates);

    void check_on_modrinth(const Candidates& candidates, const GameFilter& game, std::stop_token stop) const;
    void check_on_curseforge(const Candidates& candidates, const GameFilter& game, std::stop_token stop);

    Foundation& base_;
    Profiles& profiles_;
    const PlatformAccess& access_;
    const Modrinth& modrinth_;
    const CurseForge& curseforge_;
    Fingerprints fingerprints_;
};

} // namespace content
