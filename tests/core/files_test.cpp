/*
 * Checks that files are written whole or not at all. A TemporaryFile takes the new content first,
 * and replace_target then puts it in the target's place. The tests therefore look at the content a
 * reader gets, the names left in the folder, and the links and modes a user has chosen. The last
 * ones cover reading and the setting aside of damaged stores.
 */
#include "core/files/descriptor.h"
#include "core/files/files.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <fcntl.h>

#include <sys/stat.h>

#include <set>
#include <thread>

namespace fs = std::filesystem;

namespace {

std::set<std::string> names_in(const fs::path& folder) {
    std::set<std::string> names;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder))
        names.insert(entry.path().filename());
    return names;
}

unsigned mode_of(const fs::path& file) { return static_cast<unsigned>(fs::status(file).permissions()); }

TEST(AtomicWrite, ReplacesTheWholeFileAndMakesMissingFolders) {
    TemporaryFolder folder;
    const fs::path file = folder / "packs/one/pack.json";
    write_file_atomic(file, "a long first content");
    write_file_atomic(file, "second");
    EXPECT_EQ(read_file(file), "second");
    // Compares all names in the folder, so a left temporary file would show.
    EXPECT_EQ(names_in(file.parent_path()), std::set<std::string>{"pack.json"});
}

TEST(AtomicWrite, LeavesTheTargetAndNoTemporaryFileWhenItFails) {
    TemporaryFolder folder;
    fs::create_directories(folder / "taken/inner");
    EXPECT_THROW(write_file_atomic(folder / "taken", "x"), SystemError);
    {
        // The target turns into a filled folder only after the temporary file was made, so the
        // failure comes at the replacement itself.
        TemporaryFile late(folder / "late");
        fs::create_directories(folder / "late/inner");
        late.write("x");
        EXPECT_THROW(late.replace_target(), SystemError);
    }
    EXPECT_EQ(names_in(folder), (std::set<std::string>{"taken", "late"}));

    // Like a link to /dev/null, by which a user switches a file off.
    ASSERT_EQ(mkfifo((folder / "no file").c_str(), 0600), 0);
    fs::create_symlink("no file", folder / "link");
    EXPECT_THROW(write_file_atomic(folder / "link", "x"), SystemError);
    EXPECT_TRUE(fs::is_fifo(folder / "link"));

    // Neither path has a file name to write to.
    for (const char* no_file : {"", "/"}) {
        try {
            write_file_atomic(no_file, "x");
            ADD_FAILURE() << "was written: " << no_file;
        } catch (const Error& error) {
            EXPECT_STREQ(error.what(), "Ungültiger Pfad");
        }
    }
}

TEST(AtomicWrite, KeepsTheUsersLinksAndModes) {
    TemporaryFolder folder;
    write_file_atomic(folder / "dotfiles/settings.json", "old");
    fs::permissions(folder / "dotfiles/settings.json", fs::perms(0666)); // more than the usual mask leaves
    fs::create_symlink("dotfiles/settings.json", folder / "settings.json");
    // The target of this link doesn't exist yet, and the write must make it there.
    fs::create_symlink("dotfiles/not-yet.json", folder / "new.json");

    write_file_atomic(folder / "settings.json", "new");
    write_file_atomic(folder / "new.json", "made");
    EXPECT_TRUE(fs::is_symlink(folder / "settings.json"));
    EXPECT_EQ(read_file(folder / "dotfiles/settings.json"), "new");
    EXPECT_EQ(mode_of(folder / "dotfiles/settings.json"), 0666u);
    EXPECT_EQ(read_file(folder / "dotfiles/not-yet.json"), "made");

    write_file_atomic(folder / "settings.json", "secret", Access::owner_only);
    EXPECT_EQ(mode_of(folder / "dotfiles/settings.json"), 0600u);
    // Without an Access the mode of the old file is kept, so a later write doesn't open up a
    // secret.
    write_file_atomic(folder / "settings.json", "still secret");
    EXPECT_EQ(mode_of(folder / "dotfiles/settings.json"), 0600u);
}

TEST(AtomicWrite, ReadersAndOtherWritersNeverMeetAHalfWrittenFile) {
    TemporaryFolder folder;
    const fs::path file = folder / "store.json";
    // The letters and the lengths differ, so a mixture would be noticed as well as a cut.
    const std::string first(300000, 'a'), second(200000, 'b');
    write_file_atomic(file, first);
    {
        std::jthread one([&] {
            for (int i = 0; i < 20; ++i) write_file_atomic(file, first);
        });
        std::jthread other([&] {
            for (int i = 0; i < 20; ++i) write_file_atomic(file, second);
        });
        for (int i = 0; i < 200; ++i) {
            const std::string content = read_file(file);
            ASSERT_TRUE(content == first || content == second);
        }
    }
    // The block has joined both writers, so none of their temporary files may be left.
    EXPECT_EQ(names_in(folder), std::set<std::string>{"store.json"});
}

