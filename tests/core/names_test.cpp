/*
 * Checks four guards for names that come from outside, by tables of accepted and refused input.
 * path_inside() and child_inside() build a path below a folder or give nothing, while
 * check_file_name() and validate_relative_path() throw an error with a fixed text. They differ in
 * strictness, so a name that passes one may fail another.
 */
#include "core/files/names.h"

#include "stand_ins/error_of.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

TEST(Names, KeepsNamesFromOutsideInTheirFolder) {
    using namespace std::string_view_literals;
    // nullptr means refused. Backslashes separate like slashes, and empty or "." parts drop out,
    // but a ".." part is refused even where it would stay inside, as in "a/../b". A drive is
    // refused at the start, while "A: new world" is fine further in. The sv suffix keeps the zero
    // byte, which would otherwise end the text at "a".
    const std::pair<std::string_view, const char*> cases[] = {
        {"mods/a..b.jar", "/game/mods/a..b.jar"},
        {"config\\mod\\x.toml", "/game/config/mod/x.toml"},
        {"a//b", "/game/a/b"},
        {"a/./b/", "/game/a/b"},
        {"./a", "/game/a"},
        {"...", "/game/..."},
        {"saves/A: new world", "/game/saves/A: new world"},
        {"Welt ä", "/game/Welt ä"},
        {"", nullptr},
        {".", nullptr},
        {"./", nullptr},
        {"..", nullptr},
        {"a/../b", nullptr},
        {"a/..", nullptr},
        {"a\\..\\b", nullptr},
        {"..\\b", nullptr},
        {"/etc", nullptr},
        {"\\\\host\\share", nullptr},
        {"C:\\x", nullptr},
        {"c:x", nullptr},
        {"./C:/x", nullptr},
        {"a\0b"sv, nullptr},
    };
    for (const auto& [name, expected] : cases) {
        const std::optional<fs::path> path = path_inside("/game", name);
        EXPECT_EQ(path, expected ? std::optional<fs::path>(expected) : std::nullopt) << name;
    }
}

TEST(Names, AcceptPlainNamesAlone) {
    // The empty name passes here, unlike in child_inside().
    for (const char* name : {"latest.log", "", ".env", "Neue Welt", "a.b"}) {
        EXPECT_EQ(error_of([&] { check_file_name(name); }), "") << name;
    }
    // Two dots are refused anywhere, even in "a..b", which path_inside() allows.
    for (const char* name : {"../launcher.log", "logs\\x.log", "a..b", "C:x.log", ".", " . ", "a/b"}) {
        EXPECT_EQ(error_of([&] { check_file_name(name); }), "Ungültiger Dateiname.") << name;
    }
    // The explicit length keeps the leading zero byte from making this an empty, accepted name.
    EXPECT_NE(error_of([] { check_file_name(std::string_view("\0x", 2)); }), "");
}

TEST(Names, AcceptPathsThatStayInsideOnEverySystem) {
    // 240 characters are the longest that pass. COM0 and console merely resemble reserved device
    // names.
    for (const std::string& path :
         {std::string("a/b"), std::string(".minecraft/options.txt"), std::string(240, 'x'),
          std::string("COM0/console.txt"), std::string("mods/a..b.jar"), std::string("saves/Grüße")}) {
        EXPECT_EQ(error_of([&] { validate_relative_path(path); }), "") << path;
    }
    // Nothing is tidied up here: "a//b" and "a/./b" fail, though path_inside() would accept them.
    // Device names are refused in either case and with any ending, as in "x/Lpt9.a.log", and so
    // are parts that end in a space or a dot.
    for (const std::string& path :
         {std::string(), std::string(241, 'x'), std::string("/a"), std::string("a/"), std::string("a//b"),
          std::string("a/./b"), std::string("a/../b"), std::string("C:/x"), std::string("a\\b"),
          std::string("a /b"), std::string("name."), std::string("aux.txt"), std::string("x/Lpt9.a.log"),
          std::string("a\nb"), std::string("a\u0085")}) {
        EXPECT_EQ(error_of([&] { validate_relative_path(path); }), "Unsicherer relativer Pfad") << path;
    }
}

TEST(Names, GiveAChildOnlyForOneName) {
    EXPECT_EQ(child_inside("/game", "a..b 1.jar"), fs::path("/game/a..b 1.jar"));
    // "./a" and "a/" would lead to a single child too, but are no plain names and give nothing.
    for (const char* name : {"", ".", "..", "a/b", "./a", "a/", "a\\b", "/a", "C:a"}) {
        EXPECT_EQ(child_inside("/game", name), std::nullopt) << name;
    }
}
