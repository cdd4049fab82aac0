/*
 * Checks the functions that ask about paths and that list, measure and copy files and folders, and
 * the class FolderInMaking, which fills a folder out of sight and then gives it a name. The tests
 * build real trees with links, pipes, mounts and permissions, and compare what the functions
 * return, throw or leave on the disk. Much of it is about bad moments: a broken link, a full disk,
 * a rename during a listing, a killed process. Comparing with names_in also proves that nothing
 * else was left behind, since it shows hidden entries too.
 */
#include "core/files/folders.h"

#include "profiles/profile_fixture.h"
#include "stand_ins/own_disks.h"

#include <sys/fsuid.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <thread>

namespace fs = std::filesystem;

namespace {

class FoldersTest : public ProfileTest {
protected:
    // The iterator doesn't enter links to folders, so an entry below a name proves that a real
    // folder lies there. Sorting is needed because a folder yields its entries in no fixed order.
    static std::vector<std::string> names_in(const fs::path& listed) {
        std::vector<std::string> names;
        for (const auto& entry : fs::recursive_directory_iterator(listed)) {
            names.push_back(entry.path().lexically_relative(listed));
        }
        std::sort(names.begin(), names.end());
        return names;
    }
};

} // namespace

TEST_F(FoldersTest, KnowWhatLiesInThem) {
    EXPECT_TRUE(lies_in("/a/b", "/a/b"));
    EXPECT_TRUE(lies_in("/a/b/c", "/a/b/"));
    // Whole components count: /a/bc begins with the letters of /a/b but lies beside it.
    EXPECT_FALSE(lies_in("/a/bc", "/a/b"));
    EXPECT_FALSE(lies_in("/a", "/a/b"));
}

TEST_F(FoldersTest, TellWhatExistsAndWhetherItIsTheSame) {
    make_file(folder / "real/file");
    fs::create_directory_symlink("real", folder / "link");
    fs::create_symlink("nowhere", folder / "broken");
    // For real/file/below the system reports another error than for a missing name, since
    // real/file is no folder; it has to count as missing all the same.
    const std::tuple<const char*, bool, bool, bool> cases[] = {
        // exists with links followed, by itself, is a folder
        {"real", true, true, true},       {"link", true, true, true},
        {"real/file", true, true, false}, {"broken", false, true, false},
        {"missing", false, false, false}, {"real/file/below", false, false, false},
    };
    fs::create_symlink("real/file", folder / "file");
    // The upper folder holds a folder, a link to it, a broken link and a link to a file. Only the
    // last counts as a file.
    for (const char* listed : {"", "real"})
        EXPECT_EQ(list_files(folder / listed), std::vector<std::string>{"file"}) << listed;
    for (const auto& [name, leads_somewhere, has_name, is_a_folder] : cases) {
        EXPECT_EQ(path_exists(folder / name, Links::followed), leads_somewhere) << name;
        EXPECT_EQ(path_exists(folder / name, Links::not_followed), has_name) << name;
        EXPECT_EQ(is_folder(folder / name), is_a_folder) << name;
    }
    EXPECT_TRUE(is_same_folder(folder / "real/", folder / "./link"));
    // "new" exists nowhere yet, so the answer has to come from the folders above it, which are one
    // and the same.
    EXPECT_TRUE(is_same_folder(folder / "real/new", folder / "link/new/"));
    EXPECT_FALSE(is_same_folder(folder / "real", folder.path()));
    EXPECT_FALSE(is_same_folder(folder / "missing", folder / "missing2"));

    // Two names of one file are what a disk shows on which the case of letters doesn't count.
    for (const char* name : {"real/FILE", "real/other"})
        fs::create_hard_link(folder / "real/file", folder / name);
    make_file(folder / "real/File", "another");
    // Two things have to hold: it is one file on the disk, and the names differ in case at most.
    // File fails the first, other the second, and fIle doesn't exist.
    const std::pair<const char*, bool> same_as_file[] = {{"real/file", true},
                                                         {"real/FILE", true},
                                                         {"real/File", false},
                                                         {"real/other", false},
                                                         {"real/fIle", false}};
    for (const auto& [name, is_same] : same_as_file)
        EXPECT_EQ(is_same_file(folder / "real/file", folder / name), is_same) << name;
}

