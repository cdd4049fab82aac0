/*
 * Checks, with tables of cases, how a version's name becomes numbers, how those numbers and the
 * record's Java version limit the Java for a game, and which id an installed version gets under
 * its loader. Each test calls one free function and compares the whole result, so no case depends
 * on another. java_range gives the limits a version allows. java_to_play also weighs loader and
 * main class and can answer more narrowly: 1.12.2 gets 8 to 8 there, while java_range gives 8 to
 * 17 for 1.16.5.
 */
#include "versions/game_version.h"

#include <gtest/gtest.h>

namespace {

// Stands for a number that could not be read, a wish or record that is absent, and a range without
// an upper end.
constexpr std::optional<std::uint32_t> none;

Profile profile(std::string version, std::optional<std::uint32_t> java = {}) {
    Profile made;
    made.version = std::move(version);
    made.javaVersion = java;
    return made;
}

} // namespace

// The parts are read independently: 4294967296 is one more than 32 bits hold and stays empty, yet
// the 1 behind it is still read. An unreadable first or second part stays empty, while a missing
// third part becomes 0. So "1.20-pre1" loses its 20, but "1.20.5-pre1" keeps its 5.
TEST(GameVersion, ReadsNumbers) {
    const std::pair<const char*, GameVersion> cases[] = {
        {"1.20.4", {1, 20, 4}},      {"1.20", {1, 20, 0}},          {"1.20.5-pre1", {1, 20, 5}},
        {"1.20-pre1", {1, none, 0}}, {"23w14a", {none, none, 0}},   {"1.+7", {1, 7, 0}},
        {"", {none, none, 0}},       {"4294967296.1", {none, 1, 0}}};
    for (const auto& [text, expected] : cases) EXPECT_EQ(parse_game_version(text), expected) << text;
}

TEST(GameVersion, NamesTheInstalledVersion) {
    const std::tuple<ModLoader, const char*, const char*> cases[] = {
        {ModLoader::vanilla, "0.1", "1.20.1"},
        {ModLoader::fabric, "0.15.11", "fabric-loader-0.15.11-1.20.1"},
        {ModLoader::quilt, "0.26.0", "quilt-loader-0.26.0-1.20.1"},
        {ModLoader::forge, "47.2.0", "1.20.1-forge-47.2.0"},
        {ModLoader::neoforge, "47.1.5", "neoforge-47.1.5"}};
    for (const auto& [loader, loader_version, id] : cases) {
        Profile modded = profile("1.20.1");
        modded.loader = loader;
        // Until a loader version is set, a profile with a loader has the id of the plain game.
        EXPECT_EQ(installed_version_id(modded), "1.20.1");
        modded.loaderVersion = loader_version;
        EXPECT_EQ(installed_version_id(modded), id);
        // Without a game version the id is empty, even where the loader's id doesn't contain that
        // version, as with neoforge.
        modded.version.clear();
        EXPECT_EQ(installed_version_id(modded), "");
    }
}

TEST(GameVersion, ChoosesJava) {
    struct Case {
        const char* version;
        std::optional<std::uint32_t> wished, record;
        JavaRange range;
    };
    // The record can raise the lower end; if that passes the upper end, the range opens upwards,
    // as 1.21.4 with record 25 shows. A wish inside the range becomes its lower end and leaves the
    // upper one alone. For 1.20.4 with wish 17 and record 21, the record first turns 17 to 21 into
    // 21 to 21, and then 17 no longer fits.
    const Case cases[] = {
        {"1.16.5", none, none, {8, 17}},
        {"1.17.1", none, none, {16, 17}},
        {"1.18.2", none, none, {17, 21}},
        {"1.20.4", none, none, {17, 21}},
        {"1.20.5", none, none, {21, 21}},
        {"1.21.4", none, none, {21, 21}},
        {"1.22", none, none, {21, none}},
        // Old versions, whatever their names look like.
        {"b1.7.3", none, none, {8, 17}},
        {"c0.30_01c", none, none, {8, 17}},
        {"inf-20100618", none, none, {8, 17}},
        // Only the record tells.
        {"24w14a", none, none, {21, none}},
        {"26.1", none, 25, {25, none}},
        {"23w14a", none, 17, {17, none}},
        {"1.18-pre1", none, 17, {17, none}},
        // Never less than the record asks for.
        {"1.21.4", none, 25, {25, none}},
        {"1.20.4", 17, 21, {21, 21}},
        // The user's choice counts when it fits.
        {"1.20.4", 21, none, {21, 21}},
        {"1.20.4", 16, none, {17, 21}},
        {"1.20.4", 11, none, {17, 21}},
        {"1.21.4", 25, none, {21, 21}},
        {"1.22", 25, none, {25, none}},
        {"26.1", 21, 25, {25, none}},
    };
    for (const Case& c : cases) {
        const JavaRange range = java_range(profile(c.version, c.wished), c.record);
        // In the message a highest of 0 means that the range has no upper end.
        EXPECT_EQ(range, c.range) << c.version << " gives " << range.lowest << " to "
                                  << range.highest.value_or(0);
    }
}

TEST(GameVersion, PlaysWithTheJavaOfTheGamesTimeUnlessTheUserChoseAnother) {
    using enum ModLoader;
    struct Case {
        ModLoader loader;
        std::string version;
        std::optional<std::uint32_t> wished, record;
        JavaToPlay java;
        std::string main_class = "net.minecraft.client.main.Main";
    };
    // Java 17 is accepted as a wish for plain 1.12.2, but not with the launchwrapper main class,
    // and 21 is too new for either. Rows that omit the second member of JavaToPlay expect its
    // default.
    const Case cases[] = {
        {vanilla, "1.12.2", none, 8, {{8, 8}}},
        {vanilla, "1.6.4", none, none, {{8, 8}}},
        {vanilla, "19w14a", none, 8, {{8, 8}}},
        {vanilla, "13w24a", none, none, {{8, 8}}},
        {vanilla, "1.12.2", 17, 8, {{17, 17}}},
        {vanilla, "1.12.2", 21, 8, {{8, 8}}},
        {forge, "1.12.2", 17, 8, {{8, 8}}, "net.minecraft.launchwrapper.Launch"},
        {vanilla, "24w14a", none, 21, {{21, none}}},
        {vanilla, "1.20.4", none, none, {{17, 21}}},
        {vanilla, "homemade", none, none, {{21, none}}},
        {forge, "1.18.2", none, 17, {{17, 17}}},
        {forge, "1.19.2", 17, 17, {{17, 17}}},
        {forge, "1.19.2", 21, 17, {{21, 21}, true}},
        {forge, "1.16.5", none, 8, {{8, 8}}},
        {forge, "1.21.4", none, 21, {{21, 21}, true}},
        {forge, "26.1", none, 25, {{25, none}, true}},
        {fabric, "1.19.2", none, 17, {{17, 21}, true}},
        {fabric, "1.17.1", none, 16, {{16, 17}}},
        {vanilla, "1.19.2", none, 17, {{17, 21}}},
    };
    for (const auto& [loader, version, wished, record, java, main_class] : cases) {
        Profile played = profile(version, wished);
        played.loader = loader;
        EXPECT_EQ(java_to_play(played, record, main_class), java) << loader_name(loader) << " " << version;
    }
}
