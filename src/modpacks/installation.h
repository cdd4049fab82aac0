// What the installations of all kinds of modpacks share:
// the parts that they use, their profile, their events.
#pragma once

#include "content/content_lookup.h"
#include "content/modrinth.h"
#include "core/files/folders.h"
#include "loaders/loader_versions.h"
#include "modpacks/install_records.h"
#include "ownership/game_files.h"
#include "platform/foundation.h"
#include "profiles/profiles.h"

namespace content {
struct Room;
}

namespace modpacks {

/// What the work on modpacks stands on. The room's functions take it as their first argument.
struct Context {
    Foundation& base;
    Profiles& profiles;
    content::Room& content;
    content::Modrinth modrinth;

    /// For one piece of work that asks Modrinth for many things, and waits when it takes no more.
    Context patient() const { return {base, profiles, content, modrinth.patient()}; }

    /// For an unknown id, the directory that a profile with this id would have.
    std::filesystem::path game_dir_of(const std::string& profile_id) const;
    /// Where the archives of the packs lie that were installed from a platform.
    std::filesystem::path imports_dir() const { return base.data_dir / "imports"; }
    /// For what is needed during one piece of work only.
    FolderInMaking scratch_folder() const { return FolderInMaking(imports_dir()); }
};

/// Who brings the files of a modpack.
inline const ownership::Bringer the_modpack{ownership::Bringer::Kind::modpack};

/// Through which all that a modpack brings or takes away goes.
ownership::GameFiles game_files_of(const Context& context, const Profiles::AtWork& work);

/// Where files are fetched and unpacked before they enter the game directory: on its disk, and out of sight.
inline std::filesystem::path staging_dir(const std::filesystem::path& game_dir) {
    return game_dir / ".torvane";
}

/// Between a file's name and the reason.
inline const std::string not_stored = " konnte nicht gespeichert werden: ";

/// The queued download that an installation is part of; empty for a command.
struct QueuedJob {
    std::string id = {};
    /// The profile that the job had made before it failed or its launcher ended.
    std::optional<std::string> begun_profile = {};
    /// Hears the id of a new profile before that is stored.
    std::function<void(const std::string& profile_id)> note_profile = {};
};

/// Throws when the profile has got more from its pack than the list of profiles is to hold.
void ensure_not_too_large(const Profile& profile);

/// A new profile and its turn; for an interrupted job, the profile that it has begun, if that is still there.
Profiles::AtWork begin_profile(const Context& context, const QueuedJob& job, const std::string& name,
                               const std::string& game_version, const ResolvedLoader& loader,
                               std::stop_token stop);

/// Tells the page how far one installation is.
class Progress {
public:
    Progress(Events& events, EventOf<TorvaneInstallProgress> event, std::string profile_id,
             std::string cause = {})
        : events_(events), event_(event), profile_id_(std::move(profile_id)), cause_(std::move(cause)) {}

    std::size_t total = 0;

    void tell(std::string_view phase, std::size_t current, std::string_view text) const;
    /// One more than the last time. From any thread.
    void count(std::string_view phase, std::string_view text);
    void done(std::string_view text = "") const { tell("done", total, text); }

private:
    Events& events_;
    const EventOf<TorvaneInstallProgress> event_;
    const std::string profile_id_, cause_;
    std::mutex mutex_; // guards counted_; held while it is told, so that the numbers arrive in their order
    std::size_t counted_ = 0;
};

} // namespace modpacks
