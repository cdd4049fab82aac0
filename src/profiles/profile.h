// One installation of the game: which version and loader it plays, with what memory, arguments and window.
#pragma once

#include "core/files/entry_by_entry.h"

#include <cstdint>
#include <optional>
#include <string>

enum class ModLoader { vanilla, fabric, forge, neoforge, quilt };

template <>
struct json::Describe<ModLoader> {
    static constexpr std::string_view names[] = {"vanilla", "fabric", "forge", "neoforge", "quilt"};
};

/// "fabric", as files and services have it.
constexpr std::string_view loader_name(ModLoader loader) {
    return json::Describe<ModLoader>::names[static_cast<std::size_t>(loader)];
}

/// The other way round; nothing for a name that is none.
constexpr std::optional<ModLoader> loader_named(std::string_view name) {
    for (const ModLoader loader :
         {ModLoader::vanilla, ModLoader::fabric, ModLoader::forge, ModLoader::neoforge, ModLoader::quilt}) {
        if (loader_name(loader) == name) return loader;
    }
    return {};
}

/// As the user reads it.
constexpr std::string_view loader_display_name(ModLoader loader) {
    constexpr std::string_view names[] = {"Vanilla", "Fabric", "Forge", "Neoforge", "Quilt"};
    return names[static_cast<std::size_t>(loader)];
}

struct ProfileIcon {
    enum class Kind { grass, diamond, tnt, creeper, furnace, crafting, custom };
    Kind kind = Kind::grass;
    std::string custom; // the picture that the page chose, for the kind `custom`

    bool operator==(const ProfileIcon&) const = default;
};

template <>
struct json::Describe<ProfileIcon> {
    static constexpr auto chosen = &ProfileIcon::kind;
    static constexpr Variant variants[] = {
        variant("grass"),
        variant("diamond"),
        variant("tnt"),
        variant("creeper"),
        variant("furnace"),
        variant("crafting"),
        variant<&ProfileIcon::custom>("custom"),
    };
};

/// Each call reads the list of profiles, so what a stranger's archive or modpack tells of one is limited.
inline constexpr std::size_t longest_profile_of_a_stranger = 1 << 20;

struct Profile {
    std::string id; // compared byte for byte
    std::string name;
    std::string version; // of the game; empty when none is chosen yet
    ModLoader loader = ModLoader::vanilla;
    std::optional<std::string> loaderVersion;
    std::uint32_t minRamMb = 0;
    std::uint32_t maxRamMb = 0;
    // Without its mark "use custom", a group of values follows the launcher's settings.
    bool useCustomMemorySettings = false;
    bool useCustomJavaArgs = false;
    std::string jvmArgs;
    std::optional<std::uint32_t> javaVersion;
    bool useCustomWindowSettings = false;
    bool gameFullscreen = false;
    std::uint32_t gameWindowWidth = 854;
    std::uint32_t gameWindowHeight = 480;
    bool useCustomEnvironmentVariables = false;
    std::string gameEnvironmentVariables;
    bool useCustomHooks = false;
    std::string gamePreLaunchHook;
    std::string gameWrapperHook;
    std::string gamePostExitHook;
    std::optional<std::string> gameDir; // used when it isn't blank; see Profiles::resolve_profile_game_dir
    std::string createdAt;              // Unix seconds, as is lastPlayed
    std::optional<std::string> lastPlayed;
    ProfileIcon icon;
    std::optional<std::string> group;
    std::uint64_t totalPlaytimeSecs = 0;
    std::optional<std::string> accountUuid; // the Microsoft account that plays it

    bool operator==(const Profile&) const = default;
};

template <>
struct json::Describe<Profile> {
    using R = Profile;
    static constexpr Field fields[] = {
        field<&R::id>(),
        field<&R::name>(),
        field<&R::version>(),
        field<&R::loader>(),
        field<&R::loaderVersion>(),
        field<&R::minRamMb>(),
        field<&R::maxRamMb>(),
        field<&R::useCustomMemorySettings>().defaulted(),
        field<&R::useCustomJavaArgs>().defaulted(),
        field<&R::jvmArgs>(),
        field<&R::javaVersion>().defaulted(),
        field<&R::useCustomWindowSettings>().defaulted(),
        field<&R::gameFullscreen>().defaulted(),
        field<&R::gameWindowWidth>().defaulted(),
        field<&R::gameWindowHeight>().defaulted(),
        field<&R::useCustomEnvironmentVariables>().defaulted(),
        field<&R::gameEnvironmentVariables>().defaulted(),
        field<&R::useCustomHooks>().defaulted(),
        field<&R::gamePreLaunchHook>().defaulted(),
        field<&R::gameWrapperHook>().defaulted(),
        field<&R::gamePostExitHook>().defaulted(),
        field<&R::gameDir>(),
        field<&R::createdAt>(),
        field<&R::lastPlayed>(),
        field<&R::icon>(),
        field<&R::group>().defaulted(),
        field<&R::totalPlaytimeSecs>().defaulted(),
        field<&R::accountUuid>().defaulted(),
    };
    static constexpr Info info{"Profile", fields};
};

/// The content of profiles.json.
struct ProfileStore {
    std::uint32_t schema_version = 0; // 0: written before the key existed
    std::vector<Profile> profiles;    // in the order in which they were added
    UnreadEntries unread_profiles;    // hidden from the user, whose files they still name
    std::optional<std::string> selected_profile_id;

    const Profile* find(std::string_view id) const;
    Profile* find(std::string_view id);

    bool operator==(const ProfileStore&) const = default;
};

template <>
struct json::Describe<ProfileStore> {
    using R = ProfileStore;
    static constexpr Field fields[] = {
        field<&R::schema_version>().defaulted(),
        entry_by_entry<&R::profiles, &R::unread_profiles>(),
        field<&R::selected_profile_id>(),
    };
    static constexpr Info info{"ProfileStore", fields};
};
