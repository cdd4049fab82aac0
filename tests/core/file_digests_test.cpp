/*
 * Checks that FileDigests reads a file only when it has to and still notices changed content.
 * readings counts the real readings, which is how the tests tell an answer from memory from a
 * fresh one. Changes are written in place, so that they can't be noticed merely by the file being
 * another one.
 */
#include "core/files/file_digests.h"
#include "core/files/files.h"
#include "core/tasks/tasks.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

// Keeps the file the same one, where write_file_atomic would put another in its place. O_TRUNC
// isn't given, so a longer old content would keep its tail; the tests here never write less than
// before.
void write_in_place(const fs::path& file, std::string_view bytes) {
    write_all(open_file(file, O_WRONLY | O_CREAT).number(), bytes);
}

class FileDigestsTest : public testing::Test {
protected:
    TemporaryFolder folder;
    const fs::path file = folder / "a.jar";
    FileDigests digests;
};

TEST_F(FileDigestsTest, MakesOnlyWhatIsWantedAndNothingTwice) {
    const std::string content(200'001, 'x');
    write_in_place(file, content);
    const DigestedFile first = digests.of(file, {.sha1 = true, .sha512 = true});
    EXPECT_EQ(first.size, content.size());
    EXPECT_EQ(first.sha1, digest_hex(DigestKind::sha1, content));
    EXPECT_EQ(first.sha256, "");
    EXPECT_EQ(first.sha512, digest_hex(DigestKind::sha512, content));
    EXPECT_EQ(first.state, file_state(file));
    // sha512 was made in the first reading. sha256 below needs a second, after which nothing that
    // all_digests asks for is missing.
    EXPECT_EQ(digests.of(file, {.sha512 = true}).sha512, first.sha512);
    EXPECT_EQ(digests.readings(), 1u);

    EXPECT_EQ(digests.of(file, {.sha256 = true}).sha256, sha256_hex(content));
    EXPECT_EQ(digests.of(file, all_digests).sha1, first.sha1);
    EXPECT_EQ(digests.readings(), 2u);
}

TEST_F(FileDigestsTest, SeesEveryChangeHoweverQuickOrWellHidden) {
    for (char letter = 'a'; letter <= 'z'; ++letter) {
        write_in_place(file, {&letter, 1});
        // The size is 1 each time. For letters with an odd code, such as a with 97, the time is
        // set to one fixed value too.
        if (letter % 2) fs::last_write_time(file, fs::file_time_type());
        ASSERT_EQ(digests.of(file, {.sha256 = true}).sha256, sha256_hex({&letter, 1}));
    }
}

TEST_F(FileDigestsTest, BelievesTheWriterUntilTheFileChanges) {
    write_in_place(file, "one");
    digests.remember(file, {.size = 3, .sha256 = "as told"});
    EXPECT_EQ(digests.of(file, {.sha256 = true}).sha256, "as told");

    digests.remember(file, {.size = 3, .sha256 = "as told"});
    write_in_place(file, "two");
    EXPECT_EQ(digests.of(file, {.sha256 = true}).sha256, sha256_hex("two"));

    // A size of 4 doesn't fit the 3 bytes on disk, so this isn't believed. Telling about a file
    // that is gone is no error.
    digests.remember(file, {.size = 4, .sha256 = "of another file"});
    digests.remember(folder / "gone", {});
    EXPECT_EQ(digests.of(file, {.sha256 = true}).sha256, sha256_hex("two"));
}

TEST_F(FileDigestsTest, ManyWhoAskAtOnceReadOnce) {
    const std::string content(8 << 20, 'x'), expected = sha256_hex(content);
    write_in_place(file, content);
    run_parallel(8, 8, {}, [&](std::size_t, std::stop_token stop) {
        EXPECT_EQ(digests.of(file, all_digests, stop).sha256, expected);
    });
    EXPECT_EQ(digests.readings(), 1u);
}

TEST_F(FileDigestsTest, NamesAreFoundOnceInEachContent) {
    using Names = FileDigests::Names;
    int times = 0;
    const auto names = [&] {
        return digests.names_in(file, [&] {
            ++times;
            return Names{read_file(file)};
        });
    };
    for (char letter = 'a'; letter <= 'z'; ++letter) {
        write_in_place(file, {&letter, 1});
        if (letter % 2) fs::last_write_time(file, fs::file_time_type());
        ASSERT_EQ(names(), Names{{letter}});
    }
    const auto settle = [&] { return digests.of(file, {.sha256 = true}).sha256; };
    EXPECT_EQ(settle(), sha256_hex("z"));
    times = 0;
    // The first call looks into the file, the second is answered from memory, and the digest made
    // by settle isn't lost.
    for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(names(), Names{"z"});
    EXPECT_EQ(times, 1);
    EXPECT_EQ(settle(), sha256_hex("z"));
    EXPECT_EQ(digests.readings(), 1u);

    write_in_place(file, std::string(1 << 20, 'x'));
    settle();
    // A name of 1 MiB is too much to keep, so both calls look again and times goes from 1 to 3.
    for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(names().begin()->size(), 1u << 20);
    EXPECT_EQ(times, 3) << "that much isn't kept";
}

TEST_F(FileDigestsTest, ForgetsWhatNobodyAsksFor) {
    FileDigests few(4);
    write_in_place(file, "often");
    for (int i = 0; i < 10; ++i) write_in_place(folder / std::to_string(i), "once");
    for (int i = 0; i < 10; ++i) {
        few.of(file, all_digests);
        // file is asked for in each round and stays among those kept, so it costs one reading. The
        // ten others cost one each, 11 together. By the end "0" has been dropped and is read anew.
        few.of(folder / std::to_string(i), all_digests);
    }
    EXPECT_EQ(few.readings(), 11u);
    few.of(folder / "0", all_digests);
    EXPECT_EQ(few.readings(), 12u);
}

TEST_F(FileDigestsTest, RefusesWhatIsNoPlainFileAndCanBeStopped) {
    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
    fs::create_symlink("/dev/zero", folder / "endless");
    // Reading a pipe without a writer could block, and /dev/zero never ends, so both must be
    // refused.
    for (const char* name : {"pipe", "endless", "none", "."}) {
        EXPECT_THROW(digests.of(folder / name, all_digests), SystemError) << name;
        EXPECT_THROW(read_digests(folder / name, all_digests), SystemError) << name;
    }

    write_in_place(file, "x");
    std::stop_source stop;
    stop.request_stop();
    EXPECT_THROW(digests.of(file, all_digests, stop.get_token()), Stopped);
    // The stopped call must leave no half made digest behind.
    EXPECT_EQ(digests.of(file, all_digests).sha256, sha256_hex("x"));
}

} // namespace
