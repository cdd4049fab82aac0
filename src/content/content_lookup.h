// What the platforms know of a profile's files. Files are told by their content, not by their names: Modrinth
// knows them by SHA-512, CurseForge by fingerprint. Nothing here waits for a turn.
#pragma once

#include "content/curseforge.h"
#include "content/file_checks.h"
#include "content/index_entries.h"
#include "content/modrinth.h"
#include "content/short_patience.h"
#include "profiles/room.h"

#include <set>

namespace ownership {
struct Arrival;
class GameFiles;
} // namespace ownership

namespace content {

class InstalledContent;
struct ModUpdateInfo;
struct ProfileContentItem;

/// The project that an address of Modrinth's files names.
std::optional<ProjectKey> project_named_in(const std::string& url);

class ContentLookup {
public:
    ContentLookup(Foundation& base, Profiles& profiles, const PlatformAccess& access,
                  const Modrinth& modrinth, const CurseForge& curseforge)
        : base_(base), profiles_(profiles), access_(access), modrinth_(modrinth), curseforge_(curseforge),
          short_patience_(base.clock) {}

    /// The profile's list, after the switched-on files that the index doesn't know were looked up and
    /// recorded. A shader pack among the resource packs, or the other way round, is moved.
    std::vector<ProfileContentItem> lookup_installed_content_metadata(const std::string& profile_id,
                                                                      std::stop_token stop);

    /// To be called before something new is placed in a game directory: the files that its index doesn't know
    /// may be of the same project. They are looked up together, switched on or off, and recorded. A platform
    /// that doesn't tell fails nothing and is waited for as ShortPatience says; what none knows is asked for
    /// once.
    void identify_files(const std::filesystem::path& game_dir, std::stop_token stop);
    /// The same for whoever has looked there already. False when there was nothing to ask, so that another
    /// look would find the same.
    bool identify_files(const ownership::GameFiles& files, std::stop_token stop);
    /// The same for what is about to come: fetched or unpacked files whose origin isn't known get it.
    void find_origins(std::vector<ownership::Arrival>& arrivals, std::stop_token stop);

    /// For each file, or each of those named: whether its platform offers another version for the profile's
    /// game. What it recognises on the way is recorded. A platform that doesn't tell fails it: "no update"
    /// would be a guess.
    std::vector<ModUpdateInfo> check_content_updates(const std::string& profile_id,
                                                     const std::optional<std::vector<std::string>>& filenames,
                                                     std::stop_token stop);

    /// Together. What can't be had, or not soon, is missing.
    std::map<ProjectKey, std::string> titles_of(const std::set<ProjectKey>& projects,
                                                std::stop_token stop) const;

    /// For other questions to "modrinth" and "curseforge" whose answer only helps.
    ShortPatience& short_patience() const { return short_patience_; }

private:
    struct Candidate;
    using Candidates = std::vector<Candidate*>;

    Candidates ask_once(Candidates unknown, std::stop_token stop);

    Candidates with_digests(Candidates candidates, std::stop_token stop);
    /// Those whose origin isn't known yet, by the number that CurseForge knows them by. None without a key.
    using ByFingerprint = std::map<std::uint32_t, Candidates>;
    ByFingerprint with_fingerprints(Candidates candidates, std::stop_token stop);
    std::vector<std::pair<CurseForgeFile, Candidates>> match_on_curseforge(ByFingerprint unmatched,
                                                                           std::stop_token stop) const;

    void identify_on_modrinth(const Candidates& candidates, std::stop_token stop) const;
    void describe_by_projects(const Candidates& candidates, const VersionsOfFiles& versions,
                              std::stop_token stop) const;
    void identify_on_curseforge(const ByFingerprint& files, std::stop_token stop) const;

    enum class Misfiled { moves, stays };
    void record_identified(const std::filesystem::path& game_dir, const Candidates& candidates,
                           Misfiled misfiled) const;

    void check_on_modrinth(const Candidates& candidates, const GameFilter& game, std::stop_token stop) const;
    void check_on_curseforge(const Candidates& candidates, const GameFilter& game, std::stop_token stop);

    Foundation& base_;
    Profiles& profiles_;
    const PlatformAccess& access_;
    const Modrinth& modrinth_;
    const CurseForge& curseforge_;
    Fingerprints fingerprints_;
    mutable ShortPatience short_patience_;
    std::mutex mutex_;              // guards nobodys_; held for moments only
    std::set<std::string> nobodys_; // SHA-512 of files that no platform knows
};

} // namespace content
