#include "core/archive/archive.h"
#include "core/crypto/crypto.h"
#include "core/error.h"
#include "core/files/files.h"
#include "stand_ins/temporary_folder.h"

#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <thread>

namespace fs = std::filesystem;
using Method = ZipWriter::Method;

namespace {

struct Found {
    std::string name, content;
    std::time_t modified_at = 0;
    unsigned mode = 0;
};

/// Read by the library's own reader of ZIP, which compares checksums and sizes with both headers.
std::vector<Found> read_independently(const fs::path& file) {
    // The library tells names of all languages only where the locale has them.
    static const locale_t utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    const locale_t before = uselocale(utf8);
    std::vector<Found> all;
    archive* const reader = archive_read_new();
    archive_read_support_format_zip_seekable(reader);
    EXPECT_EQ(archive_read_open_filename(reader, file.c_str(), 1 << 16), ARCHIVE_OK);
    archive_entry* entry = nullptr;
    int result = 0;
    while ((result = archive_read_next_header(reader, &entry)) == ARCHIVE_OK) {
        Found found{archive_entry_pathname_utf8(entry), "", archive_entry_mtime(entry),
                    archive_entry_mode(entry)};
        char buffer[1 << 16];
        la_ssize_t count = 0;
        while ((count = archive_read_data(reader, buffer, sizeof buffer)) > 0)
            found.content.append(buffer, count);
        EXPECT_EQ(count, 0) << archive_error_string(reader);
        all.push_back(std::move(found));
    }
    EXPECT_EQ(result, ARCHIVE_EOF) << archive_error_string(reader);
    archive_read_free(reader);
    uselocale(before);
    return all;
}

/// Half of it shrinks, half doesn't.
std::string mixed_bytes(std::size_t size) {
    std::string bytes = random_bytes(size / 2);
    while (bytes.size() < size) bytes += "minecraft:oak_log" + std::to_string(bytes.size() % 977);
    bytes.resize(size);
    return bytes;
}

class ZipWriting : public testing::Test {
protected:
    TemporaryFolder folder_;
    const fs::path target_ = folder_ / "profile.zip";
};

TEST_F(ZipWriting, WritesWhatOthersRead) {
    const std::string large = mixed_bytes(5'000'000);
    const fs::path file = folder_ / "file";
    write_file_atomic(file, large);
    const timespec times[2] = {{1704110400, 0}, {1704110400, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, file.c_str(), times, 0), 0);

    ZipWriter writer(target_);
    const std::thread::id caller = std::this_thread::get_id();
    std::string seen;
    writer.add_file("saves/Übermut/region.mca", file, Method::deflated, {}, [&](std::string_view piece) {
        EXPECT_EQ(std::this_thread::get_id(), caller);
        seen += piece;
    });
    writer.add_file("mods/a.jar", file, Method::stored);
    writer.add_bytes("empty", "");
    writer.add_bytes("profile.json", "{}");
    writer.add_bytes("copy", large);
    EXPECT_FALSE(fs::exists(target_));
    writer.finish();

    EXPECT_TRUE(seen == large);
    const std::pair<std::string, std::string> expected[] = {{"saves/Übermut/region.mca", large},
                                                            {"mods/a.jar", large},
                                                            {"empty", ""},
                                                            {"profile.json", "{}"},
                                                            {"copy", large}};
    const std::vector<Found> found = read_independently(target_);
    ASSERT_EQ(found.size(), std::size(expected));
    ArchiveReader reader(target_);
    for (std::size_t at = 0; at < found.size(); ++at) {
        const auto& [name, content] = expected[at];
        EXPECT_EQ(found[at].name, name);
        EXPECT_TRUE(found[at].content == content) << name;
        reader.next();
        EXPECT_TRUE(reader.read_all(1 << 30) == content) << name;
    }
    EXPECT_EQ(found[0].modified_at, 1704110400);
    EXPECT_EQ(found[0].mode, 0100644);
    EXPECT_LT(fs::file_size(target_), 2.5 * large.size()); // the stored copy, and two halves
}

TEST_F(ZipWriting, GivesAllEntriesOneTimeWhenAsked) {
    write_file_atomic(folder_ / "file", "x");
    ZipWriter writer(target_, 1704110400);
    writer.add_file("a", folder_ / "file");
    writer.add_bytes("b", "x");
    writer.finish();
    for (const Found& found : read_independently(target_)) EXPECT_EQ(found.modified_at, 1704110400);
}

TEST_F(ZipWriting, HoldsMoreEntriesThanThePlainFormat) {
    constexpr int count = 100'000;
    ZipWriter writer(target_);
    for (int number = 0; number < count; ++number)
        writer.add_bytes("f/" + std::to_string(number), std::to_string(number));
    writer.finish();

    const std::vector<Found> found = read_independently(target_);
    ASSERT_EQ(found.size(), count);
    EXPECT_EQ(found[99'998].content, "99998");

    ArchiveReader reader(target_);
    EXPECT_TRUE(reader.find("f/99998"));
    EXPECT_EQ(reader.read_all(10), "99998");
}

TEST_F(ZipWriting, TakesAFileThatShrinksWhileItIsRead) {
    // More than 4 GB at first, so that the entry is written in the wide format.
    const fs::path file = folder_ / "file";
    write_file_atomic(file, "");
    fs::resize_file(file, std::uint64_t{5} << 30);
    ZipWriter writer(target_);
    std::size_t seen = 0;
    writer.add_file("file", file, Method::deflated, {}, [&](std::string_view piece) {
        if (seen == 0) fs::resize_file(file, 1'000'000);
        seen += piece.size();
    });
    writer.add_bytes("next", "x");
    writer.finish();
    const std::vector<Found> found = read_independently(target_);
    ASSERT_EQ(found.size(), 2);
    EXPECT_EQ(found[0].content.size(), seen);
    ArchiveReader reader(target_);
    EXPECT_EQ(reader.next()->size, seen);
    EXPECT_EQ(reader.read_all(1 << 30).size(), seen);
}

TEST_F(ZipWriting, ChangesNothingUntilItIsFinished) {
    write_file_atomic(target_, "the user's older export");
    {
        ZipWriter writer(target_);
        writer.add_bytes("a", mixed_bytes(3'000'000));
    }
    EXPECT_EQ(read_file(target_), "the user's older export");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder_), {}), 1);
}

