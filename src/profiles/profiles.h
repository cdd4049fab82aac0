// profiles.json and the folders that its profiles play in. The store is read afresh by everybody who needs a
// profile; whoever changes it goes through change(), so that no change is lost.
#pragma once

#include "core/clock.h"
#include "core/diagnostic_log.h"
#include "platform/user_folders.h"
#include "profiles/profile.h"
#include "settings/settings.h"

#include <filesystem>
#include <functional>
#include <stop_token>

/// What this room asks of rooms that are built on it. `app/launcher.cpp` joins them; an empty one is answered
/// as its comment says.
struct ProfileNeighbours {
    /// Whether the profile's game is running or starting; empty: no game runs.
    std::function<bool(const std::string& profile_id)> is_running = {};
    /// Whether a Microsoft account is signed in; empty: every account is taken as signed in.
    std::function<bool(const std::string& account_uuid)> is_signed_in = {};
    /// Installs the mods that every modded profile gets; empty: there are none.
    std::function<void(const Profile& created, std::stop_token)> sync_mandatory_mods = {};
    /// Forgets a deleted profile; empty: nobody links to profiles.
    std::function<void(const std::string& profile_id)> remove_profile_from_sync_packs = {};
};

class Profiles {
public:
    Profiles(const UserFolders& folders, const Settings& settings, const Clock& clock, DiagnosticLog& log,
             ProfileNeighbours neighbours);

    /// All profiles, and the selected one's id: the first profile is selected when none is. A missing store
    /// is made, with one profile called "Standard"; a damaged one is set aside first.
    ProfileStore load_profile_store();

    /// Reads, changes and writes the store without another writer in between. What the body leaves as it was
    /// isn't written.
    void change(const std::function<void(ProfileStore&)>& body);

    /// Throws "Profil nicht gefunden".
    Profile find_profile(const std::string& id);

    struct Found {
        Profile profile;
        std::filesystem::path game_dir; // need not exist
    };
    /// Throws "Profil '<id>' nicht gefunden".
    Found find_profile_with_game_dir(const std::string& id);

    /// The profile's own folder when it has one, else <data directory>/profiles/<id>/.minecraft.
    std::filesystem::path resolve_profile_game_dir(const std::string& id,
                                                   const std::optional<std::string>& game_dir = {}) const;
    std::filesystem::path resolve_profile_game_dir(const Profile& profile) const {
        return resolve_profile_game_dir(profile.id, profile.gameDir);
    }

    const UserFolders& user_folders() const { return folders_; }

    /// Throws when none is selected, or one that doesn't exist.
    Profile selected_profile();
    void set_selected_profile(const std::string& id);

    /// A profile with a fresh id and the launcher's settings; not stored.
    Profile new_profile_record(const std::string& name, const std::string& version, ModLoader loader,
                               const std::optional<std::string>& loader_version = {},
                               std::optional<std::uint32_t> java_version = {}) const;
    /// "Standard", without a version.
    Profile default_profile_record() const;
    Profile add_new_profile(const std::string& name, const std::string& version, ModLoader loader,
                            const std::optional<std::string>& loader_version = {},
                            std::optional<std::uint32_t> java_version = {});
    /// Stores a complete record at the end of the list.
    void append_profile(const Profile& profile);
    /// Puts the whole record in the place of the one with its id.
    void replace_profile(const Profile& profile);
    /// With `delete_files` its game directory goes too, unless the game runs or something else lies in there.
    void remove_profile(const std::string& id, bool delete_files);

    /// Copies the launcher's settings into all profiles that don't override them.
    void apply_settings_to_profiles(const LauncherSettings& settings);
    void clear_profile_account_links(const std::string& account_uuid);
    void touch_profile_last_played(const std::string& id);
    void add_profile_playtime(const std::string& id, std::uint64_t seconds);

    /// Unix seconds as text, as profiles and archives keep them.
    std::string unix_now_secs_text() const { return std::to_string(clock_.unix_seconds()); }
    const ProfileNeighbours& neighbours() const { return neighbours_; }

private:
    ProfileStore read_profile_store();
    JsonStore<ProfileStore> file() const;
    void ensure_nothing_else_inside(const std::filesystem::path& game_dir, const ProfileStore& others) const;

    const UserFolders folders_;
    const std::filesystem::path data_dir_;
    const Settings& settings_;
    const Clock& clock_;
    DiagnosticLog& log_;
    const ProfileNeighbours neighbours_;
};
