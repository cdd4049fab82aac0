// A profile that a file is on its way into. The file is fetched beside its place, without a turn, so that
// many can come at once. Then, in the game directory's turn, it takes the place of its project's other
// version.
#pragma once

#include "content/installed_content.h"
#include "core/http/download.h"
#include "profiles/profiles.h"

namespace ownership {
struct Wanted;
}

namespace content {

class ContentLookup;

/// A file that can be had, whoever has it.
struct Offer {
    ContentIndexEntry entry; // its folder follows from its type
    std::string digest;      // as it is published; empty when it isn't
    std::string version_id;
    std::function<http::ReceivedFile(const std::filesystem::path& target, std::stop_token stop)> download;
    std::string version_date = {}; // when it was published
};

/// A file that lies in its place. The directory's turn lasts as long as this does.
struct Placed {
    std::filesystem::path game_dir, path;
    std::uint64_t size;
    OneAtATime::Turn turn;
};

class Receiver {
public:
    /// An id that no profile has is served like any other, and can't be deleted.
    Receiver(Foundation& base, Profiles& profiles, ContentLookup& lookup, const std::string& profile_id);

    const std::string id;
    const bool was_there;           // asked before the game directory is, so that no deletion falls between
    const InstalledContent content; // as it was at the beginning

    /// Throws when the file may not come there. It is called before the download and again in the turn: the
    /// profile may have changed meanwhile, or play elsewhere.
    using Check = std::function<void(const std::filesystem::path& game_dir)>;
    Placed place(const Offer& offer, std::stop_token stop, const Check& check = {}) const;

private:
    bool is_there_already(const ownership::Wanted& wanted, std::stop_token stop) const;
    bool is_deleted() const;
    void remove_empty_folders() const;
    std::pair<std::filesystem::path, OneAtATime::Turn> take_turn(std::stop_token stop) const;

    Foundation& base_;
    Profiles& profiles_;
    ContentLookup& lookup_;
};

/// Fetches a file once more that lies damaged in this place. False when another version of its project lies
/// there, too: then it stays as it is. For whoever has the directory's turn.
bool fetch_again(Foundation& base, Profiles& profiles, const Profiles::AtWork& work, const Offer& offer,
                 std::stop_token stop);

/// Throws unless the folder of `old` would list a file of this name and type: it would only take the other's
/// place away.
void refuse_other_folder(const std::string& old, const ContentType& old_type, const std::string& filename,
                         const ContentType& type);

} // namespace content
