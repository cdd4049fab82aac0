/*
 * Runs the settings commands and the reading methods of Settings against a settings.json in a
 * temporary home, and compares the answers, the text on disk and the record handed on for
 * applying. The fixture writes raw text to the file, runs commands with JSON arguments and turns a
 * thrown Error into its message, so success and refusal are checked alike. Commands and direct
 * reads share one Settings object and one file, so a test can save through a command and read back
 * through the object. The file doesn't exist until a test stores or saves something.
 */
#include "core/files/files.h"
#include "core/tasks/tasks.h"
#include "settings/settings_commands.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

namespace {

class SettingsTest : public testing::Test {
protected:
    void store(std::string_view text) { write_file_atomic(file, text); }
    // Gives the command's answer or, if an Error is thrown, its message. Any other exception
    // passes through and fails the test. Without arguments the command gets an empty object, which
    // is how a missing key is tried.
    std::string call(std::string_view command, std::string_view arguments = "{}") {
        try {
            return commands.run(command, json::parse(arguments));
        } catch (const Error& error) {
            return error.what();
        }
    }
    /// What the readers make of a file with this content.
    LauncherSettings loaded(std::string_view text) {
        store(text);
        return settings.load_settings();
    }

    // Members are built in the order they stand in. The environment, log, settings and autostart
    // below are made from the folder, environment and clock, so these must stay ahead of what uses
    // them.
    TemporaryFolder folder;
    Environment environment{{{"HOME", folder.path()}}};
    Clock clock;
    DiagnosticLog log{folder / "data", clock};
    std::filesystem::path file = folder / "data/settings.json";
    Settings settings{folder / "data", environment, clock, log};
    // The space and the percent sign matter: SwitchesStartWithTheSession expects the first to be
    // quoted and the second doubled in the desktop entry.
    Autostart autostart{UserFolders::of(environment), "/opt/Torvane 100%/launcher"};
    std::vector<LauncherSettings> applied;
    Commands commands;

    SettingsTest() {
        // The callback keeps a copy of each record it is given, so tests can count the calls and
        // see the values as they were handed over.
        add_settings_commands(commands, settings, autostart,
                              [&](const LauncherSettings& s) { applied.push_back(s); });
    }
};

} // namespace

