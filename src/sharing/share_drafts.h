// The first half of sharing, all on this machine: the files that a profile offers, and the draft that is
// packed of the chosen ones. A draft is a folder with the archive and "draft.json", which is written last; it
// stays until it is discarded.
#pragma once

#include "core/files/file_digests.h"
#include "profiles/profiles.h"
#include "profiles/running_games.h"
#include "sharing/share_operations.h"
#include "sharing/share_records.h"

namespace sharing {

class ShareDrafts {
public:
    ShareDrafts(Profiles& profiles, const RunningGames& games, const Settings& settings,
                FileDigests& digests);

    std::vector<SharedFile> scan(const std::string& profile_id, std::stop_token stop) const;

    /// When it fails, nothing of the draft is left.
    Draft prepare(const ShareOperation& operation, const std::string& profile_id,
                  const std::vector<std::string>& paths, const std::string& name) const;

    struct Verified {
        Draft draft;
        std::filesystem::path archive;
    };
    /// Throws unless the draft is still what was prepared.
    Verified load_verified(const std::string& draft_id, std::stop_token stop) const;

    /// One that doesn't exist is no error.
    void discard(const std::string& draft_id) const;

    /// Removes what a killed launcher was preparing. No operation may run meanwhile.
    void remove_unfinished() const;

private:
    Profiles::Kept load_share_source(const std::string& profile_id, std::stop_token stop) const;
    std::optional<std::filesystem::path> common_outfits_file() const;
    std::filesystem::path source_file(const std::filesystem::path& game_dir, const std::string& path) const;
    std::filesystem::path share_draft_dir(const std::string& draft_id) const;

    Profiles& profiles_;
    const RunningGames& games_;
    const Settings& settings_;
    FileDigests& digests_;
    const std::filesystem::path all_drafts_;
};

} // namespace sharing
