#include "profiles/profiles.h"

#include "core/crypto/crypto.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/text/text.h"

#include <algorithm>

namespace {

constexpr std::uint32_t current_schema = 2;

bool is_blank(std::string_view text) { return trim(text).empty(); }

Error not_found(const std::string& id) { return Error("Profil '" + id + "' nicht gefunden"); }

ProfileStore parse_store(const std::string& text) {
    if (!is_valid_utf8(text)) throw json::ReadError("stream did not contain valid UTF-8");
    return json::read_record_text<ProfileStore>(text);
}

/// Older files had no marks "use custom": whatever differs from the defaults of that time was the user's
/// choice.
void migrate(ProfileStore& store) {
    for (Profile& p : store.profiles) {
        p.useCustomMemorySettings |= p.maxRamMb != 4096;
        p.useCustomJavaArgs |= !is_blank(p.jvmArgs);
        p.useCustomWindowSettings |=
            p.gameFullscreen || p.gameWindowWidth != 854 || p.gameWindowHeight != 480;
        p.useCustomEnvironmentVariables |= !is_blank(p.gameEnvironmentVariables);
        p.useCustomHooks |=
            !is_blank(p.gamePreLaunchHook) || !is_blank(p.gameWrapperHook) || !is_blank(p.gamePostExitHook);
    }
    store.schema_version = current_schema;
}

/// Gives the profile the launcher's values for all that it doesn't override.
void follow_settings(Profile& profile, const LauncherSettings& settings) {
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

} // namespace

const Profile* ProfileStore::find(std::string_view id) const {
    auto found = std::find_if(profiles.begin(), profiles.end(), [&](const Profile& p) { return p.id == id; });
    return found == profiles.end() ? nullptr : &*found;
}

Profile* ProfileStore::find(std::string_view id) {
    return const_cast<Profile*>(std::as_const(*this).find(id));
}

Profiles::Profiles(const UserFolders& folders, const Settings& settings, const Clock& clock,
                   DiagnosticLog& log, ProfileNeighbours neighbours)
    : folders_(folders), data_dir_(folders.launcher_data_dir()), file_(data_dir_ / "profiles.json"),
      settings_(settings), clock_(clock), log_(log), neighbours_(std::move(neighbours)) {}

// The store ------------------------------------------------------------------------------------------------

ProfileStore Profiles::load_profile_store() {
    // Mostly there is nothing to repair. Then no reader waits for a writer: the file is replaced in one step.
    try {
        if (std::optional<std::string> text = read_file_if_present(file_)) {
            ProfileStore store = parse_store(*text);
            if (store.schema_version >= current_schema && store.selected_profile_id) return store;
        }
    } catch (const json::ReadError&) {
        // Set aside below.
    }
    ProfileStore loaded;
    change([&](ProfileStore& store) {
        if (!store.selected_profile_id && !store.profiles.empty()) {
            store.selected_profile_id = store.profiles.front().id;
        }
        loaded = store;
    });
    return loaded;
}

void Profiles::change(const std::function<void(ProfileStore&)>& body) {
    std::lock_guard lock(mutex_);
    ProfileStore store = read_profile_store();
    const ProfileStore before = store;
    body(store);
    if (store != before) write_profile_store(store);
}

ProfileStore Profiles::read_profile_store() {
    ProfileStore store;
    std::optional<std::string> text = read_file_if_present(file_);
    if (text) {
        try {
            store = parse_store(*text);
            if (store.schema_version >= current_schema) return store;
            migrate(store);
        } catch (const json::ReadError&) {
            set_aside_damaged(file_, clock_, log_);
            text.reset();
        }
    }
    if (!text) {
        store = {current_schema, {default_profile_record()}, {}};
        store.selected_profile_id = store.profiles.front().id;
    }
    try {
        write_profile_store(store);
    } catch (const Error&) {
        // Reading goes on where nothing can be written; whoever has a change to store hears of it.
    }
    return store;
}

void Profiles::write_profile_store(const ProfileStore& store) { write_json_atomic(file_, store); }

// The list of profiles -------------------------------------------------------------------------------------

Profile Profiles::selected_profile() {
    ProfileStore store = load_profile_store();
    if (!store.selected_profile_id) throw Error("Bitte zuerst ein Profil erstellen");
    const Profile* profile = store.find(*store.selected_profile_id);
    if (profile == nullptr) throw Error("Das ausgewählte Profil wurde nicht gefunden");
    return *profile;
}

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

void Profiles::append_profile(const Profile& profile) {
    change([&](ProfileStore& store) { store.profiles.push_back(profile); });
}

void Profiles::replace_profile(const Profile& profile) {
    change([&](ProfileStore& store) {
        Profile* stored = store.find(profile.id);
        if (stored == nullptr) throw not_found(profile.id);
        *stored = profile;
    });
}

void Profiles::remove_profile(const std::string& id, bool delete_files) {
    if (delete_files && neighbours_.is_running && neighbours_.is_running(id)) {
        throw Error("Das Spiel läuft noch. Bitte zuerst beenden.");
    }
    std::filesystem::path game_dir;
    change([&](ProfileStore& store) {
        const Profile* removed = store.find(id);
        if (removed == nullptr) throw not_found(id);
        game_dir = resolve_profile_game_dir(*removed);
        std::erase_if(store.profiles, [&](const Profile& p) { return p.id == id; });
        if (delete_files) ensure_nothing_else_inside(game_dir, store);

        if (store.profiles.empty()) store.profiles.push_back(default_profile_record());
        if (store.selected_profile_id == id) store.selected_profile_id = store.profiles.front().id;
    });
    if (neighbours_.remove_profile_from_sync_packs) {
        try {
            neighbours_.remove_profile_from_sync_packs(id);
        } catch (const Error&) {
            // The profile is gone all the same; a pack that still names it passes over it.
        }
    }
    if (delete_files) remove_folder(game_dir);
}

void Profiles::ensure_nothing_else_inside(const std::filesystem::path& game_dir,
                                          const ProfileStore& others) const {
    std::vector<std::filesystem::path> kept = {folders_.home, data_dir_, settings_.resolve_game_dir()};
    for (const Profile& other : others.profiles) kept.push_back(resolve_profile_game_dir(other));
    const std::filesystem::path deleted = resolve_links(game_dir);
    for (const std::filesystem::path& folder : kept) {
        if (lies_in(resolve_links(folder), deleted)) {
            throw Error("Der Spielordner wird nicht gelöscht, weil er noch anderes enthält: " +
                        to_valid_utf8(folder.native()));
        }
    }
}

void Profiles::apply_settings_to_profiles(const LauncherSettings& settings) {
    change([&](ProfileStore& store) {
        for (Profile& profile : store.profiles) follow_settings(profile, settings);
    });
}

void Profiles::clear_profile_account_links(const std::string& account_uuid) {
    change([&](ProfileStore& store) {
        for (Profile& profile : store.profiles) {
            if (profile.accountUuid == account_uuid) profile.accountUuid.reset();
        }
    });
}

void Profiles::touch_profile_last_played(const std::string& id) {
    change([&](ProfileStore& store) {
        if (Profile* profile = store.find(id)) profile->lastPlayed = unix_now_secs_text();
    });
}

void Profiles::add_profile_playtime(const std::string& id, std::uint64_t seconds) {
    if (seconds == 0) return;
    change([&](ProfileStore& store) {
        Profile* profile = store.find(id);
        if (profile == nullptr) return;
        const std::uint64_t room = std::numeric_limits<std::uint64_t>::max() - profile->totalPlaytimeSecs;
        profile->totalPlaytimeSecs += std::min(seconds, room);
    });
}

// Their folders --------------------------------------------------------------------------------------------

std::filesystem::path Profiles::resolve_profile_game_dir(const std::string& id,
                                                         const std::optional<std::string>& game_dir) const {
    if (game_dir && !is_blank(*game_dir)) return *game_dir;
    return data_dir_ / "profiles" / id / ".minecraft";
}

Profile Profiles::find_profile(const std::string& id) {
    const ProfileStore store = load_profile_store();
    const Profile* profile = store.find(id);
    if (profile == nullptr) throw Error("Profil nicht gefunden");
    return *profile;
}

Profiles::Found Profiles::find_profile_with_game_dir(const std::string& id) {
    const ProfileStore store = load_profile_store();
    const Profile* profile = store.find(id);
    if (profile == nullptr) throw not_found(id);
    return {*profile, resolve_profile_game_dir(*profile)};
}
