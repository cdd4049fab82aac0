#include "profiles/file_rules.h"

#include "profiles/profile_fixture.h"

TEST(FileRules, AcceptPlainNamesAlone) {
    for (const char* name : {"latest.log", "", ".env", "Neue Welt", "a.b"}) {
        EXPECT_EQ(error_of([&] { check_file_name(name); }), "") << name;
    }
    for (const char* name : {"../launcher.log", "logs\\x.log", "a..b", "C:x.log", ".", " . ", "a/b"}) {
        EXPECT_EQ(error_of([&] { check_file_name(name); }), "Ungültiger Dateiname.") << name;
    }
    EXPECT_NE(error_of([] { check_file_name(std::string_view("\0x", 2)); }), "");
}

TEST(FileRules, AcceptPathsThatStayInsideOnEverySystem) {
    for (const std::string& path :
         {std::string("a/b"), std::string(".minecraft/options.txt"), std::string(240, 'x'),
          std::string("COM0/console.txt"), std::string("mods/a..b.jar"), std::string("saves/Grüße")}) {
        EXPECT_EQ(error_of([&] { validate_relative_path(path); }), "") << path;
    }
    for (const std::string& path :
         {std::string(), std::string(241, 'x'), std::string("/a"), std::string("a/"), std::string("a//b"),
          std::string("a/./b"), std::string("a/../b"), std::string("C:/x"), std::string("a\\b"),
          std::string("a /b"), std::string("name."), std::string("aux.txt"), std::string("x/Lpt9.a.log"),
          std::string("a\nb"), std::string("a\u0085")}) {
        EXPECT_EQ(error_of([&] { validate_relative_path(path); }), "Unsicherer relativer Pfad") << path;
    }
}

TEST(FileRules, TellWhatMustNotLeaveTheMachine) {
    const std::string_view allowed = "", unsafe = "Unsicherer relativer Pfad",
                           secret = "Sitzungs- oder Zugangsdaten werden nicht übertragen",
                           runtime = "Laufzeit-, Cache- oder Protokolldaten",
                           executable = "Ausführbare Datei oder privater Schlüssel",
                           jar = "JAR-Dateien nur im Mods-Ordner";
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
}
