#include "core/archive/archive.h"
#include "core/error.h"
#include "core/files/files.h"
#include "stand_ins/temporary_folder.h"

#include <archive.h>
#include <archive_entry.h>
#include <gtest/gtest.h>
#include <isa-l/crc.h>

#include <clocale>

namespace fs = std::filesystem;
using Kind = ArchiveEntry::Kind;

namespace {

// ZIP files made by hand, so that they can have any fault ---------------------------------------------------

std::string number(std::uint64_t value, int bytes) {
    std::string text;
    for (; bytes > 0; --bytes, value >>= 8) text += static_cast<char>(value);
    return text;
}

std::uint32_t checksum(const std::string& content) {
    return crc32_gzip_refl(0, reinterpret_cast<const unsigned char*>(content.data()), content.size());
}

struct Member {
    std::string name;
    std::string content;
    int method = 0;
    std::string packed = content;
    int flags = 0;
    std::string extra = {};
    unsigned mode = 0100644;
    std::uint32_t crc = checksum(content);
};

std::string zip_of(const std::vector<Member>& members) {
    std::string file, directory;
    for (const Member& member : members) {
        const std::string common = number(20, 2) + number(member.flags, 2) + number(member.method, 2) +
                                   number(0x6000, 2) + number(0x5821, 2) + // 12 o'clock, 1 January 2024
                                   number(member.crc, 4) + number(member.packed.size(), 4) +
                                   number(member.content.size(), 4) + number(member.name.size(), 2) +
                                   number(member.extra.size(), 2);
        directory += "PK\1\2" + number(3 << 8 | 20, 2) + common + number(0, 6) +
                     number(member.mode << 16, 4) + number(file.size(), 4) + member.name + member.extra;
        file += "PK\3\4" + common + member.name + member.extra + member.packed;
    }
    const std::string end = "PK\5\6" + number(0, 4) + number(members.size(), 2) + number(members.size(), 2) +
                            number(directory.size(), 4) + number(file.size(), 4) + number(0, 2);
    return file + directory + end;
}

/// What the library's own filter makes of the content.
std::string packed_by(int filter, const std::string& content) {
    std::string packed(2 * content.size() + 1000, '\0');
    std::size_t used = 0;
    archive* const writer = archive_write_new();
    archive_write_set_format_raw(writer);
    archive_write_add_filter(writer, filter);
    archive_write_set_bytes_per_block(writer, 0);
    archive_write_open_memory(writer, packed.data(), packed.size(), &used);
    archive_entry* const entry = archive_entry_new();
    archive_entry_set_filetype(entry, AE_IFREG);
    archive_write_header(writer, entry);
    archive_write_data(writer, content.data(), content.size());
    archive_entry_free(entry);
    archive_write_free(writer);
    packed.resize(used);
    return packed;
}

std::string deflated(const std::string& content) {
    const std::string gzip = packed_by(ARCHIVE_FILTER_GZIP, content);
    return gzip.substr(10, gzip.size() - 18);
}

/// Text in which nothing repeats for long.
std::string some_text(std::size_t size) {
    std::string text;
    for (unsigned word = 1; text.size() < size; word = word * 1103515245 + 12345) {
        text += std::to_string(word >> 22) + (word & 0x10000 ? " Kiste " : ", ");
    }
    text.resize(size);
    return text;
}

class ArchiveReading : public testing::Test {
protected:
    ArchiveReader open(const std::string& bytes) {
        write_file_atomic(file_, bytes);
        return ArchiveReader::zip_or_tar(file_);
    }

    /// What going through the archive and reading all of it fails with; empty when it doesn't.
    std::string failure_of(const std::string& bytes) {
        try {
            ArchiveReader reader = open(bytes);
            while (reader.next()) reader.read_all(1 << 20);
            return "";
        } catch (const Error& error) {
            return error.what();
        }
    }

