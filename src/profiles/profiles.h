// profiles.json and the folders that its profiles play in. The store is read afresh by everybody who needs a
// profile; whoever changes it goes through change(), so that no change is lost.
#pragma once

#include "core/clock.h"
#include "core/diagnostic_log.h"
#include "core/tasks/one_at_a_time.h"
#include "ownership/records.h"
#include "platform/user_folders.h"
#include "profiles/profile.h"
#include "settings/settings.h"

#include <filesystem>
#include <functional>
#include <stop_token>

class ChangeJournals;
class RunningGames;

class Profiles {
public:
    Profiles(const UserFolders& folders, const Settings& settings, const Clock& clock, DiagnosticLog& log,
             ChangeJournals& journals, const RunningGames& games);

    /// All profiles that can be read, and the selected one's id: the first profile is selected when none is
    /// that can be read. A missing store is made, with one profile called "Standard"; a damaged one is set
    /// aside first.
    ProfileStore load_profile_store();

    /// Reads, changes and writes the store without another writer in between.
    /// What the body leaves as it was isn't written.
    void change(const std::function<void(ProfileStore&)>& body);

    /// Throws "Profil nicht gefunden".
    Profile find_profile(const std::string& id);

    struct Found {
        Profile profile;
        std::filesystem::path game_dir; // need not exist
    };
    /// Throws "Profil '<id>' nicht gefunden".
    Found find_profile_with_game_dir(const std::string& id);

    /// Work that changes a game directory (an installation, a repair, the start of its game, its deletion)
    /// takes turns; reading takes none. Profiles that share a directory share its turn. A turn is held while
    /// files are fetched, so only tasks wait for one, and never while they hold another. Whoever gets one
    /// finds finished what a killed launcher had begun to change there.
    struct AtWork {
        Profile profile; // as it is now that the turn has come
        std::filesystem::path game_dir;
        OneAtATime::Turn turn;
    };
    /// A folder of its own that a profile was played in, and that isn't there: its disk isn't mounted. A new
    /// one in that place would hide what lies on the disk, and be hidden by it later.
    enum class MissingFolder { refused, accepted };
    /// Throws "Profil nicht gefunden", also when it was deleted meanwhile.
    [[nodiscard]] AtWork take_turn(const std::string& id, std::stop_token stop,
                                   MissingFolder missing = MissingFolder::refused);
    /// The same for work that a game must not meet: refuses as RunningGames::ensure_not_playing does. A
    /// launch that comes later waits for the turn.
    [[nodiscard]] AtWork take_turn_between_games(const std::string& id, std::stop_token stop);
    /// The turns of several directories, all at once.
    [[nodiscard]] OneAtATime::Turn take_turns(const std::vector<std::filesystem::path>& game_dirs,
                                              std::stop_token stop,
                                              MissingFolder missing = MissingFolder::refused);

    /// No turn: others may work in the directory meanwhile.
    struct Kept {
        Profile profile;
        std::filesystem::path game_dir;
        OneAtATime::Turn copying;
    };
    /// For copying files out of a profile or into it: as long as this is held they aren't deleted, so that no
    /// copy of what was left of them passes for whole, and none is left alone. Waits only for whoever holds
    /// one of the next two. Throws "Profil '<id>' nicht gefunden".
    [[nodiscard]] Kept keep_while_copying(const std::string& id, std::stop_token stop);
    /// Waits until nobody copies files of this game directory. None begins to as long as this is held.
    [[nodiscard]] OneAtATime::Turn keep_from_copying(const std::filesystem::path& game_dir,
                                                     std::stop_token stop);
    /// The same for several and without waiting: nothing while somebody copies.
    [[nodiscard]] std::optional<OneAtATime::Turn>
    keep_from_copying_if_nobody_does(const std::vector<std::filesystem::path>& game_dirs);

    /// The profile's own folder when it has one, else <data directory>/profiles/<id>/.minecraft.
    std::filesystem::path resolve_profile_game_dir(const std::string& id,
                                                   const std::optional<std::string>& game_dir = {}) const;
    std::filesystem::path resolve_profile_game_dir(const Profile& profile) const {
        return resolve_profile_game_dir(profile.id, profile.gameDir);
    }

    /// Throws when it is a MissingFolder. Whoever takes a turn or copies has asked.
    void ensure_played_folder_is_there(const Profile& profile) const;
    /// Makes the profile's game directory where there is none, and checks that it can be written. An error
    /// names it.
    std::filesystem::path make_game_dir(const Profile& profile) const;

    /// The ids of all profiles that play in this directory.
    std::vector<std::string> playing_in(const std::filesystem::path& game_dir);
    ownership::Records records_of(const std::filesystem::path& game_dir) {
        return {data_dir_, game_dir, playing_in(game_dir)};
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
    /// Puts the whole record in the place of the one with its id. Only what a game has added since the record
    /// was read stays: the time played and when. Gives what is stored now.
    Profile replace_profile(Profile profile);
    /// With `delete_files` its game directory goes too, unless the game runs, something else lies in there,
    /// or it lies in something else. `removed` is called when it is off the list. Its files go after that, or
    /// before on a disk too full to write the list.
    void remove_profile(const std::string& id, bool delete_files, std::stop_token stop = {},
                        const std::function<void()>& removed = {});

    /// Copies the launcher's settings into all profiles that don't override them.
    void apply_settings_to_profiles(const LauncherSettings& settings);
    void clear_profile_account_links(const std::string& account_uuid);
    void clear_all_account_links();
    void touch_profile_last_played(const std::string& id);
    void add_profile_playtime(const std::string& id, std::uint64_t seconds);

    /// Unix seconds as text, as profiles and archives keep them.
    std::string unix_now_secs_text() const { return std::to_string(clock_.unix_seconds()); }

private:
    ProfileStore read_profile_store();
    JsonStore<ProfileStore> file() const;
    /// Those of profiles that can't be read, too.
    std::vector<std::filesystem::path> game_dirs_of(const ProfileStore& store) const;
    void ensure_nothing_else_inside(const std::filesystem::path& game_dir, const ProfileStore& others) const;
    /// Such as worlds that another profile has there by a link.
    void ensure_nothing_shared_inside(const std::filesystem::path& game_dir);
    void ensure_part_of_nothing_else(const std::filesystem::path& game_dir, const ProfileStore& others) const;

    const UserFolders folders_;
    const std::filesystem::path data_dir_;
    const Settings& settings_;
    const Clock& clock_;
    DiagnosticLog& log_;
    ChangeJournals& journals_;
    const RunningGames& games_;
    OneAtATime turns_;  // by game directory, without links
    OneAtATime copies_; // the same, which copies share; taken after the directory's turn
};
