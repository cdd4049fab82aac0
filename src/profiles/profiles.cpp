/*
 * Keeps the list of profiles in profiles.json and guards their game directories. A reader takes
 * the file as it is if it is whole, current and has a selection; otherwise, and for writing, the
 * way leads through change, which locks, reads afresh, lets a body alter the store and writes it
 * if it differs. Work on game directories is put in order by two sets of turns, turns_ for work in
 * a folder and copies_ for copying, both named after the resolved directory. A profile may get
 * another directory during a wait, so it is looked up again afterwards.
 */
#include "profiles/profiles.h"

#include "core/crypto/crypto.h"
#include "core/files/change_journals.h"
#include "core/files/folders.h"
#include "core/files/json_store.h"
#include "core/text/text.h"
#include "profiles/running_games.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace {

// Stores below this number go through migrate when they are read under the lock.
constexpr std::uint32_t current_schema = 2;

bool is_blank(std::string_view text) { return trim(text).empty(); }

/// What the turn of a directory is called, by whatever path it is reached.
std::string turn_of(const std::filesystem::path& game_dir) { return resolve_links(game_dir) / ""; }

// A set, so two paths to one folder give a single turn and a caller doesn't wait for itself.
std::set<std::string> turns_of(const std::vector<std::filesystem::path>& game_dirs) {
    std::set<std::string> turns;
    for (const std::filesystem::path& game_dir : game_dirs) turns.insert(turn_of(game_dir));
    return turns;
}

Error not_found(const std::string& id) { return Error("Profil '" + id + "' nicht gefunden"); }

Error still_holds(const std::filesystem::path& other) {
    return Error("Der Spielordner wird nicht gelöscht, weil er noch anderes enthält: " +
                 to_valid_utf8(other.native()));
}

/// Older files had no marks "use custom":
/// whatever differs from the defaults of that time was the user's choice.
void migrate(ProfileStore& store) {
    // Marks are added, not taken away: with 4096 MB the memory stays as it was marked, with 6144
    // it becomes the user's choice.
    for (Profile& p : store.profiles) {
        p.useCustomMemorySettings |= p.maxRamMb != 4096;
        p.useCustomJavaArgs |= !is_blank(p.jvmArgs);
        p.useCustomWindowSettings |=
            p.gameFullscreen || p.gameWindowWidth != 854 || p.gameWindowHeight != 480;
        p.useCustomEnvironmentVariables |= !is_blank(p.gameEnvironmentVariables);
        // The three hooks share one mark. A single one that isn't blank keeps the launcher's
        // values out of the other two as well.
        p.useCustomHooks |=
            !is_blank(p.gamePreLaunchHook) || !is_blank(p.gameWrapperHook) || !is_blank(p.gamePostExitHook);
    }
    // Keeps the store from being migrated again. A second pass would take launcher values that
    // follow_settings has since put in for the user's own.
    store.schema_version = current_schema;
}

/// Gives the profile the launcher's values for all that it doesn't override.
void follow_settings(Profile& profile, const LauncherSettings& settings) {
    // Just the upper limit of memory follows the launcher; minRamMb is left alone.
    if (!profile.useCustomMemorySettings) profile.maxRamMb = settings.gameMemoryMb;
    if (!profile.useCustomJavaArgs) profile.jvmArgs = settings.gameJavaArgs;
    if (!profile.useCustomWindowSettings) {
        profile.gameFullscreen = settings.gameFullscreen;
        profile.gameWindowWidth = settings.gameWindowWidth;
        profile.gameWindowHeight = settings.gameWindowHeight;
    }
    if (!profile.useCustomEnvironmentVariables) {
        profile.gameEnvironmentVariables = settings.gameEnvironmentVariables;
    }
    if (!profile.useCustomHooks) {
        profile.gamePreLaunchHook = settings.gamePreLaunchHook;
        profile.gameWrapperHook = settings.gameWrapperHook;
        profile.gamePostExitHook = settings.gamePostExitHook;
    }
}

/// For one that can't be read the first of the others stands in. The file keeps the user's choice.
ProfileStore with_playable_selection(ProfileStore store) {
    // Unread profiles aren't in store.profiles, so a selection that names one couldn't be found.
    // With "b" unread and "a" and "c" readable, "a" is selected; with none readable, nothing is.
    // The store is a copy that isn't written back.
    const bool is_unread = std::ranges::any_of(store.unread_profiles, [&](const UnreadEntry& unread) {
        return unread.content.text_at("id") == store.selected_profile_id;
    });
    if (!is_unread) return store;
    store.selected_profile_id.reset();
    if (!store.profiles.empty()) store.selected_profile_id = store.profiles.front().id;
    return store;
}

} // namespace

