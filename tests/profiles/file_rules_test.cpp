/*
 * Runs a table of relative paths through the export rules and compares the reason for leaving each
 * one out, where an empty text means that it may go. A short second list shows that the import
 * rules let some of these names pass.
 */
#include "profiles/file_rules.h"

TEST(FileRules, TellWhatMustNotLeaveTheMachine) {
    const std::string_view allowed = "", unsafe = "Unsicherer relativer Pfad",
                           secret = "Sitzungs- oder Zugangsdaten werden nicht übertragen",
                           runtime = "Laufzeit-, Cache- oder Protokolldaten",
                           executable = "Ausführbare Datei oder privater Schlüssel",
                           jar = "JAR-Dateien nur im Mods-Ordner";
    // Neighbouring rows mark the borders of a rule. Case is ignored, as in run.BAT. Only a logs
    // folder at the top counts, so config/logs/x.txt may go. For logs/session.txt the reason about
    // secrets wins over the one about logs. The name .sh alone has no extension.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"options.txt", allowed},
        {"saves/World/level.dat", allowed},
        {"Mods/sub/X.JAR", allowed},
        {"config/logs/x.txt", allowed},
        {"CON.txt", unsafe},
        {"config/auth.json", secret},
        {"Config/Session-Data.txt", secret},
        {"screenshots/my_token.png", secret},
        {"mods/.torvane-pack.json", secret},
        {".torvane-launch-args-1", secret},
        {"HS_err_pid4711.log", secret},
        {"hs_err_pid4711.txt", allowed},
        {"java_pid4711.hprof", secret},
        {"core.4711", secret},
        {"core.java.4711", secret},
        {"config/core.json", allowed},
        {"command_history.txt", secret},
        {"config/microsoft_Accounts.json", secret},
        {"config/command_history.txt.old", allowed},
        {"logs/session.txt", secret},
        {"logs/latest.log", runtime},
        {"Crash-Reports/x.txt", runtime},
        {"run.BAT", executable},
        {"a/.sh", allowed},
        {"a/x.sh", executable},
        {"resourcepacks/x.jar", jar},
    };
    for (auto [path, reason] : cases) {
        EXPECT_EQ(export_exclusion_reason(path).value_or(""), reason) << path;
    }
    // An older archive may hold these.
    for (const char* path :
         {"hs_err_pid1.log", "java_pid1.hprof", "core.1", "command_history.txt", "my_accounts.json"})
        EXPECT_EQ(import_exclusion_reason(path), std::nullopt) << path;
}
