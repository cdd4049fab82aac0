/*
 * Loads and writes settings.json and keeps its values within what the launcher knows. A load goes
 * through migration, repair of the appearance and filling in of the game folder, in that order; a
 * write repairs again and turns the usual folder back into an empty string. Nothing is cached
 * between calls, so a change has to hold the store's lock from its load to its write. Readers that
 * can't deal with an error get defaults instead.
 */
#include "settings/settings.h"

#include "core/files/json_store.h"
#include "core/services.h"
#include "core/text/text.h"
#include "platform/system_values.h"

#include <algorithm>

namespace {

struct DiscordService {
    std::string clientId;
};

/// The tabs that were shown before "cosmetics" existed, to whoever had not chosen tabs of their own.
const std::vector<std::string> old_visible_tabs = {"profiles", "mods",   "dateien", "downloads", "servers",
                                                   "friends",  "welten", "store",   "premium"};

// Must run before normalize_appearance, which derives the two switches from the levels. An old
// file with animations switched off has no level and reads as "standard"; normalizing first would
// switch them on again and lose the choice. Each version number makes its step run once.
void migrate(LauncherSettings& settings) {
    if (settings.navigationVersion == 0) {
        if (settings.visibleTabs == old_visible_tabs) settings.visibleTabs = default_visible_tabs();
        settings.navigationVersion = 1;
    }
    if (settings.appearanceVersion == 0) {
        if (!settings.interfaceAnimationsEnabled) settings.launcherAnimationLevel = "off";
        if (!settings.advancedRenderingEnabled) settings.launcherQualityLevel = "low";
        settings.appearanceVersion = 1;
    }
}

void keep_one_of(std::string& value, std::initializer_list<std::string_view> allowed,
                 const std::string& otherwise) {
    if (std::find(allowed.begin(), allowed.end(), value) == allowed.end()) value = otherwise;
}

} // namespace

template <>
struct json::Describe<DiscordService> {
    static constexpr Field fields[] = {field<&DiscordService::clientId>()};
    static constexpr Info info{"DiscordService", fields};
};

std::vector<std::string> default_visible_tabs() {
    return {"profiles",  "mods",    "dateien", "downloads", "servers",
            "cosmetics", "friends", "welten",  "store",     "premium"};
}

// The length is tested first, so that text[0] exists.
bool is_hex_color(std::string_view text) {
    text = trim(text);
    return text.size() == 7 && text[0] == '#' &&
           text.find_first_not_of("0123456789abcdefABCDEF", 1) == std::string_view::npos;
}

// The slash added for the search makes "/games/mine!" contain "!/", just as "/games/mine!/x" does
// by itself, while "/games/a!b" passes. Only the test for blankness trims: a path with a space
// before its "/" is refused as not absolute.
void check_game_dir(std::string_view path) {
    if (trim(path).empty()) return;
    if (!path.starts_with('/')) throw Error("Der Spielordner muss ein vollständiger Pfad sein.");
    // One separates the parts of a class path, the other ends the name of an archive in an address.
    if (path.find(this_system.class_path_separator) != path.npos ||
        (std::string(path) + '/').find("!/") != std::string::npos) {
        throw Error("Java kann aus einem Ordner mit \":\" im Pfad oder \"!\" am Ende nicht lesen: " +
                    std::string(path));
    }
}