// The pointer leads into the vector and is good until profiles are added or removed. It is null
// for an unknown id, and for an unread profile too.
const Profile* ProfileStore::find(std::string_view id) const {
    auto found = std::find_if(profiles.begin(), profiles.end(), [&](const Profile& p) { return p.id == id; });
    return found == profiles.end() ? nullptr : &*found;
}

// Reuses the const search. Casting the const away is allowed because this overload runs on a store
// that isn't const.
Profile* ProfileStore::find(std::string_view id) {
    return const_cast<Profile*>(std::as_const(*this).find(id));
}

Profiles::Profiles(const UserFolders& folders, const Settings& settings, const Clock& clock,
                   DiagnosticLog& log, ChangeJournals& journals, const RunningGames& games)
    : folders_(folders), data_dir_(folders.launcher_data_dir()), settings_(settings), clock_(clock),
      log_(log), journals_(journals), games_(games) {}

// The store -------------------------------------------------------------------------------------------------

ProfileStore Profiles::load_profile_store() {
    // Mostly there is nothing to repair. Then no reader waits for a writer: the file is replaced in one step.
    std::optional<ProfileStore> whole = read_json_if_whole<ProfileStore>(file().file());
    // All three are needed: a damaged file, an old schema or a missing selection has to be
    // repaired under the lock below.
    if (whole && whole->schema_version >= current_schema && whole->selected_profile_id)
        return with_playable_selection(std::move(*whole));
    ProfileStore loaded;
    change([&](ProfileStore& store) {
        if (!store.selected_profile_id && !store.profiles.empty()) {
            store.selected_profile_id = store.profiles.front().id;
        }
        loaded = store;
    });
    return with_playable_selection(std::move(loaded));
}

// The lock spans reading and writing, so a change made by somebody else in between can't be lost.
// If the body throws, none of its changes are written; if it changes nothing, the file isn't
// touched. The body should be quick, as other writers wait meanwhile.
void Profiles::change(const std::function<void(ProfileStore&)>& body) {
    const StoreLock lock = file().lock();
    ProfileStore store = read_profile_store();
    const ProfileStore before = store;
    body(store);
    if (store != before) file().overwrite(store);
}

// Runs under the lock that change holds, since it may write. A current store is given as it is, an
// older one is migrated, and where none could be read a new one with a single default profile
// takes its place.
ProfileStore Profiles::read_profile_store() {
    std::optional<ProfileStore> store = file().read_or_set_aside();
    if (store && store->schema_version >= current_schema) return std::move(*store);
    if (store) {
        migrate(*store);
    } else {
        store = {current_schema, {default_profile_record()}, {}, {}};
        store->selected_profile_id = store->profiles.front().id;
    }
    // Reading goes on where nothing can be written; whoever has a change to store hears of it.
    pass_over_errors([&] { file().overwrite(*store); });
    return std::move(*store);
}

JsonStore<ProfileStore> Profiles::file() const { return {data_dir_ / "profiles.json", clock_, log_}; }

// The list of profiles --------------------------------------------------------------------------------------

Profile Profiles::selected_profile() {
    // Two different failures: no selection at all, or one that names a profile the list doesn't
    // have.
    ProfileStore store = load_profile_store();
    if (!store.selected_profile_id) throw Error("Bitte zuerst ein Profil erstellen");
    const Profile* profile = store.find(*store.selected_profile_id);
    if (profile == nullptr) throw Error("Das ausgewählte Profil wurde nicht gefunden");
    return *profile;
}

// Several profiles may share a directory, so this gives a list. Folders are compared with
// is_same_folder rather than by their paths as text.
std::vector<std::string> Profiles::playing_in(const std::filesystem::path& game_dir) {
    std::vector<std::string> ids;
    for (const Profile& profile : load_profile_store().profiles) {
        if (is_same_folder(resolve_profile_game_dir(profile), game_dir)) ids.push_back(profile.id);
    }
    return ids;
}

