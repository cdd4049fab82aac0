// settings.json: read afresh by everybody who needs a setting, so that a change is seen by the next reader;
// old files are migrated and appearance values repaired on the way.
#pragma once

#include "core/diagnostic_log.h"
#include "core/environment.h"
#include "settings/launcher_settings.h"

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

template <class T>
class JsonStore;

class Settings {
public:
    Settings(std::filesystem::path launcher_data_dir, const Environment& environment, const Clock& clock,
             DiagnosticLog& log);

    /// What stands in when there is no settings file.
    LauncherSettings default_launcher_settings() const;

    /// Throws when the file is there but can't be read; its content is then left alone.
    LauncherSettings load_settings() const;
    /// For callers that must go on: the defaults stand in for a file that can't be read.
    LauncherSettings load_settings_or_default() const;

    /// The folder that all profiles share: it holds the game's versions, libraries and assets.
    std::filesystem::path resolve_game_dir() const;

    /// Repairs the appearance values in what it writes, and leaves out the usual game folder, so that it may
    /// move with the user's home; the caller's record stays as it is. A file that can't be read is set aside
    /// before it is replaced.
    void write_settings_file(const LauncherSettings& settings);

    /// Loads, changes and writes without another writer in between.
    void change(const std::function<void(LauncherSettings&)>& body);

    /// The application that the user's friends see in Discord.
    std::string discord_client_id() const;

private:
    std::string usual_game_dir() const;
    JsonStore<LauncherSettings> store() const;

    std::filesystem::path data_dir_;
    const Environment& environment_;
    const Clock& clock_;
    DiagnosticLog& log_;
};

/// For a game folder that the user has typed. A blank one stands for the usual folder. Throws for a path that
/// isn't absolute, and for one from which Java can't read.
void check_game_dir(std::string_view path);

/// Puts defaults in the place of appearance values that don't exist, and keeps numbers in their bounds.
void normalize_appearance(LauncherSettings& settings);
/// "#" and six hexadecimal digits, white space around them apart.
bool is_hex_color(std::string_view text);
