/*
 * Checks how named outfits are saved, listed and deleted in one JSON file, through the launcher's
 * commands. A name is cleaned before it is compared or stored, saving under a known name replaces
 * that outfit, and each change writes the whole file anew. The tests put a file in place, run a
 * command and compare the returned list or the bytes on disk. Besides the forms of names and ids
 * they cover the limits, which are 24 outfits and 64 KiB, and files that can't be read or written.
 */
#include "core/files/files.h"
#include "cosmetics/outfits.h"
#include "stand_ins/launcher_fixture.h"

#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

using Names = std::vector<std::string>;

class OutfitsTest : public LauncherTest {
protected:
    const fs::path file = data_dir / "minecraft/.torvane/cosmetic-outfits.json";

    json::Value save(const std::string& name, const json::Object& slots = {}) {
        return call("cosmetic_outfits_save", {{"name", name}, {"slots", slots}});
    }
    json::Value remove(const std::string& name) { return call("cosmetic_outfits_delete", {{"name", name}}); }
    Names listed() { return names_in(call("cosmetic_outfits_list")); }
    // A command that fails answers with a text in place of a list. It becomes a single entry here,
    // so a failed comparison shows the message.
    static Names names_in(const json::Value& list) {
        if (!list.get<json::Array>()) return {"failed: " + json::write_compact_json(list)};
        Names names;
        for (const json::Value& outfit : *list.get<json::Array>()) names.push_back(outfit.text_at("name"));
        return names;
    }
    // Written without blanks, unlike the launcher's own indented form, and with no check of the
    // limits, so that tests can go beyond them.
    void put_outfits(std::size_t count, const json::Object& slots = {}) {
        json::Array outfits;
        for (std::size_t i = 0; i < count; ++i)
            outfits.push_back(json::Object{{"name", "o" + std::to_string(i)}, {"slots", slots}});
        put_file(file, json::write_compact_json(json::Value(json::Object{{"outfits", outfits}})));
    }
};

TEST(OutfitSlotValue, IsANamespacedId) {
    // The longest id allowed has 256 bytes: "a:" and 254 more. With 255 more it is refused below.
    for (const std::string& id : Names{"a:b", "tor_vane.1-x:capes/so.mmer-2", "a:" + std::string(254, 'b')})
        EXPECT_TRUE(cosmetics::is_valid_outfit_slot_value(id)) << id;
    // The length 4 keeps the zero byte in the text; a plain literal would end before it and be
    // valid.
    for (const std::string& id : Names{"", "ab", ":b", "a:", "a:/b", "a/b:c", "a:b:c", "a:b..c", "A:b",
                                       "a:b c", "a:ü", std::string("a:b\0", 4), "a:" + std::string(255, 'b')})
        EXPECT_FALSE(cosmetics::is_valid_outfit_slot_value(id)) << id;
}

TEST_F(OutfitsTest, StoresWhatIsValidInItsForm) {
    // The name is trimmed, the slot with an invalid id is left out, and the lower-case "cape" gets
    // no entry of its own.
    save(" Sommer ", {{"HAT", "a:c"}, {"CAPE", "a:b"}, {"cape", "a:b"}, {"PET", "no id"}});
    EXPECT_EQ(read_file(file), R"({
  "version": 1,
  "outfits": [
    {
      "name": "Sommer",
      "slots": {
        "CAPE": "a:b",
        "HAT": "a:c"
      }
    }
  ]
})");
    // Names that consist only of blanks, the no-break space included, and control characters are
    // empty once cleaned.
    for (const char* none : {"", " \u00a0 ", "\x01 \u009f"})
        EXPECT_EQ(save(none), "Ein Outfit braucht einen Namen");
    EXPECT_EQ(listed(), Names{"Sommer"});
}

TEST_F(OutfitsTest, ComparesNamesAsTheyAreStored) {
    std::string umlauts;
    for (int i = 0; i < 31; ++i) umlauts += "ü";
    // A name is cut to 32 characters, not bytes: 31 times "ü" and one "x" remain of the first. In
    // the second the 32nd character is a blank, which is trimmed after the cut. In the third the
    // control characters go, and the blanks around them too.
    const std::pair<std::string, std::string> cases[] = {
        {umlauts + "xyz", umlauts + "x"}, {umlauts + " cut", umlauts}, {"\x01 a\tb\u0085c \x7f", "abc"}};
    for (const auto& [given, stored] : cases) {
        save(given);
        // Saved a second time under the uncut name, it must find the stored one and replace it, so
        // one entry remains.
        EXPECT_EQ(names_in(save(given)), Names{stored});
        EXPECT_EQ(names_in(remove(given)), Names{});
    }
    // Another writer's name, which only the listing cuts.
    put_file(file, R"({"outfits":[{"name":")" + umlauts + R"( cut"}]})");
    EXPECT_EQ(names_in(remove(listed().at(0))), Names{});
}

