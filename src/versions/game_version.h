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
/// The same for the game itself, once its record is read. Games made for Java 8 die at their start with a
/// later one, whose libjawt.so lacks what LWJGL 2 needs, and so does Forge for games made for Java 17, which
/// can't read the classes of Java 20 and later. They get another only when the user has chosen it.
JavaRange java_range_to_play(const Profile& profile, std::optional<std::uint32_t> record_major);