TEST_F(ZipWriting, GoesOnAfterAFileThatCannotBeOpened) {
    ZipWriter writer(target_);
    EXPECT_THROW(writer.add_file("a", folder_ / "missing"), SystemError);
    writer.add_bytes("b", "b");
    writer.finish();
    EXPECT_EQ(read_independently(target_).size(), 1);
}

TEST_F(ZipWriting, NeverFinishesWithHalfAnEntry) {
    write_file_atomic(folder_ / "file", mixed_bytes(3'000'000));
    ZipWriter writer(target_);
    std::stop_source stop;
    EXPECT_THROW(writer.add_file("a", folder_ / "file", Method::deflated, stop.get_token(),
                                 [&](std::string_view) { stop.request_stop(); }),
                 Stopped);
    EXPECT_THROW(writer.finish(), Stopped);
    EXPECT_FALSE(fs::exists(target_));
}

TEST_F(ZipWriting, TellsOfAFullDiskByTheEnd) {
    // A limit on the size of files stands in for the full disk.
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const auto previous = std::signal(SIGXFSZ, SIG_IGN);
    const rlimit small{1'000'000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    {
        ZipWriter writer(target_);
        EXPECT_THROW(
            {
                for (int number = 0; number < 50; ++number)
                    writer.add_bytes(std::to_string(number), random_bytes(100'000));
                writer.finish();
            },
            SystemError);
    }
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, previous);
    EXPECT_TRUE(fs::is_empty(folder_));
}

} // namespace
