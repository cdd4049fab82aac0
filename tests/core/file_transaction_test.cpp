/*
 * Checks that change_files makes a whole list of changes or none of them, even if the process is
 * killed. Failures in the running process are rolled back at once and reported as
 * FileChangeFailed. After a kill, ChangeJournals finds the folders with unfinished changes, and
 * finish_in takes them to the new state or back to the old one. The tests judge by files, which
 * maps each path under root to its content, so a left temporary file or journal shows as well.
 */
#include "core/files/file_transaction.h"

#include "core/files/change_journals.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <fstream>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

class FileTransactionTest : public testing::Test {
protected:
    using Files = std::map<std::string, std::string>;

    FileTransactionTest() {
        for (const auto& [name, bytes] : before) write_file_atomic(root / name, bytes);
    }

    Files files() const {
        Files found;
        FolderWalk walk;
        walk.file = [&](const FolderEntry&, const std::string& path) {
            found[path] = read_file(root / path);
        };
        walk_folder(root, walk);
        return found;
    }

    TemporaryFolder folder;
    const fs::path root = folder.path();
    const Files before = {{"source", "new"}, {"a", "old a"}, {"b", "old b"}, {"c", "old c"}, {"d", "old d"}};
    // The third value is where the old content is kept. deep/e has one but no old file, so nothing
    // appears there, and removing a missing file is no failure. root must be declared above, as
    // members are made in this order.
    std::vector<FileChange> changes = {
        {root / "a", FileChange::CopyOf{root / "source"}},
        {root / "b", FileChange::Bytes{"text"}, root / "kept/b"},
        {root / "c", FileChange::Removal{}},
        {root / "d", FileChange::Removal{}, root / "kept/d"},
        {root / "deep/e", FileChange::CopyOf{root / "source"}, root / "kept/e"},
        {root / "never there", FileChange::Removal{}},
    };
};

TEST_F(FileTransactionTest, MakesAllChangesAndLeavesNothingBeside) {
    write_file_atomic(root / "a.torvane-tmp", "of a killed launcher");
    change_files(changes);
    EXPECT_EQ(files(), (Files{{"source", "new"},
                              {"a", "new"},
                              {"b", "text"},
                              {"deep/e", "new"},
                              {"kept/b", "old b"},
                              {"kept/d", "old d"}}));
    // A second link would make a and source one file, and a change to either would show in both.
    EXPECT_EQ(fs::hard_link_count(root / "a"), 1u);
}

TEST_F(FileTransactionTest, AFailureAtTheLastChangeLeavesAllAsItWas) {
    using Step = FileChangeFailed::Step;
    fs::create_directory(root / "folder");
    // Each fails at its own step: source and a are files and can't hold x, missing can't be read,
    // and a folder isn't moved away like a file.
    const std::pair<FileChange, Step> cases[] = {
        {{root / "source/x", FileChange::Bytes{"x"}}, Step::make_folder},
        {{root / "x", FileChange::CopyOf{root / "missing"}}, Step::write},
        {{root / "source", FileChange::Removal{}, root / "a/x"}, Step::make_keep_folder},
        {{root / "folder", FileChange::Bytes{"x"}}, Step::move_away},
    };
    for (const auto& [last, step] : cases) {
        std::vector<FileChange> all = changes;
        // The six good changes come first, so they have to be undone; index 6 is the seventh
        // change.
        all.push_back(last);
        try {
            change_files(all);
            ADD_FAILURE() << last.target;
        } catch (const FileChangeFailed& failure) {
            EXPECT_EQ(failure.index, changes.size());
            EXPECT_EQ(failure.step, step);
            EXPECT_EQ(failure.rollback_error, std::nullopt);
        }
        EXPECT_EQ(files(), before) << last.target;
    }
}

TEST_F(FileTransactionTest, AMovedFileIsGoneFromWhereItWas) {
    // The 12 signs of the ending that temporary files have beside other targets would make this
    // name 262 long, over the usual limit of 255.
    const std::string long_name(250, 'n');
    change_files(
        {{root / "a", FileChange::MoveOf{root / "source"}}, {root / long_name, FileChange::Bytes{"x"}}});
    EXPECT_EQ(files(),
              (Files{{"a", "new"}, {"b", "old b"}, {"c", "old c"}, {"d", "old d"}, {long_name, "x"}}));
}