TEST_F(FoldersTest, AreNotListedWhenTheyCantBeEntered) {
    make_file(folder / "mods/a.jar");
    fs::permissions(folder, fs::perms(0755));
    // Without the right to enter, the names in mods can still be read, but nothing can be learned
    // about the entries behind them.
    fs::permissions(folder / "mods", fs::perms(0644));
    std::thread([&] {
        // Linux keeps this id per thread, so the rest of the test stays root. For a user who isn't
        // root the call changes nothing, but 0644 keeps the owner out as well.
        setfsuid(65534); // root may enter any folder
        EXPECT_THROW(list_folder(folder / "mods"), SystemError);
        EXPECT_THROW(list_files(folder / "mods"), SystemError);
    }).join();
    // Otherwise a user who isn't root couldn't delete a.jar afterwards.
    fs::permissions(folder / "mods", fs::perms(0755));
}

TEST_F(FoldersTest, HaveRoomWhereTheDiskTellsNoSizes) {
    in_a_world_of_own_disks([&] {
        const auto ask = [&] { ensure_free_space(folder.path(), 1 << 20); };
        mount_disk("tmpfs", folder.path(), "size=64k");
        EXPECT_EQ(error_of(ask), "No space left on device (os error 28)");
        // For tmpfs, size=0 means no limit, and such a disk reports zero blocks in all. That
        // mustn't be taken for a full disk, unlike the 64 KiB above, which are too few for the 1
        // MiB asked for.
        mount_disk("tmpfs", folder.path(), "size=0");
        EXPECT_EQ(error_of(ask), "");
    });
}

TEST_F(FoldersTest, AreCopiedAndMeasuredThroughLinksWithoutEnd) {
    make_file(folder / "source/a/one", "12345");
    make_file(folder / "source/.hidden", "123");
    make_file(folder / "elsewhere/two", "12");
    fs::create_directories(folder / "source/empty");
    fs::create_directory_symlink(folder / "elsewhere", folder / "source/link");
    fs::create_directory_symlink(folder / "source", folder / "elsewhere/back");
    fs::create_symlink("nowhere", folder / "source/broken");
    // 5 + 3 + 2 bytes, for a/one, .hidden and link/two. link/back leads to source again and adds
    // nothing, nor does the broken link.
    EXPECT_EQ(folder_size(folder / "source"), 10u);
    EXPECT_EQ(folder_size(folder / "missing"), 0u);

    EXPECT_EQ(error_of([&] { copy_folder_recursive(folder / "source", folder / "half"); }),
              "broken: No such file or directory (os error 2)");
    fs::remove(folder / "source/broken");
    copy_folder_recursive(folder / "source", folder / "copy");
    // As names_in doesn't enter links, link/two shows that the link became a real folder.
    // link/back is absent because it leads to the folder that is being copied.
    EXPECT_EQ(names_in(folder / "copy"),
              (std::vector<std::string>{".hidden", "a", "a/one", "empty", "link", "link/two"}));
    EXPECT_EQ(read_file(folder / "copy/a/one"), "12345");

    // A link to the folder that the copy grows in.
    fs::create_directory_symlink(folder.path(), folder / "source/a/all");
    // Through a/all the copy meets both source and copy2 itself. It has to come to an end and
    // still bring along what lies beside them.
    copy_folder_recursive(folder / "source", folder / "copy2");
    EXPECT_EQ(read_file(folder / "copy2/a/all/elsewhere/two"), "12");
}

TEST_F(FoldersTest, ListWhatIsRenamedMeanwhile) {
    const fs::path listed = folder / "listed", one = listed / "one", two = listed / "two";
    make_file(one);
    // A rename is atomic, so the folder holds one file at each moment, yet a single pass through
    // it may miss an entry that is renamed meanwhile. The destructor stops and joins the thread,
    // even when the assertion leaves the test early.
    const std::jthread renaming([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            fs::rename(one, two);
            fs::rename(two, one);
        }
    });
    for (int time = 0; time < 20'000; ++time) ASSERT_FALSE(list_folder(listed).empty()) << time;
}