// Checked within the change, so the profile can't vanish between the check and the write. An
// unread profile can't be selected, as find doesn't see it.
void Profiles::set_selected_profile(const std::string& id) {
    change([&](ProfileStore& store) {
        if (store.find(id) == nullptr) throw not_found(id);
        store.selected_profile_id = id;
    });
}

Profile Profiles::new_profile_record(const std::string& name, const std::string& version, ModLoader loader,
                                     const std::optional<std::string>& loader_version,
                                     std::optional<std::uint32_t> java_version) const {
    Profile profile;
    profile.id = random_uuid();
    profile.name = name;
    profile.version = version;
    profile.loader = loader;
    profile.loaderVersion = loader_version;
    profile.minRamMb = 512;
    profile.javaVersion = java_version;
    profile.createdAt = unix_now_secs_text();
    // Comes after the fields above and fills memory, Java arguments, window, variables and hooks
    // from the launcher, as far as the profile doesn't mark them as its own.
    follow_settings(profile, settings_.load_settings_or_default());
    return profile;
}

Profile Profiles::default_profile_record() const {
    return new_profile_record("Standard", "", ModLoader::vanilla);
}

Profile Profiles::add_new_profile(const std::string& name, const std::string& version, ModLoader loader,
                                  const std::optional<std::string>& loader_version,
                                  std::optional<std::uint32_t> java_version) {
    Profile profile = new_profile_record(name, version, loader, loader_version, java_version);
    append_profile(profile);
    return profile;
}

// Puts the profile at the end and leaves the selection alone. The id must be new to the list,
// because find gives the first match.
void Profiles::append_profile(const Profile& profile) {
    change([&](ProfileStore& store) { store.profiles.push_back(profile); });
}

Profile Profiles::replace_profile(Profile profile) {
    change([&](ProfileStore& store) {
        Profile* stored = store.find(profile.id);
        if (stored == nullptr) throw not_found(profile.id);
        // The caller's copy may be older than the last game. The later lastPlayed and the longer
        // playtime win: 300 seconds passed in against 500 stored leave 500. So this can't be used
        // to lower either.
        const auto played_at = [](const Profile& p) { return parse_number(p.lastPlayed.value_or("")); };
        if (played_at(profile) < played_at(*stored)) profile.lastPlayed = stored->lastPlayed;
        profile.totalPlaytimeSecs = std::max(profile.totalPlaytimeSecs, stored->totalPlaytimeSecs);
        *stored = profile;
    });
    // Gives the merged profile as it was stored, since the body has worked on this very parameter.
    return profile;
}

// Takes the profile off the list and, if wanted, deletes its files. Deleting needs the game to be
// at rest, a turn in the directory, no copying, and no other use of the folder. The list is
// written before the files go, so an interruption leaves a folder without a profile rather than a
// profile without its files.
void Profiles::remove_profile(const std::string& id, bool delete_files, std::stop_token stop,
                              const std::function<void()>& removed) {
    // Declared outside the block below so that both turns are held until the function ends,
    // through the deletion.
    std::optional<AtWork> work;
    std::optional<OneAtATime::Turn> no_copies;
    if (delete_files) {
        // Asked twice: at once, to spare a wait that would be in vain, and again after it, because
        // a game may have started meanwhile.
        const auto refuse_when_playing = [&] {
            games_.ensure_no_post_exit_hook(id);
            if (games_.is_running_or_starting(id)) throw Error("Das Spiel läuft noch. Bitte zuerst beenden.");
        };
        refuse_when_playing();
        // Gives an unknown id the message that names it; take_turn would answer with the shorter
        // one from find_profile.
        if (!load_profile_store().find(id)) throw not_found(id);
        // A folder that is already gone is accepted, otherwise its profile could not be removed
        // together with its files.
        work.emplace(take_turn(id, stop, MissingFolder::accepted));
        no_copies.emplace(keep_from_copying(work->game_dir, stop));
        if (stop.stop_requested()) throw Stopped(); // the turn may be free only because its holder has quit
        refuse_when_playing();
        // Not while the list is locked: another profile's disk may not answer.
        ensure_nothing_shared_inside(work->game_dir);
    }
    std::filesystem::path game_dir; // known once all checks have passed
    const auto take_off_the_list = [&](ProfileStore& store) {
        const Profile* profile = store.find(id);
        if (profile == nullptr) throw not_found(id);
        const std::filesystem::path folder = resolve_profile_game_dir(*profile);
        // Comes before the checks, or the profile's own directory would be among those to protect
        // and would forbid its own deletion.
        std::erase_if(store.profiles, [&](const Profile& p) { return p.id == id; });
        if (delete_files) ensure_nothing_else_inside(folder, store);
        // Asked just for a directory that isn't the usual <id>/.minecraft, since one chosen freely
        // may lie inside something else.
        if (delete_files && folder != resolve_profile_game_dir(id))
            ensure_part_of_nothing_else(folder, store);

        // The list isn't left empty: the last profile is followed by a new default one. This has
        // to come before the selection falls to the first profile.
        if (store.profiles.empty()) store.profiles.push_back(default_profile_record());
        if (store.selected_profile_id == id) store.selected_profile_id = store.profiles.front().id;
        // Set last, so a path in game_dir means that the checks have passed. The handling of a
        // full disk below depends on it.
        game_dir = folder;
    };
    const auto delete_game_dir = [&] { remove_large_folder(game_dir, data_dir_ / "profiles", stop); };
    try {
        change(take_off_the_list);
    } catch (const SystemError& error) {
        // The disk is full or the user's quota is used up. The old list is then still in force, so
        // the files may go first and the change is tried again. An empty game_dir means that the
        // checks didn't get through, and nothing may be deleted.
        const bool is_full = error.number() == ENOSPC || error.number() == EDQUOT;
        if (!is_full || !delete_files || game_dir.empty()) throw;
        // The files make the room that the list needs.
        delete_game_dir();
        change(take_off_the_list);
    }
    // Called once the shorter list is stored, and usually before the long deletion begins.
    if (removed) removed();
    if (delete_files) delete_game_dir();
}