TEST_F(FileTransactionTest, AKilledLauncherHasMadeAllChangesInAllFoldersOrNone) {
    constexpr int count = 12;
    const fs::path data = root / "data";
    Files old, fresh;
    for (int i = 0; i < count; ++i) {
        const std::string number = std::to_string(i);
        old["data/game/old" + number] = old["data/game/same" + number] = old["other/same" + number] = "old";
        fresh["data/game/new" + number] = fresh["data/game/same" + number] = fresh["other/same" + number] =
            "new";
        fresh["data/kept/" + number] = "old";
    }
    bool has_ended = false;
    // Starts at 500 and grows by an eighth, to 562 and then 632, so kills hit ever later moments
    // until a launcher ends before its kill.
    for (int delay = 500; !has_ended; delay += delay / 8) { // microseconds
        remove_folder(root);
        for (const auto& [path, bytes] : old) {
            fs::create_directories((root / path).parent_path());
            std::ofstream(root / path) << bytes;
        }
        std::vector<FileChange> all;
        for (int i = 0; i < count; ++i) {
            const std::string number = std::to_string(i);
            all.push_back({data / "game" / ("new" + number), FileChange::Bytes{"new"}});
            all.push_back({data / "game" / ("same" + number), FileChange::Bytes{"new"}});
            all.push_back({root / "other" / ("same" + number), FileChange::Bytes{"new"}});
            all.push_back({data / "game" / ("old" + number), FileChange::Removal{}, data / "kept" / number});
        }
        const pid_t launcher = fork();
        if (launcher == 0) {
            const ChangeJournals journals(data);
            ChangeOptions options{.journals = &journals};
            for (const FileChange& change : all) {
                const bool is_other = change.target.parent_path() == root / "other";
                // folders gets one entry for each change, in the same order. The second folder
                // lies outside data, and the changes must hold together across both.
                options.folders.push_back(is_other ? root / "other" : data / "game");
            }
            change_files(all, {}, options);
            // Leaves without running the exit handlers or writing the output buffers copied from
            // the test process.
            _exit(0);
        }
        usleep(delay);
        kill(launcher, SIGKILL);
        int status = 0;
        waitpid(launcher, &status, 0);
        // True only if it ended by itself. Until waitpid its process number stays taken, so a late
        // kill hits nobody else.
        has_ended = WIFEXITED(status);

        // What the player has changed since stays as it is, and he may have moved his data.
        old["data/game/same0"] = fresh["data/game/same0"] = "the player's own";
        write_file_atomic(data / "game/same0", "the player's own");
        // The journal must find the files of data under the new path, while other stays where it
        // was.
        fs::rename(data, root / "moved");
        {
            ChangeJournals journals(root / "moved");
            for (const fs::path& each : journals.unfinished_folders()) journals.finish_in(each);
            EXPECT_TRUE(journals.unfinished_folders().empty());
        }
        fs::rename(root / "moved", data);
        EXPECT_TRUE(files() == old || files() == fresh) << delay;
        if (has_ended) {
            EXPECT_EQ(files(), fresh);
        }
    }
}

TEST_F(FileTransactionTest, WhateverAKillLeavesOfAFileItIsWholeAgain) {
    // left is what lies on disk, is_written whether the journal says that the new files were
    // complete, and then the content a must end with. Sizes tell the files apart: "old" has 3
    // bytes, "new one" 7. So "n", with 1, is no whole new file and the old one returns; "edited",
    // with 6, is neither and stays.
    const struct {
        std::string state;
        bool is_written;
        Files left;
        std::string then;
    } cases[] = {
        {"nothing has changed", true, {{"a", "old"}, {"a.torvane-tmp", "new one"}}, "new one"},
        {"moved away", true, {{"a.torvane-old", "old"}, {"a.torvane-tmp", "new one"}}, "new one"},
        {"moved away, and power was lost", true, {{"a.torvane-old", "old"}, {"a.torvane-tmp", "n"}}, "old"},
        {"exchanged", true, {{"a", "new one"}, {"a.torvane-tmp", "old"}}, "new one"},
        {"edited since", true, {{"a", "edited"}, {"a.torvane-tmp", "new one"}}, "edited"},
        {"cut off while it was written", false, {{"a", "old"}, {"a.torvane-tmp", "ne"}}, "old"},
    };
    for (const auto& [state, is_written, left, then] : cases) {
        remove_folder(root);
        for (const auto& [name, bytes] : left) {
            write_file_atomic(root / name, bytes);
            // One second after 1970, the same as the 1'000'000'000 nanoseconds in the note below,
            // so only the size can differ.
            const timespec times[] = {{1, 0}, {1, 0}};
            utimensat(AT_FDCWD, (root / name).c_str(), times, 0);
        }
        ChangeJournals journals(root / "data");
        {
            const ChangeJournals::Note note(journals);
            note.write({is_written,
                        {{note.text_of(root),
                          {{note.text_of(root / "a"), KnownFile{3, 1'000'000'000},
                            KnownFile{7, 1'000'000'000}, ""}}}}},
                       false);
            // Plays the next start, which has to go by what the note has put on disk.
            ChangeJournals next(root / "data");
            next.finish_in(root);
        }
        EXPECT_EQ(files(), (Files{{"a", then}})) << state;
    }
}

TEST_F(FileTransactionTest, AJournalThatCannotBeReadIsRemovedAndAFolderThatIsAwayWaits) {
    const fs::path data = root / "data", journal = data / "unfinished-changes/x.json";
    write_file_atomic(journal, "{\"isWr");
    EXPECT_TRUE(ChangeJournals(data).unfinished_folders().empty());
    EXPECT_FALSE(fs::exists(journal));

    // %2F is an escaped slash. /not/mounted may come back, so its journal waits; profiles/gone is
    // a path inside data and counts as deleted, so its journal goes.
    const std::string away = R"([{"folder":"%2Fnot%2Fmounted","changes":[]}])";
    const std::string deleted = R"([{"folder":"profiles%2Fgone","changes":[]}])";
    for (const auto& [parts, stays] : {std::pair(away, true), std::pair(deleted, false)}) {
        write_file_atomic(journal, R"({"isWritten":true,"parts":)" + parts + "}");
        ChangeJournals journals(data);
        journals.finish_in(journals.unfinished_folders().at(0));
        EXPECT_EQ(fs::exists(journal), stays) << parts;
    }
}

} // namespace