TEST_F(SettingsTest, DefaultsStandInForAMissingFile) {
    LauncherSettings fresh = settings.load_settings();
    EXPECT_EQ(fresh.gameDir, (folder / "data/minecraft").string());
    EXPECT_EQ(fresh.navigationVersion, 1u);
    EXPECT_EQ(fresh.appearanceVersion, 1u);
    EXPECT_EQ(fresh.visibleTabs.size(), 10u);
    // Reading alone must not create the file.
    EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(SettingsTest, MigratesOldFiles) {
    // Nine tabs, while a fresh record has ten, so the size shows whether a list was kept or
    // replaced.
    const std::string old_tabs =
        R"("visibleTabs":["profiles","mods","dateien","downloads","servers","friends","welten","store","premium"])";
    // Without a navigationVersion this old list gives way to the defaults. With one, as in the
    // next check, its nine tabs stay. An empty list stays empty even without a version.
    EXPECT_EQ(loaded(R"({"gameDir":"",)" + old_tabs + "}").visibleTabs, default_visible_tabs());
    EXPECT_EQ(loaded(R"({"gameDir":"","navigationVersion":7,)" + old_tabs + "}").visibleTabs.size(), 9u);
    EXPECT_EQ(loaded(R"({"gameDir":"","visibleTabs":[]})").visibleTabs.size(), 0u);

    // The two settings contradict each other. Without an appearanceVersion the switch wins and the
    // level becomes "off"; with version 1 the level wins and the switch is turned back on.
    const std::string off = R"("interfaceAnimationsEnabled":false,"launcherAnimationLevel":"expressive"})";
    EXPECT_EQ(loaded(R"({"gameDir":"",)" + off).launcherAnimationLevel, "off");
    LauncherSettings current = loaded(R"({"gameDir":"","appearanceVersion":1,)" + off);
    EXPECT_EQ(current.launcherAnimationLevel, "expressive");
    EXPECT_TRUE(current.interfaceAnimationsEnabled);
}

TEST_F(SettingsTest, RepairsAppearanceValues) {
    // Makes one change to a default record and normalises it, so what comes back shows that change
    // and its repair alone.
    auto repaired = [](auto change) {
        LauncherSettings s;
        change(s);
        normalize_appearance(s);
        return s;
    };
    // Blanks around a colour are trimmed, the no-break space among them, and letters become lower
    // case. Three digits, a digit beyond f or no text at all give the default colour.
    const std::pair<const char*, const char*> colors[] = {{" #ABCDEF ", "#abcdef"},
                                                          {"\u00a0#ABCDEF", "#abcdef"},
                                                          {"#abc", "#a855f7"},
                                                          {"#abcdeg", "#a855f7"},
                                                          {"", "#a855f7"}};
    for (auto [given, kept] : colors) {
        EXPECT_EQ(repaired([&](auto& s) { s.launcherAccentColor = given; }).launcherAccentColor, kept)
            << given;
    }
    // Numbers are moved to the nearest end of their range: a scale of 0 becomes 80, a blur of 41
    // becomes 40 and an opacity of 101 becomes 100. A solid background needs a hex colour, so
    // "red" is replaced, and low quality switches advanced rendering off.
    LauncherSettings s = repaired([](auto& bad) {
        bad.launcherTheme = "Dark";
        bad.launcherUiScale = 0;
        bad.launcherBackgroundBlur = 41;
        bad.launcherBackgroundOpacity = 101;
        bad.launcherBackgroundKind = "solid";
        bad.launcherBackgroundSource = "red";
        bad.launcherQualityLevel = "low";
    });
    EXPECT_EQ(s.launcherTheme, "dark");
    EXPECT_EQ(s.launcherUiScale, 80u);
    EXPECT_EQ(s.launcherBackgroundBlur, 40u);
    EXPECT_EQ(s.launcherBackgroundOpacity, 100u);
    EXPECT_EQ(s.launcherBackgroundSource, "#0a0a0f");
    EXPECT_FALSE(s.advancedRenderingEnabled);
    // A picture background whose source is only blanks has nothing to show, so the kind itself
    // falls back.
    EXPECT_EQ(repaired([](auto& b) {
                  b.launcherBackgroundKind = "image";
                  b.launcherBackgroundSource = "  ";
              }).launcherBackgroundKind,
              "default");
}

TEST_F(SettingsTest, SavesWhatThePageSendsAndAppliesIt) {
    store(R"({"gameDir":"/old","launcherTheme":"light"})");
    // Saving replaces the whole record and doesn't merge: the light theme in the file is gone
    // because the page didn't send it.
    EXPECT_EQ(call("save_settings", R"({"settings":{"gameDir":"/new","launcherUiScale":500}})"), "null");
    // Read straight from the text and not through load_settings, so the check sees what was
    // written, before any migration on reading.
    LauncherSettings kept = json::read_record_text<LauncherSettings>(read_file(file));
    EXPECT_EQ(kept.gameDir, "/new");
    EXPECT_EQ(kept.launcherTheme, "dark");
    EXPECT_EQ(kept.launcherUiScale, 140u);
    EXPECT_EQ(kept.navigationVersion, 0u);
    EXPECT_EQ(kept.appearanceVersion, 1u);
    EXPECT_TRUE(kept.autostartInitialized);
    ASSERT_EQ(applied.size(), 1u);
    // The callback gets the 500 that was sent, while the file holds the 140 it was limited to.
    EXPECT_EQ(applied[0].launcherUiScale, 500u);

    EXPECT_EQ(call("save_settings"), "invalid args `settings` for command `save_settings`: command "
                                     "save_settings missing required key settings");
    EXPECT_EQ(
        call("save_settings", R"({"settings":"x"})"),
        R"(invalid args `settings` for command `save_settings`: invalid type: string "x", expected struct LauncherSettings)");
    // Neither refused call reached the callback; the count is still that of the one good save.
    EXPECT_EQ(applied.size(), 1u);
}

TEST_F(SettingsTest, TheUsualGameFolderMovesWithTheUsersHome) {
    const std::string usual = (folder / "data/minecraft").string();
    // The usual folder may be sent as its full path or as an empty string, and both must end up
    // the same.
    for (const std::string& sent : {usual, std::string()}) {
        EXPECT_EQ(call("save_settings", R"({"settings":{"gameDir":")" + sent + R"("}})"), "null");
        // The file keeps an empty string, so no absolute path in it goes stale when the home
        // moves. The full path is filled in on reading.
        EXPECT_EQ(json::parse(read_file(file)).text_at("gameDir"), "");
        EXPECT_EQ(json::parse(call("get_settings")).text_at("gameDir"), usual);
        EXPECT_EQ(settings.resolve_game_dir(), usual);
    }
}

TEST_F(SettingsTest, TakesOnlyAGameFolderThatAGameStartsFrom) {
    const std::string incomplete = "Der Spielordner muss ein vollständiger Pfad sein.",
                      unreadable =
                          "Java kann aus einem Ordner mit \":\" im Pfad oder \"!\" am Ende nicht lesen: ";
    // This stored folder is not a full path and would be refused as a new choice.
    store(R"({"gameDir":"~/old"})");
    // The rows run in order against one file. "~/old" passes because it equals what is stored, and
    // the refused rows leave that unchanged. A "!" is refused at the end of any folder name, as in
    // "/games!/one", because Java takes "!/" as the border between an archive and its entry;
    // inside a name, as in "/games!one", it is fine.
    const std::pair<std::string, std::string> cases[] = {{"~/old", "null"}, // another setting is changed
                                                         {"~/Spiele", incomplete},
                                                         {"Spiele", incomplete},
                                                         {"/games:1", unreadable + "/games:1"},
                                                         {"/games!", unreadable + "/games!"},
                                                         {"/games!/one", unreadable + "/games!/one"},
                                                         {"/games!one", "null"}};
    for (const auto& [sent, answer] : cases)
        EXPECT_EQ(call("save_settings", R"({"settings":{"gameDir":")" + sent + R"("}})"), answer) << sent;
    // The last accepted row is the one in force.
    EXPECT_EQ(settings.resolve_game_dir(), "/games!one");
}

TEST_F(SettingsTest, SavesInTheOrderOfTheCalls) {
    // Only the flag is checked here; no calls are raced against each other.
    EXPECT_TRUE(commands.find("save_settings").immediate);
    EXPECT_TRUE(commands.find("save_appearance_patch").immediate);
}

TEST_F(SettingsTest, SwitchesStartWithTheSession) {
    const std::filesystem::path entry = folder / ".config/autostart/torvane-launcher.desktop";
    // The [0] reads the value behind the pointer that get gives. Without it the check would only
    // ask whether the value is a bool.
    EXPECT_FALSE(json::parse(call("get_settings")).find("autostartEnabled")->get<bool>()[0]);
    // Settings that don't mention autostartEnabled switch it on, so this save creates the entry.
    call("save_settings", R"({"settings":{"gameDir":""}})");
    // In an Exec line a percent sign starts a field code, so a literal one is written twice, and a
    // path with a space needs quotes.
    EXPECT_NE(read_file(entry).find("\nExec=\"/opt/Torvane 100%%/launcher\" --autostart\n"),
              std::string::npos);
    EXPECT_TRUE(json::parse(call("get_settings")).find("autostartEnabled")->get<bool>()[0]);

    // An entry that names another place is rewritten by the next save, or the session would start
    // a program that is no longer there.
    write_file_atomic(entry, "[Desktop Entry]\nExec=/where/it/was/launcher\n");
    call("save_settings", R"({"settings":{"gameDir":""}})");
    EXPECT_NE(read_file(entry).find("Torvane 100%%"), std::string::npos) << "the program has moved";

    // The desktop can switch an entry off without deleting it, so the file's presence alone
    // doesn't mean enabled.
    write_file_atomic(entry, read_file(entry) + "X-GNOME-Autostart-enabled=false\n");
    EXPECT_FALSE(json::parse(call("get_settings")).find("autostartEnabled")->get<bool>()[0]);

    call("save_settings", R"({"settings":{"gameDir":"","autostartEnabled":false}})");
    EXPECT_FALSE(std::filesystem::exists(entry));
}

TEST_F(SettingsTest, PatchesTheAppearanceAlone) {
    const std::string before = R"({"gameDir":"/g"})";
    // In the third row the theme alone would be accepted, but the foreign key beside it refuses
    // the whole patch.
    const std::pair<const char*, const char*> refused[] = {
        {R"({"patch":{"launcherUiScale":"100"}})", "invalid type: string \"100\", expected u32"},
        {R"({"patch":{"launcherBackgroundBlur":12.5}})", "invalid type: floating point `12.5`, expected u32"},
        {R"({"patch":{"launcherTheme":"light","gameDir":"/x"}})", "Ungültige Darstellungseinstellung"},
        {R"({"patch":{"appearanceVersion":1}})", "Ungültige Darstellungseinstellung"},
        {R"({"patch":[]})",
         "invalid args `patch` for command `save_appearance_patch`: invalid type: sequence, expected a map"},
    };
    for (auto [arguments, message] : refused) {
        store(before);
        EXPECT_EQ(call("save_appearance_patch", arguments), message);
        // A refused patch leaves the file byte for byte as it was.
        EXPECT_EQ(read_file(file), before);
    }
    EXPECT_EQ(call("save_appearance_patch", R"({"patch":{"launcherTheme":"light"}})"), "null");
    const std::string text = read_file(file);
    // The accepted patch writes out the full record of 40 keys, though the file held one, and
    // keeps the game folder it found.
    EXPECT_TRUE(text.starts_with("{\n  \"gameDir\": \"/g\",\n")) << text;
    EXPECT_TRUE(text.ends_with("\n  \"analyticsEnabled\": false\n}")) << text;
    EXPECT_EQ(json::parse(text).get<json::Object>()->size(), 40u);
    // Unlike save_settings, a patch doesn't call the callback.
    EXPECT_TRUE(applied.empty());
}

TEST_F(SettingsTest, NeverOverwritesAFileItCannotRead) {
    // The text breaks off where a value should follow. It is 32 characters long, hence column 32
    // in the messages.
    const std::string damaged = R"({"gameDir":"/g","launcherTheme":)";
    store(damaged);
    EXPECT_EQ(call("get_auto_install_enabled"), "EOF while parsing a value at line 1 column 32");
    // Even an empty patch has to read the file first, so it fails too instead of writing defaults
    // over the damaged text.
    EXPECT_EQ(call("save_appearance_patch", R"({"patch":{}})"),
              "EOF while parsing a value at line 1 column 32");
    EXPECT_EQ(read_file(file), damaged);

    // A full save doesn't need the old content and goes through, but the damaged text must survive
    // in another file.
    EXPECT_EQ(call("save_settings", R"({"settings":{"gameDir":"/new"}})"), "null");
    std::vector<std::string> contents;
    for (const auto& entry : std::filesystem::directory_iterator(folder / "data")) {
        if (entry.is_regular_file() && entry.path() != file) contents.push_back(read_file(entry.path()));
    }
    // Exactly one other file may lie beside the settings, so anything else written straight into
    // this folder would fail the check.
    EXPECT_EQ(contents, std::vector{damaged});
}

TEST_F(SettingsTest, KeepsEveryChangeOfManyWriters) {
    store(R"({"gameDir":"/g"})");
    Tasks tasks;
    // Each task patches a key of its own twenty times. A patch reads and rewrites the whole
    // record, so two that overlap without a lock would undo each other's keys.
    for (std::string key : {"launcherTheme", "launcherFont", "launcherCornerStyle", "launcherBorderStyle"}) {
        const std::string value = key == "launcherTheme"         ? "light"
                                  : key == "launcherFont"        ? "mono"
                                  : key == "launcherCornerStyle" ? "pill"
                                                                 : "glow";
        tasks.start([this, key, value](std::stop_token) {
            for (int i = 0; i < 20; ++i)
                call("save_appearance_patch", R"({"patch":{")" + key + R"(":")" + value + R"("}})");
        });
    }
    // The loops ignore their stop token, and the check below relies on stop returning only after
    // they have ended.
    tasks.stop();
    LauncherSettings kept = settings.load_settings();
    EXPECT_EQ(kept.launcherTheme + kept.launcherFont + kept.launcherCornerStyle + kept.launcherBorderStyle,
              "lightmonopillglow");
}

TEST_F(SettingsTest, TakesTheDiscordApplicationFromTheEnvironment) {
    EXPECT_EQ(settings.discord_client_id().size(), 19u);
    // A variable that is set but empty counts and replaces the built-in id of 19 characters.
    // Settings was built earlier, so it has to look at the environment at the time of the call.
    environment.variables["TORVANE_DISCORD_CLIENT_ID"] = "";
    EXPECT_EQ(settings.discord_client_id(), "");
}
