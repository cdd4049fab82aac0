// docs/conventions.md and docs/bridge.md list the words that the program knows.
#include "accounts/consent_ledger.h"
#include "app/launcher.h"
#include "app/rooms.h"
#include "content/content_types.h"
#include "core/files/files.h"
#include "downloads/download_records.h"
#include "sharing/external_import.h"
#include "stand_ins/launcher_fixture.h"
#include "stand_ins/launcher_program.h"

#include <re2/re2.h>

namespace fs = std::filesystem;

namespace {

using Words = std::set<std::string>;

// Gives what the group of the pattern caught, in the order of the text and with repeats. Each
// match is consumed before the next search, so matches can't overlap: a row pattern that begins
// with a newline must stop before the next one, or it would skip every second row.
std::vector<std::string> all_matches(const std::string& text, const std::string& pattern) {
    const RE2 expression(pattern);
    std::vector<std::string> found;
    re2::StringPiece rest(text);
    for (std::string match; RE2::FindAndConsume(&rest, expression, &match);) found.push_back(match);
    return found;
}

std::string sources() {
    std::string text;
    for (const std::string& file : files_below(project_folder() / "src"))
        if (file.ends_with(".cpp") || file.ends_with(".h"))
            text += read_file(project_folder() / "src" / file);
    return text;
}

// `name` may be a pointer to a member or a function, since std::invoke takes both. The set drops
// order and repeats, so tables are compared by their words alone.
Words names(const auto& list, auto name) {
    Words words;
    for (const auto& one : list) words.emplace(std::invoke(name, one));
    return words;
}

template <class Enum>
Words names_of() {
    return names(json::Describe<Enum>::names, std::identity());
}

class Conventions : public LauncherTest {
protected:
    /// What stands in backticks in the second cell of the row that begins so.
    std::vector<std::string> words(const std::string& row) const {
        // Stays empty if no row begins so, and then no words are given. For "| `loader` | `a`, `b`
        // |" the cell is "`a`, `b`" and the result a and b. QuoteMeta keeps signs in the row's
        // name from acting as a pattern.
        std::string cell;
        RE2::PartialMatch(page, "\n\\| " + RE2::QuoteMeta(row) + " \\| ([^|\n]*)", &cell);
        return all_matches(cell, "`([^`]*)`");
    }

    const std::string page = read_file(project_folder() / "docs/conventions.md");
};

} // namespace

TEST_F(Conventions, ListTheWordsOfTheProgramsTables) {
    Words kinds_of_content = names(content::content_types, &content::ContentType::name);
    // The page lists this kind too, though the table of content types does not supply it.
    kinds_of_content.insert("modpack");
    Words icons = names(json::Describe<ProfileIcon>::variants, &json::Variant::name);
    // This choice carries a value, so the page shows it as an object and not as a bare word.
    icons.erase("custom");
    icons.insert(R"({"custom":"…"})");
    const std::pair<std::string, Words> rows[] = {
        {"`loader`", names_of<ModLoader>()},
        {"`contentType`", kinds_of_content},
        {"`icon` of a profile", icons},
        {"`status` of a download", names_of<DownloadTaskStatus>()},
        {"`mode` of a mod in a pack", names_of<packs::ModPolicyMode>()},
        {"`conflictStrategy` of a pack", names_of<packs::ConflictStrategy>()},
        {"`categories` of a pack", names_of<packs::SyncCategory>()},
        {"`categories` of `import_external_instances`",
         names(json::Describe<sharing::ImportCategories>::fields, &json::Field::key)},
    };
    for (const auto& [row, known] : rows) {
        // Compared as sets, so a word that is missing fails as well as one too many, while the
        // order in the page is free.
        const std::vector<std::string> told = words(row);
        EXPECT_EQ(Words(told.begin(), told.end()), known) << row;
    }
}

TEST_F(Conventions, ListEveryBuiltInCapeAndItem) {
    // Looks for the file's name without its extension. It goes from images to page only; a name in
    // the page without an image does not fail.
    for (const std::string& image : files_below(project_folder() / "src/cosmetics/images"))
        EXPECT_NE(page.find("`" + fs::path(image).stem().string() + "`"), page.npos) << image;
}

TEST_F(Conventions, ListTheKeysOfTheLookWithTheirValues) {
    const std::size_t start = page.find("## The launcher's look");
    // Ends before the next heading of this level. Without one, find() gives npos and the count
    // reaches to the end of the page.
    const std::string section = page.substr(start, page.find("\n## ", start) - start);
    const std::vector<std::string> told = all_matches(section, "\n\\| `(\\w+)` \\|");

    const json::Value defaults = json::to_json_value(LauncherSettings());
    Words taken;
    // Offers every setting with its own default, and a null answer means it was accepted. This
    // finds the keys of the look without a second list of them here.
    for (const auto& [key, value] : *defaults.get<json::Object>())
        if (call("save_appearance_patch", {{"patch", json::Object{{key, value}}}}).is_null())
            taken.insert(key);
    EXPECT_EQ(Words(told.begin(), told.end()), taken);

    for (const std::string& key : told) {
        const std::string usual = defaults.text_at(key);
        if (usual.empty()) continue; // no word
        const std::vector<std::string> allowed = words("`" + key + "`");
        ASSERT_FALSE(allowed.empty()) << key;
        // The page must name the default first; this is why the words are kept in order until
        // here.
        EXPECT_EQ(allowed.front(), usual) << key;
        for (const std::string& word : allowed) {
            run("save_appearance_patch",
                {{"patch", json::Object{{"launcherBackgroundSource", "#123456"}, {key, word}}}});
            // Reads the settings back, since an accepted patch alone would not show that the word
            // was kept.
            EXPECT_EQ(run("get_settings").text_at(key), word) << key;
        }
    }
}

TEST_F(Conventions, ShowTheConsentThatIsInForce) {
    std::string consent;
    // Takes the first JSON block of the page, which may contain no backtick. The check in the last
    // line fails the test by throwing.
    ASSERT_TRUE(RE2::PartialMatch(page, "```json\n([^`]*)```", &consent));
    ConsentLedger::check_consent_submission(json::read_record_text<ConsentSubmission>(consent));
}

TEST_F(Conventions, TellWhatToDoAfterEachMarkedError) {
    // A mark follows an opening quote, has capitals with at least one underscore and ends in a
    // colon, as AUTH_REQUIRED: does. A text may go on after it.
    for (const std::string& mark : all_matches(sources(), R"re("([A-Z]+_[A-Z_]+:))re")) {
        if (mark == "AUTH_REQUIRED:") continue; // only the diagnostic log has it
        EXPECT_NE(page.find("| `" + mark + "` |"), page.npos) << mark;
    }
}

TEST_F(Conventions, ListEveryRequestOfTheBridge) {
    const std::vector<std::string> told =
        all_matches(read_file(project_folder() / "docs/bridge.md"), "\n\\| `([a-z-]+)` \\|");
    // Any text of the sources may be a request's name: the bridge knows which are.
    Words known;
    for (const std::string& text : all_matches(sources(), "\"([a-z-]+)\"")) {
        // An unknown name makes admit() throw, which skips the insert below it; the error is
        // dropped and the next text is tried. So `known` gets just the names that were let
        // through.
        pass_over_errors([&] {
            launcher().rooms().bridge.requests.admit({.token = "", .cmd = text}, "");
            known.insert(text);
        });
    }
    EXPECT_EQ(Words(told.begin(), told.end()), known);
}