// Includes the profiles that can't be read. Their files still belong to somebody, so deleting must
// spare them.
std::vector<std::filesystem::path> Profiles::game_dirs_of(const ProfileStore& store) const {
    std::vector<std::filesystem::path> game_dirs;
    for (const Profile& profile : store.profiles) game_dirs.push_back(resolve_profile_game_dir(profile));
    for (const UnreadEntry& unread : store.unread_profiles) {
        game_dirs.push_back(
            resolve_profile_game_dir(unread.content.text_at("id"), unread.content.text_at("gameDir")));
    }
    return game_dirs;
}

void Profiles::ensure_nothing_else_inside(const std::filesystem::path& game_dir,
                                          const ProfileStore& others) const {
    std::vector<std::filesystem::path> kept = game_dirs_of(others);
    // Besides other profiles' directories these must not be lost: a profile that plays in the home
    // folder itself would otherwise take it along.
    kept.insert(kept.end(), {folders_.home, data_dir_, settings_.resolve_game_dir()});
    const std::filesystem::path deleted = resolve_links(game_dir);
    for (const std::filesystem::path& folder : kept) {
        if (lies_in(resolve_links(folder), deleted)) throw still_holds(folder);
    }
}

// Looks for links in other profiles' directories that lead into the one to be deleted, such as a
// world in their "saves" that really lies here. Deleting would leave those links pointing nowhere.
void Profiles::ensure_nothing_shared_inside(const std::filesystem::path& game_dir) {
    const std::filesystem::path deleted = resolve_links(game_dir);
    // A link counts if it names something inside directly or ends up there once all links are
    // followed. One that already leads nowhere doesn't count, as nothing more can be lost.
    const auto needs_it = [&](const std::filesystem::path& link) {
        std::error_code error;
        // What it names there may be a link itself, which leads on to a larger disk.
        const std::filesystem::path named =
            (link.parent_path() / std::filesystem::read_symlink(link, error)).lexically_normal();
        return path_exists(link, Links::followed) &&
               (lies_in(named, game_dir) || lies_in(resolve_links(link), deleted));
    };
    for (const std::filesystem::path& other : game_dirs_of(load_profile_store())) {
        // Also passes over another profile that has this very path; that case belongs to
        // ensure_nothing_else_inside.
        if (other == game_dir) continue;
        for (const std::filesystem::path& folder : {other, other / "saves"}) {
            std::error_code error;
            // Errors end the loop instead of throwing, so a profile without a "saves" folder or
            // with an absent disk doesn't stop the removal.
            for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
                 entry.increment(error)) {
                if (entry->is_symlink(error) && needs_it(entry->path())) throw still_holds(entry->path());
            }
        }
    }
}