void normalize_appearance(LauncherSettings& settings) {
    static const LauncherSettings defaults;
    LauncherSettings& s = settings;

    if (!is_hex_color(s.launcherAccentColor)) s.launcherAccentColor = defaults.launcherAccentColor;
    // The check accepts white space and capitals, so they are removed only now: " #A855F7 "
    // becomes "#a855f7".
    s.launcherAccentColor = to_lower_ascii(trim(s.launcherAccentColor));
    keep_one_of(s.launcherTheme, {"dark", "light", "system", "midnight"}, defaults.launcherTheme);
    keep_one_of(s.launcherFont, {"mono", "inter", "serif", "system", "rounded"}, defaults.launcherFont);
    keep_one_of(s.launcherCornerStyle, {"soft", "pill", "sharp", "round"}, defaults.launcherCornerStyle);
    keep_one_of(s.launcherBorderStyle, {"glow", "solid", "subtle", "hairline"}, defaults.launcherBorderStyle);
    keep_one_of(s.launcherAnimationLevel, {"off", "reduced", "standard", "expressive"},
                defaults.launcherAnimationLevel);
    keep_one_of(s.launcherQualityLevel, {"low", "high", "ultra", "balanced"}, defaults.launcherQualityLevel);
    keep_one_of(s.launcherBackgroundKind, {"image", "video", "solid", "preset", "default"},
                defaults.launcherBackgroundKind);
    // Out of bounds goes to the nearest bound, not to the default: 0 becomes 80 and 300 becomes
    // 140.
    s.launcherUiScale = std::clamp(s.launcherUiScale, 80u, 140u);
    s.launcherBackgroundBlur = std::min(s.launcherBackgroundBlur, 40u);
    s.launcherBackgroundOpacity = std::clamp(s.launcherBackgroundOpacity, 10u, 100u);

    s.launcherBackgroundSource = std::string(trim(s.launcherBackgroundSource));
    // A solid background keeps its kind when the colour is unusable and gets a dark one instead.
    // The source was trimmed above, so a blank one counts as empty below.
    if (s.launcherBackgroundKind == "solid") {
        if (!is_hex_color(s.launcherBackgroundSource)) s.launcherBackgroundSource = "#0a0a0f";
    } else if (s.launcherBackgroundSource.empty()) {
        s.launcherBackgroundKind = "default"; // an image, a video or a preset of no name
    }

    // Derived last, from levels that are already repaired: an unknown quality level has become
    // "high" by now and gives true.
    s.advancedRenderingEnabled = s.launcherQualityLevel != "low";
    s.interfaceAnimationsEnabled = s.launcherAnimationLevel != "off";
}

Settings::Settings(std::filesystem::path launcher_data_dir, const Environment& environment,
                   const Clock& clock, DiagnosticLog& log)
    : data_dir_(std::move(launcher_data_dir)), environment_(environment), clock_(clock), log_(log) {}

JsonStore<LauncherSettings> Settings::store() const { return {data_dir_ / "settings.json", clock_, log_}; }

std::string Settings::usual_game_dir() const { return to_valid_utf8((data_dir_ / "minecraft").native()); }

// The versions are set to 1 because the initialisers' 0 would have these settings migrated once
// they are written and loaded.
LauncherSettings Settings::default_launcher_settings() const {
    LauncherSettings settings;
    settings.gameDir = usual_game_dir();
    settings.navigationVersion = 1;
    settings.appearanceVersion = 1;
    return settings;
}

// Only a missing file gives defaults here; an error from reading passes through to the caller. The
// game folder is never blank in what is returned.
LauncherSettings Settings::load_settings() const {
    std::optional<LauncherSettings> settings = store().read();
    if (!settings) return default_launcher_settings();
    migrate(*settings);
    normalize_appearance(*settings);
    if (trim(settings->gameDir).empty()) settings->gameDir = usual_game_dir();
    return std::move(*settings);
}

LauncherSettings Settings::load_settings_or_default() const {
    try {
        return load_settings();
    } catch (const Error&) {
        // Made afresh, so nothing of a half-read file gets in.
        return default_launcher_settings();
    }
}

std::filesystem::path Settings::resolve_game_dir() const {
    const std::string chosen = load_settings_or_default().gameDir;
    // As text, the usual one may have lost bytes that are no Unicode.
    return chosen == usual_game_dir() ? data_dir_ / "minecraft" : std::filesystem::path(chosen);
}

void Settings::write_settings_file(const LauncherSettings& settings) {
    LauncherSettings copy = settings;
    // Marks the levels as the source from now on. With 0, the next load would again let the old
    // switches decide them.
    copy.appearanceVersion = 1;
    if (copy.gameDir == usual_game_dir()) copy.gameDir.clear();
    normalize_appearance(copy);
    store().write(copy);
}

void Settings::change(const std::function<void(LauncherSettings&)>& body) {
    // Held until the function returns, so that no change made between the load and the write gets
    // lost. An unreadable file makes the load throw, and defaults never overwrite it here; if the
    // body throws, nothing is written either.
    const StoreLock lock = store().lock();
    LauncherSettings settings = load_settings();
    body(settings);
    write_settings_file(settings);
}

std::string Settings::discord_client_id() const {
    constexpr std::string_view variable = "TORVANE_DISCORD_CLIENT_ID";
    std::string id = environment_.get(variable);
    // A variable that is set but empty counts and gives an empty id. One that is no valid UTF-8 is
    // ignored in favour of the services' entry.
    if (environment_.has(variable) && is_valid_utf8(id)) return id;
    return read_services<DiscordService>("discord").clientId;
}