TEST_F(FoldersTest, CopyAFileOnlyToAFreeName) {
    make_file(folder / "a", std::string(3'000'000, 'a'));
    make_file(folder / "taken", "mine");
    copy_file_to_free_name(folder / "a", folder / "b");
    EXPECT_EQ(read_file(folder / "b").size(), 3'000'000u);
    EXPECT_EQ(error_of([&] { copy_file_to_free_name(folder / "a", folder / "taken"); }),
              "File exists (os error 17)");
    EXPECT_EQ(read_file(folder / "taken"), "mine");
    EXPECT_NE(error_of([&] { copy_file_to_free_name(folder / "missing", folder / "c"); }), "");
    // Neither the refused copy nor the one without a source leaves a partial file behind.
    EXPECT_EQ(names_in(folder), (std::vector<std::string>{"a", "b", "taken"}));
}

TEST_F(FoldersTest, ShowACopiedFileOnlyWhenItIsWhole) {
    ASSERT_EQ(mkfifo((folder / "slow").c_str(), 0600), 0);
    std::jthread copying([&] { copy_file_to_free_name(folder / "slow", folder / "mod.jar"); });
    {
        std::ofstream source(folder / "slow"); // waits until it is read
        source << "first half, " << std::flush;
        EXPECT_FALSE(fs::exists(folder / "mod.jar"));
        source << "second half";
    }
    // The end of the block closed the pipe. Without that end of file the copy would wait for more,
    // and this line for the copy.
    copying.join();
    EXPECT_EQ(read_file(folder / "mod.jar"), "first half, second half");
}

TEST_F(FoldersTest, SweepWhatAKilledLauncherWasFilling) {
    const pid_t launcher = fork();
    if (launcher == 0) {
        FolderInMaking killed(folder / "in");
        std::ofstream(killed.path() / "file") << "half";
        // No destructor runs, so the folder stays behind as after a crash, and the child never
        // gets to the rest of the test.
        raise(SIGKILL);
    }
    ASSERT_EQ(waitpid(launcher, nullptr, 0), launcher);
    make_file(folder / "in/Welt/file");
    // Welt and its file are two; the killed process left the other three.
    EXPECT_EQ(names_in(folder / "in").size(), 5u);

    FolderInMaking still_filled(folder / "in");
    make_file(still_filled.path() / "file", "mine");
    // While further folders are made, what the dead process left has to go, but still_filled has a
    // living owner and must stay. This one takes the name Neu, so the next becomes "Neu (2)".
    FolderInMaking(folder / "in").appear_as("Neu");
    EXPECT_EQ(read_file(still_filled.path() / "file"), "mine");
    still_filled.appear_as("Neu");
    EXPECT_TRUE(fs::exists(folder / "in/Neu (2)/file"));
    // Welt, Neu, "Neu (2)" and two files make five, the hidden folder six.
    EXPECT_EQ(names_in(folder / "in").size(), 6u); // with the hidden folder that still lives
}

TEST_F(FoldersTest, AppearWholeOrNotAtAll) {
    make_file(folder / "in/Welt");
    {
        // Destroyed without appear_as, it takes its file with it.
        FolderInMaking dropped(folder / "in");
        make_file(dropped.path() / "file");
    }
    EXPECT_EQ(names_in(folder / "in"), std::vector<std::string>{"Welt"});
    // Welt is a file here, but its name is taken all the same. The second round finds "Welt (2)"
    // taken too and counts on.
    for (const char* name : {"Welt (2)", "Welt (3)"}) {
        FolderInMaking made(folder / "in");
        make_file(made.path() / "file");
        EXPECT_EQ(made.appear_as("Welt"), name);
    }
    EXPECT_EQ(names_in(folder / "in"),
              (std::vector<std::string>{"Welt", "Welt (2)", "Welt (2)/file", "Welt (3)", "Welt (3)/file"}));
}