// The other direction of ensure_nothing_else_inside: here the folder to be deleted must not lie in
// something that is kept, for instance a profile's directory set to the shared "libraries" or
// below it.
void Profiles::ensure_part_of_nothing_else(const std::filesystem::path& game_dir,
                                           const ProfileStore& others) const {
    const std::filesystem::path shared = settings_.resolve_game_dir();
    std::vector<std::filesystem::path> kept = game_dirs_of(others);
    kept.insert(kept.end(), {shared / "versions", shared / "libraries", shared / "assets"});
    for (const char* own : {"java", "logs", "prepared-packs", "skins", "backgrounds"})
        kept.push_back(data_dir_ / own);
    const std::filesystem::path deleted = resolve_links(game_dir);
    for (const std::filesystem::path& folder : kept) {
        if (lies_in(deleted, resolve_links(folder))) {
            throw Error("Der Spielordner wird nicht gelöscht, weil er zu anderem gehört: " +
                        to_valid_utf8(folder.native()));
        }
    }
}

// Touches what the profiles don't mark as their own, and writes the list once for all of them.
void Profiles::apply_settings_to_profiles(const LauncherSettings& settings) {
    change([&](ProfileStore& store) {
        for (Profile& profile : store.profiles) follow_settings(profile, settings);
    });
}

void Profiles::clear_profile_account_links(const std::string& account_uuid) {
    change([&](ProfileStore& store) {
        for (Profile& profile : store.profiles) {
            // Compared with is_same_uuid and not as plain text, which would depend on how the id
            // was written.
            if (profile.accountUuid && is_same_uuid(*profile.accountUuid, account_uuid))
                profile.accountUuid.reset();
        }
    });
}

void Profiles::clear_all_account_links() {
    change([](ProfileStore& store) {
        for (Profile& profile : store.profiles) profile.accountUuid.reset();
    });
}

void Profiles::touch_profile_last_played(const std::string& id) {
    change([&](ProfileStore& store) {
        // An unknown id is passed over without an error: the profile may have been removed since
        // the game began.
        if (Profile* profile = store.find(id)) profile->lastPlayed = unix_now_secs_text();
    });
}

void Profiles::add_profile_playtime(const std::string& id, std::uint64_t seconds) {
    if (seconds == 0) return;
    change([&](ProfileStore& store) {
        Profile* profile = store.find(id);
        if (profile == nullptr) return;
        // The sum stops at the largest value instead of wrapping round to a small one. With room
        // for 10 more seconds, adding 25 adds 10.
        const std::uint64_t room = std::numeric_limits<std::uint64_t>::max() - profile->totalPlaytimeSecs;
        profile->totalPlaytimeSecs += std::min(seconds, room);
    });
}

// Their folders ---------------------------------------------------------------------------------------------

std::filesystem::path Profiles::resolve_profile_game_dir(const std::string& id,
                                                         const std::optional<std::string>& game_dir) const {
    // Blank text counts as no directory. Nothing is looked up on the disk, so the path given may
    // not exist.
    if (game_dir && !is_blank(*game_dir)) return *game_dir;
    return data_dir_ / "profiles" / id / ".minecraft";
}

// Complains just about a directory of the profile's own that has been played in and is now
// missing. Its drive may not be mounted, and a new empty folder in its place would look like lost
// worlds. The usual folder, or one not played in yet, may be missing.
void Profiles::ensure_played_folder_is_there(const Profile& profile) const {
    const std::filesystem::path game_dir = resolve_profile_game_dir(profile);
    const bool is_usual = game_dir == resolve_profile_game_dir(profile.id);
    if (is_usual || !profile.lastPlayed || path_exists(game_dir, Links::followed)) return;
    throw Error("Der Spielordner fehlt: " + to_valid_utf8(game_dir.native()) +
                ". Bitte das Laufwerk einbinden oder im Profil einen anderen Ordner wählen.");
}

std::filesystem::path Profiles::make_game_dir(const Profile& profile) const {
    const std::filesystem::path game_dir = resolve_profile_game_dir(profile);
    // Puts the path in front of whatever error arises inside, as a bare system error wouldn't say
    // which folder it means.
    with_prefix(to_valid_utf8(game_dir.native()) + ": ", [&] {
        create_folders(game_dir);
        if (access(game_dir.c_str(), W_OK) != 0) throw SystemError(errno); // its disk may be read-only
    });
    return game_dir;
}