TEST(TemporaryFile, IsNamedAfterItsTargetWithAFreshId) {
    TemporaryFolder folder;
    const std::string longest(255, 'n');
    // Only the last ending is taken off, and the dot at the front of .hidden starts no ending.
    const std::pair<std::string, std::string> cases[] = {{"session.json", "session."},
                                                         {"vault", "vault."},
                                                         {".hidden", ".hidden."},
                                                         {"a.b.jar", "a.b."},
                                                         {longest, "nnn"}};
    for (const auto& [target, beginning] : cases) {
        TemporaryFile one(folder / target), other(folder / target);
        const std::string name = one.path().filename();
        EXPECT_TRUE(name.starts_with(beginning) && name.ends_with(".tmp")) << name;
        EXPECT_NE(one.path(), other.path());
        // For session.json that is 8 for the beginning with its dot, 36 for the id and 4 for .tmp,
        // 48 in all. The longest name is shortened so that the whole stays at 255, the usual limit
        // for one name.
        EXPECT_EQ(name.size(), target == longest ? 255 : beginning.size() + 36 + 4) << name;
    }
    EXPECT_TRUE(fs::is_empty(folder.path()));
}

TEST(TemporaryFile, HasNoNameThatAKilledWriterCouldLeaveBehind) {
    TemporaryFolder folder;
    // Asks whether the file system takes O_TMPFILE; without it a file can't be open here and yet
    // have no name.
    const Descriptor nameless(open(folder.path().c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    if (nameless.number() < 0) GTEST_SKIP() << "this file system knows no files without a name";
    TemporaryFile file(folder / "client.jar");
    file.write("half of it");
    // Until replace_target nothing is listed, so a kill here would leave nothing to clear away.
    EXPECT_TRUE(fs::is_empty(folder.path()));
    file.replace_target();
    EXPECT_EQ(names_in(folder), std::set<std::string>{"client.jar"});
    EXPECT_EQ(read_file(folder / "client.jar"), "half of it");
}

TEST(TemporaryFile, IsRemovedWhenItsWriterWasKilled) {
    TemporaryFolder folder;
    const std::string id = "1c199a86-1a26-4977-9dce-37db68a62d23";
    for (const std::string& name : {"vault." + id + ".tmp", ".hidden." + id + ".tmp"})
        write_file_atomic(folder / name, "");
    // Each lacks one part: the id, a name before it, or the ending .tmp. Such files aren't taken
    // for left ones and stay.
    const std::set<std::string> others = {"notes.tmp", id + ".tmp", "a." + id + ".txt"};
    for (const std::string& name : others) write_file_atomic(folder / name, "");
    remove_left_temporary_files(folder);
    EXPECT_EQ(names_in(folder), others);
    // A folder that doesn't exist is no error.
    remove_left_temporary_files(folder / "none");
}

TEST(ReadFile, TellsAMissingFileFromOneThatCannotBeRead) {
    TemporaryFolder folder;
    EXPECT_EQ(read_file_if_present(folder / "none"), std::nullopt);
    // An absent file gives an empty optional, but a folder in its place throws.
    EXPECT_THROW(read_file_if_present(folder), SystemError);
    EXPECT_THROW(read_file(folder / "none"), SystemError);
    EXPECT_FALSE(read_file("/proc/self/status").empty()); // claims to have no size
    write_file_atomic(folder / "empty", "");
    EXPECT_EQ(read_file_if_present(folder / "empty"), "");
    EXPECT_EQ(read_file_if_present(folder / "empty/none"), std::nullopt) << "a file where a folder should be";
}

TEST(DamagedStore, IsKeptUnderANameThatSaysSoAndNamedInTheLog) {
    TemporaryFolder folder;
    Clock clock;
    clock.set(std::chrono::sys_seconds(std::chrono::seconds(1767000000)));
    DiagnosticLog log(folder, clock);
    std::set<std::string> contents;
    for (const char* content : {"{broken", "{broken again"}) {
        write_file_atomic(folder / "profiles.json", content);
        const fs::path aside = set_aside_damaged(folder / "profiles.json", clock, log);
        // The clock stands still at 1767000000, but the comparison leaves out the last digit, so
        // the second round may get another name than the first.
        EXPECT_TRUE(aside.filename().native().starts_with("profiles.damaged-176700000")) << aside;
        EXPECT_EQ(aside.extension(), ".json");
        EXPECT_EQ(read_file(aside), content);
        EXPECT_NE(read_file(folder / "logs/launcher.log").find(aside.filename()), std::string::npos);
        EXPECT_FALSE(fs::exists(folder / "profiles.json"));
    }
    // The last round has moved the file away, so there is nothing left to set aside.
    EXPECT_THROW(set_aside_damaged(folder / "profiles.json", clock, log), SystemError);
}

} // namespace
