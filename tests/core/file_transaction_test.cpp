#include "core/files/file_transaction.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

#include <fstream>
#include <signal.h>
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
    EXPECT_EQ(fs::hard_link_count(root / "a"), 1u);
}

TEST_F(FileTransactionTest, AFailureAtTheLastChangeLeavesAllAsItWas) {
    using Step = FileChangeFailed::Step;
    fs::create_directory(root / "folder");
    const std::pair<FileChange, Step> cases[] = {
        {{root / "source/x", FileChange::Bytes{"x"}}, Step::make_folder},
        {{root / "x", FileChange::CopyOf{root / "missing"}}, Step::write},
        {{root / "source", FileChange::Removal{}, root / "a/x"}, Step::make_keep_folder},
        {{root / "folder", FileChange::Bytes{"x"}}, Step::move_away},
    };
    for (const auto& [last, step] : cases) {
        std::vector<FileChange> all = changes;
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
    const std::string long_name(250, 'n');
    change_files(
        {{root / "a", FileChange::MoveOf{root / "source"}}, {root / long_name, FileChange::Bytes{"x"}}});
    EXPECT_EQ(files(),
              (Files{{"a", "new"}, {"b", "old b"}, {"c", "old c"}, {"d", "old d"}, {long_name, "x"}}));
}

TEST_F(FileTransactionTest, AKilledLauncherHasMadeAllChangesOrNone) {
    constexpr int count = 12;
    TemporaryFolder apart; // a killed writer may leave a temporary file beside the journal
    const ChangeJournal journal{apart.path() / "journal", root};
    Files old, fresh;
    for (int i = 0; i < count; ++i) {
        old["old" + std::to_string(i)] = old["same" + std::to_string(i)] = "old";
        fresh["new" + std::to_string(i)] = fresh["same" + std::to_string(i)] = "new";
    }
    bool has_ended = false;
    for (int delay = 500; !has_ended; delay += delay / 8) { // microseconds
        remove_folder(root);
        fs::create_directory(root);
        std::vector<FileChange> all;
        for (int i = 0; i < count; ++i) {
            const std::string number = std::to_string(i);
            std::ofstream(root / ("old" + number)) << "old";
            std::ofstream(root / ("same" + number)) << "old";
            all.push_back({root / ("new" + number), FileChange::Bytes{"new"}});
            all.push_back({root / ("same" + number), FileChange::Bytes{"new"}});
            all.push_back({root / ("old" + number), FileChange::Removal{}});
        }
        const pid_t launcher = fork();
        if (launcher == 0) {
            change_files(all, {}, {.journals = {journal}});
            _exit(0);
        }
        usleep(delay);
        kill(launcher, SIGKILL);
        int status = 0;
        waitpid(launcher, &status, 0);
        has_ended = WIFEXITED(status);

        // What the player has changed since stays as it is.
        old["same0"] = fresh["same0"] = "own";
        write_file_atomic(root / "same0", "own");
        finish_changes(journal);
        EXPECT_TRUE(files() == old || files() == fresh) << delay;
        if (has_ended) {
            EXPECT_EQ(files(), fresh);
        }
    }
}

} // namespace
