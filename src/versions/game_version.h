// What the name of a game version tells by itself.
#pragma once

#include "profiles/profile.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// "1.20.4" is 1, 20 and 4. A part that is no number is missing: "24w14a" has neither major nor minor.
struct GameVersion {
    std::optional<std::uint32_t> major;
    std::optional<std::uint32_t> minor;
    std::uint32_t patch = 0;

    bool operator==(const GameVersion&) const = default;
};
GameVersion parse_game_version(std::string_view version);

/// The name under which the profile's version lies in "versions", together with its loader:
/// "fabric-loader-0.15.11-1.20.1".
std::string installed_version_id(const Profile& profile);

/// Java's major versions that suit a game; both bounds belong to them.
struct JavaRange {
    std::uint32_t lowest = 0;
    std::optional<std::uint32_t> highest;

    bool contains(std::uint32_t major) const { return major >= lowest && (!highest || major <= *highest); }
    bool operator==(const JavaRange&) const = default;
};

/// Whether the version's name tells which Java it needs. That holds for 1.x and the old alphas and betas; for
/// all others the version's record has to be read.
bool knows_java_major(std::string_view version);
/// The lowest Java that the version runs with; 21 when its name doesn't tell.
std::uint32_t java_major_for_version(std::string_view version);
/// The highest one; none when there is no bound.
std::optional<std::uint32_t> java_major_ceiling(std::string_view version);

/// What the profile's game needs, or what the user has chosen for it when that fits. `record_major` is what
/// the version's record asks for: never less is used.
std::uint32_t required_java_major(const Profile& profile, std::optional<std::uint32_t> record_major = {});
JavaRange java_range(const Profile& profile, std::optional<std::uint32_t> record_major = {});

/// Which Java a game is started with, once its record is read. What it needs is `required_java_major`, so the
/// user's own choice when that fits. The first line that holds counts:
///
///     starts through LaunchWrapper   8 alone      that class fails in all later ones, whatever was chosen
///     needs 8                        8 alone      a later one's libjawt.so lacks what LWJGL 2 needs
///     needs 17, with Forge           17 alone     Forge can't read the classes of Java 20 and later
///     needs 17 or more, any loader   the lowest   loaders crash on classes of a later Java than they know
///     all others                     any of java_range
struct JavaToPlay {
    JavaRange range;
    bool wants_lowest = false; // most games start with the others, too

    bool operator==(const JavaToPlay&) const = default;
};
JavaToPlay java_to_play(const Profile& profile, std::optional<std::uint32_t> record_major,
                        std::string_view main_class);
