/*
 * Gives the page its commands for reading and changing the settings. Reading replaces the stored
 * autostart flag with the state that `autostart` reports. Saving the whole writes the record, runs
 * `saved`, then switches autostart; an appearance patch changes a few fields inside
 * `settings.change` and doesn't run `saved`. The lambdas refer to `settings` and `autostart`,
 * which therefore have to outlive the commands, while `saved` is a parameter by value and has to
 * be moved into its lambda.
 */
#include "settings/settings_commands.h"

#include <algorithm>

namespace {

constexpr std::string_view appearance_keys[] = {
    "launcherAccentColor",
    "launcherTheme",
    "launcherFont",
    "launcherCornerStyle",
    "launcherBorderStyle",
    "launcherUiScale",
    "launcherAnimationLevel",
    "launcherQualityLevel",
    "launcherBackgroundKind",
    "launcherBackgroundSource",
    "launcherBackgroundBlur",
    "launcherBackgroundOpacity",
    "advancedRenderingEnabled",
    "interfaceAnimationsEnabled",
    "backgroundEffectsEnabled",
};

} // namespace

void add_settings_commands(Commands& commands, Settings& settings, const Autostart& autostart,
                           std::function<void(const LauncherSettings&)> saved) {
    commands.add("get_settings", {}, [&] {
        LauncherSettings loaded = settings.load_settings();
        try {
            loaded.autostartEnabled = autostart.is_enabled();
        } catch (const Error&) {
            // What was stored last is the best answer then.
        }
        return loaded;
    });

    // Both commands that save are immediate: a page that sends a value with each move of a slider means the
    // last one to stay.
    commands.add_immediate("save_settings", {"settings"},
                           [&, saved = std::move(saved)](LauncherSettings received) {
                               // The directory is checked just when it differs from the stored
                               // one, so a save that changes something else isn't refused over the
                               // directory already in use.
                               if (received.gameDir != settings.load_settings_or_default().gameDir)
                                   check_game_dir(received.gameDir);
                               received.autostartInitialized = true;
                               // Written before `saved` and autostart have their turn: an error
                               // from `saved` reaches the page with the settings already stored,
                               // and leaves autostart as it was.
                               settings.write_settings_file(received);
                               if (saved) saved(received);
                               try {
                                   if (received.autostartEnabled)
                                       autostart.enable();
                                   else
                                       autostart.disable();
                               } catch (const Error&) {
                                   // The settings are saved;
                                   // get_settings goes on telling the session's real state.
                               }
                           });

    commands.add_immediate("save_appearance_patch", {"patch"}, [&](json::Object patch) {
        settings.change([&](LauncherSettings& current) {
            // The patch goes into a copy. A foreign key such as "gameDir" throws before `current`
            // is assigned, so nothing of the patch is taken over, not even the keys merged before
            // it.
            json::Value merged = json::to_json_value(current);
            for (auto& [key, value] : patch) {
                if (std::find(std::begin(appearance_keys), std::end(appearance_keys), key) ==
                    std::end(appearance_keys)) {
                    throw Error("Ungültige Darstellungseinstellung");
                }
                merged[key] = std::move(value);
            }
            current = json::read_record_value<LauncherSettings>(merged);
        });
    });

    commands.add("get_auto_update_enabled", {}, [&] { return settings.load_settings().autoUpdateEnabled; });
    commands.add("get_auto_install_enabled", {}, [&] { return settings.load_settings().autoInstallEnabled; });
}