TEST_F(OutfitsTest, SavingSortsAndDeletingKeepsTheOrder) {
    // The nameless entry is dropped and the array is read by position. "B" then removes "b", and
    // the rest stays unsorted.
    put_file(file,
             R"({"version":7,"outfits":[{"name":"Zoo"},{"name":" "},["übel"],{"name":"b"},{"name":"a"}]})");
    EXPECT_EQ(names_in(remove("B")), (Names{"Zoo", "übel", "a"}));
    EXPECT_EQ(*json::parse(read_file(file)).find("version"), 1);
    // Saving does sort. Only ASCII letters are equal in either case: "Übel" is added next to
    // "übel", whereas "zOO" takes the place of "Zoo".
    EXPECT_EQ(names_in(save("Übel")), (Names{"a", "Zoo", "übel", "Übel"}));
    EXPECT_EQ(names_in(save("zOO")), (Names{"a", "zOO", "übel", "Übel"}));

    fs::remove(file);
    EXPECT_EQ(names_in(remove("nothing")), Names{});
    EXPECT_EQ(read_file(file), "{\n  \"version\": 1,\n  \"outfits\": []\n}");
}

TEST_F(OutfitsTest, HoldsTwentyFour) {
    // Of the 30 only the first 24 are read. A new name is then one too many, but "O23" replaces
    // the last of them and is allowed.
    put_outfits(30);
    EXPECT_EQ(listed().size(), 24u);
    EXPECT_EQ(save("new"), "Mehr als 24 Outfits gehen nicht");
    EXPECT_EQ(names_in(save("O23")).size(), 24u);
}

TEST_F(OutfitsTest, NeverWritesMoreThanItWouldRead) {
    json::Object slots;
    // Each value has 256 bytes, so an outfit takes about 2,690 bytes without blanks and 24 of them
    // about 64,560, just below 65,536. Indenting adds at least 100 bytes to each outfit and goes
    // past the limit.
    for (const char* slot :
         {"HAT", "PET", "CAPE", "BACK", "AURA", "WINGS", "TRAIL", "SHOES", "BADGE", "NAMETAG"})
        slots[slot] = "a:" + std::string(254, 'b');
    put_outfits(23, slots);
    const std::string before = read_file(file);
    ASSERT_EQ(listed().size(), 23u);
    EXPECT_EQ(save("one more", slots), "Mehr als 64 KiB an Outfits gehen nicht");
    EXPECT_TRUE(read_file(file) == before);

    // Without blanks all 24 fit; indented they don't.
    put_outfits(24, slots);
    // Deleting writes the file even if the name isn't found, so it meets the limit as well, and
    // must leave the file as it is.
    EXPECT_EQ(remove("nothing"), "Mehr als 64 KiB an Outfits gehen nicht");
    EXPECT_EQ(listed().size(), 24u);
}

TEST_F(OutfitsTest, SetsAsideWhatItCannotRead) {
    const std::string whole = R"({"outfits":[{"name":"old"}]})";
    put_file(folder / "elsewhere.json", whole);
    // In order: an entry without a name, one byte more than 64 KiB, a directory, a pipe on which a
    // plain open for reading would wait for a writer, and a link to a file that would be readable
    // in itself.
    const std::function<void()> cases[] = {
        [&] { put_file(file, R"({"outfits":[{"name":"old"},{}]})"); },
        [&] { put_file(file, whole + std::string(65'537 - whole.size(), ' ')); },
        [&] { put_file(file / "inner"); },
        [&] { mkfifo(file.c_str(), 0600); },
        [&] { fs::create_symlink(folder / "elsewhere.json", file); },
    };
    std::ptrdiff_t aside = 0;
    for (const auto& spoil : cases) {
        fs::remove(file);
        spoil();
        EXPECT_EQ(listed(), Names{}) << aside;
        save("new");
        EXPECT_EQ(listed(), Names{"new"}) << aside;
        // Each save moves the unreadable thing to another name and writes a new file, so the
        // folder holds one more after every round: two entries after the first, six after the
        // fifth.
        EXPECT_EQ(std::distance(fs::directory_iterator(file.parent_path()), {}), ++aside + 1);
    }
    // Only the link was moved; the file it points to is unchanged.
    EXPECT_EQ(read_file(folder / "elsewhere.json"), whole);
    put_file(file, whole + std::string(65'536 - whole.size(), ' '));
    EXPECT_EQ(listed(), Names{"old"});
}

TEST_F(OutfitsTest, FollowsTheSharedFolderAndTellsWhenItCannotWrite) {
    json::Value settings = run("get_settings");
    settings["gameDir"] = (folder / "games").string();
    run("save_settings", {{"settings", settings}});
    // A file in place of the folder makes the save fail, which shows as a text in the answer. Once
    // it is gone, the outfits land below the new game directory.
    put_file(folder / "games/.torvane", "a file in the way");
    EXPECT_NE(save("a").get<std::string>(), nullptr);
    fs::remove(folder / "games/.torvane");
    save("a");
    EXPECT_EQ(files_below(folder / "games"), Names{".torvane/cosmetic-outfits.json"});
}

} // namespace