    TemporaryFolder folder_;
    const fs::path file_ = folder_ / "archive";
};

TEST_F(ArchiveReading, UnpacksEveryMethodOfZip) {
    const std::string text = some_text(300'000);
    const std::string lzma = packed_by(ARCHIVE_FILTER_LZMA, text);
    // Repeats 40,000 bytes at once, and five from 40,002 bytes back: more than plain deflate can.
    const std::string far_text = "ab" + std::string(40'000, 'b') + "abbbb";
    const std::string far_packed("\x4b\x4c\x1a\xed\xe1\x04\xe0\x17\xc4\x01\x00", 11);

    ArchiveReader reader = open(zip_of({
        {"stored", text},
        {"deflated", text, 8, deflated(text)},
        {"deflated64", text, 9, deflated(text)},
        {"far", far_text, 9, far_packed},
        {"bzip2", text, 12, packed_by(ARCHIVE_FILTER_BZIP2, text)},
        {"lzma", text, 14, "\x09\x14\x05" + number(0, 1) + lzma.substr(0, 5) + lzma.substr(13), 2},
        {"zstd", text, 93, packed_by(ARCHIVE_FILTER_ZSTD, text)},
        {"xz", text, 95, packed_by(ARCHIVE_FILTER_XZ, text)},
        {"empty", ""},
        {"nothing deflated", "", 8, deflated("")},
        {"nothing in xz", "", 95, packed_by(ARCHIVE_FILTER_XZ, "")},
    }));
    int count = 0;
    for (; const auto entry = reader.next(); ++count) {
        const std::string expected = entry->name == "far" ? far_text : entry->size == 0 ? "" : text;
        EXPECT_TRUE(reader.read_all(1 << 20) == expected) << entry->name;
    }
    EXPECT_EQ(count, 11);
}

TEST_F(ArchiveReading, TellsNamesWithoutRegardToTheLocale) {
    ASSERT_STREQ(std::setlocale(LC_ALL, nullptr), "C");
    const int utf8_flag = 1 << 11;
    const std::string old_name = "Welt ?.dat";
    const std::string unicode_field = number(1, 1) + number(checksum(old_name), 4) + "Welt 日本.dat";
    const std::string extra = number(0x7075, 2) + number(unicode_field.size(), 2) + unicode_field;
    const std::pair<Member, std::string> cases[] = {
        {{"Übermut/日本.txt", "", 0, "", utf8_flag}, "Übermut/日本.txt"},
        {{"Übermut/日本.txt", ""}, "Übermut/日本.txt"},
        {{"\x9a"
          "bermut.txt",
          ""},
         "Übermut.txt"},
        {{old_name, "", 0, "", 0, extra}, "Welt 日本.dat"},
        {{"renamed since", "", 0, "", 0, extra}, "renamed since"},
        {{"mods\\a.jar", ""}, "mods\\a.jar"},
    };
    std::vector<Member> members;
    for (const auto& [member, name] : cases) members.push_back(member);
    ArchiveReader reader = open(zip_of(members));
    for (const auto& [member, name] : cases) EXPECT_EQ(reader.next()->name, name);
}

TEST_F(ArchiveReading, TellsFoldersLinksAndPrograms) {
    ArchiveReader reader = open(zip_of({{"bin/", "", 0, "", 0, "", 040755},
                                        {"logs\\", ""},
                                        {"bin/java", "program", 0, "program", 0, "", 0100755},
                                        {"java", "bin/java", 8, deflated("bin/java"), 0, "", 0120777}}));
    ArchiveEntry entry = reader.next().value();
    EXPECT_EQ(entry.kind, Kind::folder);
    EXPECT_EQ(entry.name, "bin");
    entry = reader.next().value();
    EXPECT_EQ(entry.kind, Kind::folder);
    EXPECT_EQ(entry.name, "logs");
    entry = reader.next().value();
    EXPECT_EQ(entry.kind, Kind::file);
    EXPECT_TRUE(entry.executable);
    EXPECT_EQ(entry.size, 7);
    EXPECT_EQ(entry.modified_at, 1704110400);
    entry = reader.next().value();
    EXPECT_EQ(entry.kind, Kind::link);
    EXPECT_EQ(entry.link_target, "bin/java");
    EXPECT_EQ(reader.read_all(100), "bin/java");
    EXPECT_FALSE(reader.next());
}

TEST_F(ArchiveReading, FindsEntriesByName) {
    // As in a program that unpacks itself, and with something at its end that is no part of it.
    ArchiveReader reader =
        open("#!/bin/sh\n" + zip_of({{"a", "first"}, {"b", "b"}, {"a", "second"}, {"c/", ""}}) + "\n");
    EXPECT_TRUE(reader.find("b"));
    EXPECT_EQ(reader.read_all(10), "b");
    EXPECT_TRUE(reader.find("a"));
    EXPECT_EQ(reader.read_all(10), "second");
    EXPECT_FALSE(reader.find("A"));
    EXPECT_EQ(reader.next()->name, "c");
    EXPECT_TRUE(reader.find("c"));

    ArchiveReader second = reader.another();
    EXPECT_EQ(second.next()->name, "a");
    EXPECT_TRUE(reader.find("b"));
    EXPECT_EQ(second.read_all(10), "first");
}

TEST_F(ArchiveReading, SaysWhatIsWrongWithAnArchive) {
    const std::string text = some_text(100'000);
    const std::string inner = zip_of({{"fabric.mod.json", "{}"}});
    const std::string good = zip_of({{"text", text, 8, deflated(text)}, {"inner.jar", inner}, {"last", "!"}});
    ASSERT_EQ(failure_of(good), "");

    std::string changed = zip_of({{"text", text}});
    changed[5000] ^= 1;
    const std::string packed = deflated(text);
    const std::string no_directory = "Could not find central directory end";
    const std::pair<std::string, std::string> cases[] = {
        {changed, "Invalid checksum"},
        {zip_of({{"text", text, 8, packed.substr(0, 20'000)}}), "unexpected end of file"},
        {zip_of({{"text", text, 9, packed.substr(0, 20'000)}}), "unexpected end of file"},
        {zip_of({{"text", text, 8, std::string(100, '\xff')}}), "corrupt deflate stream"},
        {zip_of({{"text", text, 9, std::string(100, '\xff')}}), "corrupt deflate64 stream"},
        {zip_of({{"text", text, 95, packed}}), "Unrecognized archive format"},
        {zip_of({{"text", text, 0, text, 1}}), "Password required"},
        {zip_of({{"link", text, 8, packed, 0, "", 0120777}}), "Link target is too long"},
        {zip_of({{"text", text, 99}}), "Compression method 99"},
        {good.substr(0, good.size() - 10), no_directory},
        {good.substr(0, good.size() / 2), no_directory},
        // Ends with a whole ZIP file, but not with its own end.
        {good.substr(0, good.find(inner) + inner.size()), no_directory},
        {good.substr(good.size() / 2), no_directory},
        {"", no_directory},
        {"just some text", no_directory},
        {std::string(100'000, '\0'), no_directory}, // what a power cut leaves
    };
    for (const auto& [bytes, expected] : cases) {
        EXPECT_NE(failure_of(bytes).find(expected), std::string::npos)
            << bytes.size() << " bytes, " << expected << ": " << failure_of(bytes);
    }
    EXPECT_THROW(ArchiveReader(folder_ / "missing"), SystemError);
}

TEST_F(ArchiveReading, GetsThroughEmptyBlocksQuicklyAndCanBeStoppedThere) {
    // Four empty blocks of the fixed code in five bytes; then the last block, with "x".
    std::string packed;
    for (int i = 0; i < 100'000; ++i) packed += std::string("\x02\x08\x20\x80\x00", 5);
    packed += deflated("x");
    for (const int method : {8, 9}) {
        write_file_atomic(file_, zip_of({{"x", "x", method, packed}}));
        std::stop_source stop;
        ArchiveReader reader(file_, stop.get_token());
        reader.next();
        const std::clock_t began = std::clock();
        EXPECT_EQ(reader.read_all(10), "x");
        EXPECT_LT(std::clock() - began, 5 * CLOCKS_PER_SEC);
        reader.find("x");
        stop.request_stop();
        EXPECT_THROW(reader.read_all(10), Stopped);
    }
}

TEST_F(ArchiveReading, StopsAtTheLimit) {
    const std::string content(200'000, 'x');
    ArchiveReader reader = open(zip_of({{"bomb", content, 8, deflated(content)}}));
    const fs::path target = folder_ / "unpacked";
    for (const std::size_t limit : {std::size_t{0}, content.size() - 1}) {
        reader.find("bomb");
        EXPECT_THROW(reader.read_all(limit), Error);
        reader.find("bomb");
        EXPECT_THROW(reader.extract_to(target, limit), Error);
        EXPECT_FALSE(fs::exists(target));
    }
    reader.find("bomb");
    EXPECT_EQ(reader.read_all(content.size()), content);
    reader.find("bomb");
    EXPECT_EQ(reader.read_all(SIZE_MAX), content);
    reader.find("bomb");
    std::string seen;
    reader.extract_to(target, content.size(), {}, [&](std::string_view piece) { seen += piece; });
    EXPECT_EQ(read_file(target), content);
    EXPECT_EQ(seen, content);
}

TEST_F(ArchiveReading, ExtractsOnlyToNewFilesAndLeavesNoHalfOnes) {
    Member damaged{"damaged", "content"};
    damaged.crc = 1;
    ArchiveReader reader = open(zip_of({damaged, {"whole", "content"}}));
    const fs::path target = folder_ / "unpacked";
    reader.next();
    EXPECT_THROW(reader.extract_to(target, 100), Error);
    EXPECT_FALSE(fs::exists(target));

    reader.next();
    std::stop_source stopped;
    stopped.request_stop();
    EXPECT_THROW(reader.extract_to(target, 100, stopped.get_token()), Stopped);
    EXPECT_FALSE(fs::exists(target));

    write_file_atomic(target, "the user's");
    EXPECT_THROW(reader.extract_to(target, 100), SystemError);
    EXPECT_EQ(read_file(target), "the user's");
}

// tar -------------------------------------------------------------------------------------------------------

std::string tar_of_a_runtime(int filter) {
    // The library writes names of all languages only where the locale has them.
    const locale_t utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    const locale_t before = uselocale(utf8);
    std::string bytes(1 << 20, '\0');
    std::size_t used = 0;
    archive* const writer = archive_write_new();
    archive_write_set_format_pax(writer);
    archive_write_add_filter(writer, filter);
    archive_write_open_memory(writer, bytes.data(), bytes.size(), &used);
    const auto add = [&](const char* name, unsigned type, unsigned mode, const std::string& content,
                         void (*change)(archive_entry*) = nullptr) {
        archive_entry* const entry = archive_entry_new();
        archive_entry_set_pathname_utf8(entry, name);
        archive_entry_set_filetype(entry, type);
        archive_entry_set_perm(entry, mode);
        archive_entry_set_mtime(entry, 1704110400, 0);
        archive_entry_set_size(entry, static_cast<la_int64_t>(content.size()));
        if (change != nullptr) change(entry);
        archive_write_header(writer, entry);
        archive_write_data(writer, content.data(), content.size());
        archive_entry_free(entry);
    };
    add("./", AE_IFDIR, 0755, "");
    add("jre/bin/", AE_IFDIR, 0755, "");
    add("jre/bin/java", AE_IFREG, 0755, some_text(150'000));
    add("jre/Übermut/日本.txt", AE_IFREG, 0644, "text");
    add("java", AE_IFLNK, 0777, "",
        [](archive_entry* entry) { archive_entry_set_symlink(entry, "jre/bin/java"); });
    add("jre/lib/java", AE_IFREG, 0755, "",
        [](archive_entry* entry) { archive_entry_set_hardlink(entry, "jre/bin/java"); });
    archive_write_free(writer);
    uselocale(before);
    freelocale(utf8);
    bytes.resize(used);
    return bytes;
}

TEST_F(ArchiveReading, ReadsTarPlainAndPacked) {
    for (const int filter : {ARCHIVE_FILTER_NONE, ARCHIVE_FILTER_GZIP, ARCHIVE_FILTER_BZIP2,
                             ARCHIVE_FILTER_XZ, ARCHIVE_FILTER_ZSTD}) {
        SCOPED_TRACE(filter);
        ArchiveReader reader = open(tar_of_a_runtime(filter));
        ArchiveEntry entry = reader.next().value();
        EXPECT_EQ(entry.name, "jre/bin");
        EXPECT_EQ(entry.kind, Kind::folder);
        entry = reader.next().value();
        EXPECT_EQ(entry.name, "jre/bin/java");
        EXPECT_TRUE(entry.executable);
        EXPECT_EQ(entry.size, 150'000);
        EXPECT_EQ(entry.modified_at, 1704110400);
        EXPECT_EQ(reader.read_all(1 << 20), some_text(150'000));
        EXPECT_EQ(reader.next()->name, "jre/Übermut/日本.txt");
        EXPECT_EQ(reader.next()->link_target, "jre/bin/java");
        entry = reader.next().value();
        EXPECT_EQ(entry.kind, Kind::link);
        EXPECT_EQ(entry.link_target, "../bin/java"); // from where it stands, like every link's
        EXPECT_FALSE(reader.next());
        EXPECT_TRUE(reader.find("jre/Übermut/日本.txt"));
        EXPECT_EQ(reader.read_all(10), "text");
        EXPECT_EQ(reader.another().next()->name, "jre/bin");
        EXPECT_FALSE(reader.find("missing"));
    }
}

TEST_F(ArchiveReading, SaysWhatIsWrongWithATar) {
    const std::string good = tar_of_a_runtime(ARCHIVE_FILTER_GZIP);
    EXPECT_EQ(failure_of(good), "");
    EXPECT_EQ(failure_of(good + std::string(512, '\0')), "");
    EXPECT_NE(failure_of(good.substr(0, good.size() / 2)), "");
    EXPECT_NE(failure_of(tar_of_a_runtime(ARCHIVE_FILTER_NONE).substr(0, 50'000)), "");
    EXPECT_NE(failure_of(packed_by(ARCHIVE_FILTER_GZIP, "just some text")), "");
    std::string changed = good;
    changed[changed.find_last_not_of('\0') - 5] ^= 1; // in the checksum at the end
    EXPECT_EQ(failure_of(changed), "i/o error: Invalid checksum");

    std::string plain = tar_of_a_runtime(ARCHIVE_FILTER_NONE);
    plain[plain.find("jre/bin/java")] ^= 1; // in a header: its file must not just be missing
    EXPECT_NE(failure_of(plain), "");
}

/// A tar with one sparse file of 2,000 bytes, of which these stretches of 512 bytes hold data.
std::string sparse_tar(const std::vector<unsigned>& offsets) {
    std::string header(512, '\0');
    const auto put = [&](std::size_t at, std::size_t value) {
        std::snprintf(&header[at], 12, "%011zo", value);
    };
    header.replace(0, 6, "sparse").replace(100, 7, "0000644").replace(156, 1, "S").replace(257, 7, "ustar  ");
    put(124, 512 * offsets.size());
    for (std::size_t i = 0; i < offsets.size(); ++i) {
        put(386 + 24 * i, offsets[i]);
        put(398 + 24 * i, 512);
    }
    put(483, 2000);
    unsigned sum = 8 * ' ';
    for (const unsigned char byte : header) sum += byte;
    std::snprintf(&header[148], 8, "%06o ", sum);
    return header + std::string(512 * offsets.size(), 'x') + std::string(1024, '\0');
}

TEST_F(ArchiveReading, FillsTheHolesOfSparseFiles) {
    const std::pair<std::vector<unsigned>, std::string> cases[] = {
        {{}, std::string(2000, '\0')},
        {{512}, std::string(512, '\0') + std::string(512, 'x') + std::string(976, '\0')},
    };
    for (const auto& [offsets, content] : cases) {
        ArchiveReader reader = open(sparse_tar(offsets));
        reader.next();
        EXPECT_TRUE(reader.read_all(5000) == content) << offsets.size();
    }
    EXPECT_NE(failure_of(sparse_tar({1024, 0})), "");
}

TEST_F(ArchiveReading, TakesNoZipForATarAndNoTarWhereAZipIsWanted) {
    const std::string zip = zip_of({{"a", std::string(257 - 31, ' ') + "ustar"}});
    ASSERT_EQ(zip.substr(257, 5), "ustar");
    EXPECT_EQ(open(zip).next()->name, "a");
    write_file_atomic(file_, tar_of_a_runtime(ARCHIVE_FILTER_NONE));
    EXPECT_THROW(ArchiveReader{file_}, Error);
}

} // namespace
