/*
 * Checks the rules that decide which files a pack may hold and in what form, by calling the
 * functions directly without a launcher or profiles. A path is given a category or refused, a
 * manifest must agree with those categories, and the bytes are then cleaned or rejected. Merging
 * of game options and reading with a size limit are covered as well. Refusals are compared by
 * their message, where an empty text means that nothing was thrown. Most tests are tables, so a
 * new rule usually needs just another row.
 */
#include "packs/data/capped_file.h"
#include "packs/data/data_manifest.h"
#include "packs/data/data_paths.h"
#include "packs/data/data_validation.h"
#include "packs/data/merge.h"

#include "core/files/files.h"
#include "stand_ins/error_of.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

using namespace packs;

namespace {

// If the body throws, the result was not assigned and stays empty; if it returns, the error is
// empty. The sum is therefore whichever of the two happened, and one table column can hold both
// outcomes.
template <class Body>
std::string result_or_error(Body body) {
    std::string result;
    const std::string error = error_of([&] { result = body(); });
    return result + error;
}

// The folder, the depth and the exact spelling all count: a jar in mods/sub or a pack ending in
// .ZIP is a plain file. "saves" alone names no world, so it is a plain file too. A jar outside the
// mods folder is refused instead of being given a category.
TEST(DataPaths, EachPathHasItsCategoryOrItsRefusal) {
    const std::pair<const char*, const char*> cases[] = {
        {"mods/a.jar", "mods"},
        {"mods/sub/a.jar", "files"},
        {"resourcepacks/a.zip", "resourcepacks"},
        {"resourcepacks/Pack.ZIP", "files"},
        {"shaderpacks/a.zip", "shaders"},
        {"options.txt", "options"},
        {"servers.dat", "servers"},
        {".torvane/cosmetic-outfits.json", "outfits"},
        {"config/torvane-hud/layout.json", "hud"},
        {"config/torvane_hud/import.json", "configs"},
        {"config/torvane_tools-client.toml", "tools"},
        {"config/torvane_tools/waypoints.json", "waypoints"},
        {"config/torvane_core/profiles/a.json", "core"},
        {"saves/Insel/level.dat", "worlds"},
        {"saves", "files"},
        {"hs_err_pid1.log", "files"},
        {"screenshots/a.png", "screenshots"},
        {"x.jar", "JAR-Dateien nur im Mods-Ordner"},
        {"../x", "Unsicherer relativer Pfad"},
    };
    for (const auto& [path, expected] : cases)
        EXPECT_EQ(result_or_error([path = path] { return classify_pack_data_path(path); }), expected) << path;

    // This check is another one than the classification above: it lets x.jar pass at the top
    // level. Words like "token" or "session" in a name do not matter for jar and toml files.
    for (const char* path : {"x.jar", "config/tokenmod.toml", "mods/session-1.JAR", "saves/a/b"})
        EXPECT_EQ(error_of([&] { check_content_entry_path(path); }), "") << path;
    // The same tokenmod that passes as .toml is refused as .ini. The other rows are a launcher
    // folder, a colon, an absolute path, a way upwards and an empty name.
    for (const char* path :
         {"config/tokenmod.ini", "versions/x.jar", "mods/a:b.jar", "/x.jar", "../x.jar", ""})
        EXPECT_EQ(error_of([&] { check_content_entry_path(path); }), "Ungültiger Inhalts-Dateiname") << path;
}

TEST(DataManifestRules, RefusesWhatCouldNotBeApplied) {
    const DataEntry good{"options.txt", "options", 1, std::string(64, 'a'), "", "", "", "merge"};
    // Each call builds a fresh second entry and changes only that, so one case cannot influence
    // the next. Unchanged it is valid, with exactly the largest size allowed; one byte more is
    // refused.
    auto with_second = [&](auto change) {
        DataEntry second{"a.txt", "files", largest_file, std::string(64, 'b'), "", "", "", "keep"};
        change(second);
        return error_of([&] { validate_data_manifest({1, {good, second}}); });
    };
    const std::string invalid = "Ungültiger oder doppelter Packeintrag";
    EXPECT_EQ(with_second([](DataEntry&) {}), "");
    // Differs from the first entry only by a capital, which counts as a duplicate, since some file
    // systems would put both into one file.
    EXPECT_EQ(with_second([](DataEntry& entry) { entry.path = "Options.txt"; }), invalid);
    // The category is not taken on trust: a.txt belongs to "files", so "mods" contradicts its
    // path.
    EXPECT_EQ(with_second([](DataEntry& entry) { entry.category = "mods"; }), invalid);
    EXPECT_EQ(with_second([](DataEntry& entry) { entry.hash[0] = 'B'; }), invalid);
    EXPECT_EQ(with_second([](DataEntry& entry) { ++entry.size; }), invalid);
    EXPECT_EQ(with_second([](DataEntry& entry) { entry.strategy = "Keep"; }), invalid);
    // Merging is a known strategy, and the first entry uses it for options.txt, but a plain text
    // file has no parts that could be merged.
    EXPECT_EQ(with_second([](DataEntry& entry) { entry.strategy = "merge"; }),
              "Zusammenführen für diesen Dateityp nicht unterstützt");
    EXPECT_EQ(error_of([] {
                  validate_data_manifest({2, {}});
              }),
              "Nicht unterstützte Packversion oder zu viele Dateien");
}

TEST(DataValidation, StoresTheCleanFormOrRefuses) {
    const std::string hud = "config/torvane_hud/a.json", preferences = "config/torvane_core/preferences.json",
                      tools = "config/torvane_tools-client.toml";
    // Ten thousand key parts joined by dots mean as many nested tables, which must end in an error
    // and not in an exhausted stack.
    std::string deep_key = "a";
    for (int level = 0; level < 9'999; ++level) deep_key += ".a";
    // Written compactly this is about 10 KB. Indented by two spaces for each level, every one of
    // the 5,001 numbers stands behind 242 spaces, about 1.2 million bytes, so the limit has to be
    // applied to the form that is stored.
    std::string deep_list = R"({"a":)" + std::string(120, '[') + "0";
    for (int item = 0; item < 5'000; ++item) deep_list += ",0";
    deep_list += std::string(120, ']') + "}";
    // Foreign JSON and valid TOML are stored byte for byte, whereas options and preferences are
    // rewritten. Of the options only the exact key lastServer is dropped; lastServerX stays even
    // without a colon. AccountId is reported before userToken because "a" is visited before "b". A
    // version written as the text "3" does not count as a newer one, and 1.0 is not accepted for a
    // 1.
    const struct {
        std::string path, bytes, expected;
    } cases[] = {
        {"config/x.json", "{password", "{password"},
        {"options.txt", "lastServer:a\r\nlastServerX\r\nfov:0.5", "lastServerX\nfov:0.5\n"},
        {"options.txt", "ab\xff", "invalid utf-8 sequence from index 2"},
        {"options.txt", std::string((1 << 20) + 1, 'a'), "Konfiguration größer als 1 MiB"},
        {preferences, R"({"z":1,"settings":{"physics.g":1}})", "{\n  \"settings\": {},\n  \"z\": 1\n}"},
        {preferences, R"({"b":{"userToken":1},"a":[{"AccountId":1}]})",
         "Nicht übertragbares Feld: AccountId"},
        {preferences, deep_list, "Konfiguration größer als 1 MiB"},
        {preferences, "[]", "JSON-Objekt erwartet"},
        {hud, R"({"version":3,"hudModules":{}})", "Neuere HUD-Version wird nicht unterstützt"},
        {hud, R"({"version":"3"})", "HUD-Profil ohne Module"},
        {"config/torvane_core/profiles/a.json",
         R"({"format":"torvane-core-profile","version":1.0,"settings":{}})",
         "Core-Profilformat wird nicht unterstützt"},
        {".torvane/cosmetic-outfits.json",
         json::write_compact_json(json::Object{{"version", 1}, {"outfits", json::Array(25)}}),
         "Outfitformat oder Limit nicht unterstützt"},
        {"config/torvane_tools/waypoints.json", R"({"version":1})",
         "Wegpunktformat oder Limit nicht unterstützt"},
        {tools, "# mine\n[a]\nb = 1", "# mine\n[a]\nb = 1"},
        {tools, "[[a]]\nb = { api_key = 1 }", "Nicht übertragbares Feld: api_key"},
        {tools, deep_key + "=1", "TOML parse error: recursion limit exceeded"},
    };
    for (const auto& given : cases) {
        // Only the first 80 bytes are shown on failure, as one input is longer than a megabyte.
        EXPECT_EQ(result_or_error([&] { return validate_pack_data_file(given.path, given.bytes); }),
                  given.expected)
            << given.bytes.substr(0, 80);
    }
    EXPECT_TRUE(
        error_of([&] { validate_pack_data_file(tools, "a = "); }).starts_with("TOML parse error at line 1"));
    EXPECT_TRUE(error_of([&] { validate_pack_data_file(hud, "{"); }).starts_with("Ungültiges JSON: "));
}

// Older games store keys as numbers and the language as de_DE, newer ones use names and de_de.
// Where both texts have the same form, the incoming keys and language win; where the forms differ,
// those of the profile stay and only settings like fov are taken over.
TEST(MergedOptions, KeepKeysAndLanguageInTheFormThatTheProfilesGameReads) {
    const std::string old_form = "fov:0.5\nkey_key.attack:-100\nkey_key.forward:17\nlang:de_DE\n",
                      new_form = "fov:0.7\nkey_key.attack:key.mouse.left\nkey_key.forward:key.keyboard.w\n"
                                 "lang:de_de\n",
                      newer = "key_key.forward:key.keyboard.up\nlang:en_us\n",
                      older = "key_key.attack:-99\nkey_key.forward:200\nlang:en_US\n";
    // Works on its own copy of the text and changes the first match. The searched part has to
    // occur, otherwise replace throws.
    const auto with = [](std::string text, std::string_view from, std::string_view to) {
        return text.replace(text.find(from), from.size(), to);
    };
    EXPECT_EQ(merge_options(new_form, old_form, false), with(new_form, "0.7", "0.5"));
    EXPECT_EQ(merge_options(old_form, new_form, false), with(old_form, "0.5", "0.7"));
    EXPECT_EQ(merge_options(old_form, older, false), "fov:0.5\n" + older);
    // The incoming text does not mention key_key.attack, so the profile's own binding remains.
    EXPECT_EQ(merge_options(new_form, newer, false), "fov:0.7\nkey_key.attack:key.mouse.left\n" + newer);
    // With the last argument true the incoming lines win even though their form differs.
    EXPECT_EQ(merge_options(new_form, old_form, true), old_form);
}

TEST(CappedFile, RefusesLinksPipesAndWhatIsTooLarge) {
    const TemporaryFolder folder;
    // 3 << 19 is 1,572,864 bytes, the 1.50 MiB of the message below. A file exactly as large as
    // the limit is still read.
    write_file_atomic(folder / "a", std::string(3 << 19, 'a'));
    std::filesystem::create_symlink("a", folder / "link");
    mkfifo((folder / "pipe").c_str(), 0600);

    EXPECT_EQ(read_file_capped(folder / "a", 3 << 19).size(), 3u << 19);
    EXPECT_TRUE(error_of([&] {
                    read_file_capped(folder / "a", 1 << 20);
                }).starts_with("a: Datei ist 1.50 MiB groß; erlaubt sind 1.00 MiB. Wähle"));
    EXPECT_EQ(error_of([&] { read_file_capped(folder / "link", largest_file); }),
              "Verknüpfte Dateien werden nicht übernommen");
    // No writer ever opens the pipe, so a plain read would wait for good. Which error comes is
    // left open; it only has to come.
    EXPECT_NE(error_of([&] { read_file_capped(folder / "pipe", largest_file); }), "");
}

} // namespace