Profile Profiles::find_profile(const std::string& id) {
    const ProfileStore store = load_profile_store();
    const Profile* profile = store.find(id);
    if (profile == nullptr) throw Error("Profil nicht gefunden");
    return *profile;
}

// Reads the list once, so the profile and its directory belong together. Both are copies and may
// be outdated soon after; work in the folder goes through take_turn.
Profiles::Found Profiles::find_profile_with_game_dir(const std::string& id) {
    const ProfileStore store = load_profile_store();
    const Profile* profile = store.find(id);
    if (profile == nullptr) throw not_found(id);
    return {*profile, resolve_profile_game_dir(*profile)};
}

// Turns -----------------------------------------------------------------------------------------------------

Profiles::AtWork Profiles::take_turn(const std::string& id, std::stop_token stop, MissingFolder missing) {
    // The directory has to be known before its turn can be taken, but may change during the wait.
    // So the profile is read again, and if it has moved, this turn is given back at the end of the
    // round and the new directory's is taken. If the profile has been removed, find_profile
    // throws.
    for (;;) {
        const std::filesystem::path game_dir = resolve_profile_game_dir(find_profile(id));
        OneAtATime::Turn turn = take_turns({game_dir}, stop, missing);
        Profile profile = find_profile(id);
        // Else it was given another directory while we waited.
        if (resolve_profile_game_dir(profile) == game_dir)
            return {std::move(profile), game_dir, std::move(turn)};
    }
}

Profiles::AtWork Profiles::take_turn_between_games(const std::string& id, std::stop_token stop) {
    // The first check spares a needless wait; the second catches a game that started during it.
    games_.ensure_not_playing(id);
    AtWork work = take_turn(id, stop);
    games_.ensure_not_playing(id);
    return work;
}

// Shares its turn where keep_from_copying waits for one of its own. It uses copies_, so it doesn't
// stand in line with the work in turns_. The loop follows a changed directory as take_turn does.
Profiles::Kept Profiles::keep_while_copying(const std::string& id, std::stop_token stop) {
    for (;;) {
        const std::filesystem::path game_dir = find_profile_with_game_dir(id).game_dir;
        OneAtATime::Turn turn = copies_.share(turn_of(game_dir), stop);
        Found found = find_profile_with_game_dir(id);
        // Else it was given another directory while we waited.
        if (found.game_dir != game_dir) continue;
        // Checked for the profile as it is after the wait, so that a missing drive isn't copied as
        // an empty game directory.
        ensure_played_folder_is_there(found.profile);
        return {std::move(found.profile), game_dir, std::move(turn)};
    }
}

OneAtATime::Turn Profiles::keep_from_copying(const std::filesystem::path& game_dir, std::stop_token stop) {
    return copies_.wait_for(turn_of(game_dir), std::move(stop));
}

// Doesn't wait: without a result somebody is copying in one of these directories, and the caller
// has to do without.
std::optional<OneAtATime::Turn>
Profiles::keep_from_copying_if_nobody_does(const std::vector<std::filesystem::path>& game_dirs) {
    return copies_.take_if_free(turns_of(game_dirs));
}

OneAtATime::Turn Profiles::take_turns(const std::vector<std::filesystem::path>& game_dirs,
                                      std::stop_token stop, MissingFolder missing) {
    // Asks for the whole set in one call. Taken one by one, two callers with the same folders in
    // different order could wait for each other for ever.
    OneAtATime::Turn turn = turns_.wait_for_all(turns_of(game_dirs), stop);
    for (const std::filesystem::path& game_dir : game_dirs) {
        // A missing folder is no error by itself. It becomes one if a profile that plays there has
        // already been played and has the folder as its own choice.
        if (missing == MissingFolder::refused && !path_exists(game_dir, Links::followed)) {
            for (const Profile& profile : load_profile_store().profiles) {
                if (is_same_folder(resolve_profile_game_dir(profile), game_dir))
                    ensure_played_folder_is_there(profile);
            }
        }
        const StoreLock lock(game_dir); // the player may be switching a file on or off
        // Runs with the turn and the folder's lock both held, before the caller gets to work
        // there. The lock ends with each round; the turn goes on to the caller.
        journals_.finish_in(game_dir);
    }
    return turn;
}
