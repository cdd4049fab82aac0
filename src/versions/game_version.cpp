/*
 * Settles which Java versions can start a game, from the version's name, what its record asks for
 * and the profile's wish. The name gives a range or nothing; the lower bound is then raised by the
 * record or replaced by a fitting wish, and the choice for the start narrows the range by main
 * class and loader. Nothing here keeps state or reads files.
 */
#include "versions/game_version.h"

#include "core/text/text.h"

#include <algorithm>

namespace {

std::optional<std::uint32_t> parse_part(std::string_view part) {
    std::optional<std::uint64_t> number = parse_number(part);
    // A number beyond 32 bits counts as no number, rather than being cut down to a wrong one.
    if (!number || *number > std::numeric_limits<std::uint32_t>::max()) return {};
    return static_cast<std::uint32_t>(*number);
}

/// "b1.7.3", "a1.0.16", "c0.30_01c", "inf-20100618", "rd-132211": all from before 1.0.
bool is_before_first_release(std::string_view version) {
    for (std::string_view beginning : {"inf-", "rd-"}) {
        if (version.starts_with(beginning)) return true;
    }
    return version.size() > 2 && std::string_view("abc").find(version[0]) != std::string_view::npos &&
           (version[1] == '0' || version[1] == '1') && version[2] == '.';
}

/// "13w24a": year, week and a letter.
bool is_snapshot(std::string_view version) {
    return version.size() > 5 && version[2] == 'w' && parse_part(version.substr(0, 2)) &&
           parse_part(version.substr(3, 2));
}

/// Nothing when the version's name doesn't tell.
std::optional<JavaRange> java_from_name(std::string_view version) {
    if (is_before_first_release(version)) return JavaRange{8, 17};
    const GameVersion number = parse_game_version(version);
    // A missing major is unequal to 1 too, so "24w14a" ends here with nothing.
    if (number.major != 1u || !number.minor) return {};
    if (*number.minor <= 16) return JavaRange{8, 17};
    if (*number.minor == 17) return JavaRange{16, 17};
    // Within 1.20 the patch decides: 1.20.4 gets 17 to 21, while 1.20.5 goes on to 21 alone.
    if (*number.minor < 20 || (*number.minor == 20 && number.patch < 5)) return JavaRange{17, 21};
    if (*number.minor <= 21) return JavaRange{21, 21};
    return JavaRange{21, {}};
}

} // namespace

GameVersion parse_game_version(std::string_view version) {
    const std::vector<std::string_view> parts = split(version, '.');
    GameVersion parsed;
    parsed.major = parse_part(parts[0]);
    if (parts.size() > 1) parsed.minor = parse_part(parts[1]);
    // What follows a hyphen is cut off: "1.20.5-rc1" has patch 5. Left whole, it would be no
    // number, count as 0 and get the Java range of 1.20.
    if (parts.size() > 2) parsed.patch = parse_part(parts[2].substr(0, parts[2].find('-'))).value_or(0);
    return parsed;
}

std::string installed_version_id(const Profile& profile) {
    // A loader without a version yields the plain game's id, so whoever needs the loader has to
    // check loaderVersion as well.
    if (profile.version.empty() || !profile.loaderVersion) return profile.version;
    switch (profile.loader) {
    case ModLoader::vanilla: return profile.version;
    case ModLoader::fabric: return "fabric-loader-" + *profile.loaderVersion + "-" + profile.version;
    case ModLoader::quilt: return "quilt-loader-" + *profile.loaderVersion + "-" + profile.version;
    case ModLoader::forge: return profile.version + "-forge-" + *profile.loaderVersion;
    case ModLoader::neoforge: return "neoforge-" + *profile.loaderVersion;
    }
    return profile.version;
}

bool knows_java_major(std::string_view version) { return java_from_name(version).has_value(); }

std::uint32_t java_major_for_version(std::string_view version) {
    return java_from_name(version).value_or(JavaRange{21, {}}).lowest;
}

std::optional<std::uint32_t> java_major_ceiling(std::string_view version) {
    return java_from_name(version).value_or(JavaRange{21, {}}).highest;
}

std::uint32_t required_java_major(const Profile& profile, std::optional<std::uint32_t> record_major) {
    std::uint32_t needed = record_major.value_or(0);
    // The 21 assumed for a name that doesn't tell must not outvote a record: "13w24a" with a
    // record of 8 stays at 8. A name that tells can raise it: 1.20.1 with a record of 8 needs 17.
    if (!record_major || knows_java_major(profile.version))
        needed = std::max(needed, java_major_for_version(profile.version));
    constexpr std::uint32_t offered[] = {8, 16, 17, 21, 25};
    const std::optional<std::uint32_t> wished = profile.javaVersion;
    if (!wished || std::find(std::begin(offered), std::end(offered), *wished) == std::end(offered))
        return needed;
    // 1.20.1 needs 17 and has a ceiling of 21: a wish for 21 is taken, one for 25 gives 17.
    const bool fits = JavaRange{needed, java_major_ceiling(profile.version)}.contains(*wished);
    return fits ? *wished : needed;
}

JavaRange java_range(const Profile& profile, std::optional<std::uint32_t> record_major) {
    // The bounds can cross: 1.16.5 with a record of 21 gives 21 to 17, which would contain
    // nothing.
    JavaRange range{required_java_major(profile, record_major), java_major_ceiling(profile.version)};
    // A record that asks for more than its version's name promises is right.
    if (range.highest && *range.highest < range.lowest) range.highest.reset();
    return range;
}

JavaToPlay java_to_play(const Profile& profile, std::optional<std::uint32_t> record_major,
                        std::string_view main_class) {
    if (main_class == "net.minecraft.launchwrapper.Launch") return {{8, 8}};
    // Only the records of old games name no Java.
    if (!record_major && is_snapshot(profile.version)) record_major = 8;
    const JavaRange range = java_range(profile, record_major);
    if (range.lowest == 8 || (range.lowest == 17 && profile.loader == ModLoader::forge))
        return {{range.lowest, range.lowest}};
    // The range stays whole beside the preference: for 1.20.1 with Fabric, 17 is tried first, but
    // 21 will do.
    return {range, range.lowest >= 17 && profile.loader != ModLoader::vanilla};
}
