#include "core/files/file_transaction.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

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

} // namespace
