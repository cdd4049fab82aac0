/*
 * Runs the desktop commands by name inside a temporary home folder, where a small shell script
 * plays the part of xdg-open. The script writes its arguments to a file in that home and ends with
 * a chosen exit code, so a test first picks the code, then calls a command, then reads what was
 * opened. Errors come back as their text and are compared like results.
 */
#include "core/files/files.h"
#include "platform/desktop_commands.h"
#include "stand_ins/temporary_folder.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

class DesktopTest : public testing::Test {
protected:
    TemporaryFolder folder;
    // The temporary bin folder comes first, so the script is found before an installed xdg-open.
    // Folders, desktop and commands are built from this member, which therefore has to stay above
    // them.
    Environment environment{
        {{"HOME", folder.path()}, {"PATH", (folder / "bin").string() + ":/usr/bin:/bin"}}};
    const UserFolders folders = UserFolders::of(environment);
    const Desktop desktop{environment};
    Commands commands;

    DesktopTest() { add_desktop_commands(commands, desktop, folders); }

    /// The desktop's opener notes what it was given and ends with this code.
    void answer_with(int code) {
        const fs::path opener = folder / "bin/xdg-open";
        write_file_atomic(opener, "#!/bin/sh\nprintf '%s' \"$*\" > \"$HOME/opened\"\nexit " +
                                      std::to_string(code) + "\n");
        fs::permissions(opener, fs::perms::owner_all);
    }
    std::string call(std::string_view command, const json::Value& arguments = json::Object()) {
        try {
            return commands.run(command, arguments);
        } catch (const Error& error) {
            return error.what();
        }
    }
    std::string opened() { return read_file(folder / "opened"); }
};

} // namespace

TEST_F(DesktopTest, OpensPathsAndTheLaunchersFolder) {
    answer_with(0);
    const std::string missing = folder / "new/file name.txt";
    EXPECT_EQ(call("open_path_in_file_manager", json::Object{{"path", missing}}), "null");
    EXPECT_EQ(opened(), missing);
    // The folder above the missing file is created, but not the file itself.
    EXPECT_TRUE(fs::is_directory(folder / "new"));
    EXPECT_FALSE(fs::exists(missing));

    EXPECT_EQ(call("open_app_data_dir"), "null");
    EXPECT_EQ(opened(), folders.launcher_data_dir());
    EXPECT_TRUE(fs::is_directory(folders.launcher_data_dir()));
}

TEST_F(DesktopTest, TellsWhenNothingOpensAPath) {
    answer_with(2);
    for (const std::string& path : {(folder / "missing").string(), std::string()}) {
        EXPECT_EQ(call("open_path_in_file_manager", json::Object{{"path", path}}),
                  "Konnte Pfad nicht öffnen: No such file or directory (os error 2)");
    }
    answer_with(4);
    EXPECT_EQ(call("open_app_cache_dir"),
              "Konnte Cache-Verzeichnis nicht öffnen: Kein Programm konnte den Pfad öffnen");
    // A plain file in the folder's place makes creating it fail.
    fs::remove_all(folders.data);
    write_file_atomic(folders.data, "a file where the folder should be");
    // The prefix is 46 bytes long; the system's own reason behind it is left open.
    EXPECT_EQ(call("open_app_data_dir").substr(0, 46), "Konnte App-Daten-Verzeichnis nicht erstellen: ");
}
