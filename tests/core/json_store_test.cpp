/*
 * Exercises JsonStore against a real temporary folder: changes go through the store, and the tests
 * then compare the file's exact text. A store has two ways of reading, a strict read() that throws
 * on damage and a load() that gives an empty record instead, and two ways of writing, change() and
 * write(). Damage leads to a copy being set aside, but not before something is really written. The
 * fixture shares the folder, clock and log between the stores of one test.
 */
#include "core/files/entry_by_entry.h"
#include "core/files/json_store.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <map>
#include <thread>

namespace fs = std::filesystem;

namespace {

using Counts = std::map<std::string, std::uint32_t>;

// The entries that fit land in numbers and the others in unread, so that writing can put both back
// into one list.
struct Shelf {
    std::vector<std::uint32_t> numbers;
    UnreadEntries unread;
};

} // namespace

template <>
struct json::Describe<Shelf> {
    static constexpr Field fields[] = {entry_by_entry<&Shelf::numbers, &Shelf::unread>()};
    static constexpr Info info{"Shelf", fields};
};

namespace {

struct JsonStoreTest : testing::Test {
    TemporaryFolder folder;
    Clock clock;
    // Takes folder and clock, so it has to be declared after them; members are built in the order
    // of their declaration.
    DiagnosticLog log{folder, clock};
    const fs::path dir = folder / "game";
    const fs::path file = dir / "counts.json";

    // Gives the texts of what lies beside counts.json. The folder must exist, or the iterator
    // throws, and the order is unspecified, which is why the tests expect at most one text.
    std::vector<std::string> set_aside() const {
        std::vector<std::string> texts;
        for (const fs::directory_entry& entry : fs::directory_iterator(dir))
            if (entry.path() != file) texts.push_back(read_file(entry.path()));
        return texts;
    }
};

TEST_F(JsonStoreTest, WritesOnlyWhatWasChanged) {
    const JsonStore<Counts> store(file, clock, log, {.compact = true});
    store.change([](Counts&) {});
    EXPECT_THROW(store.change([](Counts& counts) {
        counts["a"] = 1;
        throw Error("no");
    }),
                 Error);
    // Neither the change that altered nothing nor the one that threw has even created the folder.
    EXPECT_FALSE(fs::exists(dir));
    store.change([](Counts& counts) { counts["b"] = 2; });
    EXPECT_EQ(read_file(file), R"({"b":2})");
}

TEST_F(JsonStoreTest, ADamagedFileReadsAsEmptyAndIsSetAsideOnlyBeforeAWrite) {
    // The last text is valid JSON of 26 bytes, over the limit of 20, and counts as damaged just
    // like the empty, the cut-off and the non-UTF-8 one.
    const JsonStore<Counts> store(file, clock, log, {.limits = {.most_bytes = 20}});
    for (const std::string text : {"", "{\"a\":", "{\"\xff\":1}", R"({"whole, but too large":1})"}) {
        for (const bool whole_record : {false, true}) {
            // Removes what the round before has set aside, so that set_aside() can expect exactly
            // one text.
            fs::remove_all(dir);
            write_file_atomic(file, text);
            EXPECT_THROW(store.read(), json::ReadError);
            EXPECT_EQ(store.load(), Counts());
            // A change without effect must leave the damaged text where it is.
            store.change([](Counts&) {});
            EXPECT_EQ(read_file(file), text);

            if (whole_record) store.write({{"b", 2}});
            if (!whole_record) store.change([](Counts& counts) { counts["b"] = 2; });
            EXPECT_EQ(store.load(), (Counts{{"b", 2}}));
            EXPECT_EQ(set_aside(), std::vector{text});
        }
    }
}

TEST_F(JsonStoreTest, WhatCannotBeOpenedIsNotTakenForDamaged) {
    // A folder in the file's place makes opening fail, which says nothing about the content, so
    // writing has to fail too rather than move it away.
    fs::create_directories(file);
    const JsonStore<Counts> store(file, clock, log);
    EXPECT_EQ(store.load(), Counts());
    EXPECT_THROW(store.change([](Counts& counts) { counts["a"] = 1; }), SystemError);
    EXPECT_THROW(store.write({}), SystemError);
    EXPECT_TRUE(fs::is_directory(file));
}

TEST_F(JsonStoreTest, NoChangeIsLostHoweverTheFolderIsSpelt) {
    fs::create_directories(dir);
    fs::create_directory_symlink(dir, folder / "link");
    {
        // Joined at the end of this block, so the file is read after the last write.
        std::vector<std::jthread> writers;
        for (const fs::path& spelt : {dir, dir / "", folder / "link", dir / "../game"}) {
            writers.emplace_back([&, spelt] {
                const JsonStore<Counts> store(spelt / "counts.json", clock, log, {.locked_with = spelt});
                for (int round = 0; round < 10; ++round) {
                    store.change([&](Counts& counts) {
                        // Takes the lock a second time, under another spelling for three of the
                        // writers; this must not deadlock with the lock that change() already
                        // holds.
                        const StoreLock again(dir);
                        ++counts["a"];
                    });
                }
            });
        }
    }
    // Four writers with ten rounds make 40; two stores that didn't exclude each other would
    // overwrite increments and end lower.
    EXPECT_EQ(read_json_file<Counts>(file), (Counts{{"a", 40}}));
}

TEST_F(JsonStoreTest, AnEntryThatCannotBeReadHidesNoOtherAndStays) {
    const JsonStore<Shelf> store(file, clock, log, {.compact = true});
    write_file_atomic(file, R"({"numbers":["a",1,{"b":[null,-2]},2,3,1.5]})");
    EXPECT_EQ(store.read()->numbers, (std::vector<std::uint32_t>{1, 2, 3}));
    store.change([](Shelf& shelf) { shelf.numbers.push_back(4); });
    // Unreadable entries keep their places and the new number goes to the end.
    EXPECT_EQ(read_file(file), R"({"numbers":["a",1,{"b":[null,-2]},2,3,1.5,4]})");
    store.change([](Shelf& shelf) { shelf.numbers = {5}; });
    // The 5 takes the place of the first readable number, the 1; the places of 2, 3 and 4 vanish,
    // and the unreadable entries stay in order.
    EXPECT_EQ(read_file(file), R"({"numbers":["a",5,{"b":[null,-2]},1.5]})");
    EXPECT_EQ(set_aside(), std::vector<std::string>());

    // Tolerance ends at the entries: a value that is no list at all makes the whole file
    // unreadable.
    write_file_atomic(file, R"({"numbers":{}})");
    EXPECT_THROW(store.read(), json::ReadError);
}

} // namespace
